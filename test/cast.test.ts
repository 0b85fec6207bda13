import type { Page } from 'playwright';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import { installCastSender } from './fixtures/cast-sender';
import { type LocalPages, openLocalPages } from './local-pages';

let pages: LocalPages;
let page: Page;

beforeAll(async () => {
  pages = await openLocalPages();
});
afterAll(() => pages?.close());
afterEach(() => page.close());

/** Calls a method of the player's element. */
const command = <Result = unknown>(text: string) =>
  page.evaluate<Result>(`document.querySelector('.html5-video-player').${text}`);
const viewer = (text: string) => page.evaluate(`castViewer.${text}`);
const isCasting = async () => (await page.locator('.zvp-remote-button-active').count()) > 0;
const getTv = async (key: string) => (await fetch(`${pages.service.origin}/tv/${key}?status`)).json();
const playsHere = () => page.evaluate(() => !document.querySelector('video')!.paused);
const castButton = () => page.getByRole('button', { name: 'Play on TV' });
/** Clicks by an event, not by the mouse: on a busy machine, the bars could hide before the mouse has clicked. */
const openPicker = () => castButton().dispatchEvent('click');

beforeEach(async () => {
  page = await pages.browser.newPage({ viewport: { width: 640, height: 360 } });
  await page.addInitScript(installCastSender);
  await page.goto(`${pages.service.origin}/embed/zvSampleAll?autoplay=1&start=20`);
  await page.waitForFunction(`document.querySelector('video')?.currentTime > 20.5`);
  // Slows the video down, so that it doesn't end before a busy machine has chosen its devices.
  await command('setPlaybackRate(0.25)');
  // Moves the mouse until the controls appear. Before the first picture, they don't notice movements.
  let x = 300;
  await expect.poll(() => page.mouse.move(x++, 180).then(() => castButton().isVisible())).toBe(true);
});

test('a device is picked in the platform’s list, and plays here again once it is lost', async () => {
  await command('focus()');
  await openPicker();
  await expect.poll(() => viewer('pickerCount')).toBe(1);
  await viewer('cancel()');
  await openPicker();
  await expect.poll(() => viewer('pickerCount')).toBe(2);
  // Picks a device whose app doesn't report its screen. The device can't be used, but the next attempt must work.
  await page.evaluate(`new Promise((resolve) => {
    zvPubsubPubsubInstance.subscribe('zv-remote-cast2-session-change', resolve);
    castViewer.screenId = undefined;
    castViewer.pick('cast');
  })`);
  expect([await playsHere(), await isCasting()]).toEqual([true, false]);

  await viewer("screenId = 'screen-living-room'");
  await viewer("pick('cast')");
  await expect.poll(() => getTv('living-room')).toMatchObject({ state: 'Playing', videoId: 'zvSampleAll' });
  await expect.poll(isCasting).toBe(true);
  expect([await playsHere(), (await getTv('living-room')).time > 20]).toEqual([false, true]);
  await command('seekTo(40, true)');
  await expect.poll(async () => (await getTv('living-room')).time).toBeGreaterThan(39);
  await expect.poll(() => command('getCurrentTime()')).toBeGreaterThan(40);

  // Makes the player update its list of screens, as it does now and then. Playback on the TV must not stop.
  await page.evaluate("zvPubsubPubsubInstance.publish('zv-remote-receiver-availability-change')");
  await page.waitForTimeout(100);
  expect([await isCasting(), (await getTv('living-room')).state]).toEqual([true, 'Playing']);

  await viewer('lose()');
  await expect.poll(isCasting).toBe(false);
  await command('playVideo()');
  await expect.poll(playsHere).toBe(true);
  expect(await command('getCurrentTime()')).toBeGreaterThan(39);
});

test('a device of the local network is launched with the video; the next pick takes it over', async () => {
  await viewer("pick('dial')");
  await expect.poll(() => getTv('bedroom')).toMatchObject({ state: 'Playing', videoId: 'zvSampleAll' });
  expect(await viewer('launchData')).toMatch(/^pairingCode=.{10,}&theme=cl&v=zvSampleAll&t=2\d/);
  await expect.poll(isCasting).toBe(true);

  await viewer("pick('cast')");
  await expect.poll(() => getTv('bedroom')).toMatchObject({ isOn: false });
  await expect.poll(() => getTv('living-room')).toMatchObject({ state: 'Playing', remotes: ['Desktop'] });
  expect([await isCasting(), await playsHere()]).toEqual([true, false]);
});
