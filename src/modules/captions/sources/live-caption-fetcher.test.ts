/*
 * Drives the fetcher with fake timers and fake requests over a stream of nine segments of 12
 * seconds. `answer` completes the latest request and lets a second pass, in which the fetcher
 * retries or goes on to the next segment. The callbacks write to `delivered`, whose order the
 * tests compare.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { FakeRequest } from '../../../controls/fake-request';
import { createManifestFromFormats } from '../../../media/manifest/adaptive-formats';
import { SegmentRecord } from '../../../media/segments/segment-index';
import { PlayerModuleApi } from '../../../player/api/module-api';
import { FakeApplication } from '../../../player/app/fake-application';
import { FetchedSegmentSet } from './fetched-segments';
import { LiveCaptionFetcher } from './live-caption-fetcher';

const ORIGIN = 'https://r1.zuviovideo.com';
let application: FakeApplication;
let fetcher: LiveCaptionFetcher;
let seconds: number;
const delivered: string[] = [];

beforeEach(() => {
  // Timers and requests are replaced before the fetcher is made, because its constructor already
  // polls.
  vi.useFakeTimers();
  vi.stubGlobal('XMLHttpRequest', FakeRequest);
  FakeRequest.sent = [];
  delivered.length = 0;
  application = new FakeApplication();
  // Second 13 lies in segment 1, which lasts from 12 to 24, so the first request is for "sq=1".
  seconds = 13;
  const api = new PlayerModuleApi(application);
  api.getCurrentTime = () => seconds;
  const format = { itag: '386', type: 'text/mp4', url: `${ORIGIN}/videoplayback?id=x`, target_duration_sec: '12' };
  const manifest = createManifestFromFormats([format], 0, true);
  for (let n = 0; n < 9; n++) manifest.addSegmentToStreams(new SegmentRecord(n, 12 * n, 12, 0, `sq/${n}`), true);
  fetcher = new LiveCaptionFetcher(api, manifest.streams['386'], {
    deliver: (body, { sequenceNumber }) => delivered.push(`${sequenceNumber}: ${new TextDecoder().decode(body)}`),
    onReset: () => delivered.push('reset'),
  });
});
afterEach(() => {
  fetcher.dispose();
  application.dispose();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
  vi.useRealTimers();
});

async function answer(status: number, text = ''): Promise<string> {
  // Takes the latest request even if it was answered before. The result tells the host and query
  // of this request, not of the one that follows.
  const request = FakeRequest.sent[FakeRequest.sent.length - 1];
  Object.assign(request, { response: new TextEncoder().encode(text).buffer });
  request.answer(status);
  await vi.advanceTimersByTimeAsync(1000);
  return new URL(request.url).host + new URL(request.url).search;
}

test('each segment comes once, from the one that plays to shortly ahead, and a lost one holds up none', async () => {
  expect(await answer(200, 'a')).toContain('sq=1');
  for (let attempt = 0; attempt < 3; attempt++) expect(await answer(500)).toContain('sq=2');
  // After these failures, the next segment is requested from the other host.
  expect(await answer(200, 'b')).not.toContain('r1.');
  // Only the first round finds a new request, for segment 4. That one starts at 48, which is more
  // than 30 seconds ahead of 13, so no request for segment 5 follows.
  for (let i = 0; i < 2; i++) await answer(200, 'b');
  expect(delivered).toEqual(['reset', '1: a', '3: b', '4: b']);
  application.events.raiseInternalEvent('seekto', 1);
  // Must change before `progresssync`, at which the fetcher may read the current time to find its
  // new position.
  seconds = 1;
  application.events.raiseInternalEvent('progresssync');
  await vi.advanceTimersByTimeAsync(1000);
  expect(await answer(200, 'c')).toContain('sq=0');
  expect(delivered.slice(4)).toEqual(['reset', '0: c']);
});

test('without a network no segment is given up', async () => {
  const onLine = vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false);
  await answer(200, 'a');
  await vi.advanceTimersByTimeAsync(5000);
  // The polls while offline don't mark segment 2 as fetched, so it is still requested once the
  // network is back.
  expect(FakeRequest.sent).toHaveLength(1);
  onLine.mockReturnValue(true);
  await vi.advanceTimersByTimeAsync(1000);
  expect(await answer(200, 'b')).toContain('sq=2');
});

test('redirects lead to media servers only, and not for ever', async () => {
  const target = `${ORIGIN.replace('r1', 'r2')}/videoplayback?id=x`;
  // Five redirects are followed. The sixth makes the fetcher give up segment 1, and the next poll
  // sends the seventh request, for segment 2.
  for (let redirects = 0; redirects < 6; redirects++) await answer(200, target);
  expect([FakeRequest.sent.length, new URL(FakeRequest.sent[5].url).host]).toEqual([7, 'r2.zuviovideo.com']);
  expect(FakeRequest.sent[6].url).toContain('sq=2');
  // An address on another host isn't followed: the text is delivered as if it were captions.
  await answer(200, 'https://elsewhere.example/videoplayback');
  expect(delivered).toEqual(['reset', '2: https://elsewhere.example/videoplayback']);
});

test('numbers are kept as ranges', () => {
  const fetched = new FetchedSegmentSet();
  // 5 and 7 start two ranges, 6 joins them to 5-7, 9 starts another, and the second 6 changes
  // nothing. `length` counts ranges, hence 2.
  for (const n of [5, 7, 6, 9, 6]) fetched.add(n);
  expect(fetched.length).toBe(2);
  expect([4, 5, 6, 7, 8, 9, 10].filter((n) => fetched.contains(n))).toEqual([5, 6, 7, 9]);
});
