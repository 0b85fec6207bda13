import type { Answer } from './answers';
import { noContent } from './answers';
import type { SampleExtras } from './catalogue';
import type { ReceivedRequest } from './received-request';

const picture = (number: number) => `/vi/zvMore${String(number).padStart(5, '0')}/default.jpg`;

/** Cards of every type, not sorted by time. */
const cards: { card_type: string; [name: string]: unknown }[] = [
  {
    card_type: 'playlist',
    start_ms: 12_000,
    title: 'All samples, from the first clock to the last',
    image_url: picture(2),
    playlist_video_count: 12,
    meta_info: ['Zuvio samples'],
    url: '/watch?v=zvMore00002&list=PLlocalSamples',
    teaser_text: 'רשימת השמעה',
    teaser_duration_ms: 3000,
  },
  {
    card_type: 'video',
    start_ms: 1000,
    title: 'How a lighthouse keeper cooks, cleans, reads, sleeps and watches the weather through one whole winter',
    image_url: picture(3),
    video_duration: '21:00',
    custom_message: 'Where the light comes from',
    meta_info: ['Far Lights', '310K views'],
    url: '/watch?v=zvMore00003',
    teaser_text: 'Suggested: A winter in the lighthouse',
    teaser_duration_ms: 3000,
  },
  {
    card_type: 'video',
    start_ms: 2000,
    title: 'מדריך קצר לצילום כוכבים',
    image_url: picture(4),
    is_live_now: true,
    meta_info: ['שמיים פתוחים'],
    url: '/watch?v=zvMore00004',
  },
  {
    card_type: 'poll',
    start_ms: 20_000,
    title: 'Which colour was the best?',
    choices: ['Blue', 'Green', 'Purple, because it is rare and hardly anybody else would choose it'].map(
      (desc, index) => ({ desc, index, count: index }),
    ),
    xsrf_token: 'localVoteToken',
    teaser_text: 'Poll: Which colour was the best?',
    teaser_duration_ms: 3000,
  },
  {
    card_type: 'poll',
    start_ms: 21_000,
    title: 'And which tone?',
    choices: ['High', 'Low'].map((desc, index) => ({ desc, index, count: 1 })),
    signin_url: '/signin',
  },
  {
    card_type: 'collaborator',
    start_ms: 30_000,
    title: 'Harbour Crafts',
    image_url: picture(1),
    channel_id: 'UClocalChannel',
    custom_message: 'The boats are theirs',
    meta_info: ['1.2M subscribers'],
    url: '/channel/UClocalChannel',
  },
  {
    card_type: 'simple',
    start_ms: 31_000,
    title: 'Paper for boats',
    image_url: picture(5),
    display_domain: 'paper.example',
    custom_message: 'Visit the shop',
    show_link_icon: true,
    url: 'https://paper.example/boats',
  },
  {
    card_type: 'movie',
    start_ms: 32_000,
    title: 'The long way home',
    image_url: picture(6),
    is_paygated: true,
    badge_symbol: '$',
    price_text: 'From $2.99',
    meta_info: ['2016', 'Drama'],
    url: '/watch?v=zvMore00006',
  },
  {
    card_type: 'episode',
    start_ms: 33_000,
    title: 'Episode 4: The storm',
    image_url: picture(7),
    meta_info: ['Season 1'],
    url: '/watch?v=zvMore00007',
  },
  {
    card_type: 'donation',
    start_ms: 34_000,
    title: 'Keep the lighthouses lit',
    image_url: picture(8),
    custom_message: 'Donate',
    url: '/watch?v=zvMore00008',
  },
  {
    card_type: 'tip',
    start_ms: 35_000,
    title: 'Tip the keeper',
    image_url: picture(9),
    custom_message: 'Give a tip',
    signin_url: '/signin',
    signin_title: 'Sign in to tip',
  },
  {
    card_type: 'productListing',
    start_ms: 36_000,
    title: 'A brass ship’s clock that strikes every half hour',
    image_url: picture(10),
    sponsored: true,
    offers: [{ price: '$49.00', merchant: 'Second Workshop' }],
    url: 'https://shop.example/clock',
  },
];

function makeAnnotation(id: string, type: string, data: object, attributes = '', content = ''): string {
  const json = JSON.stringify(data).replace(/[&<]/g, (c) => `&#${c.charCodeAt(0)};`);
  return `<annotation id="${id}" type="${type}" log_data="a-id=${id}" ${attributes}><data>${json}</data>${content}</annotation>`;
}

const makeLink = (url: string) => `<action type="openUrl" trigger="click"><url value="${url}" target="new"/></action>`;

const branding = {
  image_url: picture(11),
  image_width: 40,
  image_height: 40,
  channel_name: 'Zuvio samples',
  channel_id: 'UClocalChannel',
  start_ms: 0,
  end_ms: 60_000,
  standalone_subscribe_button_data: { subscribeText: 'Subscribe', unsubscribeText: 'Subscribed', enabled: true },
};

const promotions: Record<string, object> = {
  video: { text_line_1: 'Watch next', text_line_2: 'Night train to the coast', video_duration: '1:02:05' },
  website: { text_line_1: 'Paper for boats', text_line_2: 'paper.example' },
  cta: { text_line_1: 'Learn to fold', text_line_2: 'paper.example', text_line_3: 'Join the course' },
  vote: { text_line_1: 'Best clock?', text_line_2: 'Help it win', button_text: 'Vote', text_line_3: 'Thank you' },
};

function makePromotion(style: string): string {
  const data = { image_url: picture(2), start_ms: 3000, end_ms: 50_000, ...promotions[style] };
  return makeAnnotation('promo', 'promotion', data, `style="${style}"`, makeLink('/watch?v=zvMore00002'));
}

const makeDocument = (content: string) => `<?xml version="1.0" encoding="UTF-8"?>
<document><annotations itct="localDocument">${content}</annotations></document>`;

/** Returns the annotations of a video. A vote in a poll gets an empty answer. */
export function answerAnnotations({ url }: ReceivedRequest): Answer {
  if (url.searchParams.has('action_poll_vote')) return noContent;
  const style = url.searchParams.get('promotion') ?? 'video';
  const content = [
    makeAnnotation('drawer', 'drawer', { headerText: 'More about this video' }),
    ...cards.map((card, i) => makeAnnotation(`card:${i}`, 'card', card)),
    makeAnnotation('branding', 'branding', branding, '', makeLink('/channel/UClocalChannel')),
    makePromotion(style),
  ];
  return { status: 200, type: 'text/xml; charset=utf-8', body: makeDocument(content.join('\n')) };
}

const makeResponse = (invideoUrl: string): Record<string, unknown> => ({
  annotations: [{ playerAnnotationsUrlsRenderer: { invideoUrl, loadPolicy: 'ALWAYS' } }],
});

export const cardSamples: ({ id: string; title: string } & SampleExtras)[] = [
  { id: 'zvCards', title: 'Clock with cards', response: makeResponse('/annotations_invideo') },
  ...['website', 'cta', 'vote'].map((style) => ({
    id: `zvPromo${style}`,
    title: `Clock with a promotion: ${style}`,
    response: makeResponse(`/annotations_invideo?promotion=${style}`),
  })),
  { id: 'zvCardsEditor', title: 'Clock whose page brings the cards', playerArgs: { ps: 'annotation-editor' } },
  {
    id: 'zvForeignCards',
    title: 'Clock with cards from elsewhere',
    response: makeResponse('//elsewhere.example/annotations_invideo'),
  },
];
