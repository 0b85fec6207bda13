import { logWarning } from '../../base/logging/error-log';
import { nowMs } from '../../base/page/page-clock';
import { getPresetQuality } from '../../base/storage/player-settings';
import { hasEarlyPicture } from '../../media/early-picture';
import type { FormatSet } from '../../media/format-set';
import type { StreamManifest } from '../../media/manifest/stream-manifest';
import { getItag, isHdVideo, type MediaFormat } from '../../media/media-format';
import {
  allowsFormat,
  isLocked,
  type QualityConstraint,
  type QualityReason,
  qualityConstraintsEqual,
  unconstrainedQualityConstraint,
} from '../../media/quality-constraint';
import { isQualityName, qualityHeights } from '../../media/quality-names';
import type { Representation } from '../../media/representations/representation';
import type { LoaderPolicy } from '../loader-policy';
import type { RequestSizer } from '../requests/request-sizer';
import { findNearestFormat } from './first-format';
import { FormatRates } from './format-rates';
import { FLICKER_SECONDS } from './live-picture';

/** A format that has failed may work again after this time. */
const FAILURE_MEMORY_MS = 60_000;
/** A format isn't used any more if playback had to restart with it more often than this. */
const MAX_RESTARTS = 4;
/** Ids (itags) of simple formats that every device and server can handle. */
const SAFE_ITAGS = ['140', '134', '243'];
/**
 * Before the first media, only the player's scripts have shown the speed of the network, and media may arrive faster
 * than they did. So the player chooses a lower format only if even this many times their speed isn't enough.
 */
const CERTAIN_FACTOR = 2;
/** If little is buffered, the network must be at least this many times faster than a format needs. */
const FRESH_START_FACTOR = 1.2;

export interface FormatChoice {
  audio: Representation;
  video: Representation;
  reason: QualityReason;
}

/** Chooses which audio and video formats the tracks fetch next. */
export class FormatSelector {
  constraint: QualityConstraint = unconstrainedQualityConstraint;
  /** The video formats to choose from, lowest byte rate first. */
  ladder: MediaFormat[] = [];
  ladderIndex = 0;
  /** The formats that the tracks fetch next. */
  targetVideo: Representation | null = null;
  targetAudio: Representation | null = null;
  /** The formats that were requested last. */
  currentVideo: Representation | null = null;
  currentAudio: Representation | null = null;
  /** The reason that is reported with the next choice. */
  pendingReason: QualityReason = 'i';
  /** Whether all of the audio was fetched, so that the video has the network to itself. */
  isSoundFetched = false;
  /** Whether another video format than the current one was ever chosen. */
  switchChosen = false;
  /** Whether more than one segment in a row was requested in the current format. */
  private isRepeated = false;
  /** Number of the first segment in that row. */
  private firstNumber = -1;
  /** Number of the last segment in the last request. */
  private lastNumber = -1;
  /** Whether a better format has become available than the one being fetched. */
  upgradePending = false;
  /** When the format was last switched, in milliseconds. -1 allows a switch at once. */
  private lastSwitchTime = -1;
  /** When the format that failed last may be used again, in milliseconds. */
  private restEnd = Number.POSITIVE_INFINITY;
  /** Whether playback would soon stop with the chosen format. */
  isRunningOut = false;
  /** Which share of the network's speed the next media may need: more than 1 if part of the buffer may be used up. */
  affordableShare = 1;
  /** Whether another format may be chosen. If undefined, that depends on the time of the last switch. */
  mayChoose: boolean | undefined;
  /** Whether the next video request must use the chosen format, however much is buffered. */
  isSwitchUrgent = false;
  readonly rates: FormatRates;

  constructor(
    private readonly requestSizer: RequestSizer,
    private readonly policy: LoaderPolicy,
    private readonly manifest: StreamManifest,
    private readonly formatSet: FormatSet,
  ) {
    this.rates = new FormatRates(manifest);
  }

  /** Sets the limits of the quality. Returns the new formats if that switches them at once, else null. */
  setQualityConstraint(constraint: QualityConstraint, trigger: QualityReason): FormatChoice | null {
    if (qualityConstraintsEqual(constraint, this.constraint)) return null;
    let reason = this.policy.reasonReportingMigration ? constraint.reason : trigger;
    if (constraint.reason === 'm') {
      if (isLocked(constraint)) return this.switchToLockedQuality(constraint, reason);
      if (isLocked(this.constraint)) reason = 'a';
    }

    const isResize = constraint.reason === 'r';
    if (isResize) this.releaseChoice();
    this.buildFormatLadder(constraint);
    this.chooseVideoFormat();
    if (isResize && this.targetVideo === this.currentVideo) return this.makeTargetChoice(reason);

    this.pendingReason = reason;
    if (/[ruv]/.test(constraint.reason) && this.isTargetBetter()) this.upgradePending = true;
    return null;
  }

  private switchToLockedQuality(constraint: QualityConstraint, reason: QualityReason): FormatChoice {
    this.pendingReason = reason;
    this.buildFormatLadder(constraint);
    this.ladderIndex = this.ladder.length - 1;
    this.chooseAudioFormat();
    this.chooseVideoFormat();
    this.noteSwitchChosen();
    this.currentVideo = this.targetVideo;
    return this.makeTargetChoice(reason);
  }

  private makeTargetChoice(reason: QualityReason): FormatChoice {
    return { audio: this.targetAudio!, video: this.targetVideo!, reason };
  }

  private isTargetBetter(): boolean {
    const { currentVideo, targetVideo } = this;
    return (
      !!currentVideo &&
      !!targetVideo &&
      this.getFormatByteRate(currentVideo.info) < this.getFormatByteRate(targetVideo.info)
    );
  }

  private noteSwitchChosen(): void {
    if (this.targetVideo !== this.currentVideo) this.switchChosen = true;
  }

  buildFormatLadder(constraint: QualityConstraint): void {
    this.constraint = constraint;
    if (nowMs() >= this.restEnd) this.restEnd = Number.POSITIVE_INFINITY;
    const all = this.formatSet.videoInfos;
    const allowed = all.filter((format) => allowsFormat(constraint, format));
    if (!allowed.length) allowed.push(findNearestFormat(all, constraint.maxHeight));
    // If all allowed formats have failed, they are tried again. Formats that aren't allowed are never used instead.
    const usable = isLocked(constraint) ? [] : this.dropFailingFormats(allowed);
    this.ladder = this.thinLadder(usable.length ? usable : allowed);
    this.policy.raiseLimitsForFormat(this.ladder[this.ladder.length - 1]);
  }

  private dropFailingFormats(formats: readonly MediaFormat[]): MediaFormat[] {
    const usable = formats.filter((format) => {
      const { errorCode, restartCount } = this.getRepresentation(format);
      return (
        format.byteRate <= this.policy.maxFormatByteRate &&
        !this.hasFailedRecently(format) &&
        restartCount <= MAX_RESTARTS &&
        !errorCode
      );
    });
    if (!this.hasRecentFormatFailure()) return usable;
    const safe = usable.filter((format) => SAFE_ITAGS.includes(getItag(format)));
    return safe.length ? safe : usable;
  }

  /**
   * Sorts the formats by byte rate. Drops a format if a cheaper one has a larger picture, or if the next better one
   * needs hardly more bandwidth.
   */
  private thinLadder(formats: MediaFormat[]): MediaFormat[] {
    const ladder = formats.slice().sort((a, b) => this.getFormatByteRate(a) - this.getFormatByteRate(b));
    for (let i = 1; i < ladder.length; ) {
      const lower = ladder[i - 1];
      const upper = ladder[i];
      if (lower.video!.width > upper.video!.width) ladder.splice(i, 1);
      else if (this.getFormatByteRate(lower) * this.policy.upSwitchFactor > this.getFormatByteRate(upper)) {
        ladder.splice(i - 1, 1);
      } else i++;
    }
    return ladder;
  }

  /** The byte rate that the format needs in the coming seconds. */
  getFormatByteRate(format: MediaFormat): number {
    return this.rates.get(format);
  }

  /**
   * Chooses the audio format with this id. Without an id, chooses the default audio track, or the best format if no
   * track is marked as the default.
   */
  selectAudioTrack(formatId?: string | null): void {
    const formats = this.formatSet.audioInfos;
    const chosen = formatId ? this.manifest.streams[formatId] : undefined;
    const standard = formats.find((format) => format.languageInfo?.getIsDefault()) ?? formats[0];
    this.targetAudio = chosen ?? this.getRepresentation(standard);
    this.chooseAudioFormat();
  }

  /** Chooses the best audio, or the second best if the best would cost the picture its quality. */
  chooseAudioFormat(): void {
    // If audio tracks have names, their formats differ in language, not in quality: the chosen one stays.
    if (!this.targetAudio || this.targetAudio.info.languageInfo) return;
    const [best, second] = this.formatSet.audioInfos;
    this.targetAudio = this.getRepresentation(second && this.isAudioTooDear(best) ? second : best);
  }

  private isAudioTooDear(audio: MediaFormat): boolean {
    if (isLocked(this.constraint)) return this.constraint.maxHeight < 240;
    // The page has already begun to fetch the best audio, so that stays: another format would have to start from the
    // beginning.
    if (hasEarlyPicture()) return false;
    const video = this.ladder.find((format) => format.video!.quality !== 'tiny') ?? this.ladder[this.ladder.length - 1];
    const needed = this.getFormatByteRate(audio) + this.getFormatByteRate(video);
    return needed > this.requestSizer.getByteRatePerMediaSecond() / this.policy.upSwitchFactor;
  }

  /**
   * Chooses the next video format: a lower one as soon as the bandwidth is short, a better one only if there is
   * bandwidth to spare.
   */
  chooseVideoFormat(): void {
    const { ladder, policy } = this;
    const last = ladder.length - 1;
    if (isLocked(this.constraint)) {
      this.targetVideo = this.getRepresentation(ladder[last]);
      return;
    }
    const audioRate = this.getAudioByteRate();
    const byteRate = this.getAffordableByteRate();
    const keepBelow = byteRate / policy.downSwitchFactor - audioRate;
    const climbBelow = byteRate / policy.upSwitchFactor - audioRate;
    let index = Math.min(this.ladderIndex, last);
    while (index > 0 && this.getFormatByteRate(ladder[index]) > keepBelow) index--;
    while (index < last && this.getFormatByteRate(ladder[index + 1]) < climbBelow) index++;
    this.setLadderIndex(index);
  }

  /** Bytes per second that the next media may need. */
  private getAffordableByteRate(): number {
    return (this.affordableShare * this.requestSizer.getCurrentByteRate()) / this.requestSizer.playbackRate;
  }

  /** Bytes per second of the format and of the sound that is fetched beside it. */
  getNeededByteRate(format: MediaFormat): number {
    return this.getFormatByteRate(format) + this.getAudioByteRate();
  }

  /** Whether a network of this speed delivers the format as fast as it is played. */
  isCarriedBy(byteRate: number, format: MediaFormat, formatRate = this.getFormatByteRate(format)): boolean {
    const needed = formatRate + this.getAudioByteRate();
    return needed * this.policy.downSwitchFactor <= byteRate;
  }

  /**
   * Returns the best lower format for a network of this speed, or the lowest format if the network is too slow for all.
   * Undefined if `format` is the lowest.
   */
  findFormatBelow(format: MediaFormat, byteRate: number): MediaFormat | undefined {
    // With less than `upSwitchFactor`, the next choice would lower the format again.
    const limit = byteRate / Math.max(FRESH_START_FACTOR, this.policy.upSwitchFactor) - this.getAudioByteRate();
    const lower = this.ladder.filter((other) => other.byteRate < format.byteRate).reverse();
    return lower.find((other) => this.getFormatByteRate(other) <= limit) ?? lower.pop();
  }

  /**
   * Call after a seek. Nothing is buffered then, so a format for which the network is only just fast enough would come
   * late and stall. Chooses a lower one instead.
   */
  beginAnew(): void {
    this.affordableShare = Math.min(1, this.affordableShare);
    const { bandwidthEstimator, playbackRate } = this.requestSizer;
    if (!this.targetVideo || !(this.isLowered() || bandwidthEstimator.arrivals.hasWindow)) return;
    const { info } = this.targetVideo;
    const byteRate = this.requestSizer.getCurrentByteRate() / playbackRate;
    const lower = !this.isCarriedBy(byteRate, info) && this.findFormatBelow(info, byteRate);
    if (lower) this.switchTo(lower);
  }

  /** Whether a better format than the chosen one is allowed. */
  isLowered(): boolean {
    return this.ladderIndex < this.ladder.length - 1;
  }

  /** Switches to this format, and keeps it for some seconds, as after any other switch. */
  switchTo(format: MediaFormat): void {
    this.isRunningOut = false;
    this.setLadderIndex(this.ladder.indexOf(format));
    this.noteSwitchChosen();
    this.lastSwitchTime = nowMs();
  }

  /** @param startShare a video may begin with a format if the network carries this share of its rate */
  chooseInitialVideoFormat(startShare: number): void {
    const { ladder } = this;
    const affordable =
      this.requestSizer.getByteRatePerMediaSecond() / this.policy.downSwitchFactor - this.getAudioByteRate();
    let index = ladder.length - 1;
    while (index > 0 && this.getFormatByteRate(ladder[index]) >= affordable) index--;
    console.log('Starting format by bandwidth:', index, ladder[index].id);

    const presetIndex = this.getPresetIndex();
    if (presetIndex >= 0) index = presetIndex;
    console.log('Starting format:', index, ladder[index].id);
    this.setLadderIndex(this.findCarriedIndex(index, startShare));
  }

  /**
   * Takes the index of a format in `ladder`. If the network is surely too slow for that format, returns the index of a
   * lower one, which brings the first picture sooner. If in doubt, returns the same index: the first media will show
   * the speed.
   */
  private findCarriedIndex(index: number, startShare: number): number {
    const { bandwidthEstimator, playbackRate } = this.requestSizer;
    const byteRate = bandwidthEstimator.arrivals.getScriptRate() / playbackRate;
    const format = this.ladder[index];
    const startRate = startShare * this.getFormatByteRate(format);
    const isInDoubt = !byteRate || this.isCarriedBy(CERTAIN_FACTOR * byteRate, format, startRate);
    // If the page has begun to load a picture before the player, the player goes on with that format.
    if (isInDoubt || isLocked(this.constraint) || hasEarlyPicture()) return index;
    const lower = this.findFormatBelow(format, byteRate);
    if (!lower) return index;
    bandwidthEstimator.restartAt(byteRate);
    return this.ladder.indexOf(lower);
  }

  /** Index in `ladder` of the preset quality, or of the best one below it; -1 if no quality is preset. */
  private getPresetIndex(): number {
    const preset = getPresetQuality();
    const height = isQualityName(preset) && qualityHeights[preset];
    return height ? this.ladder.indexOf(findNearestFormat(this.ladder.slice().reverse(), height)) : -1;
  }

  private setLadderIndex(index: number): void {
    this.ladderIndex = index;
    this.targetVideo = this.getRepresentation(this.ladder[index]);
  }

  /** Byte rate of the audio that is fetched beside the video; 0 once all of it is there. */
  getAudioByteRate(): number {
    return this.targetAudio && !this.isSoundFetched ? this.getFormatByteRate(this.targetAudio.info) : 0;
  }

  /** Returns the formats that are being fetched, with the reason to report. */
  takeFormatChoice(): FormatChoice {
    const reason = this.pendingReason;
    this.pendingReason = 'a';
    this.lastSwitchTime = nowMs();
    this.upgradePending = false;
    return { audio: this.currentAudio!, video: this.currentVideo!, reason };
  }

  /** Chooses the formats again, for the media around `time`. */
  reevaluate(time: number): void {
    const videos = this.formatSet.videoInfos.map((format) => this.getRepresentation(format));
    const hasMoved = this.rates.moveTo(time, [this.targetVideo, ...videos]);
    // A format that turned out to be unreadable is replaced at once, and before the first picture any that fails.
    const isUnusable =
      !!this.targetVideo?.errorCode ||
      (this.mayChoose === false && !!this.targetVideo && this.hasFailedRecently(this.targetVideo.info));
    if (isUnusable || hasMoved || nowMs() >= this.restEnd) this.buildFormatLadder(this.constraint);
    if (isUnusable || (this.mayChoose ?? this.mayLeaveFormat())) {
      this.chooseAudioFormat();
      this.chooseVideoFormat();
      this.noteSwitchChosen();
    }
  }

  /** Allows a switch at once, although the last one was only seconds ago. */
  releaseChoice(): void {
    this.lastSwitchTime = -1;
  }

  private mayLeaveFormat(): boolean {
    return !this.isHoldingChoice() || (!this.isAlone() && (this.isRunningOut || this.hasAmpleBandwidth()));
  }

  /** Whether only one short segment was requested in the chosen format. That quality would flicker. */
  private isAlone(): boolean {
    const isShort = this.manifest.getAverageSegmentDuration() <= FLICKER_SECONDS * this.requestSizer.playbackRate;
    return isShort && !this.isRepeated && this.targetVideo === this.currentVideo;
  }

  /**
   * Whether the last switch was only seconds ago. If so, the format stays, so that playback doesn't flicker between
   * formats.
   */
  private isHoldingChoice(): boolean {
    if (isLocked(this.constraint) || this.lastSwitchTime < 0) return false;
    return this.isAlone() || nowMs() - this.lastSwitchTime < 1000 * this.policy.minSecondsBetweenSwitches;
  }

  /** Whether the network carries much more than the chosen format. False until that format has been requested. */
  private hasAmpleBandwidth(): boolean {
    const { targetVideo } = this;
    return (
      !!targetVideo &&
      targetVideo === this.currentVideo &&
      3 * this.getFormatByteRate(targetVideo.info) < this.getAffordableByteRate()
    );
  }

  /** Call for every media request. Returns a choice if this is the first request for another video format. */
  noteRequestedFormat(
    representation: Representation,
    sequenceNumber = -1,
    lastNumber = sequenceNumber,
  ): FormatChoice | null {
    if (!representation.info.video) {
      this.currentAudio = representation;
      return null;
    }
    this.isSwitchUrgent = false;
    const isCurrent = representation === this.currentVideo;
    // After a seek, segments that are buffered in another format may lie between two requests.
    const isNext = sequenceNumber >= this.firstNumber && sequenceNumber <= this.lastNumber + 1;
    const isInRow = isCurrent && (this.lastNumber < 0 || isNext);
    // A request that had no answer is sent again for the same segment.
    this.isRepeated = isInRow && (this.isRepeated || sequenceNumber !== this.firstNumber);
    if (!isInRow) this.firstNumber = sequenceNumber;
    this.lastNumber = lastNumber;
    if (isCurrent) return null;
    this.currentVideo = representation;
    return this.takeFormatChoice();
  }

  /** Keeps a format that has failed from being chosen, for a minute by default. */
  markFormatFailed(representation: Representation, restMs = FAILURE_MEMORY_MS): void {
    this.restEnd = nowMs() + restMs;
    representation.lastFailureTime = this.restEnd - FAILURE_MEMORY_MS;
    this.releaseChoice();
    this.buildFormatLadder(this.constraint);
  }

  /** Makes playback go on with a format that had failed, but works again. */
  restoreFormat(representation: Representation): void {
    representation.lastFailureTime = 0;
    this.buildFormatLadder(this.constraint);
    const index = this.ladder.indexOf(representation.info);
    if (index < 0) return;
    this.setLadderIndex(index);
    this.lastSwitchTime = nowMs();
  }

  hasRecentFormatFailure(): boolean {
    return this.formatSet.videoInfos.some((format) => this.hasFailedRecently(format));
  }

  hasFailedRecently(format: MediaFormat): boolean {
    return nowMs() - this.getRepresentation(format).lastFailureTime < FAILURE_MEMORY_MS;
  }

  /**
   * Ids (itags) of lower formats that a busy server may send instead. None if the page has preset a quality, or the
   * viewer has chosen one.
   */
  getAlternativeItags(): string[] {
    const { ladder, ladderIndex } = this;
    if (/[sm]/.test(this.constraint.reason) || !this.manifest.allVideoHeaderRangesAdjacent()) return [];
    const offered = ladder.slice(Math.max(0, ladderIndex - 2), ladderIndex).reverse();
    if (this.policy.peakShaveAlwaysIncludeSd && offered.every((format) => isHdVideo(format.video!))) {
      const below = ladder.slice(0, Math.max(0, ladderIndex - 2)).reverse();
      const standard = below.find((format) => !isHdVideo(format.video!));
      if (standard) offered.push(standard);
    }
    return offered.map(getItag);
  }

  /** Finds the stream whose format id (itag) the server has sent. If the id is unknown, logs that and returns null. */
  findRepresentationByItag(itag: string): Representation | null {
    for (const representation of this.manifest.getStreamList()) {
      if (getItag(representation.info) === itag) return representation;
    }
    logWarning(new Error(`Itag ${itag} from server not known.`));
    return null;
  }

  private getRepresentation(format: MediaFormat): Representation {
    return this.manifest.streams[format.id];
  }
}
