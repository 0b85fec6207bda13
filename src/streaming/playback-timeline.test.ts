/*
 * Drives a PlaybackTimeline against a fake element, loader and video under a fake clock. It checks
 * which events the timeline publishes, where it sends the loader and where it moves the element.
 * The shared set-up wires these together and records the events in order. Seeks begin with
 * startSeek or with an event of the element. Where a test follows one to its end, it raises
 * 'seeked' and then lets the pending promise callbacks run.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { EventPublisher } from '../base/events/event-publisher';
import type { MediaElement } from '../media/element/media-element';
import { createTimeRanges } from '../media/time-ranges';
import { PlaybackTimeline } from './playback-timeline';
import type { ResolvablePromise } from './resolvable-promise';
import type { StreamingPlayerConfig, StreamingVideoData } from './streaming-host';

class FakeElement extends EventTarget {
  time = 0;
  readyState = 4;
  seekableEnd = 60;
  getCurrentTime = () => this.time;
  getReadyState = () => this.readyState;
  getSeekable = () => createTimeRanges([0], [this.seekableEnd]);
  getDebugInfo = () => ({ vct: String(this.time) });
  setCurrentTime(time: number) {
    this.time = time;
    // Raised from a timer because a real element reports 'seeking' only after the assignment has
    // returned.
    setTimeout(() => this.raise('seeking'));
  }
  raise(type: string) {
    this.dispatchEvent(new Event(type));
  }
}

class FakeLoader extends EventPublisher {
  pendingHeadSeek: ResolvablePromise<number> | null = null;
  timestampOffset = Number.NaN;
  seeks: number[] = [];
  seekToLiveHead = () => 500.1;
  getLoaderDebugInfo = () => ({ lct: '1' });
  seek(time: number) {
    this.seeks.push(time);
    return Promise.resolve(time);
  }
}

function setUp(video: Partial<StreamingVideoData> = {}) {
  const videoData = Object.assign(new EventPublisher(), {
    getDuration: () => 60,
    getSeekableStart: () => 0,
    formatSet: { isAdaptive: (): boolean => true },
    isManifestless: () => false,
    isLiveWithDvr: () => false,
    ...video,
  }) as unknown as StreamingVideoData & EventPublisher;
  // With all experiments off, the timeline doesn't follow the loader's 'timestamp' events. So
  // elementOffset stays as a test sets it and doesn't become the loader's NaN.
  const config = { experiments: { isEnabled: () => false } } as unknown as StreamingPlayerConfig;
  const timeline = new PlaybackTimeline(videoData, config);
  const element = new FakeElement();
  const loader = new FakeLoader();
  const events: unknown[][] = [];
  for (const name of ['seekto', 'seekstart', 'seekend', 'ended', 'ctmp'] as const) {
    timeline.subscribe(name, (...args: unknown[]) => events.push([name, ...args]));
  }
  timeline.setTimelineLoader(loader);
  timeline.setTimelineMediaElement(element as unknown as MediaElement);
  return { timeline, element, loader, events };
}

/**
 * Runs the timers that are due now and the promise callbacks. Without it, neither 'seeking' nor
 * 'seekend' would have happened yet.
 */
const settle = () => vi.advanceTimersByTimeAsync(0);

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => vi.useRealTimers());

test('a seek moves the loader, then the element, and ends with it', async () => {
  const { timeline, element, loader, events } = setUp();
  timeline.startSeek(30);
  // A repeated seek to the target under way returns early, which is why one 'seekto' and one
  // loader seek are expected.
  timeline.startSeek(30);
  expect([timeline.getCurrentTime(), loader.seeks, element.time]).toEqual([30, [30], 30]);
  await settle();
  element.raise('seeked');
  await settle();
  expect(events).toEqual([['seekto', 30, true], ['seekstart'], ['seekend']]);
  element.time = 31;
  expect(timeline.getCurrentTime()).toBe(31);
});

// The end is 60, so targets from 59.9 on count as the end: 59.95 is announced as it is, then the
// element goes to 60 and 'ended' follows. Infinity is clamped to 60, as this video is neither live
// nor without a manifest.
test.each([
  [59.95, 59.95, 60],
  [90, 60, 60],
  [Number.POSITIVE_INFINITY, 60, 60],
  [-5, 0, 0],
])('a seek to %f goes to %f and leaves the element at %f', async (time, target, elementTime) => {
  const { timeline, element, events } = setUp();
  // Away from 0, so that the seek to -5 has to move the element.
  element.time = 5;
  timeline.startSeek(time);
  await settle();
  expect([events[0], element.time]).toEqual([['seekto', target, true], elementTime]);
  expect(events.filter(([name]) => name === 'ended')).toHaveLength(target > 0 ? 1 : 0);
});

test('a seek while dragging is only announced until it is due', () => {
  const { timeline, loader } = setUp();
  timeline.startSeek(10, false);
  // Replaces the target 10, which had no delay and so never reaches the loader.
  timeline.startSeek(20, false, false, 250);
  expect([timeline.getCurrentTime(), loader.seeks]).toEqual([20, []]);
  vi.advanceTimersByTime(250);
  expect(loader.seeks).toEqual([20]);
});

test('an element that can not seek yet is asked again as data arrives; a seek that hangs is reported once', () => {
  const { timeline, element, events } = setUp();
  element.seekableEnd = 10;
  timeline.startSeek(30);
  expect(element.time).toBe(0);
  // Three times the timeout, yet one report: the timer fires once and leaves the seek pending, so
  // that later data can still complete it.
  vi.advanceTimersByTime(30_000);
  expect(events.filter(([name]) => name === 'ctmp')).toEqual([['ctmp', 'seektimeout', 'target.30;lct.1;vct.0']]);
  element.seekableEnd = 60;
  element.raise('progress');
  expect(element.time).toBe(30);
});

test('a seek that the element begins becomes one of the timeline, also while another is under way', async () => {
  const { element, loader, events } = setUp();
  // The second seek is more than a rounding error away from the first, so it replaces it. 'seeked'
  // then resolves only the newest one, hence a single 'seekend'.
  for (const time of [12, 14]) {
    element.setCurrentTime(time);
    await settle();
  }
  element.raise('seeked');
  await settle();
  expect(loader.seeks).toEqual([12, 14]);
  expect(events.filter(([name]) => name === 'seekend')).toHaveLength(1);
});

test('the live head is found by the loader', () => {
  const { timeline, loader } = setUp({ isLivePlayback: true, isManifestless: () => true });
  timeline.elementOffset = 7;
  timeline.startSeek(Number.POSITIVE_INFINITY);
  // The loader's 500.1 plus the offset 7. The loader's seek isn't called, since the head has no
  // finite time to pass on.
  expect([timeline.getCurrentTime(), loader.seeks]).toEqual([507.1, []]);
  expect(loader.pendingHeadSeek).not.toBeNull();
});

test('a live video starts at the moment that was asked for by the clock', () => {
  const start = 1_600_000_000;
  // At the end, 60, this gives start + 20. The timeline computes 60 - (start + 20) + start = 40.
  const manifest = { getIngestionTimeAt: (time: number) => start + time - 40 };
  const { timeline, element } = setUp({
    isLivePlayback: true,
    initialStartSeconds: start,
    isLiveWithDvr: () => true,
    manifest: manifest as unknown as StreamingVideoData['manifest'],
  });
  element.raise('loadedmetadata');
  expect(timeline.getCurrentTime()).toBe(40);
});
