import { nowMs } from '../../base/page/page-clock';
import { getRepresentation } from '../../media/representations/representation';
import { SegmentRequestInfo } from '../../media/segment-request-info';
import { type ByteRange, byteRangeFromLength } from '../../media/segments/byte-range';
import { FragmentInfo, FragmentType } from '../../media/segments/fragment-info';
import { isBufferAmple } from '../bandwidth/room-for-others';
import type { LoaderContext } from '../loader-context';
import { shouldUseFallbackHost } from './host-stats';
import type { RequestScheduler } from './request-scheduler';
import { RequestState, type SegmentRequest } from './segment-request';

const PROBE_BYTES = 4096;
const FIRST_PROBE_DELAY_MS = 5000;
const PROBE_DELAY_GROWTH = 1.6;

/** Sends small requests (probes) that test whether the other host of a stream works better. */
export class HostProbes {
  constructor(
    private readonly loader: LoaderContext,
    private readonly scheduler: RequestScheduler,
  ) {}

  isProbe({ info }: SegmentRequest): boolean {
    return info.fragments[0].type === FragmentType.Probe;
  }

  /** Tests the fallback host once if a request to the primary one is too slow. */
  probeFallbackWhenSlow(request: SegmentRequest): void {
    const { policy, hostStats } = this.loader;
    const { state, watchdogMisses, info } = request;
    const isRunning = state >= RequestState.Sent && state <= RequestState.NearlyDone;
    if (!policy.secondaryProbeMissCount || !isRunning || watchdogMisses < policy.secondaryProbeMissCount) return;
    if (shouldUseFallbackHost(info.urlFallback, hostStats)) return;
    const fallback = hostStats.getHostStats(info.urlFallback.getFallbackUrl().getMediaUrlHost());
    if (!fallback.errors && !fallback.timeouts && !fallback.attempts) this.probeHost(request, true);
  }

  /** Tests from time to time whether the primary host works again. */
  probePrimaryWhileOnFallback(request: SegmentRequest): void {
    const { policy, hostStats } = this.loader;
    const { urlFallback } = request.info;
    if (this.loader.isDisposed() || request.state < RequestState.Redirected || !request.isHostHealthy()) return;
    if (!shouldUseFallbackHost(urlFallback, hostStats)) return;
    const primary = hostStats.getHostStats(urlFallback.primary.getMediaUrlHost());
    const tries = primary.attempts + (policy.fallbacksDelayPrimaryProbes ? primary.probeTimeouts : 0);
    const delay = FIRST_PROBE_DELAY_MS * PROBE_DELAY_GROWTH ** tries;
    if (!primary.errors && nowMs() - primary.lastAttemptTime >= delay) this.probeHost(request, false);
  }

  private probeHost({ info }: SegmentRequest, useFallback: boolean): void {
    const [first] = info.fragments;
    const range = this.getProbeRange(info);
    if (range === null) return;
    // Without a range, the probe fetches a whole live segment. Playback must not stop for that.
    if (!range && !useFallback && !isBufferAmple(info.getExpectedBytes(), this.loader)) return;
    const fragment = new FragmentInfo(
      FragmentType.Probe,
      getRepresentation(first),
      range ?? null,
      first.sequenceNumber,
    );
    const probe = new SegmentRequestInfo([fragment], info.urlText);
    probe.hostChoice = useFallback;
    this.scheduler.keepUnqueued(this.scheduler.startSegmentRequest(probe));
  }

  /** Which bytes a probe requests. Undefined means the whole segment, null that no probe is sent. */
  private getProbeRange({ range, urlText, fragments }: SegmentRequestInfo): ByteRange | undefined | null {
    if (range) return byteRangeFromLength(range.start, Math.min(PROBE_BYTES, range.length));
    if (this.loader.policy.probeLiveUsingRange) {
      return urlText.includes('/range/') ? null : byteRangeFromLength(0, PROBE_BYTES);
    }
    return fragments[0].stream.info.video ? null : undefined;
  }

  /**
   * Call when the state of a probe has changed. If the other host has answered, cancels the request that is still
   * waiting, so that it is sent to that host.
   */
  finishProbe(probe: SegmentRequest): void {
    if (probe.state < RequestState.Complete) return;
    const { videoTrack, audioTrack } = this.loader;
    const track = probe.info.fragments[0].stream.info.video ? videoTrack : audioTrack;
    const [waiting] = track.requests;
    const hasSucceeded = probe.state === RequestState.Complete;
    probe.dispose();
    if (hasSucceeded && waiting?.watchdogMisses > 0) waiting.abortAsTimeout(true);
  }
}
