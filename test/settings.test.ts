/*
 * Opens the player on a page of its own and checks its menus: speed and audio track by keyboard,
 * their look under forced colours, and the choice of cameras. Each test begins with `play`, which
 * sets the `page` that the other helpers and the clean-up use. Results are read from the video
 * element, the focus and the menu rows, and in one case from the requests that the service has
 * recorded.
 */
import type { Page } from 'playwright';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { expireAddresses } from './expired-addresses';
import { type LocalPages, openLocalPages } from './local-pages';
import { letPageRun } from './page-time';

let pages: LocalPages;
let page: Page;

beforeAll(async () => {
  pages = await openLocalPages();
});
afterAll(() => pages?.close());
afterEach(async () => {
  // All tests share one service, so no fault may last into the next test.
  pages.service.behave();
  await page.close();
});

async function play(videoId: string): Promise<void> {
  page = await pages.browser.newPage({ viewport: { width: 640, height: 360 } });
  await page.goto(`${pages.service.origin}/embed/${videoId}?autoplay=1`);
  // Waits only for the controls. Playback may not have begun yet, so tests that need it wait for
  // the time themselves.
  await page.locator('.zvp-chrome-bottom').waitFor();
}

const getTime = () => page.evaluate<number>(`document.querySelector('video').currentTime`);
const getRate = () => page.evaluate<number>(`document.querySelector('video').playbackRate`);
/**
 * Joins a row's label and value without a space, as in "Speed1.25".
 */
const getFocused = () => page.evaluate<string>(`document.activeElement.textContent`);

/** Presses keys. After each one, waits until the menu has stopped moving. */
async function press(...keys: string[]): Promise<void> {
  for (const key of keys) {
    await page.keyboard.press(key);
    await letPageRun(page, 300);
  }
}

test('speed and language can be chosen by keyboard alone', async () => {
  await play('zvTwoTracks');
  const button = page.getByRole('button', { name: 'Settings' });
  await button.focus();
  // Opens the menu, enters the row for speed, moves from the normal speed to the next one and
  // chooses it. The focus then returns to the row.
  await press('Enter', 'ArrowRight', 'ArrowDown', 'Enter');
  expect([await getRate(), await getFocused()]).toEqual([1.25, 'Speed1.25']);
  await press('ArrowDown', 'ArrowRight', 'ArrowDown', 'Enter');
  expect(await getFocused()).toBe('Audio track (2)German');
  // The label alone would not prove that the sound has changed, so a request for German media must
  // follow.
  await expect
    .poll(() => pages.service.getRequests('media').some(({ url }) => url.searchParams.get('xtags') === 'lang=de'))
    .toBe(true);
  await press('Escape');
  expect(await button.evaluate((element) => element === document.activeElement)).toBe(true);
});

test('who has colours of his own for all pages reads menus in them, with a tick at what is chosen', async () => {
  await play('zvSampleAll');
  // Simulates a viewer whose system uses black text on white everywhere, unlike the player.
  await page.emulateMedia({ forcedColors: 'active', colorScheme: 'light' });
  await page.getByRole('button', { name: 'Settings' }).click();
  await page.getByRole('menuitem', { name: 'Speed' }).click();
  const rows = page.getByRole('menuitemradio');
  await rows.first().waitFor();
  const looks = await rows.evaluateAll((elements) =>
    elements.map((row) => {
      const { borderRightColor, opacity } = getComputedStyle(row, '::before');
      // The tick is drawn as a border, so it can be hidden by its opacity or by a transparent
      // colour. It counts as visible only if neither applies.
      const hasTick = opacity !== '0' && borderRightColor !== 'rgba(0, 0, 0, 0)';
      return `${getComputedStyle(row).color}${hasTick ? ' ticked' : ''}`;
    }),
  );
  // The set drops duplicates: every row must have black text, with and without a tick. The next
  // line limits the ticks to one.
  expect(new Set(looks)).toEqual(new Set(['rgb(0, 0, 0)', 'rgb(0, 0, 0) ticked']));
  expect(looks.filter((look) => look.endsWith('ticked'))).toHaveLength(1);
});

test('another camera goes on at the same moment and speed, and so does the first one again', async () => {
  await play('zvCameras');
  await page.waitForFunction(`document.querySelector('video').currentTime > 1`);
  await page.getByRole('button', { name: 'Switch camera' }).focus();
  await press('Shift+>', 'Enter');
  for (const camera of ['From the left', 'On the stage']) {
    const askedAt = Date.now();
    const time = await getTime();
    await page.getByRole('menuitemradio', { name: camera }).click();
    await page.locator(`[aria-checked]:has-text("${camera}")`).waitFor();
    await page.waitForFunction(`document.querySelector('video').currentTime > ${time}`);
    const reached = await getTime();
    // Allows for the time that passes during the change, at the raised speed. From 10, two seconds
    // allow 2.5 more, so with the tolerance the new time must be below 13.
    const playedMeanwhile = ((Date.now() - askedAt) / 1000) * 1.25;
    expect(reached).toBeLessThan(time + playedMeanwhile + 0.5);
    expect(await getRate()).toBe(1.25);
    // Another camera starts at the current time. The player must not mark this time as the start of a clip.
    expect(await page.locator('.zvp-clip-start-enabled').count()).toBe(0);
  }
});

test('another camera goes on with new addresses', async () => {
  await play('zvCameras');
  await page.getByRole('button', { name: 'Switch camera' }).click();
  await page.getByRole('menuitemradio', { name: 'From the left' }).click();
  await page.locator('[aria-checked]:has-text("From the left")').waitFor();
  await page.waitForFunction(`document.querySelector('video').currentTime > 1`);
  await expireAddresses(page, pages.service, 'zvSampleVp9');
  // Jumps far ahead, so that the player needs media that it has hardly fetched yet.
  await page.evaluate(`document.querySelector('.html5-video-player').seekTo(40, true)`);
  await page.waitForFunction(`document.querySelector('video').currentTime > 40.3`);
  // `textContent` fails if several elements match, so this also shows that only one row is marked.
  expect(await page.locator('[aria-checked]').textContent()).toBe('From the left');
});
