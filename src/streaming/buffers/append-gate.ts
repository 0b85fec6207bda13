import { FRAME_STEP, type LoaderContext } from '../loader-context';
import type { RequestScheduler } from '../requests/request-scheduler';
import type { StreamTrack } from './stream-track';

/** Playback begins, or goes on after a seek, once its media is likely to last this many seconds. */
const SEEK_BUFFER_SECONDS = 10;
/** The same at the video's start, if later segments can get a lower format. */
const START_BUFFER_SECONDS = 4;
/** Only this share of the measured byte rate is relied on. */
const RELIABLE_SHARE = 0.8;
/** If the network carries less than this many times the media's rate, some media must be buffered as a reserve. */
const AMPLE_FACTOR = 3;
const RESERVE_SECONDS = 0.6;
/**
 * The buffered reserve must last until this many bytes have arrived: the next piece of audio and the next one of video.
 */
const NEXT_PIECES_BYTES = 30_000;
/** After a stall, appends wait for more media only if the picture is at most this many pixels high. */
const LOW_QUALITY_HEIGHT = 360;

/**
 * Decides when received media is appended. Appends have to wait if playback would start only to stall again, or if the
 * quality is about to change.
 */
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

  /** Whether the received media, together with what arrives while it plays, is likely to last for some time. */
  private isEnoughQueued(): boolean {
    const { videoTrack, audioTrack, requestSizer, bandwidthEstimator, formatSelector, lastSeekTime } = this.loader;
    if (!this.isMoreComing(videoTrack, audioTrack) && !this.isMoreComing(audioTrack, videoTrack)) return true;
    const measuredRate = bandwidthEstimator.arrivals.getByteRate() / requestSizer.playbackRate;
    // An answer has arrived so quickly that nothing could be measured: the network is fast.
    if (Number.isNaN(measuredRate) && videoTrack.lastAnswerTime > lastSeekTime) return true;
    const getRate = ({ representation, processor }: StreamTrack) => {
      // A better format may have been chosen since. It can wait, so that playback begins sooner.
      const queued = processor.peekFirstOutput()?.info.stream.info ?? representation.info;
      return Math.min(...[queued, representation.info].map((format) => formatSelector.getFormatByteRate(format)));
    };
    const byteRate = measuredRate || this.getPresumedByteRate();
    const carried = byteRate / (getRate(videoTrack) + getRate(audioTrack));
    const delay = bandwidthEstimator.getDelayEstimate();
    const reserve = carried < AMPLE_FACTOR ? Math.max(RESERVE_SECONDS, NEXT_PIECES_BYTES / byteRate) : delay;
    const isLowerableStart = !this.loader.currentTime && formatSelector.ladderIndex > 0;
    const seconds = isLowerableStart ? START_BUFFER_SECONDS : SEEK_BUFFER_SECONDS;
    return this.getSecondsLeft() >= Math.max(reserve, seconds * (1 - RELIABLE_SHARE * carried));
  }

  /**
   * Bytes per second to expect before the speed of the network shows. The browser may have stored a higher speed on a
   * faster network: once media is appended, its format can't be lowered any more.
   */
  private getPresumedByteRate(): number {
    const { requestSizer, bandwidthEstimator } = this.loader;
    const byteRate = requestSizer.getByteRatePerMediaSecond();
    const { arrivals, policy } = bandwidthEstimator;
    return arrivals.hasWindow ? byteRate : Math.min(byteRate, policy.defaultByteRate);
  }

  /** How many seconds playback can go on with the media that has arrived. */
  getSecondsLeft(): number {
    return Math.min(this.getSecondsAhead(this.loader.videoTrack), this.getSecondsAhead(this.loader.audioTrack));
  }

  private getSecondsAhead(track: StreamTrack): number {
    const { currentTime } = this.loader;
    const queued = track.processor.peekLastOutput()?.info;
    const isOver = queued?.endOfStream ?? track.hasReachedEnd();
    // Playback never waits for a track that has ended.
    if (isOver && (queued?.pieceEnd ?? track.buffered.getFinalEnd()) <= currentTime) return Number.POSITIVE_INFINITY;
    const buffered = track.buffered.getSecondsAfter(currentTime);
    if (!queued) return buffered;
    // Queued media may replace buffered media, so the longer of the two counts. It may also end where buffered media
    // goes on.
    const end = track.buffered.getPlayableEnd(queued.pieceEnd + FRAME_STEP) || queued.pieceEnd;
    return Math.max(buffered, end - currentTime);
  }

  private isRecoveryTooThin(): boolean {
    const { policy, rebuffered, currentTime, videoTrack, audioTrack } = this.loader;
    const horizon = policy.lowQualityAppendHorizonSeconds;
    const height = videoTrack.representation.info.video?.height ?? 0;
    if (!rebuffered || !horizon || currentTime < SEEK_BUFFER_SECONDS || height > LOW_QUALITY_HEIGHT) return false;
    const endsSoon =
      videoTrack.bufferedEndWithin(currentTime, horizon) || audioTrack.bufferedEndWithin(currentTime, horizon);
    return endsSoon && !this.isEnoughQueued();
  }

  private isMoreComing(track: StreamTrack, other: StreamTrack): boolean {
    const { scheduler } = this;
    const isComing = track.requests.length > 0 || scheduler.isFetchingHeaders(track.representation);
    return isComing || scheduler.canRequestNext(track, other);
  }
}
