/*
 * Holds the data for what the player lays over the picture: suggested videos, notices and the
 * reasons for a refusal. One list of suggestions yields the catalogue entries, the encoded text
 * that the player receives and the drawn thumbnails. The three are linked by ids made from a
 * suggestion's place in the list.
 */
import type { SampleExtras } from './catalogue';

/** The suggested videos. All play the same clip, but have their own titles and thumbnails. */
const suggestions: { title: string; author: string; views: string; length_seconds?: number }[] = [
  { title: 'Twelve ways to fold a paper boat', author: 'Harbour Crafts', views: '1.2M views', length_seconds: 754 },
  { title: 'Night train to the coast', author: 'Slow Rails', views: '48K views', length_seconds: 3725 },
  {
    title: 'How a lighthouse keeper cooks, cleans, reads, sleeps and watches the weather through one whole winter',
    author: 'Far Lights and other places that hardly anybody ever visits',
    views: '310K views',
    length_seconds: 1260,
  },
  { title: 'מדריך קצר לצילום כוכבים', author: 'שמיים פתוחים', views: '9.4K views', length_seconds: 412 },
  { title: 'The harbour, live', author: 'Harbour Crafts', views: '' },
  { title: 'Bread without an oven', author: 'Kitchen Minutes', views: '87K views', length_seconds: 388 },
  { title: 'Why bridges hum', author: 'Small Physics', views: '2.1M views', length_seconds: 641 },
  { title: 'A clock from scrap', author: 'Second Workshop', views: '15K views', length_seconds: 2210 },
  { title: 'Learning to row in a day', author: 'Slow Rails', views: '6K views', length_seconds: 905 },
  { title: 'Five knots', author: 'Harbour Crafts', views: '720K views', length_seconds: 59 },
  { title: 'Rain on a tin roof', author: 'Far Lights', views: '33M views', length_seconds: 35_999 },
  { title: 'Seeds in the post', author: 'Kitchen Minutes', views: '1K views', length_seconds: 127 },
];

/**
 * Numbers start at 1 and fill five digits: index 0 gives "zvMore00001", index 11 "zvMore00012".
 * Other samples name such ids directly, so add new suggestions at the end; inserting one would
 * shift the ids after it.
 */
const toId = (i: number) => `zvMore${String(i + 1).padStart(5, '0')}`;

/**
 * Leaves out `views`, which only the text for the player needs.
 */
export const suggestedVideos = suggestions.map(({ views: _, ...video }, i) => ({ id: toId(i), ...video }));

/**
 * Encodes values as a query string and skips undefined ones; an empty text stays, as "key=".
 * `encodeURIComponent` also encodes commas, so a title with commas can't be mistaken for several
 * records when the records are joined with ",".
 */
function toRecord(values: Record<string, string | number | undefined>): string {
  return Object.entries(values)
    .filter(([, value]) => value !== undefined)
    .map(([key, value]) => `${key}=${encodeURIComponent(value!)}`)
    .join('&');
}

/** The suggestions that come with every video. */
export const videoSuggestions = suggestions
  .map(({ views, ...video }, i) => {
    // A suggestion without a length is a live one. "The harbour, live" gets `live_playback=1` and
    // no `length_seconds`; for the others it is the reverse.
    const live_playback = video.length_seconds ? undefined : 1;
    return toRecord({ id: toId(i), short_view_count_text: views, live_playback, ...video });
  })
  .join(',');

/** The first of these is a playlist, which the player leaves out of its rows of videos. */
const rvs = [
  toRecord({ list: 'PLlocalSamples', playlist_title: 'All samples', playlist_length: 12, thumbnail_ids: toId(1) }),
  videoSuggestions,
].join(',');

/** Returns a picture for a suggested video, or undefined for all other videos. */
export function drawSuggestionPicture(id: string): string | undefined {
  const i = suggestedVideos.findIndex((video) => video.id === id);
  // `answerImage` then looks for a JPEG file instead.
  if (i < 0) return undefined;
  // The index makes each picture different. Index 4 gives a sky of hue 120 at 35% lightness and a
  // sea of hue 160; odd indexes get the bright sky. With twelve suggestions, the sun's centre
  // moves from 60 to 412 and stays inside the width of 480. A much longer list would push it out.
  const [sky, sea] = [`hsl(${i * 30}, 60%, ${i % 2 ? 75 : 35}%)`, `hsl(${i * 30 + 40}, 50%, 25%)`];
  return (
    '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 480 270" width="480" height="270">' +
    `<rect width="480" height="270" fill="${sky}"/><circle cx="${60 + i * 32}" cy="90" r="40" fill="#fff8d0"/>` +
    `<path d="M0 190q120-50 240 0t240 0v80H0z" fill="${sea}"/></svg>`
  );
}

/**
 * The reason contains a line break and a link, so the player has to deal with both in a message.
 * `rvs` comes along so that there are videos to offer in place of the refused one.
 */
const refusal = {
  status: 'fail',
  errorcode: 150,
  reason:
    'This video contains music from Slow Rails, who keep it to their own pages.\n' +
    'You can <a href="/watch?v=zvRefused" target="_blank">watch it on Zuvio</a>.',
  subreason: 'Ask the owner for leave to show it here.',
  rvs,
};

/**
 * The intro lasts from second 5 to second 25. The last two samples carry the same refusal, and
 * only the flag makes them differ, so the two error screens can be compared on equal data.
 */
export const overlaySamples: ({ id: string; title: string } & SampleExtras)[] = [
  { id: 'zvSuggests', title: 'A video that suggests others', playerArgs: { rel: '1' }, info: { rvs } },
  {
    id: 'zvNotices',
    title: 'Paid promotion, and an intro to skip',
    flags: 'enable_skip_intro_button=true',
    info: {
      paid_content_overlay_text: 'Includes paid promotion',
      paid_content_overlay_duration_ms: 10_000,
      intro_start_ms: 5000,
      intro_end_ms: 25_000,
    },
  },
  { id: 'zvRefused', title: 'Refused, with the reason', info: refusal },
  {
    id: 'zvRefusedMore',
    title: 'Refused, with other videos',
    flags: 'enable_brevlo_error_screen=true',
    info: refusal,
  },
];
