/*
 * Builds the index page of the sample service as one HTML list. Each group of links becomes an
 * array of list items, and a single join puts the groups on the page in a fixed order. Links to
 * the watch page go through makeRow, which escapes them, while the other rows are written out as
 * HTML. A request can also change the shared `service` object, and this happens before the setting
 * is read for display, so the answer already shows the new state.
 */
import type { Answer } from './answers';
import { type Catalogue, sampleVideoId } from './catalogue';
import { escapeText, makePage } from './pages';
import type { ReceivedRequest } from './received-request';

/** Links to the first sample with other arguments. */
const variants: [title: string, query: string][] = [
  ['A playlist', 'list=PLlocalSamples'],
  ['A playlist of two hundred videos', 'list=PLlocalHundreds'],
  ['A playlist that names its videos', 'playlist=zvSampleVp9,zvChapters'],
  ['Ten seconds of the clock', 'start=20&end=30'],
  ['The clock for a viewer who is signed in', 'authuser=0'],
  ['The clock with a white progress bar', 'color=white'],
  ['The clock without a title and without fullscreen', 'showinfo=0&fs=0'],
  ['The clock without a title, with the logo over the picture', 'showinfo=0&modestbranding=1'],
  ['The clock without controls', 'controls=0&disablekb=1'],
];

/** Lists all samples and pages. `?plain=1` switches the service to plain embed pages, `?plain=0` back. */
export function answerStartPage(catalogue: Catalogue, { url }: ReceivedRequest, service: { isPlain: boolean }): Answer {
  const choice = url.searchParams.get('plain');
  // Without the argument, or with an empty one, the setting stays as it is. Any value but "1"
  // switches plain pages off. The change outlives this request, because the caller's object is
  // modified.
  if (choice) service.isPlain = choice === '1';
  const samples = catalogue.listSamples().map(({ id, title }) => makeRow(title, `v=${id}`));
  const others = variants.map(([title, query]) => makeRow(title, `v=${sampleVideoId}&${query}`));
  const refusals = [makeRow('Not to be embedded', 'v=zvForbidden'), makeRow('No such video', 'v=zvNothing')];
  const tvs = ['living-room', 'bedroom'].map(
    (key) => `<li><a href="/tv/${key}">A TV in the ${key.replace('-', ' ')}</a>`,
  );
  const pages = [
    '<li><a href="/faults">Have the service fail</a>',
    '<li><a href="/reports">What playbacks have reported to the statistics</a>',
    '<li><a href="/ads/toolkit">The ads toolkit without the player</a>',
    '<li><a href="/widgets">The widget kit</a>',
    '<li><a href="/widgets?dir=rtl">The widget kit, right to left</a>',
  ];
  // The number is what the link will send, so it's the opposite of the present state: while pages
  // are plain, the link leads to `/?plain=0`.
  const [embedPages, other] = service.isPlain ? ['plain', 0] : ['made for a quick start', 1];
  const setting = `<p>Embed pages are ${embedPages}. <a href="/?plain=${other}">Change that</a>`;
  return makePage(
    'Samples',
    `${setting}\n<ul>\n${[...samples, ...others, ...refusals, ...tvs, ...pages].join('\n')}\n</ul>`,
  );
}

function makeRow(title: string, query: string): string {
  return `<li><a href="/watch?${escapeText(query)}">${escapeText(title)}</a>`;
}
