/*
 * Checks two rules for segments that a live server doesn't have: how the newest segment is asked
 * for, and how the distance behind it shrinks for a stream that has just begun. Stubs stand in for
 * the loader, scheduler and requests, with just the members that these paths read.
 */
import { expect, test } from 'vitest';
import { nowMs } from '../../base/page/page-clock';
import type { SegmentRequestInfo } from '../../media/segment-request-info';
import { FragmentInfo, FragmentType } from '../../media/segments/fragment-info';
import type { LoaderContext } from '../loader-context';
import type { RequestScheduler } from '../requests/request-scheduler';
import type { SegmentRequest } from '../requests/segment-request';
import { makeLiveStream } from '../test-streams';
import { MissingSegments } from './missing-segments';

test('asking for the live head does not delay the next try of audio that has failed', () => {
  const representation = makeLiveStream();
  representation.urlFallback.failureCount = 4;
  const asked: number[] = [];
  const startSegmentRequest = ({ headm, urlFallback }: SegmentRequestInfo) => {
    asked.push(headm);
    // Marks the time on whatever fallback the request carries. If that were the audio's own, its
    // four failures would start a new pause.
    urlFallback.lastRequestTime = nowMs();
  };
  const missing = new MissingSegments(
    { audioTrack: { representation } } as unknown as LoaderContext,
    { startSegmentRequest, keepUnqueued() {} } as unknown as RequestScheduler,
  );
  const info = { fragments: [new FragmentInfo(FragmentType.Media, representation, null, 7)] };
  missing.isAwaited({ info, responseStatus: 0 } as unknown as SegmentRequest, 5);
  expect(asked).toEqual([0]);
  expect(representation.urlFallback.isBackoffOver()).toBe(true);
});

test('a young stream is asked for newer and newer segments, but not after another failure', () => {
  const loader = { headReadaheadSegments: 3, headAdvance: 0 } as LoaderContext;
  const missing = new MissingSegments(loader, {} as RequestScheduler);
  const statuses = [404, 404, 503, 404, 404, 404, 404, 404];
  const asked = statuses.map((responseStatus) => {
    // The distance the next request would use: 3 at first, then 3 - 1 = 2 after one 404.
    const headm = loader.headReadaheadSegments - loader.headAdvance;
    missing.isStreamYoung({
      info: { headm, urlFallback: { endBackoff() {} } },
      isBeforeFirstSegment: () => responseStatus === 404 && headm > 0,
    } as unknown as SegmentRequest);
    return headm;
  });
  // The 503 at distance 1 restores the full 3. So does the 404 at distance 0, where no newer
  // segment is left to ask for.
  expect(asked).toEqual([3, 2, 1, 3, 2, 1, 0, 3]);
});
