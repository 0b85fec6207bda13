/*
 * Checks captions from the first press of the button to the text on the picture, in the embedded
 * player, on a host page, live, and with the browser's own controls. The sample tracks name the
 * second at which each line begins, so a test can compute from the video's time which text has to
 * be there. `play` opens a fresh page for the shared `page` variable, which the helpers use and
 * `afterEach` closes. Faults are set on the shared service and taken back after each test.
 */
import type { BrowserContextOptions, Page } from 'playwright';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { type LocalPages, openLocalPages } from './local-pages';
import { holdBack, letPageRun } from './page-time';

let pages: LocalPages;
/**
 * Each test has to set this, directly or by `play`, because `afterEach` closes whatever it holds.
 */
let page: Page;

beforeAll(async () => {
  pages = await openLocalPages();
});
afterAll(() => pages?.close());
afterEach(async () => {
  pages.service.behave();
  await page.close();
});

/**
 * `newPage` on the browser makes a new context, so no choice of captions is carried over from an
 * earlier test. `options` come last and can replace the viewport.
 */
async function play(videoId: string, options: BrowserContextOptions = {}): Promise<void> {
  page = await pages.browser.newPage({ viewport: { width: 640, height: 360 }, ...options });
  await page.goto(`${pages.service.origin}/embed/${videoId}?autoplay=1`);
}

/**
 * The text is put behind the player element as code, so this works only where that element is in
 * the page itself, not on the host page.
 */
const command = <T>(text: string) => page.evaluate<T>(`document.querySelector('.html5-video-player').${text}`);
const getButton = () => page.getByRole('button', { name: 'Subtitles/closed captions' });

/**
 * Waits until the captions show the current line, which changes every three seconds. Ignores lines that begin before
 * `from`, a time in seconds.
 */
const waitForLine = (word: string, from = 0) =>
  page.waitForFunction(`(() => {
    const second = Math.floor(document.querySelector('video')?.currentTime / 3) * 3;
    const texts = [...document.querySelectorAll('.caption-window')].map(({ textContent }) => textContent);
    return second >= ${from} && texts.some((text) => text.includes('${word} ' + second));
  })()`);

test('captions come when they are wanted, each line with its second, and stay on', async () => {
  await play('zvSampleAll');
  await getButton().waitFor();
  expect(pages.service.getRequests('captions')).toEqual([]);
  await getButton().click();
  await command('setPlaybackRate(2)');
  // Waits for two lines in a row, as a single one could also be a caption that got stuck.
  for (const second of [3, 6]) await waitForLine('Second', second);

  await page.getByRole('button', { name: 'Settings' }).click();
  await page.getByRole('menuitem', { name: 'Subtitles/CC' }).click();
  await page.getByRole('menuitemradio', { name: 'German' }).click();
  await command('seekTo(29, true)');
  // Second 29 still belongs to the line that begins at 27. Asking for 30 makes sure that the next
  // line comes by itself.
  await waitForLine('Sekunde', 30);
  // Seeks in a paused video: a line that isn't shown at once would never appear.
  await command('pauseVideo()');
  // 45.2 falls into the line that begins at 45, and as the video stands still, only the seek
  // itself can bring it up.
  await command('seekTo(45.2, true)');
  await waitForLine('Sekunde', 45);

  await page.reload();
  // A reload keeps the context's storage. The captions therefore have to come without a press,
  // here with the English lines again.
  await waitForLine('Second');
  await getButton().waitFor();
  await page.locator('.html5-video-player').press('c');
  await expect.poll(() => page.locator('.caption-window').count()).toBe(0);
});

test('the captions script runs only for who wants captions, and a press before it has come counts', async () => {
  await play('zvSampleAll');
  // Set only after the page has loaded, but before the first press, which is what makes the player
  // ask for the script.
  const bringScript = await holdBack(page, '**/captions.js*');
  await page.waitForFunction(`document.querySelector('video')?.currentTime > 1`);
  await getButton().waitFor();
  const script = page.locator('script[src*="captions.js"]');
  const prefetch = page.locator('link[rel="prefetch"][href$="captions.js"]');
  expect([await script.count(), await prefetch.count()]).toEqual([0, 1]);
  // On, off and on again: the button has to follow at once, and the last press decides what
  // happens when the script comes. The three presses may add only one script.
  for (const state of ['true', 'false', 'true']) {
    await page.locator('.html5-video-player').press('c');
    await expect.poll(() => getButton().getAttribute('aria-pressed')).toBe(state);
  }
  expect(await script.count()).toBe(1);
  bringScript();
  await waitForLine('Second');
});

test('a host page that asks for captions gets them, and what it chose before they came', async () => {
  page = await pages.browser.newPage({ viewport: { width: 640, height: 360 } });
  await page.goto(`${pages.host.origin}/test?VIDEOID=zvSampleAll`);
  await expect.poll(() => page.evaluate('player.getCurrentTime()')).toBeGreaterThan(0.5);
  expect(await page.evaluate('player.getOptions()')).toEqual([]);
  await expect.poll(() => page.evaluate('player.getOptions()')).toEqual(['captions']);

  await page.reload();
  await expect.poll(() => page.evaluate('player.getCurrentTime()')).toBeGreaterThan(0.5);
  // Sets the track right after asking for the module, before it can have loaded, so the player has
  // to remember the choice.
  await page.evaluate(`player.loadModule('captions').setOption('captions', 'track', { languageCode: 'de' })`);
  await page
    .frameLocator('#player')
    .getByText(/Sekunde \d/)
    .first()
    .waitFor();
  await expect.poll(() => page.evaluate(`player.getOption('captions', 'track')`)).toMatchObject({ languageCode: 'de' });
});

test('a new look shows at once, also while nobody speaks', async () => {
  await play('zvSampleAll');
  await page.getByRole('button', { name: 'Settings' }).click();
  await page.getByRole('menuitem', { name: 'Subtitles/CC' }).click();
  await page.getByText('Options').click();
  await page.getByRole('menuitem', { name: 'Font color' }).click();
  for (const [name, color] of [
    ['Yellow', 'rgb(255, 255, 0)'],
    ['Cyan', 'rgb(0, 255, 255)'],
  ]) {
    // Looks for the sample caption from inside the page, and starts before the click, because the sample disappears
    // after three seconds.
    const sample = page.waitForFunction(`[...document.querySelectorAll('.captions-text > *')].some((text) =>
      text.textContent.includes('Captions look like this') && getComputedStyle(text).color === '${color}')`);
    await Promise.all([sample, page.getByRole('menuitemradio', { name }).click()]);
  }
  await page.getByText('Captions look like this').waitFor({ state: 'detached' });
});

test('captions that do not come cost nothing but themselves', async () => {
  await play('zvSampleAll');
  await getButton().waitFor();
  // Only one request fails. The German or English track isn't tried again; the choice of another
  // language below has to work as if nothing had happened.
  pages.service.misbehave({ kind: 'captions', status: 404, count: 1 });
  await getButton().click();
  await expect.poll(() => pages.service.getRequests('captions').pop()?.status).toBe(404);
  await command(`setOption('captions', 'track', { languageCode: 'ar' })`);
  await waitForLine('الثانية');
});

/**
 * WebVTT separates its cues by blank lines, hence the double line breaks. Call this after `play`,
 * which creates the page, and before the button asks for the captions.
 */
const bringCaptions = (...cues: string[]) =>
  page.route('**/api/timedtext*', (route) => route.fulfill({ body: ['WEBVTT', ...cues].join('\n\n') }));

/**
 * `column` lists the texts' numbers from bottom to top, with " " for each gap. The bars are shown, and also take up
 * room.
 */
test.each<[width: number, height: number, places: string[], column: string]>([
  [640, 360, ['', '', 'line:98%,end', 'line:50%'], '201 3'],
  [300, 169, ['', '', 'line:50%'], '0 21'],
  [300, 169, ['', '', '', '', 'line:0%'], '012 43'],
])('at %i x %i WebVTT texts leave room for each other and for those with a place: %j', async (...row) => {
  const [width, height, places, column] = row;
  // All cues last for the same minute, so they are on the picture together and have to share the
  // room.
  const cues = places.map((place, i) => `00:00.000 --> 01:00.000 ${place}\nText ${i}.`);
  await play('zvSampleAll', { viewport: { width, height } });
  await bringCaptions(...cues);
  await getButton().click();
  const getColumn = () =>
    page.locator('.caption-window', { hasText: /Text \d/ }).evaluateAll((all) => {
      // The sides of a `DOMRect` are getters of its prototype, which a spread doesn't copy.
      // `toJSON` turns them into plain properties.
      const boxes = all.map((element) => ({ text: element.textContent, ...element.getBoundingClientRect().toJSON() }));
      boxes.sort((a, b) => b.top - a.top);
      // The room between a box and the one below it. If the lower one has its top at 300, a bottom
      // of 300 gives 0, one of 280 gives a gap of 20, and one of 310 gives -10, which the next
      // line reports as covering. Rounding hides differences of less than half a pixel.
      const gaps = boxes.map(({ bottom }, i) => (i ? Math.round(boxes[i - 1].top - bottom) : 0));
      return boxes.map(({ text }, i) => (gaps[i]! < 0 ? ' covers ' : gaps[i] ? ' ' : '') + /\d/.exec(text)).join('');
    });
  await expect.poll(getColumn).toBe(column);
});

test('by touch a caption takes the taps that reach it, also right above the progress bar', async () => {
  await play('zvSampleAll', { hasTouch: true, isMobile: true });
  await bringCaptions('00:00.000 --> 01:00.000\nA text that stays.');
  await getButton().tap();
  const caption = page.locator('.zvp-caption-window-bottom');
  await caption.waitFor();
  // Counts seeks inside the page, because a jump could be over before the test looks at the time.
  await page.evaluate(`seeks = 0; document.querySelector('video').addEventListener('seeking', () => seeks++)`);
  const { x, y } = (await caption.boundingBox())!;
  await page.touchscreen.tap(x + 3, y + 3);
  // Gives a wrong seek the time to happen. Without it, the count would be 0 in any case.
  await letPageRun(page, 300);
  expect(await page.evaluate('seeks')).toBe(0);
});

/**
 * True if the caption fits the time of the video. The live clip repeats every 56 seconds, and has a line for every
 * other second.
 */
const isLiveTextInTime = `(() => {
  const text = document.querySelector('.zvp-caption-window-bottom')?.textContent ?? '';
  const second = Math.floor((document.querySelector('video').currentTime % 56) / 2) * 2;
  return text.trim() === 'Second ' + second;
})()`;

test('live captions go on after a seek back, and after a piece of them that is lost', async () => {
  await play('zvLiveDvr');
  await getButton().click();
  await page.waitForFunction(isLiveTextInTime);
  // The clip repeats every 56 seconds, so 60 seconds back is 4 seconds earlier in it: from second
  // 30 to 26. A caption left over from before the seek can't pass.
  await command(`seekTo(${(await command<number>('getCurrentTime()')) - 60}, true)`);
  await page.waitForFunction(isLiveTextInTime);

  const getPieces = () =>
    pages.service.getRequests('media').filter(({ url }) => url.searchParams.get('itag') === '386');
  const before = getPieces().length;
  pages.service.misbehave({ kind: 'media', itag: '386', status: 404, count: 3 });
  // The three failures use up the fault, so the fourth request is the first that can succeed.
  await expect.poll(() => getPieces()[before + 3]?.status).toBe(200);
  const pieces = getPieces().slice(before, before + 4);
  const lost = Number(pieces[0]!.url.searchParams.get('sq'));
  // The lost piece is tried three times, and then the player goes on with the next instead of
  // asking for it forever.
  expect(pieces.map(({ url }) => Number(url.searchParams.get('sq')))).toEqual([lost, lost, lost, lost + 1]);
});

test("the browser's own controls list the tracks and show them", async () => {
  await play('zvNativeText');
  const texts = await page.waitForFunction(`(() => {
    const track = [...(document.querySelector('video')?.textTracks ?? [])].find(({ label }) => label === 'German');
    if (track && track.mode !== 'showing') track.mode = 'showing';
    const [cue] = track?.activeCues ?? [];
    return cue && cue.startTime + ' ' + cue.text;
  })()`);
  // `\1` demands that the number in the text equals the cue's start time, and `\b` keeps a start
  // at 3 from matching "Sekunde 30".
  expect(await texts.jsonValue()).toMatch(/^(\d+) .*Sekunde \1\b/);
  expect(await page.locator('.caption-window').count()).toBe(0);
});
