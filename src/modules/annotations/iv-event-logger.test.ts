/*
 * Checks what the logger sends and when it lets a waiting link go on. Each test gets a new logger
 * on a fake application, whose `logEvent` is replaced: records land in `events`, and nothing
 * counts as sent until a test calls `endEvent`. Fake timers stand in for the one-second limit, so
 * no test really waits.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { PlayerModuleApi } from '../../player/api/module-api';
import { FakeApplication } from '../../player/app/fake-application';
import { VideoData } from '../../videodata/video-data';
import { IvEventLogger } from './iv-event-logger';

let application: FakeApplication;
let logger: IvEventLogger;
let events: Record<string, unknown>[];
/** Simulates that the player's own report has been sent. */
let endEvent: () => void;

beforeEach(() => {
  vi.useFakeTimers();
  application = new FakeApplication();
  events = [];
  const { diagnostics } = application.players.mainPlayer;
  // Keeps only the latest record's `onSent`, so `endEvent` must be called after the click under
  // test.
  vi.spyOn(diagnostics, 'logEvent').mockImplementation((record, onSent) => {
    events.push(record);
    endEvent = () => onSent?.();
  });
  logger = new IvEventLogger(new PlayerModuleApi(application));
});

afterEach(() => {
  application.dispose();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

test('a click tells when the element was shown', () => {
  logger.logAnnotationShown('a-id=x%20y&link=z');
  const shownTime = events[0]['p-time'];
  logger.logAnnotationClicked('a-id=x%20y&link=z');
  logger.logAnnotationClicked('a-id=other&text=50%');
  // `link` makes the first event 2 instead of 7. Shown times are found by the whole log data
  // string, so `a-id=other`, never shown, gets an empty `i-time`.
  expect(events).toMatchObject([
    { 'iv-event': 2, 'a-id': 'x%20y' },
    { 'iv-event': 3, 'i-time': shownTime },
    { 'iv-event': 3, 'a-id': 'other', 'i-time': '' },
  ]);
});

test.each([
  ['when all is sent', (): void => endEvent()],
  ['after a second', () => void vi.advanceTimersByTime(1000)],
])('whoever waits for the reports goes on once, %s', (_when, finish) => {
  const callback = vi.fn();
  // This player sends no "engage" pings, so the callback waits only for the player's own report.
  logger.logAnnotationClicked('a-id=x', callback, {}, [], 5);
  expect(callback).not.toHaveBeenCalled();
  finish();
  // Now the other trigger follows, the limit or the sent report, and must not run the callback
  // again.
  vi.advanceTimersByTime(2000);
  endEvent();
  expect(callback).toHaveBeenCalledTimes(1);
});

// Empty log data run the callback at once. With `%zz` the report never ends here, so only the
// limit releases it.
test.each(['', 'a-id=%zz'])('log data %j don’t hold a link back', (logData) => {
  const callback = vi.fn();
  logger.logAnnotationClicked(logData, callback);
  vi.advanceTimersByTime(1000);
  expect(callback).toHaveBeenCalledTimes(1);
});

test('a promotion’s success is counted at trusted addresses only', () => {
  const images: { src?: string }[] = [];
  vi.stubGlobal(
    'Image',
    class {
      constructor() {
        images.push(this);
      }
    },
  );
  const url = 'https://www.zuvio.com/sitead/conversion?id=[ANNOTATION_ID]';
  application.players.mainPlayer.videoData = new VideoData({
    cta_conversion_urls: { cta_annotation_shown: url, cta_annotation_closed: 'https://elsewhere.example/' },
  });
  // Type 30 marks a promotion. Closing it adds no image, because that address has another host.
  logger.logAnnotationShown('a-id=x1&a-type=30');
  logger.logAnnotationClosed('a-id=x1&a-type=30');
  expect(images.map(({ src }) => src)).toEqual([url.replace('[ANNOTATION_ID]', 'x1')]);
});
