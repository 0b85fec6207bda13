/*
 * Checks where the view puts the video and which size, controls and events result. Each test
 * builds a view around a fake application and a video element without media, then changes states
 * or raises events and measures the outcome. The measurements need a real layout with the player's
 * style sheet, so a browser must run them. `view` and `application` are shared variables that
 * `createView` fills and `afterEach` disposes of.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { PlayerArgs } from '../../videodata/argument-parsers';
import { VideoData } from '../../videodata/video-data';
import { FakeApplication } from '../app/fake-application';
import { PlayerState, StateFlag } from '../state/player-state';
import { EmbedVisibilityObserver } from './embed-visibility';
import { PlayerRootElement } from './root-element';
import './player.css';

let application: FakeApplication;
let view: PlayerRootElement;

afterEach(() => {
  // The view goes first, because it unsubscribes from the application's events. One test has
  // already disposed of its view, so a second call must do no harm.
  view.dispose();
  application.dispose();
  document.body.innerHTML = '';
  vi.restoreAllMocks();
});

/** Creates a player of 640 x 360 whose video has this size. */
function createView(args: PlayerArgs = {}, videoWidth = 1920, videoHeight = 1080) {
  application = new FakeApplication({ ps: 'torvik', ...args });
  view = new PlayerRootElement(application);
  const place = document.createElement('div');
  place.style.cssText = 'width: 640px; height: 360px';
  place.appendChild(view.element);
  document.body.appendChild(place);
  const video = document.createElement('video');
  video.className = 'html5-main-video';
  // The element's own sizes are read-only getters and 0 without media, so properties on the object
  // itself hide them.
  Object.defineProperties(video, { videoWidth: { value: videoWidth }, videoHeight: { value: videoHeight } });
  view.attachVideoElement(video);
  return { place, video };
}

function play() {
  application.states.setAppState(3);
  application.players.mainPlayer.states.setPlayerState(new PlayerState(StateFlag.Playing));
}

/**
 * Measures relative to the player, so the player's place in the page doesn't matter.
 */
function getPlace(element: Element) {
  const { left, top, width, height } = element.getBoundingClientRect();
  const origin = view.element.getBoundingClientRect();
  return [left - origin.left, top - origin.top, width, height].map(Math.round);
}

test('the video waits out of sight, then fills the player as far as its shape allows', () => {
  const { place, video } = createView({ use_native_controls: '0' }, 640, 480);
  // Out of sight means moved up by the player's full height.
  expect(getPlace(video)).toEqual([0, -360, 640, 360]);
  play();
  // A 4:3 picture at height 360 is 480 wide, which leaves (640 - 480) / 2 = 80 at each side. At a
  // width of 1000 it is (1000 - 480) / 2 = 260.
  expect(getPlace(video)).toEqual([80, 0, 480, 360]);
  place.style.width = '1000px';
  view.updatePlayerSize();
  expect(getPlace(video)).toEqual([260, 0, 480, 360]);
  expect(application.takeRaised('resize').pop()).toEqual([{ width: 1000, height: 360 }]);
  // Outside the page the element measures 0 x 0, and `updatePlayerSize` stops before it raises an
  // event.
  place.remove();
  view.updatePlayerSize();
  expect(application.takeRaised('resize')).toEqual([]);
});

test('after the end the last picture stays until there are controls to show something else', () => {
  const { video } = createView();
  view.keepsLastPicture = true;
  play();
  application.players.mainPlayer.states.setPlayerState(new PlayerState(StateFlag.Ended));
  expect(getPlace(video)[1]).toBe(0);
  view.keepsLastPicture = false;
  // `keepsLastPicture` is a plain field, so a change has no effect until the next layout.
  view.updatePlayerSize();
  expect(getPlace(video)[1]).toBe(-360);
});

test.each([
  ['only when it changes, once the picture fills it', window.innerWidth, window.innerHeight, 0],
  ['at every layout, while there are bars', 1000, 100, 1],
])('an embedded player tells of its size %s', (_name, videoWidth, videoHeight, repeated) => {
  createView({ is_embed: '1' }, videoWidth, videoHeight);
  play();
  expect(application.takeRaised('resize')).toHaveLength(1);
  view.updatePlayerSize();
  expect(application.takeRaised('resize')).toHaveLength(repeated);
});

test('a video can ask for a shape and a background', () => {
  const { video } = createView({ use_native_controls: '0' }, 640, 480);
  play();
  const show = (keywords: string) =>
    application.events.raiseInternalEvent('videodatachange', 'newdata', new VideoData({ keywords, is_dni: '1' }), 1);
  show('zv:stretch=16:9,zv:bgcolor=#ff0000');
  expect(getPlace(video)).toEqual([0, 0, 640, 360]);
  expect(view.computeVideoContentRect()).toEqual({ left: 0, top: 0, width: 640, height: 360 });
  expect(video.parentElement!.style.backgroundColor).toBe('rgb(255, 0, 0)');
  expect(view.element.classList.contains('zvp-dni')).toBe(true);
  // Cropping to 16:9 lets the 4:3 picture fill the width: 640 wide makes it 480 high, and the
  // surplus of 120 is split, so the top is at -60. The `url(x)` isn't a colour, so the earlier red
  // must be gone too.
  show('zv:crop=16:9,zv:bgcolor=url(x)');
  expect(getPlace(video)).toEqual([0, -60, 640, 480]);
  expect(video.parentElement!.style.backgroundColor).toBe('');
});

test('native controls show only with the picture, and not while an ad or muted autoplay needs it', () => {
  const { video } = createView({ use_native_controls: '1' });
  expect([video.controls, video.tabIndex]).toEqual([false, -1]);
  // Without native controls, focus on the video is passed on to the player.
  video.focus();
  expect(document.activeElement).toBe(view.element);
  play();
  expect([video.controls, video.tabIndex]).toEqual([true, 0]);
  application.volume.setMutedAutoplay(true);
  expect(video.controls).toBe(false);
  application.volume.setMutedAutoplay(false);
  view.nativeControlsSuppressed = true;
  view.updateNativeControls();
  expect(video.controls).toBe(false);
});

test.each<[string, PlayerArgs, number, (() => void)?]>([
  ['its element', {}, 640],
  ['the size that the host set', {}, 400, () => Object.assign(view.internalSize, { width: 400, height: 300 })],
  ['the window, when it fills one', { is_embed: '1' }, window.innerWidth],
  ['the layout of the watch page', { ps: '' }, matchMedia('(max-width: 656px)').matches ? 426 : 640],
  ['its element in a wide layout', { ps: '' }, 640, () => Object.assign(application, { widescreen: true })],
])('the player has the size of %s', (_name, args, width, change) => {
  createView(args);
  change?.();
  expect(view.computePlayerSize().width).toBe(width);
});

test('layers keep their order', () => {
  createView();
  // The video container is already there in layer 0. `e` goes behind it and `f` directly in front
  // of it, while `c` follows `a` because it is newer in the same layer.
  for (const [name, layer] of Object.entries({ a: 4, b: 9, c: 4, d: 10, e: -1, f: 0 })) {
    const element = document.createElement('i');
    element.textContent = name;
    view.insertIntoPlayerLayer(element, layer);
  }
  expect(view.element.textContent).toBe('efacbd');
  expect(view.element.children[1].className).toBe('html5-video-container');
});

test('a disposed view gives the video element back and hears nothing more', () => {
  const { video } = createView();
  view.dispose();
  expect([video.parentNode, view.element.parentNode]).toEqual([null, null]);
  // The picture would move to the top if the view still listened.
  play();
  expect(video.style.top).toBe('-360px');
});

test('the share inside the viewport is known', async () => {
  const { place } = createView();
  // With 90 of its 360 pixels above the viewport, 270 / 360 = 0.75 of the element is visible.
  // Reports arrive asynchronously, hence the waiting.
  place.style.cssText += '; position: fixed; top: -90px; left: 0; width: 100px';
  const observer = new EmbedVisibilityObserver(place);
  await vi.waitFor(() => expect(observer.lastRatio).toBeCloseTo(0.75));
  observer.dispose();
  expect(observer.lastRatio).toBeNull();
});
