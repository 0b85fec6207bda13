/*
 * Runs a single pass of `followNetwork` on a hand-made loader and counts how often the video track
 * is told to restart its segment. The loader holds plain values and stubs, so no real network,
 * buffer or clock sets the speed or the seconds left.
 */
import { expect, test, vi } from 'vitest';
import { unconstrainedQualityConstraint } from '../../media/quality-constraint';
import type { AppendGate } from '../buffers/append-gate';
import type { LoaderContext } from '../loader-context';
import type { RequestScheduler } from '../requests/request-scheduler';
import { RequestState } from '../requests/segment-request';
import { makeLiveStream } from '../test-streams';
import { PictureQuality } from './picture-quality';

// Columns after the title: bytes already loaded, seconds buffered, capacity in bytes per second,
// expected restarts. Only the first row expects a restart; the others change one or two of its
// values.
test.each([
  ['is fetched again in a lower format if it would come too late', 50, 3, 60, 1],
  ['is fetched to its end if enough is buffered', 50, 20, 60, 0],
  ['is fetched to its end if the network still carries its format', 50, 3, 100, 0],
  ['is fetched to its end if little of it is missing', 350, 0, 60, 0],
  ['is waited for while its encoder writes it', 0, 3, 60, 0],
])('while a live stream plays, a segment %s', (_, bytesLoaded, secondsLeft, capacity, restarts) => {
  const stream = makeLiveStream();
  const restartSegment = vi.fn();
  const request = { info: stream.buildSegmentRequest(7), state: RequestState.Sent, timing: { bytesLoaded } };
  const loader = {
    manifest: { isLive: true },
    policy: {},
    currentTime: 30,
    videoTrack: { requests: [request], restartSegment },
    audioTrack: { requests: [] },
    requestSizer: { playbackRate: 1 },
    bandwidthEstimator: {
      arrivals: { getCapacityAfterDrop: () => capacity, getRecentByteRate: () => 40 },
      restartAt: () => {},
    },
    formatSelector: {
      constraint: unconstrainedQualityConstraint,
      // Of the capacities in the table, only 100 reaches this limit; 60 stays below it.
      isCarriedBy: (byteRate: number) => byteRate >= 100,
      findFormatBelow: () => ({ byteRate: 40 }),
      switchTo: () => {},
    },
  };
  const gate = { getSecondsLeft: () => secondsLeft } as AppendGate;
  // `restartSegment` in `PictureQuality` calls this right after the track's restart, so it must
  // exist although it does nothing.
  const scheduler = { updateFormatSelection: () => {} } as RequestScheduler;
  new PictureQuality(loader as unknown as LoaderContext, gate, scheduler).followNetwork();
  // An exact count also makes the rows with 0 fail if a segment is given up needlessly.
  expect(restartSegment).toHaveBeenCalledTimes(restarts);
});
