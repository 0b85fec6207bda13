/*
 * Tests the wrappers on a video element that is created anew for each test. States that the test
 * environment can't reach by real playback, such as buffered ranges or a duration, are set by
 * `setPage`, and calls to the element are watched by spies. The tests cover how sources are
 * replaced and handed over, repeated attempts to play, the forced mute, the loaded fraction, and
 * the time line of a clipped view.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { SourceUrlHandle } from '../media-source';
import { isMimeTypeSupported } from '../mime-support';
import { createTimeRanges, formatTimeRanges } from '../time-ranges';
import { ClippedMediaElement } from './clipped-element';
import { Html5MediaElement } from './html5-element';
import type { MediaEvent } from './media-element';

let page: HTMLVideoElement;
let element: Html5MediaElement;
const setPage = (values: Record<string, unknown>) => {
  // An own property hides the read-only getter of the prototype. It must be configurable, so that
  // one test can set the same key twice.
  for (const key of Object.keys(values)) Object.defineProperty(page, key, { value: values[key], configurable: true });
};

beforeEach(() => {
  page = document.createElement('video');
  element = new Html5MediaElement(page);
});
afterEach(() => {
  // Disposes the wrapper, so that its listeners and pending retries don't reach into the next
  // test.
  element.dispose();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

describe('sources', () => {
  test('the same address keeps its handle and loads again', () => {
    const load = vi.spyOn(page, 'load');
    const first = new SourceUrlHandle('data:video/mp4,1');
    element.setPlaybackRate(1.5);
    element.setSource(first);
    // The equal address leaves the first handle in place and `src` untouched, but `load` still
    // runs: once for each call, so twice.
    element.setSource(new SourceUrlHandle('data:video/mp4,1'));
    expect(element.getSource()).toBe(first);
    expect(load).toHaveBeenCalledTimes(2);
    element.setSource(new SourceUrlHandle('data:video/mp4,2'));
    expect(first.isDisposed()).toBe(true);
    expect(element.getPlaybackRate()).toBe(1.5);
    // Null doesn't clear an address that is set: `setSource` returns before it changes anything.
    // Unloading is the task of `stopAndUnload`.
    element.setSource(null);
    expect(element.getSrc()).toBe('data:video/mp4,2');
  });

  test('a media source waits until it is taken, and opens', async () => {
    element.ensureMediaSource();
    const url = element.getSrc();
    // Has no effect, because a media source that nobody has taken yet is waiting. The next line
    // must get that same one.
    element.stopAndUnload();
    const mediaSource = element.takeMediaSource();
    expect(mediaSource.sourceUrl.url).toBe(url);
    const opened = await new Promise((resolve) => mediaSource.whenMediaSourceOpen(resolve));
    expect(opened).toBe(mediaSource);
    // The source is already open here. Even so, the callback must not run during the call, but in
    // a microtask after it.
    let late = false;
    mediaSource.whenMediaSourceOpen(() => (late = true));
    expect(late).toBe(false);
    await Promise.resolve();
    expect(late).toBe(true);
    // The first call gave the source away, so a second one has to create another.
    expect(element.takeMediaSource()).not.toBe(mediaSource);
  });

  test('a managed media source opens where there is no other, and the element plays nowhere else meanwhile', () => {
    // Must be defined before `MediaSource` is hidden, since it extends it. A subclass of its own
    // lets the check below tell the two apart.
    const ManagedMediaSource = class extends MediaSource {};
    vi.stubGlobal('MediaSource', undefined);
    vi.stubGlobal('ManagedMediaSource', ManagedMediaSource);
    expect(isMimeTypeSupported('video/mp4; codecs="avc1.4d401f"')).toBe(true);
    expect(element.takeMediaSource().mediaSource).toBeInstanceOf(ManagedMediaSource);
    expect(page.disableRemotePlayback).toBe(true);
    element.setSource(new SourceUrlHandle('data:video/mp4,1'));
    expect(page.disableRemotePlayback).toBe(false);
  });

  test('unloading gives the address back', () => {
    const handle = new SourceUrlHandle('data:video/mp4,1');
    element.setSource(handle);
    element.stopAndUnload();
    expect([handle.isDisposed(), element.getSource(), element.getSrc()]).toEqual([true, null, '']);
  });
});

test('playback that stands still is started again a bounded number of times', () => {
  vi.useFakeTimers();
  setPage({ paused: false });
  const play = vi.spyOn(page, 'play').mockResolvedValue();
  element.retryPlayUntilProgress(0, 0);
  vi.runAllTimers();
  // Attempts 0 to 10 each call `play`, which makes 11. Attempt 11 exceeds the limit of 10 and
  // stops. The time stays at 0 throughout, so no progress ends the series earlier.
  expect(play).toHaveBeenCalledTimes(11);
  setPage({ paused: true });
  element.retryPlayUntilProgress(0, 0);
  // A paused element isn't started again, so the count stays at 11.
  expect(play).toHaveBeenCalledTimes(11);
});

test('the forced mute holds until it ends', async () => {
  // Even without an address, this installs the `volumechange` listener that the forced mute
  // depends on.
  element.setSource(null);
  element.startForcedMute();
  page.muted = false;
  // `volumechange` fires asynchronously, so the mute returns only after a moment.
  await vi.waitFor(() => expect(page.muted).toBe(true));
  element.stopForcedMute();
  page.muted = false;
  // Leaves time for a `volumechange` listener to mute the element again, which must not happen
  // now.
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(page.muted).toBe(false);
});

// At 3, the range around it ends at 5, and 5 / 20 = 0.25. The time 7 lies in the gap between the
// ranges and gives NaN, which becomes 0, as does the unknown duration. An endless stream counts as
// fully loaded.
test.each([
  [{ duration: Infinity, currentTime: 3 }, 1],
  [{ duration: 20, currentTime: 3 }, 0.25],
  [{ duration: 20, currentTime: 7 }, 0],
  [{ duration: NaN, currentTime: 3 }, 0],
])('with 0-5 and 8-9 buffered, %o counts as loaded to %d', (state, fraction) => {
  // `createTimeRanges` takes the starts first, then the ends: 0-5 and 8-9.
  setPage({ ...state, buffered: createTimeRanges([0, 8], [5, 9]) });
  expect(element.getMediaLoadedFraction()).toBe(fraction);
});

describe('ClippedMediaElement', () => {
  test('moves and cuts the inner time line', () => {
    setPage({ buffered: createTimeRanges([5, 35], [40, 41]), duration: 60, readyState: 4 });
    const times: number[] = [];
    // The element always reports 3 and only records the seeks, so it stands before the section
    // throughout.
    Object.defineProperty(page, 'currentTime', { get: () => 3, set: (time) => times.push(time) });
    vi.spyOn(page, 'play').mockResolvedValue();
    const view = new ClippedMediaElement(element, 10, 30);
    expect([view.getCurrentTime(), view.getDuration()]).toEqual([-7, 20]);
    expect(formatTimeRanges(view.getBuffered())).toBe('0.000-20.000,');
    view.seekTo(5);
    view.startElementPlayback();
    // `seekTo(5)` becomes 10 + 5 = 15. Then `play` still finds the time 3, before the section, and
    // seeks to its start at 10.
    expect(times).toEqual([15, 10]);
    expect(view.getDebugInfo()).toMatchObject({ vct: '-7.000', vbu: '0.000-20.000,', vec: 'null', view: '10-30' });
  });

  test('its listeners hear the inner element, once for each event', () => {
    const view = new ClippedMediaElement(element, 10);
    const events: MediaEvent[] = [];
    view.addEventListener('seeked', (event) => events.push(event));
    // The type is already connected through the view's listener. Connecting it again must not
    // double the event.
    element.listenToElementEvent('seeked');
    // The listener belongs to the inner element, so it outlives the view.
    view.dispose();
    const domEvent = new Event('seeked');
    page.dispatchEvent(domEvent);
    expect(events).toHaveLength(1);
    expect(events[0]).toMatchObject({ type: 'seeked', domEvent });
    expect(events[0].target).toBe(element);
  });
});
