/*
 * Checks when the poster lies over the picture and which image it loads, by feeding states, sizes
 * and events to a fake application. `create` fills the two shared variables, and the hook after
 * each test disposes of them. The overlay answers events through a timer of 0 ms and fades for 250
 * ms, so the tests advance a fake clock: by 0 ms to see an immediate change, by 300 ms to see the
 * end of a fade.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { PlayerModuleApi } from '../../player/api/module-api';
import { FakeApplication } from '../../player/app/fake-application';
import type { ModuleSlots } from '../../player/modules/module-types';
import { PlayerState, StateFlag } from '../../player/state/player-state';
import { CuedThumbnailOverlay } from './cued-overlay';

const { Buffering, Ended, Paused, PausedByPage, Playing, Unstarted } = StateFlag;
const THUMBNAILS = { iurlmaxres: 'maxresdefault', iurlhq720: 'hq720', iurlsd: 'sddefault' };

let application: FakeApplication;
let overlay: CuedThumbnailOverlay;

/**
 * The size is set before the overlay is built, because the overlay's constructor already chooses
 * an image for it.
 */
function create(args: Record<string, string> = {}, size = {}): void {
  application = new FakeApplication({ video_id: 'abc', ...args });
  application.loading.cueVideoFromVars({ video_id: 'abc', length_seconds: '65', ...args });
  Object.assign(application.size, size);
  overlay = new CuedThumbnailOverlay(new PlayerModuleApi(application));
  document.body.append(overlay.element);
}

function setState(flags: number): void {
  application.players.mainPlayer.states.setPlayerState(new PlayerState(flags));
}

const getImage = () =>
  overlay.element.querySelector<HTMLElement>('.zvp-cued-thumbnail-overlay-image')!.style.backgroundImage;

beforeEach(() => {
  vi.useFakeTimers();
});

// Disposes while the fake clock is still installed, so that timers are cleared on the clock that
// started them.
afterEach(() => {
  overlay.dispose();
  application.dispose();
  vi.useRealTimers();
});

// The second expected value is true in each row: hiding the poster doesn't clear its image.
test.each([
  ['waits for the viewer', Unstarted, true],
  ['starts', Unstarted | Playing | Buffering, false],
  ['plays', Playing, false],
  ['is paused', Paused, false],
  ['was paused by the page', Paused | PausedByPage, true],
  ['has ended', Playing | Paused | Ended, true],
])('a video that %s has its poster over it: %s, %s', (_name, flags, isShown) => {
  create();
  setState(Playing);
  setState(flags);
  vi.advanceTimersByTime(300);
  expect([overlay.visible, getImage() !== '']).toEqual([isShown, true]);
});

test('the poster leaves a moving picture at once, and fades while it is awaited', () => {
  create();
  vi.advanceTimersByTime(10);
  // The buffering flag lets the poster fade. After 200 of 250 ms it is still visible, but already
  // hidden from screen readers.
  setState(Playing | Buffering | Unstarted);
  vi.advanceTimersByTime(200);
  expect([overlay.visible, overlay.element.getAttribute('aria-hidden')]).toEqual([true, 'true']);
  setState(Playing);
  vi.advanceTimersByTime(0);
  expect(overlay.visible).toBe(false);
});

test('an end screen that comes late takes the place of the poster', () => {
  create();
  setState(Playing | Ended);
  vi.advanceTimersByTime(300);
  expect(overlay.visible).toBe(true);
  // The poster gives way only once a module says that it handles the end. The event then makes the
  // visible overlay check again.
  application.slots.endscreen = { willHandleVideoEnd: () => true } as ModuleSlots['endscreen'];
  application.raise('endscreenshown');
  vi.advanceTimersByTime(0);
  expect(overlay.visible).toBe(false);
});

test('a video that starts by itself asks for no poster', () => {
  create();
  // The first overlay saw an unstarted video and has an image, so a second one is built after the
  // start.
  overlay.dispose();
  setState(Playing | Buffering | Unstarted);
  overlay = new CuedThumbnailOverlay(new PlayerModuleApi(application));
  vi.advanceTimersByTime(300);
  expect([overlay.visible, getImage()]).toEqual([false, '']);
});

test.each<[width: number, height: number, ratio: number, thumbnails: Record<string, string>, name: string]>([
  [1280, 720, 2, THUMBNAILS, 'maxresdefault'],
  [1280, 720, 1, { iurlhq720: 'hq720', iurlsd: 'sddefault' }, 'hq720'],
  [1280, 720, 1, {}, 'hqdefault'],
  [640, 360, 1, THUMBNAILS, 'sddefault'],
  [300, 170, 1, THUMBNAILS, 'mqdefault'],
  [100, 60, 1, THUMBNAILS, 'default'],
])('a player of %d by %d pixels at ratio %d finds an image that is sharp', (width, height, ratio, thumbnails, name) => {
  vi.stubGlobal('devicePixelRatio', ratio);
  const args = Object.entries(thumbnails).map(([key, file]) => [key, `https://i.zuvioimages.com/vi/abc/${file}.jpg`]);
  create(Object.fromEntries(args), { width, height });
  expect(getImage()).toContain(`/${name}.jpg`);
  vi.unstubAllGlobals();
});

test('a player that grows gets a sharper image over the one that it has', () => {
  create({}, { width: 320, height: 180 });
  const former = getImage();
  Object.assign(application.size, { width: 640, height: 360 });
  application.events.raiseInternalEvent('appresize', application.size);
  vi.advanceTimersByTime(0);
  // The first background layer is painted on top, so the former image stays visible below until
  // the sharper one has loaded.
  expect(getImage()).toBe(`${former.replace('mqdefault', 'hqdefault')}, ${former}`);
});

test('who starts the video by keyboard goes on with the keyboard', () => {
  create();
  const player = document.body.appendChild(document.createElement('div'));
  // Without a tab index, a `div` can't take the focus.
  player.tabIndex = -1;
  player.append(overlay.element);
  overlay.element.querySelector('button')!.focus();
  setState(Playing);
  vi.advanceTimersByTime(0);
  expect(document.activeElement).toBe(player);
});
