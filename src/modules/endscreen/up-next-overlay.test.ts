/*
 * Checks the overlay's countdown with fake timers and a fake application, so that ten seconds pass
 * at once and nothing real is loaded. A spy takes the place of `nextVideo`, and its calls show
 * whether and how the overlay asked for the next video. The ring's dash offset serves as the
 * measure of progress: -211 is an empty ring, -422 a full one.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { PlayerTypes } from '../../base/values/player-numbers';
import { PlayerModuleApi } from '../../player/api/module-api';
import { FakeApplication } from '../../player/app/fake-application';
import { VideoData } from '../../videodata/video-data';
import { UpNextOverlay } from './up-next-overlay';

let application: FakeApplication;
let api: PlayerModuleApi;
let overlay: UpNextOverlay;
let nextVideo: ReturnType<typeof vi.spyOn>;

/**
 * The fake timers come first, because the overlay's clock and timers have to follow
 * `advanceTimersByTime` from the start.
 */
function create(args = {}): void {
  vi.useFakeTimers();
  application = new FakeApplication(args);
  api = new PlayerModuleApi(application);
  nextVideo = vi.spyOn(api, 'nextVideo').mockImplementation(() => {});
  overlay = new UpNextOverlay(api);
  overlay.setUpNextSuggestion(new VideoData({ video_id: 'next', title: 'Next one' }));
}

beforeEach(() => create());

afterEach(() => {
  overlay.dispose();
  application.dispose();
  vi.useRealTimers();
});

const getRingOffset = () => Number(overlay.namedElements['zvp-svg-autoplay-ring'].getAttribute('stroke-dashoffset'));

test('counts down once, then asks once for the next video', () => {
  overlay.startAutoplayCountdown();
  vi.advanceTimersByTime(5000);
  // Half of the 10,000 ms gives -211 * 1.5 = -316.5. The precision of -1 allows a difference of
  // nearly 5, since the ring is redrawn in steps.
  expect(getRingOffset()).toBeCloseTo(-316.5, -1);
  // A second start must not begin anew. If it did, the countdown would end at 15,000 ms, and the
  // 14,900 ms that pass in this test wouldn't reach its end.
  overlay.startAutoplayCountdown();
  vi.advanceTimersByTime(4900);
  expect(nextVideo).not.toHaveBeenCalled();
  vi.advanceTimersByTime(5000);
  expect(nextVideo.mock.calls).toEqual([[false, true]]);
  expect(overlay.isCountdownRunning()).toBe(false);
  expect(application.takeRaised('onAutonavCoundownStarted')).toEqual([[10_000]]);
});

test('a pause empties the ring, and nothing follows', () => {
  overlay.startAutoplayCountdown(1000);
  vi.advanceTimersByTime(500);
  overlay.pauseAutoplayCountdown();
  vi.advanceTimersByTime(5000);
  expect([getRingOffset(), nextVideo.mock.calls.length]).toEqual([-211, 0]);
});

test('a second screen shows its countdown here, and starts the next video itself', () => {
  // The overlay was created before this mock, so it learns of the second screen's video from the
  // events below.
  vi.spyOn(api, 'getPresentingPlayerType').mockReturnValue(PlayerTypes.Remote);
  application.events.raiseInternalEvent('qrxautoplayupnext', new VideoData({ video_id: 'other', title: 'Other one' }));
  application.events.raiseInternalEvent('qrxnowautoplaying', 1000);
  // Three times the duration: the ring stays full at -422 instead of running on.
  vi.advanceTimersByTime(3000);
  expect([overlay.visible, getRingOffset(), nextVideo.mock.calls.length]).toEqual([true, -422, 0]);
  expect(overlay.element.textContent).toContain('Other one');
  application.events.raiseInternalEvent('qrxautoplaycanceled');
  expect([overlay.visible, overlay.isCountdownRunning()]).toEqual([false, false]);
});

test.each([
  ['default', false, 0],
  ['granted', false, 1],
  ['granted', true, 0],
])('with the permission "%s" and the page’s focus %s, %i notifications open', (permission, hasFocus, count) => {
  // The flag has to be set when the application is created, so the instances from `beforeEach` are
  // replaced.
  overlay.dispose();
  application.dispose();
  create({ fflags: 'autonav_notifications=true' });
  const opened: string[] = [];
  const close = vi.fn();
  class FakeNotification extends EventTarget {
    static permission = permission;
    static requestPermission = vi.fn();
    constructor(_title: string, { body }: NotificationOptions) {
      super();
      opened.push(body!);
    }
    close = close;
  }
  vi.stubGlobal('Notification', FakeNotification);
  vi.spyOn(document, 'hasFocus').mockReturnValue(hasFocus);
  overlay.autoplayNextVideo(true);
  expect(opened).toEqual(Array(count).fill('Next one'));
  expect(nextVideo).toHaveBeenCalledTimes(1);
  // The overlay is removed when the next video loads. The notification stays.
  overlay.dispose();
  expect(close).not.toHaveBeenCalled();
  vi.advanceTimersByTime(5000);
  expect(close).toHaveBeenCalledTimes(count);
  vi.unstubAllGlobals();
});
