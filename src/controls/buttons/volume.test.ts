/*
 * Tests the mute button and the volume panel together on a fake application: DOM events go in, and
 * volume, styles and accessible text are checked. Each test gets a new pair, with the panel in a
 * bar at a known left edge, so that pointer positions can be converted into volumes.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setMessages } from '../../base/page/message-table';
import { FakeApplication } from '../../player/app/fake-application';
import { defaultMessages } from '../../player/view/messages';
import '../controls.css';
import { makeFakeHost } from '../fake-host';
import { KeyCode } from '../keyboard/key-codes';
import { Tooltip } from '../progress/tooltip';
import './buttons.css';
import { MuteButton } from './mute-button';
import { VolumePanel } from './volume-panel';

const SLIDER_LEFT = 50;

let application: FakeApplication;
let host: ReturnType<typeof makeFakeHost>;
let button: MuteButton;
let panel: VolumePanel;
let bar: HTMLElement;

beforeEach(() => {
  setMessages(defaultMessages);
  localStorage.clear();
  sessionStorage.clear();
  application = new FakeApplication();
  host = makeFakeHost(application);
  // The tooltip's constructor takes the host, so it can only be added once the host exists.
  Object.assign(host, { tooltip: new Tooltip(host) });
  bar = document.createElement('div');
  bar.style.cssText = `position: absolute; left: ${SLIDER_LEFT}px`;
  button = new MuteButton(host);
  panel = new VolumePanel(host, bar);
  bar.appendChild(panel.element);
  // The bar has to be in the page: a drag starts by measuring the slider's left edge, and a
  // detached element would measure 0 instead of 50.
  document.body.replaceChildren(application.rootView.element, bar);
});

afterEach(() => {
  // Restores the real clock even if the test with fake timers fails halfway.
  vi.useRealTimers();
  panel.dispose();
  button.dispose();
  application.dispose();
});

/**
 * `x` counts from the slider's left edge. For 26, `clientX` is 76 and the panel computes 100 * 26
 * / 52 = 50.
 */
const slide = (type: string, x: number, target: EventTarget = document) =>
  target.dispatchEvent(new MouseEvent(type, { clientX: SLIDER_LEFT + x, bubbles: true, cancelable: true }));
/**
 * Returns false if the panel has handled the key, because it then cancels the event.
 */
const press = (keyCode: number) =>
  panel.element.dispatchEvent(new KeyboardEvent('keydown', { keyCode, cancelable: true } as KeyboardEventInit));
const getHandleX = () => panel.namedElements['zvp-volume-slider-handle'].style.left;
const getVolume = () => [host.api.getVolume(), host.api.isMuted()];
const isOpen = () => bar.classList.contains('zvp-volume-slider-active');

test('a drag down to 0 mutes, and keeps the volume for the next unmute', () => {
  host.api.setVolume(75);
  expect([getHandleX(), panel.element.getAttribute('aria-valuetext')]).toEqual(['30px', '75% volume']);
  const slider = panel.namedElements['zvp-volume-slider'];
  slide('mouseover', 39, slider);
  slide('mousedown', 39, slider);
  expect(isOpen()).toBe(true);
  slide('mousemove', 26);
  expect(getVolume()).toEqual([50, false]);
  // Left of the slider the computed volume is negative, and the drag has to end as one down to 0.
  slide('mousemove', -20);
  slide('mouseup', -20);
  expect([getVolume(), getHandleX(), isOpen()]).toEqual([[75, true], '0px', false]);
  expect([button.element.title, panel.element.getAttribute('aria-valuetext')]).toEqual(['Unmute', '75% volume muted']);
  button.element.click();
  expect([getVolume(), getHandleX()]).toEqual([[75, false], '30px']);
});

test.each([
  { key: KeyCode.Right, from: [40, true], to: [45, false] },
  { key: KeyCode.Left, from: [3, false], to: [3, true] },
  { key: KeyCode.Home, from: [40, false], to: [40, true] },
  { key: KeyCode.End, from: [40, false], to: [100, false] },
  { key: KeyCode.Up, from: [40, false], to: [40, false], isLeft: true },
])('key $key changes $from to $to', ({ key, from: [volume, muted], to, isLeft = false }) => {
  application.volume.setVolumeState({ volume: volume as number, muted: muted as boolean });
  // The key is pressed before the volume is read, as array elements are evaluated in order. Left
  // at volume 3 gives -2, which mutes and leaves the 3 in place.
  expect([press(key), getVolume()]).toEqual([isLeft, to]);
});

test('the wheel turns the volume while the panel is open', () => {
  host.api.setVolume(50);
  const turn = (options: WheelEventInit) => panel.element.dispatchEvent(new WheelEvent('wheel', options));
  // The panel listens to the wheel only while it is open, so this turn has no effect.
  turn({ deltaY: -30 });
  expect(getVolume()).toEqual([50, false]);
  panel.setVolumeHover(true);
  // In pixel mode a tenth of the distance counts: 4 / 10 raises 50 to 50.4.
  turn({ deltaY: -4 });
  expect(getVolume()).toEqual([50.4, false]);
  // In line mode only the direction counts, so 3 lines down take off a full step of 10.
  turn({ deltaY: 3, deltaMode: WheelEvent.DOM_DELTA_LINE });
  expect(getVolume()).toEqual([40.4, false]);
});

test('the speaker crosses itself out, and loses its outer wave at low volume', () => {
  vi.useFakeTimers();
  const speaker = button.element.querySelector('.zvp-svg-volume-animation-speaker')!;
  const slash = button.element.querySelector<HTMLElement>('.zvp-svg-volume-animation-hider')!;
  // Counts the arc commands in the speaker's path: 3 with the outer wave, 1 without it.
  const getShape = () => [speaker.getAttribute('d')!.split('A').length - 1, slash.style.display];
  host.api.setVolume(80);
  // 300 ms is longer than the icon's animation of 250 ms, so the final shape is reached.
  vi.advanceTimersByTime(300);
  expect(getShape()).toEqual([3, 'none']);
  host.api.mute();
  vi.advanceTimersByTime(300);
  expect(getShape()).toEqual([3, '']);
  host.api.unMute();
  host.api.setVolume(30);
  vi.advanceTimersByTime(300);
  expect(getShape()).toEqual([1, 'none']);
});
