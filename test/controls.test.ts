/*
 * Drives the embedded player in a real browser and checks its controls: when they appear and hide,
 * how mouse, touch and keyboard reach them, and what remains when their files are late or lost.
 * One set of local pages serves the whole run, while each test puts a browser page of its own into
 * the shared `page`, mostly through `openPlayer`, and that page is closed after the test. Tests
 * then act on the page by real input or by calls on the player's element, and poll for the
 * outcome, since the player reacts in its own time. Where a file has to be late, the route must be
 * in place before the player asks for that file.
 */
import type { BrowserContextOptions, Page } from 'playwright';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { type LocalPages, openLocalPages } from './local-pages';
import { holdBack, letPageRun } from './page-time';

let pages: LocalPages;
let page: Page;

beforeAll(async () => {
  pages = await openLocalPages();
});
// The `?.` matters when `openLocalPages` fails: `pages` is still undefined then, and a second
// error here would only distract from the first.
afterAll(() => pages?.close());
afterEach(() => page.close());

/** Opens a player. The service doesn't find the file `missing`: never, or only the first `tries` times. */
async function openPlayer(
  query = '',
  missing = '',
  options: BrowserContextOptions = {},
  tries?: number,
): Promise<void> {
  // The options are spread last, so a test can replace the default viewport as a whole. A
  // `viewport` in the options must therefore give both width and height.
  page = await pages.browser.newPage({ viewport: { width: 640, height: 360 }, ...options });
  // With `tries` undefined the route stays for good. With 2, it answers the first two matching
  // requests with 404 and lets the third through to the service.
  if (missing) await page.route(`**/${missing}*`, (route) => route.fulfill({ status: 404 }), { times: tries });
  // This has to be installed before the page loads, or the first picture could be missed.
  // "loadeddata" does not bubble, so the window sees it only while capturing.
  await page.addInitScript(`addEventListener('loadeddata', () => {
    window.firstFrameTime = performance.now();
  }, { capture: true, once: true })`);
  await page.goto(`${pages.service.origin}/embed/zvSampleAll${query}`);
  await page.locator('video').waitFor({ state: 'attached' });
}

const isPaused = () => page.evaluate<boolean>(`document.querySelector('video').paused`);
/**
 * Returns a locator, not a boolean: callers wait for the class, wait for it to go, or count its
 * matches.
 */
const hasClass = (name: string) => page.locator(`.html5-video-player.${name}`);
const clickPicture = () => page.mouse.click(320, 150);
const waitForPicture = () => page.waitForFunction(`document.querySelector('video')?.currentTime > 0.1`);

/**
 * Goes to two different places, so that the page sees a movement even if the pointer already rests
 * on the last one.
 */
async function movePointer(): Promise<void> {
  await page.mouse.move(300, 100);
  await page.mouse.move(320, 120, { steps: 3 });
}

test('the controls come after the first picture, leave with an idle viewer, and come back', async () => {
  await openPlayer('?autoplay=1');
  const bar = page.locator('.zvp-chrome-bottom');
  await bar.waitFor();
  // Resource times and `performance.now()` count from the same start, so they can be compared.
  // With a first picture at 320 ms the request must start after 320; with one at 900 ms, or none
  // yet, after 500. The bar is awaited first, because `find` would return undefined without an
  // entry for the script.
  const requestTime = `performance.getEntriesByType('resource').find(({ name }) => name.endsWith('ux.js')).startTime`;
  // The controls are requested after the first picture, or after half a second if there is no picture by then.
  expect(await page.evaluate(`${requestTime} - Math.min(window.firstFrameTime ?? 500, 500)`)).toBeGreaterThan(0);
  await hasClass('zvp-autohide').waitFor();
  await expect.poll(() => bar.evaluate((element) => getComputedStyle(element).opacity)).toBe('0');
  await movePointer();
  await expect.poll(() => bar.evaluate((element) => getComputedStyle(element).opacity)).toBe('1');
  // A pointer that rests on a button counts as use: even after a long wait the class that hides
  // the controls must not return.
  await page.getByRole('button', { name: 'Pause' }).hover();
  await letPageRun(page, 4000);
  expect(await hasClass('zvp-autohide').count()).toBe(0);
});

test('a player that nobody uses rests, paused or ended', async () => {
  page = await pages.browser.newPage();
  // Wraps the timer functions before any script of the player can take a reference to them. It
  // counts callbacks that run, not timers that are set, so a repeating interval counts each time.
  // The count of the poll below includes its own timeout, which leaves room for at most three
  // others in two seconds.
  await page.addInitScript(`
    window.runs = 0;
    for (const name of ['setTimeout', 'setInterval', 'requestAnimationFrame']) {
      const start = window[name].bind(window);
      window[name] = (callback, ...more) => start((...args) => { runs++; callback(...args); }, ...more);
    }`);
  // Subtitles are switched on and awaited, so that their part of the player has to come to rest,
  // too.
  await page.goto(`${pages.service.origin}/embed/zvSampleAll?autoplay=1&cc_load_policy=1`);
  await page.locator('.caption-window').waitFor();
  // The first call leaves the video paused, the second takes it to its end at 60 seconds. Both
  // states must be quiet.
  for (const act of ['pauseVideo()', 'seekTo(60, true)']) {
    await page.evaluate(`document.querySelector('.html5-video-player').${act}`);
    // Waits until hardly any timers run: some may still be running at first.
    await expect
      .poll(() => page.evaluate('new Promise((r) => { runs = 0; setTimeout(() => r(runs), 2000); })'))
      .toBeLessThan(5);
  }
});

test('a click starts a cued video and pauses it; a double click fills the screen', async () => {
  await openPlayer();
  await page.getByRole('button', { name: 'Play' }).first().waitFor();
  await clickPicture();
  await waitForPicture();
  await letPageRun(page, 300);
  await clickPicture();
  await expect.poll(isPaused).toBe(true);
  // The video is paused at this point. The two clicks within the double click must not leave it
  // playing, which is checked once the big mode is there.
  await page.mouse.dblclick(320, 150);
  await hasClass('zvp-big-mode').waitFor();
  expect(await isPaused()).toBe(true);
  const isInside = `document.querySelector('.html5-video-player').contains(document.activeElement)`;
  // Checks before each press, so the focus right after the double click counts as well. Twenty
  // stops are meant to lead past the last button, where the focus could otherwise leave the
  // player.
  for (let stop = 0; stop < 20; stop++) {
    expect(await page.evaluate(isInside)).toBe(true);
    await page.keyboard.press('Tab');
  }
});

/**
 * The embedded page normally has nothing to scroll. These styles make it taller than the screen,
 * so that a swipe has a visible effect.
 */
const makeRoomToScroll = `
  html, body { overflow: visible !important }
  body::after { content: ''; display: block; height: 2000px }`;

test.each([
  { missing: '', name: 'controls' },
  { missing: 'ux.js', name: 'simple bar' },
])('on a phone a swipe scrolls the page, and the first tap only calls the $name', async ({ missing }) => {
  await openPlayer('?autoplay=1', missing, { hasTouch: true, isMobile: true });
  await page.addStyleTag({ content: makeRoomToScroll });
  // The button is measured while it is still shown, because the taps further down aim at its place
  // by coordinates after it has been hidden.
  const box = (await page.getByRole('button', { name: 'Pause' }).boundingBox())!;
  await hasClass('zvp-autohide').waitFor();
  const devTools = await page.context().newCDPSession(page);
  // The finger goes down at y = 200 and moves up to 50 in three steps, which is a swipe of 150
  // pixels. It starts on the picture, so the player must leave the gesture to the page.
  for (const y of [200, 150, 100, 50]) {
    const type = y === 200 ? 'touchStart' : 'touchMove';
    await devTools.send('Input.dispatchTouchEvent', { type, touchPoints: [{ x: 320, y }] });
  }
  await devTools.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] });
  await expect.poll(() => page.evaluate('scrollY')).toBeGreaterThan(0);
  // The measured box is relative to the viewport. Without scrolling back, the taps would miss the
  // button.
  await page.evaluate('scrollTo(0, 0)');
  await hasClass('zvp-autohide').waitFor();
  // Taps where the hidden button lies.
  const tap = () => page.touchscreen.tap(box.x + box.width / 2, box.y + box.height / 2);
  // This tap lands exactly on the hidden Pause button. It may only show the controls, so the video
  // must still play after a short wait; the same tap pauses it once the button can be seen.
  await tap();
  await hasClass('zvp-autohide').waitFor({ state: 'detached' });
  await letPageRun(page, 300);
  expect(await isPaused()).toBe(false);
  await tap();
  await expect.poll(isPaused).toBe(true);
});

test('in the smallest player a tap in the middle of the picture does not seek', async () => {
  await openPlayer('?autoplay=1', '', { viewport: { width: 200, height: 110 }, hasTouch: true });
  await page.getByRole('button', { name: 'Pause', includeHidden: true }).waitFor({ state: 'attached' });
  await hasClass('zvp-autohide').waitFor();
  // The first tap, near the top, only brings the controls. The second one hits the exact middle of
  // the 200 × 110 picture, at (100, 55), and has to pause.
  await page.touchscreen.tap(100, 25);
  await hasClass('zvp-touch-mode').waitFor();
  await letPageRun(page, 300);
  await page.touchscreen.tap(100, 55);
  await expect.poll(isPaused).toBe(true);
  // Playback began at 0, so a time below 20 rules out a seek: the middle of a progress bar would
  // stand for about 30 of the video's 60 seconds.
  expect(await page.evaluate(`document.querySelector('video').currentTime`)).toBeLessThan(20);
});

test.each([
  [360, false],
  [480, true],
])('on a phone %i pixels wide the times are there; beside them the volume slider: %s', async (width, isShown) => {
  await openPlayer('?autoplay=1', '', { viewport: { width, height: 270 }, hasTouch: true, isMobile: true });
  await page.getByRole('button', { name: 'Pause' }).waitFor();
  await page.touchscreen.tap(width / 2, 100);
  await hasClass('zvp-touch-mode').waitFor();
  // Two controls share a row if their boxes have the same top edge. The three boxes are read
  // together, and the whole is polled because the layout may still be changing.
  const getPlaces = async () => {
    const [button, times, slider] = await Promise.all(
      ['mute-button', 'time-display', 'volume-panel'].map((name) => page.locator(`.zvp-${name}`).boundingBox()),
    );
    return [times!.y === button!.y, slider!.y === button!.y];
  };
  await expect.poll(getPlaces).toEqual([true, isShown]);
});

test('the volume slider opens under the mouse also where the times have no room', async () => {
  await openPlayer('?autoplay=1&list=PLlocalSamples', '', { viewport: { width: 410, height: 230 } });
  const button = page.locator('.zvp-mute-button');
  await button.waitFor();
  const { x, y } = (await button.boundingBox())!;
  await page.mouse.move(x + 18, y + 18, { steps: 3 });
  // The slider counts as open when its top edge is level with that of the button, whose place was
  // taken before the pointer came near.
  const isOpen = async () => (await page.locator('.zvp-volume-slider').boundingBox())!.y === y;
  await expect.poll(isOpen).toBe(true);
  await page.mouse.move(200, 80, { steps: 3 });
  await expect.poll(isOpen).toBe(false);
});

test.each(['ux.js', 'ux.css', 'base.css'])('%s gets lost, which only delays the controls', async (file) => {
  // Each file is answered with 404 twice and arrives on the third request, so the player has to
  // ask for it repeatedly.
  await openPlayer('', file, {}, 2);
  await page.locator('.zvp-large-play-button').waitFor();
});

test.each(['ux.js', 'ux.css'])('without %s a small bar has the most needed buttons, and no others', async (file) => {
  // Here the file stays lost, so the player has to manage with the small bar for the whole test.
  await openPlayer('', file);
  await page.getByRole('button', { name: 'Play' }).waitFor();
  await clickPicture();
  await waitForPicture();
  await movePointer();
  await page.getByRole('button', { name: 'Pause' }).click();
  await expect.poll(isPaused).toBe(true);
  expect(await page.locator('.html5-video-player button:visible').count()).toBe(3);
  // The video is paused by now. Half a second before its end, the click on the picture lets it run
  // out, and the picture must then still begin at the top of the page.
  await page.evaluate(`document.querySelector('.html5-video-player').seekTo(59.5, true)`);
  await clickPicture();
  await page.waitForFunction(`document.querySelector('video').ended`);
  await letPageRun(page, 300);
  expect((await page.locator('video').boundingBox())!.y).toBe(0);
});

/** `presses` lists names of buttons and keys; "right" is a right click on the picture. */
test.each([
  { presses: ['Share', 'Settings'], opens: ['zvp-settings-menu'] },
  { presses: ['Settings', 'right'], opens: ['zvp-contextmenu'] },
  { presses: ['Settings', 'Settings'], opens: ['zvp-settings-menu'] },
  { presses: ['Settings', 'Escape'], opens: [] },
])('after $presses, all before the menus are there, $opens opens, and no button moves', async ({ presses, opens }) => {
  await openPlayer('?autoplay=1');
  // The menus' script waits until `bringMenus` is called. All presses happen before that, so the
  // player has to remember what the viewer wanted.
  const bringMenus = await holdBack(page, '**/menus.js*');
  await page.getByRole('button', { name: 'Settings' }).waitFor();
  const getOpen = () =>
    page
      .locator('.zvp-popup, .zvp-share-panel')
      .evaluateAll((all) => all.filter((popup) => popup.checkVisibility()).map(({ className }) => className));
  // Pairs each visible button with its horizontal place, so a button that appears, vanishes or
  // shifts makes the comparison fail.
  const getPlaces = () =>
    page
      .locator('.html5-video-player .zvp-button:visible')
      .evaluateAll((all) => all.map((button) => [button.className, button.getBoundingClientRect().x]));

  for (const press of presses) {
    if (press === 'right') await page.mouse.click(200, 150, { button: 'right' });
    else if (press === 'Escape') await page.keyboard.press(press);
    else await page.getByRole('button', { name: press, exact: true }).click();
  }
  // Taken before the menus arrive, for the comparison afterwards.
  const places = await getPlaces();
  expect(await getOpen()).toEqual([]);
  bringMenus();
  await page.waitForFunction(`document.querySelector('.zvp-storyboard')`);
  // The last press decides: Share followed by Settings opens the settings alone, a second press on
  // Settings does not take back the first, and Escape cancels. `toEqual` also compares the
  // lengths, so no further popup may be open.
  expect(await getOpen()).toEqual(opens.map((name) => expect.stringContaining(name)));
  expect(await getPlaces()).toEqual(places);
  expect(await isPaused()).toBe(false);
});

test('"Play on TV" leads to the TVs, also before the menus are there', async () => {
  await openPlayer();
  // Opens the page of a TV first, so that the service knows this screen before the player looks
  // for one. The TV's name is read from the service afterwards.
  await page.goto(`${pages.service.origin}/tv/living-room`);
  await page.goto(`${pages.service.origin}/embed/zvSampleAll?autoplay=1`);
  const bringMenus = await holdBack(page, '**/menus.js*');
  await waitForPicture();
  await movePointer();
  await page.getByRole('button', { name: 'Play on TV' }).click();
  bringMenus();
  await page.getByRole('menuitemradio', { name: pages.service.screens.getTv('living-room')!.name }).waitFor();
});

test('subtitles on their way have a row already, and a click on it leads to them once they are there', async () => {
  await openPlayer('?autoplay=1');
  const bringCaptions = await holdBack(page, '**/captions.js*');
  await page.getByRole('button', { name: 'Settings' }).click();
  await page.getByRole('menuitem', { name: 'Subtitles/CC' }).click();
  // The row is marked as busy while the subtitles' script is held back. Their languages must
  // appear without another click once it has come.
  await page.locator('.zvp-menuitem[aria-busy]').waitFor();
  bringCaptions();
  await page.getByRole('menuitemradio', { name: 'German' }).waitFor();
});

test('in the smallest player the keyboard passes over the buttons without room', async () => {
  await openPlayer('?autoplay=1&list=PLlocalSamples', '', { viewport: { width: 200, height: 110 } });
  await waitForPicture();
  const button = page.getByRole('button', { name: 'Pause' });
  await button.waitFor();
  const { y } = (await button.boundingBox())!;
  await page.locator('.zvp-next-button').waitFor({ state: 'hidden' });
  // If the focus reached a button that has no room, the browser would scroll it into view and
  // shift the row. The unchanged height of the Pause button shows that this did not happen.
  for (let stop = 0; stop < 10; stop++) {
    await page.keyboard.press('Tab');
    expect((await button.boundingBox())!.y).toBe(y);
  }
});

/** Each of these controls is hidden or disabled by a click on it. */
test.each([
  { control: 'settings-button', videoId: 'zvAds' },
  { control: 'cards-button', videoId: 'zvCards' },
  { control: 'live-badge', videoId: 'zvLiveDvr' },
])('after a click on $control, which goes with it, the keys still reach the player', async ({ control, videoId }) => {
  // Serves to create the page; the next line replaces the video with the one that has the control
  // in question.
  await openPlayer();
  await page.goto(`${pages.service.origin}/embed/${videoId}?autoplay=1`);
  await waitForPicture();
  const button = page.locator(`.zvp-${control}`);
  await button.waitFor({ state: 'attached' });
  const player = `document.querySelector('.html5-video-player')`;
  // The live button has something to do only when playback lags behind the head of the stream, so
  // the player first goes back 40 seconds.
  if (control === 'live-badge') await page.evaluate(`${player}.seekTo(${player}.getCurrentTime() - 40, true)`);
  await button.click();
  // Holds in both cases: a disabled button no longer matches `:enabled`, and a hidden one has no
  // `offsetParent`. The focus was on that button, and the key must reach the player all the same.
  await page.waitForFunction(`!document.querySelector('.zvp-${control}:enabled')?.offsetParent`);
  await expect.poll(isPaused).toBe(false);
  await page.keyboard.press('k');
  await expect.poll(isPaused).toBe(true);
});

test('the live button leads from the past of a stream to its head, at one go', async () => {
  await openPlayer();
  await page.goto(`${pages.service.origin}/embed/zvLiveDvr?autoplay=1`);
  const player = `document.querySelector('.html5-video-player')`;
  const badge = page.locator('.zvp-live-badge');
  await badge.waitFor({ state: 'attached' });
  await waitForPicture();
  const start = await page.evaluate<number>(`${player}.getCurrentTime()`);
  await page.evaluate(`${player}.seekTo(${start - 40}, true)`);
  // Waits until the test's own seek is over. With a start at 100, the player goes to 60 and must
  // play beyond 61 before seeks are counted.
  await page.waitForFunction(`${player}.getCurrentTime() > ${start - 39} && ${player}.getPlayerState() === 1`);
  await page.evaluate(`window.seeks = 0; document.querySelector('video').addEventListener('seeking', () => seeks++)`);
  await badge.evaluate((element: HTMLElement) => element.click());
  await page.waitForFunction(`${player}.getCurrentTime() > ${start} && ${player}.getPlayerState() === 1`);
  // Gives the player time for a correcting second seek, which would raise the count to 2.
  await letPageRun(page, 3000);
  expect(await page.evaluate(`[seeks, ${player}.getCurrentTime() <= ${player}.getDuration()]`)).toEqual([1, true]);
});

test('a video that is stopped takes the bar away, but not the keys, and Tab finds no nameless title', async () => {
  await openPlayer('?autoplay=1');
  await waitForPicture();
  // The focus is on a button of the bar that is about to disappear. It has to move to the player
  // itself, not get lost in the page.
  await page.getByRole('button', { name: 'Pause' }).focus();
  await page.evaluate(`document.querySelector('.html5-video-player').stopVideo()`);
  const getFocus = () => page.evaluate(`document.activeElement.ariaLabel ?? document.activeElement.title`);
  await expect.poll(getFocus).toBe('Zuvio Video Player');
  await page.keyboard.press('Tab');
  expect(await getFocus()).toBe('Share');
});

test('controls that come late take the place of the first bar under the pointer, in fullscreen, too', async () => {
  await openPlayer();
  // A placeholder for the type checker; the promise's callback runs at once and puts the real
  // function here.
  let bringControls = () => {};
  const isDue = new Promise<void>((resolve) => {
    bringControls = resolve;
  });
  await page.route('**/ux.js*', (route) => isDue.then(() => route.continue()));
  // Waits only for the start of the page, because the script that is held back could also hold up
  // its load event.
  await page.goto(`${pages.service.origin}/embed/zvSampleAll?autoplay=1`, { waitUntil: 'commit' });
  await waitForPicture();
  const firstBar = page.locator('.zvp-first-bar');
  await firstBar.waitFor({ state: 'attached' });
  await movePointer();
  await page.getByRole('button', { name: 'Full screen' }).click();
  await hasClass('zvp-big-mode').waitFor();
  await movePointer();
  const button = page.getByRole('button', { name: 'Pause' });
  const place = await button.boundingBox();
  await button.hover();
  // The button is pressed in the first bar and released over the one that has replaced it.
  // Browsers send no click to either button in that case, so the player itself must see to it that
  // the press counts.
  await page.mouse.down();
  bringControls();
  await page.locator('.zvp-chrome-bottom').waitFor({ state: 'attached' });
  await page.mouse.up();
  await expect.poll(isPaused).toBe(true);
  expect(await firstBar.count()).toBe(0);
  expect(await page.locator('.zvp-play-button').boundingBox()).toEqual(place);
  // The space bar works without another click, so the new controls must not have cost the player
  // the focus.
  await page.keyboard.press('Space');
  await expect.poll(isPaused).toBe(false);
});
