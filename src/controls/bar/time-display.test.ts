/*
 * Checks what `TimeDisplay` writes, at which widths it shows up, and how the badge of a live
 * stream behaves. Each test gets a new display on a fake application, whose progress comes from
 * the shared object `progress`. Seeking and playing are mocked, so a click on the badge is only
 * recorded.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setMessages } from '../../base/page/message-table';
import type { ProgressState } from '../../player/api/progress-state';
import { FakeApplication } from '../../player/app/fake-application';
import { PlayerState, StateFlag } from '../../player/state/player-state';
import { defaultMessages } from '../../player/view/messages';
import { makeFakeHost } from '../fake-host';
import { Tooltip } from '../progress/tooltip';
import { TimeDisplay } from './time-display';

let application: FakeApplication;
let host: ReturnType<typeof makeFakeHost>;
let display: TimeDisplay;
let badge: HTMLButtonElement;
/**
 * 3725 seconds are 1 hour, 2 minutes and 5 seconds, hence "1:02:05". The mock copies this object
 * at each call, so a test can change a field and then update the display. Such a change lasts for
 * the tests after it.
 */
const progress = { current: 65, duration: 3725, isPeggedToLive: false };

beforeEach(() => {
  setMessages(defaultMessages);
  application = new FakeApplication();
  host = makeFakeHost(application);
  // The tooltip takes the host itself, so it can be added only when the host exists.
  Object.assign(host, { tooltip: new Tooltip(host) });
  vi.spyOn(host.api, 'getProgressState').mockImplementation(() => ({ ...progress }) as ProgressState);
  vi.spyOn(host.api, 'seekTo').mockImplementation(() => {});
  vi.spyOn(host.api, 'playVideo').mockImplementation(() => {});
  display = new TimeDisplay(host);
  badge = display.element.querySelector('button')!;
});

afterEach(() => {
  display.dispose();
  application.dispose();
});

test('the times are written when they change', () => {
  expect(display.element.textContent).toMatch(/^1:05 \/ 1:02:05/);
  const text = display.element.querySelector('.zvp-time-current')!.firstChild;
  display.updateTimeDisplay();
  // The same text node is still there, so the second update has not written the unchanged time
  // again.
  expect(display.element.querySelector('.zvp-time-current')!.firstChild).toBe(text);
});

test.each([
  { width: 349, isVisible: false, makesRoom: false },
  { width: 399, isVisible: true, makesRoom: true },
  { width: 400, isVisible: true, makesRoom: false },
])('in a player $width pixels wide', ({ width, isVisible, makesRoom }) => {
  application.events.raiseInternalEvent('appresize', { width, height: 200 });
  const { classList } = display.element;
  expect([display.visible, classList.contains('zvp-time-display-allow-autohide')]).toEqual([isVisible, makesRoom]);
});

test('the badge of a live stream leads back to its head', () => {
  const videoData = application.players.getVideoData();
  videoData.isLivePlayback = true;
  application.events.raiseInternalEvent('videodatachange', 'newdata', videoData);
  // The stream hasn't started yet, so there is no position to show.
  expect(display.visible).toBe(false);
  application.players.mainPlayer.states.state = new PlayerState(StateFlag.Playing);
  // Setting the state directly fires no event, so the display must be updated by hand.
  display.updateTimeDisplay();
  expect([display.visible, badge.disabled, badge.title]).toEqual([true, false, 'Skip ahead to live broadcast.']);
  badge.click();
  expect(host.api.seekTo).toHaveBeenCalledWith(Number.POSITIVE_INFINITY);
  expect(host.api.playVideo).toHaveBeenCalled();
  progress.isPeggedToLive = true;
  display.updateTimeDisplay();
  expect([badge.disabled, badge.hasAttribute('title')]).toEqual([true, false]);
});
