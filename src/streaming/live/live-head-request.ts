import type { SegmentRequestInfo } from '../../media/segment-request-info';
import type { FragmentInfo } from '../../media/segments/fragment-info';
import { LiveSegmentIndex } from '../../media/segments/live-segment-index';
import { TimingMode } from '../bandwidth/request-timing';
import type { LoaderPolicy } from '../loader-policy';
import type { MediaTransport } from '../requests/media-transport';
import { isStreamedMp4Response } from '../requests/streamed-responses';

/** A live segment that isn't made yet is requested again after this share of a segment's duration. */
const RETRY_SHARE = 0.25;

interface LiveRequest {
  readonly policy: LoaderPolicy;
  readonly info: SegmentRequestInfo;
  readonly transport: MediaTransport | null;
}

/**
 * Whether the request fetches a live segment that is still being made. Until the response headers arrive, true if that
 * is possible.
 */
export function isLiveHeadRequest({ policy, info, transport }: LiveRequest): boolean {
  if (!policy.subfragmentedFmp4 || info.headm > 0) return false;
  if (!transport?.hasHeaders()) return true;
  if (!isStreamedMp4Response(transport)) return false;
  const headNumber = Number.parseInt(transport.getHeader('X-Head-Seqnum') ?? '', 10);
  return !(Number.isNaN(info.headm) && headNumber > info.fragments[0].sequenceNumber);
}

/**
 * Returns the number of the segment that is arriving, if the request has named only its distance to the newest one. NaN
 * until the response headers arrive.
 */
export function getArrivingNumber({ info, transport }: LiveRequest): number {
  return Number.parseInt(transport?.getHeader('X-Head-Seqnum') ?? '', 10) - info.headm;
}

export function chooseTimingMode(request: LiveRequest): TimingMode {
  if (!isLiveHeadRequest(request)) return TimingMode.Ordinary;
  const { policy, info, transport } = request;
  const canMeasurePackets =
    policy.packetTrainResponseRate &&
    policy.optimizeLengthlessMp4 &&
    typeof window.performance?.now === 'function' &&
    transport?.hasHeaders() &&
    transport.isStreaming() &&
    isStreamedMp4Response(transport);
  if (!canMeasurePackets) return TimingMode.LiveHead;
  return info.fragments[0].stream.info.video ? TimingMode.PacketTrain : TimingMode.Unmeasured;
}

/** How many seconds to wait before requesting the segment again. 0 unless it is a live segment that isn't made yet. */
export function getSecondsUntilRetry({ stream: { index }, sequenceNumber }: FragmentInfo): number {
  if (!(index instanceof LiveSegmentIndex)) return 0;
  const isMade = sequenceNumber >= 0 && sequenceNumber <= index.getLastSegmentNumber();
  return isMade ? 0 : RETRY_SHARE * index.targetDuration;
}
