/*
 * Builds one end screen and hands it out in two ways. The list of elements is wrapped once, when
 * the module loads, into a shared renderer object. One sample carries that object inside its
 * response, while the samples made with an address carry only a link, and `answerEndscreen` serves
 * the same object as text. A change to an element therefore shows in both ways.
 */
import type { Answer } from './answers';
import type { SampleExtras } from './catalogue';

/**
 * The number is padded to five digits, so `picture(3)` gives `/vi/zvMore00003/default.jpg`. The
 * address has no host, so whoever shows the picture has to resolve it.
 */
const picture = (number: number) => ({
  thumbnails: [{ url: `/vi/zvMore${String(number).padStart(5, '0')}/default.jpg` }],
});

const text = (simpleText: string) => ({
  simpleText,
  accessibility: { accessibilityData: { label: simpleText } },
});

/**
 * Used twice below: as the default start of an element, and as the base for the last element's
 * later start.
 */
const startMs = 10_000;

/** One element of every kind. The last one appears later than the others, and leaves earlier. */
const elements: Record<string, unknown>[] = [
  {
    style: 'VIDEO',
    title: text(
      'How a lighthouse keeper cooks, cleans, reads, sleeps and watches the weather through one whole winter',
    ),
    image: picture(3),
    videoDuration: text('21:00'),
    endpoint: { watchEndpoint: { videoId: 'zvMore00003', startTimeSeconds: 5 } },
    left: 0.06,
    top: 0.12,
    width: 0.3,
    aspectRatio: 16 / 9,
  },
  {
    style: 'PLAYLIST',
    title: text('כל השעונים, מהראשון ועד האחרון'),
    image: picture(4),
    playlistLength: text('12'),
    endpoint: { watchEndpoint: { videoId: 'zvMore00002', playlistId: 'PLlocalSamples' } },
    left: 0.64,
    top: 0.12,
    width: 0.3,
    aspectRatio: 16 / 9,
  },
  {
    style: 'CHANNEL',
    title: text('Harbour Crafts and other works of paper, wood and rope'),
    metadata: text('Boats, knots and everything else that a harbour needs'),
    image: picture(1),
    endpoint: { browseEndpoint: { browseId: 'UClocalChannel' } },
    isSubscribe: true,
    hovercardButton: {
      subscribeButtonRenderer: {
        unsubscribedButtonText: text('Subscribe'),
        subscribedButtonText: text('Subscribed'),
        subscriberCountText: text('1.2M'),
        subscriberCountWithSubscribeText: text('1.2M'),
        enabled: true,
      },
    },
    left: 0.1,
    top: 0.55,
    width: 0.155,
    aspectRatio: 1,
  },
  {
    style: 'WEBSITE',
    title: text('Paper for boats'),
    metadata: text('paper.example'),
    callToAction: text('Visit the shop'),
    image: picture(5),
    icon: picture(6),
    endpoint: { urlEndpoint: { url: 'https://paper.example/boats' } },
    left: 0.74,
    top: 0.55,
    width: 0.155,
    aspectRatio: 1,
    startMs: startMs + 2000,
    endMs: 55_000,
  },
];

/**
 * The element is spread after the defaults, so its own times win: the website runs from 12,000 to
 * 55,000 ms, the others from 10,000 to 60,000.
 */
const renderer = {
  startMs,
  elements: elements.map((element) => ({ endscreenElementRenderer: { startMs, endMs: 60_000, ...element } })),
};

/** Returns the end screen for videos whose own data contain only its address. */
export function answerEndscreen(): Answer {
  // The three characters before the JSON make the body as a whole unparsable. A reader has to drop
  // them before it calls `JSON.parse`.
  return { status: 200, type: 'application/json; charset=utf-8', body: `)]}${JSON.stringify(renderer)}` };
}

const makeUrlResponse = (url: string) => ({ endscreen: { endscreenUrlRenderer: { url } } });

export const endscreenSamples: ({ id: string; title: string } & SampleExtras)[] = [
  {
    id: 'zvEndCards',
    title: 'Clock with the creator’s cards at its end',
    response: { endscreen: { endscreenRenderer: renderer } },
  },
  {
    id: 'zvEndCardsUrl',
    title: 'The same cards, asked for, on a 4:3 picture',
    info: { keywords: 'zv:stretch=4:3' },
    response: makeUrlResponse('/get_endscreen'),
  },
  {
    id: 'zvForeignEnd',
    title: 'The same cards, from elsewhere',
    response: makeUrlResponse('//elsewhere.example/get_endscreen'),
  },
];
