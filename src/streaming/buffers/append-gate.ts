import type { LoaderContext } from '../loader-context';
import type { RequestScheduler } from '../requests/request-scheduler';
import type { StreamTrack } from './stream-track';

/** Once playback begins, or goes on after a seek, it shall last so long. */
const SEEK_BUFFER_SECONDS = 10;
/** What the media may count on of the measured network. */
const RELIABLE_SHARE = 0.8;
/** On a network that carries less than this many times the media, some must be at hand for its moods. */
const AMPLE_FACTOR = 3;
const RESERVE_SECONDS = 0.6;
/** What has to arrive until both tracks get their next pieces. */
const NEXT_PIECES_BYTES = 30_000;
/** The dearest picture for which playback may wait after it ran dry. */
const LOW_QUALITY_HEIGHT = 360;

/** Holds appends back where playback would start only to stall again, or in a quality that is about to change. */
export class AppendGate {
  constructor(
    private readonly loader: LoaderContext,
    private readonly scheduler: RequestScheduler,
  ) {}

  shouldHoldAppends(): boolean {
    const { policy, videoTrack, seeking } = this.loader;
    if (policy.isLiveStream) return false;
    if (videoTrack.hasPeakShaveRequest()) return true;
    if (seeking && !this.isEnoughQueued()) return true;
    return this.isRecoveryTooThin();
  }

  /** What is there, and what the network adds meanwhile, lasts for some time. */
  private isEnoughQueued(): boolean {
    const { videoTrack, audioTrack, requestSizer, bandwidthEstimator, formatSelector, lastSeekTime } = this.loader;
    if (!this.isMoreComing(videoTrack, audioTrack) && !this.isMoreComing(audioTrack, videoTrack)) return true;
    const measuredRate = bandwidthEstimator.arrivals.getByteRate() / requestSizer.playbackRate;
    // An answer that came so quickly that there was nothing to measure.
    if (Number.isNaN(measuredRate) && videoTrack.lastAnswerTime > lastSeekTime) return true;
    const [videoRate, audioRate] = [videoTrack, audioTrack].map(({ representation }) =>
      formatSelector.getFormatByteRate(representation.info),
    );
    const byteRate = measuredRate || requestSizer.getByteRatePerMediaSecond();
    const carried = byteRate / (videoRate + audioRate);
    const reserve = carried < AMPLE_FACTOR ? Math.max(RESERVE_SECONDS, NEXT_PIECES_BYTES / byteRate) : 0;
    return this.getSecondsLeft() >= Math.max(reserve, SEEK_BUFFER_SECONDS * (1 - RELIABLE_SHARE * carried));
  }

  /** How long playback can go on with what has arrived. */
  getSecondsLeft(): number {
    return Math.min(this.getSecondsAhead(this.loader.videoTrack), this.getSecondsAhead(this.loader.audioTrack));
  }

  private getSecondsAhead(track: StreamTrack): number {
    const { currentTime } = this.loader;
    const queued = track.processor.peekLastOutput()?.info;
    const last = queued ?? track.lastAppended;
    // Playback waits for nothing of a track that is over.
    if (last?.endOfStream && last.pieceEnd <= currentTime) return Number.POSITIVE_INFINITY;
    const buffered = track.buffered.getSecondsAfter(currentTime);
    // What waits may be to replace what lies there.
    return queued ? Math.max(buffered, queued.pieceEnd - currentTime) : buffered;
  }

  private isRecoveryTooThin(): boolean {
    const { policy, rebuffered, currentTime, videoTrack, audioTrack } = this.loader;
    const horizon = policy.lowQualityAppendHorizonSeconds;
    const height = videoTrack.representation.info.video?.height ?? 0;
    if (!rebuffered || !horizon || currentTime < SEEK_BUFFER_SECONDS || height > LOW_QUALITY_HEIGHT) return false;
    const endsSoon =
      videoTrack.bufferedEndWithin(currentTime, horizon) || audioTrack.bufferedEndWithin(currentTime, horizon);
    return endsSoon && (this.isMoreComing(videoTrack, audioTrack) || this.isMoreComing(audioTrack, videoTrack));
  }

  private isMoreComing(track: StreamTrack, other: StreamTrack): boolean {
    return track.requests.length > 0 || this.scheduler.canRequestNext(track, other);
  }
}
