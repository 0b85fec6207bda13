import { nowMs } from '../../base/page/page-clock';
import type { MediaFormat } from '../../media/media-format';
import { isLocked } from '../../media/quality-constraint';
import type { MediaTime } from '../../media/time-lines';
import { findTimeRangeIndex } from '../../media/time-ranges';
import type { StreamTrack } from '../buffers/stream-track';
import type { LoaderContext } from '../loader-context';

const PAUSED_READAHEAD_SECONDS = 1;
/**
 * On iPhones, the browser tells the page when to stop loading media (`ManagedMediaSource`). If less than this many
 * seconds are buffered, media is loaded anyway.
 */
const RESERVE_SECONDS = 5;
/** On a fast network, less media needs to be buffered ahead, but never less than this many seconds. */
const MIN_CAPPED_SECONDS = 15;

/** Before an element shows a picture, it needs this many seconds of media, and `PICTURE_FRAMES` frames. */
const PICTURE_SECONDS = 1;
const PICTURE_FRAMES = 8;
/**
 * If the first picture takes longer than this, more media is requested than the picture needs: a slow network must not
 * be idle.
 */
const PICTURE_PATIENCE_MS = 1000;

/** Seconds of media that an element needs to show a picture. A slide show needs more: its frames are seconds apart. */
export function getPictureReadaheadSeconds({ video }: MediaFormat): number {
  return Math.max(PICTURE_SECONDS, PICTURE_FRAMES / (video?.fps || PICTURE_FRAMES));
}

/** Computes how far ahead of playback a loader requests and appends media. */
export class ReadaheadLimits {
  constructor(private readonly loader: LoaderContext) {}

  /**
   * How many seconds ahead of playback media may be appended. With `withBudget`, how many may be requested: that is
   * more, since requested media can wait before it is appended.
   */
  getTrackReadaheadSeconds(track: StreamTrack, withBudget = false): number {
    const { paused, policy } = this.loader;
    if (paused) return PAUSED_READAHEAD_SECONDS;
    let seconds = this.getBufferBytes(track, withBudget) / this.getPlannedByteRate(track);
    seconds += this.getReadBehindBonus(track);
    seconds = Math.min(seconds, track.buffered.memoryLimit.getSeconds());
    if (policy.maxBufferSeconds > 0) seconds = Math.min(seconds, policy.maxBufferSeconds);
    return withBudget && policy.readaheadBandwidthCap && !this.isQualityLocked()
      ? this.capByBandwidth(seconds)
      : seconds;
  }

  private isQualityLocked(): boolean {
    return isLocked(this.loader.formatSelector.constraint);
  }

  private getBufferBytes(track: StreamTrack, withBudget: boolean): number {
    const { policy } = this.loader;
    const isVideo = track === this.loader.videoTrack;
    let bytes = isVideo ? policy.videoBufferBytes : policy.audioBufferBytes;
    if (!policy.noMediaSourceTypeCheck && this.isQualityLocked()) {
      bytes = Math.max(bytes, isVideo ? policy.lockedVideoBufferBytes : policy.lockedAudioBufferBytes);
    }
    return withBudget ? bytes + policy.pendingBytesBudget : bytes;
  }

  private getPlannedByteRate({ nextFragment, representation, maxAppendedBitrate }: StreamTrack): number {
    return this.isQualityLocked() ? (nextFragment?.stream ?? representation).info.byteRate : maxAppendedBitrate;
  }

  /** How many more seconds may be buffered ahead because much played media is still in the buffer. */
  private getReadBehindBonus(track: StreamTrack): number {
    const { policy, mediaSource, currentTime } = this.loader;
    const buffer = this.loader.getSourceBuffer(track);
    if (!(policy.minReadBehindSeconds > 0) || !mediaSource?.isMediaSourceOpen() || !buffer || buffer.isUpdating()) {
      return 0;
    }
    const buffered = buffer.getBuffered();
    const index = findTimeRangeIndex(buffered, currentTime);
    if (index < 0) return 0;
    const behind = currentTime - buffered.start(index) - policy.minReadBehindSeconds;
    return Math.max(0, Math.min(behind, policy.readBehindCapSeconds));
  }

  private capByBandwidth(seconds: number): number {
    const { policy, formatSelector, formatSet, requestSizer } = this.loader;
    const { ladder } = formatSelector;
    const neededRate =
      formatSelector.getFormatByteRate(ladder[ladder.length - 1]) +
      formatSelector.getFormatByteRate(formatSet.audioInfos[0]);
    const cap = (policy.readaheadBandwidthCap * neededRate) / requestSizer.getUsableByteRate();
    if (cap < seconds && cap < MIN_CAPPED_SECONDS) this.loader.publishDiagnostic('bwcapped', '1', true);
    return Math.min(seconds, Math.max(cap, MIN_CAPPED_SECONDS));
  }

  /** The media time up to which the track may request media now. */
  getRequestLimit(track: StreamTrack): number {
    const { policy, currentTime, lastSeekTime } = this.loader;
    if (this.isResting(track)) return currentTime;
    let seconds = this.getTrackReadaheadSeconds(track, true);
    if (!this.isPictureLate(track) && !this.isQualityLocked() && policy.initialReadaheadSeconds > 0) {
      // Viewers who have just seeked may soon seek again. So little is loaded ahead at first, and more the longer
      // playback goes on.
      const secondsSinceSeek = (nowMs() - lastSeekTime) / 1000;
      const ramp = policy.initialReadaheadSeconds + policy.readaheadGrowthPerSecond * secondsSinceSeek;
      seconds = Math.min(seconds, ramp);
    }
    if (this.isPictureDue()) seconds = Math.min(seconds, getPictureReadaheadSeconds(track.representation.info));
    return this.limitToNextAd(currentTime + seconds);
  }

  private isResting(track: StreamTrack): boolean {
    const { mediaSource, currentTime } = this.loader;
    if (!mediaSource?.isRestWanted()) return false;
    return track.buffered.getSecondsAfter(currentTime) > RESERVE_SECONDS;
  }

  /** Whether the element still has to show the first picture after a start or seek. Any other media would delay it. */
  isPictureDue(): boolean {
    const { awaitsPicture, lastSeekTime, manifest } = this.loader;
    return awaitsPicture && !manifest.isLive && nowMs() - lastSeekTime < PICTURE_PATIENCE_MS;
  }

  /**
   * Whether all requested media arrived some time ago, but the element still doesn't show a picture. That happens with
   * slide shows, whose frames may be further apart than the format says.
   */
  private isPictureLate({ lastAnswerTime, requests }: StreamTrack): boolean {
    return this.loader.awaitsPicture && !requests.length && nowMs() - lastAnswerTime > PICTURE_PATIENCE_MS;
  }

  private limitToNextAd(limit: number): number {
    const { postInterruptReadaheadSeconds } = this.loader.policy;
    if (!postInterruptReadaheadSeconds) return limit;
    const limited = Math.min(limit, this.getNextAdCueStart() + postInterruptReadaheadSeconds);
    if (limited !== limit) this.loader.publishDiagnostic('mrl', `ori.${limit};mod.${limited}`, true);
    return limited;
  }

  /** Start of the next ad break; Infinity if none is ahead. */
  getNextAdCueStart(): MediaTime {
    const { cueRangeManager: cues, currentTime } = this.loader;
    const next = cues
      ?.getCueRanges()
      .find(({ namespace, start }) => namespace === 'ad' && cues.toMediaTime(start / 1000) > currentTime);
    return cues && next ? cues.toMediaTime(next.start / 1000) : Number.POSITIVE_INFINITY;
  }
}
