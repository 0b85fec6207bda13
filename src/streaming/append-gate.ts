import type { LoaderContext } from './loader-context';
import type { RequestScheduler } from './request-scheduler';
import type { StreamTrack } from './stream-track';

/** Media that must be at hand, or at least arrive in as much time, before playback goes on after a seek. */
const SEEK_BUFFER_SECONDS = 10;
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
    if (seeking && !this.hasWholeAnswer() && (!this.isEnoughQueued() || this.isFirstPieceTooShort())) return true;
    return this.isRecoveryTooThin();
  }

  /** On a fast network playback begins with a part of the first answer, on any other with all of it. */
  private hasWholeAnswer(): boolean {
    const { videoTrack, lastSeekTime } = this.loader;
    return videoTrack.lastAnswerTime > lastSeekTime;
  }

  private isEnoughQueued(): boolean {
    const { videoTrack, audioTrack, requestSizer } = this.loader;
    if (!videoTrack.requests.length && !audioTrack.requests.length) return true;
    const byteRate = videoTrack.representation.info.byteRate + audioTrack.representation.info.byteRate;
    const seconds = (getQueuedBytes(videoTrack) + getQueuedBytes(audioTrack)) / byteRate;
    if (seconds > SEEK_BUFFER_SECONDS) return true;
    const missingBytes = byteRate * (SEEK_BUFFER_SECONDS - seconds);
    return missingBytes / requestSizer.getByteRatePerMediaSecond() < SEEK_BUFFER_SECONDS;
  }

  /** The only piece would be played before the next one arrives. */
  private isFirstPieceTooShort(): boolean {
    const { requests, processor, lastRequestSeconds } = this.loader.videoTrack;
    const { output } = processor;
    return requests.length > 0 && output.length === 1 && output[0].info.pieceDuration < lastRequestSeconds;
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

function getQueuedBytes({ processor }: StreamTrack): number {
  return processor.output.reduce((bytes, { info }) => bytes + info.length, 0);
}
