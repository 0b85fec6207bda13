/*
 * Plays videos from a local service in a browser and checks what covers the picture when a video
 * ends: a wall of other videos, a countdown to the next one, or neither when a playlist goes on.
 * The tests share one service and browser, while `openPlayer` puts a new page into the shared
 * `page` variable, which the helpers read. It therefore has to run before them. `playToEnd` then
 * jumps close to the end, and the test operates what appears.
 */
import type { BrowserContextOptions, Page } from 'playwright';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { type LocalPages, openLocalPages } from './local-pages';

let pages: LocalPages;
let page: Page;

beforeAll(async () => {
  pages = await openLocalPages();
});
afterAll(() => pages?.close());
// A page from `browser.newPage` owns its browser context, so closing it also drops stored settings
// before the next test.
afterEach(() => page.close());

/** Calls a method of the player's element. */
const command = (text: string) => page.evaluate(`document.querySelector('.html5-video-player').${text}`);
/**
 * The limit of 50 seconds keeps a position left over from `playToEnd`, 59.3 or later, from
 * counting as a new start.
 */
const waitToPlay = () =>
  page.waitForFunction(() => {
    const video = document.querySelector('video');
    return video && !video.paused && video.currentTime > 0 && video.currentTime < 50;
  });
const waitForVideo = (id: string) =>
  page.waitForFunction(
    `document.querySelector('.html5-video-player').getVideoData().video_id === ${JSON.stringify(id)}`,
  );
/**
 * These are functions because `page` is replaced in each test; a locator made once would stay tied
 * to a closed page.
 */
const wall = () => page.locator('.videowall-endscreen');
const tiles = () => page.locator('.zvp-videowall-still');
const getTitles = () => page.locator('.zvp-videowall-still-info-title').allTextContents();

const COUNTDOWN_MS = 600_000;

async function openPlayer(path: string, options: BrowserContextOptions = {}): Promise<void> {
  // The service outlives the page, so requests of earlier tests would otherwise be counted in this
  // one.
  pages.service.requests.length = 0;
  page = await pages.browser.newPage({ viewport: { width: 640, height: 360 }, ...options });
  // Mocks the page's clock, so that the test can skip the countdown to the next video, which takes ten minutes here.
  await page.clock.install();
  // The route has to be in place before `goto`, or the document would arrive unchanged.
  await page.route('**/embed/*', async (route) => {
    const response = await route.fetch();
    // Puts the flag in front of the existing ones: `"fflags":"a=1` becomes
    // `"fflags":"autoplay_time=600000&a=1`.
    const body = (await response.text()).replace('"fflags":"', `"fflags":"autoplay_time=${COUNTDOWN_MS}&`);
    await route.fulfill({ response, body });
  });
  await page.goto(`${pages.service.origin}/embed/${path}`);
  await waitToPlay();
}

async function playToEnd(): Promise<void> {
  await command('seekTo(59.3, true)');
  // This doesn't wait for the wall or the countdown, so callers wait for the one they expect.
  await page.locator('.ended-mode').waitFor();
}

test('at the end other videos stand in pages; replay and a seek take them away', async () => {
  await openPlayer('zvSampleAll?autoplay=1');
  const countPictures = () =>
    pages.service.getRequests('image').filter(({ url }) => url.pathname.includes('zvMore')).length;
  // The pictures of the other videos may not be requested while the video has only just begun.
  expect(countPictures()).toBe(0);
  await playToEnd();
  await tiles().first().waitFor();
  const first = await getTitles();
  expect(first).toHaveLength(6);
  await page.locator('.zvp-endscreen-next').click();
  const second = await getTitles();
  expect(second.filter((title) => first.includes(title))).toEqual([]);
  await page.locator('.zvp-endscreen-next').click();
  // With two pages, the second press wraps round to the first, with the same titles in the same
  // order.
  expect(await getTitles()).toEqual(first);

  await page.locator('.zvp-play-button').click();
  await wall().waitFor({ state: 'hidden' });
  await waitToPlay();
  await playToEnd();
  await tiles().first().waitFor();
  await command('seekTo(20, true)');
  await wall().waitFor({ state: 'hidden' });
  // The tiles must be gone from the document, not merely hidden.
  expect(await tiles().count()).toBe(0);
});

test('a click leads to a page of its own, a key plays the video here', async () => {
  await openPlayer('zvSampleAll?autoplay=1');
  await playToEnd();
  // Listening starts before the click, so that a popup that opens at once isn't missed. `nth`
  // counts from zero, so `nth(1)` is the second tile, zvMore00002.
  const [opened] = await Promise.all([page.waitForEvent('popup'), tiles().nth(1).click()]);
  expect(opened.url()).toContain('/watch?v=zvMore00002');
  await opened.close();
  await tiles().nth(2).focus();
  await page.keyboard.press('Enter');
  await waitForVideo('zvMore00003');
  await waitToPlay();
  // The popup was closed above, so a second page here would mean that Enter had opened one.
  expect(page.context().pages()).toHaveLength(1);
  expect(await wall().isVisible()).toBe(false);
});

test('by touch the countdown and the tiles are reached also where they lie next to the progress bar', async () => {
  await openPlayer('zvSampleAll?autoplay=1&autonav=1', {
    viewport: { width: 360, height: 203 },
    hasTouch: true,
    isMobile: true,
  });
  await command('setAutonavState(2)');
  await playToEnd();
  await page.locator('.zvp-upnext').getByText('Cancel').tap();
  await tiles().first().waitFor();
  // The height is needed to tap three pixels above the tile's lower edge.
  const { height } = (await tiles().first().boundingBox())!;
  const [opened] = await Promise.all([
    page.waitForEvent('popup'),
    tiles()
      .first()
      .tap({ position: { x: 20, y: height - 3 } }),
  ]);
  expect(opened.url()).toContain('/watch?v=zvMore00001');
});

test('in the smallest player the countdown can be cancelled, and the last picture stays', async () => {
  await openPlayer('zvSampleAll?autoplay=1&autonav=1', { viewport: { width: 200, height: 110 } });
  await command('setAutonavState(2)');
  await playToEnd();
  const upNext = page.locator('.zvp-upnext');
  // A negative value would mean that the label is cut off at the top.
  expect((await upNext.getByText('Up Next').boundingBox())!.y).toBeGreaterThanOrEqual(0);
  await upNext.getByText('Cancel').click();
  await upNext.waitFor({ state: 'hidden' });
  // Here cancelling leaves no tiles, unlike in the larger players.
  expect(await tiles().count()).toBe(0);
  expect((await page.locator('video').boundingBox())!.y).toBe(0);
});

test('a list goes on without an end screen', async () => {
  await openPlayer('zvSampleAll?autoplay=1&playlist=zvSampleVp9');
  // Stops short of the end first, so that the end screen's element is attached before the list
  // moves on.
  await command('seekTo(40, true)');
  await page.locator('.html5-endscreen').waitFor({ state: 'attached' });
  await command('seekTo(59.3, true)');
  await waitForVideo('zvSampleVp9');
  await waitToPlay();
  expect(await tiles().count()).toBe(0);
});

test('the next video is announced; cancelled, it doesn’t come back; left alone, it starts', async () => {
  await openPlayer('zvSampleAll?autoplay=1&autonav=1');
  await command('setAutonavState(2)');
  await playToEnd();
  const upNext = page.locator('.zvp-upnext');
  await upNext.getByText('Twelve ways to fold a paper boat').waitFor();
  expect(await tiles().first().isVisible()).toBe(false);
  await upNext.getByText('Cancel').click();
  await tiles().first().waitFor();
  await command('seekTo(20, true)');
  await waitToPlay();
  await playToEnd();
  await tiles().first().waitFor();
  // The cancellation outlasts a seek back within the same video; loading another video below
  // brings the countdown back.
  expect(await upNext.isVisible()).toBe(false);

  await command("loadVideoById('zvSampleVp9')");
  await waitToPlay();
  await playToEnd();
  await upNext.waitFor();
  // The countdown is already visible here, so skipping its full length makes it run out.
  await page.clock.fastForward(COUNTDOWN_MS);
  await waitForVideo('zvMore00001');
  await waitToPlay();
  expect(await page.locator('.zvp-upnext').isVisible()).toBe(false);
});
