import { type AdStateFlag, AdStateFlags } from './ad-state-flags';
import { isAudible, isVisible, type VideoExposureState } from './exposure-states';
import { ViewabilityStats } from './exposure-statistics';
import type { ImpressionCriterion } from './impression-criteria';
import { MediaProgress } from './media-progress';
import { QuartileRecords } from './quartile-records';
import { truncateDecimals } from './rectangles';
import { type Observation, TrackedElement } from './tracked-element';
import type { ViewabilityState } from './viewability-state';

/** The state of an ad's video. Times are in milliseconds. */
export interface VideoState {
  readonly currentTime?: number;
  readonly duration?: number;
  readonly isVpaid?: boolean;
  /** Whether the ad plays in the service's own player. */
  readonly isZuvio?: boolean;
  readonly volume?: number;
}

export enum PlayState {
  Created,
  Playing,
  Paused,
  Completed,
}

export enum ElementKind {
  Ad = 1,
  /** An ad that is shown over a video. */
  Overlay = 2,
}

/**
 * The first of each of these events reports what has changed since the last report. If the event occurs again, its
 * report leaves that out.
 */
const onceOnlyEvents = [
  'firstquartile',
  'midpoint',
  'thirdquartile',
  'complete',
  'pause',
  'skip',
  'viewable_impression',
];

/** An ad counts as seen after this many milliseconds, however long it is. */
const LONG_VIEW = 15_000;
const FULL_RUN = 2000;
const KIND_CODE = 7;

export interface AdPlace {
  readonly element?: Element;
  /** When the first measurement of the ad began. Missing if it hasn't begun yet. */
  readonly startTime?: number;
}

/** The criteria that decide on the ad's impressions. */
export interface AdCriteria {
  readonly measurableCriterion?: ImpressionCriterion;
  readonly viewableCriteria?: readonly ImpressionCriterion[];
}

interface AdOptions extends AdPlace, AdCriteria {
  readonly kind?: ElementKind;
}

/** A video ad, with everything that is measured of it: how it is seen, heard and played. */
export class MeasuredAd extends TrackedElement<VideoExposureState, VideoState> {
  declare readonly stats: ViewabilityStats;
  readonly kind: ElementKind;
  playState = PlayState.Created;
  readonly stateFlags = new AdStateFlags();
  readonly progress = new MediaProgress();
  readonly quartiles = new QuartileRecords();
  readonly measurableCriterion: ImpressionCriterion | undefined;
  readonly viewableCriteria: readonly ImpressionCriterion[];
  getVideoState: () => VideoState = () => ({});

  /** A code for how the ad is integrated. "n" and "ml" are native apps that know the volume. */
  sdkName = '';
  /** The ad's length in milliseconds, -1 if not known. */
  duration = -1;
  isVpaid = false;
  isInServicePlayer = false;
  isMidpointReached = false;
  /** True while the app around the ad is in the background. Then nothing of the ad is visible. */
  isSuspended = false;
  isPinged = false;
  deltaReportCount = 0;
  /** Number of updates in which the ad's volume was unknown. */
  missingVolumeCount = 0;
  /** Bits for the reasons why the ad doesn't count for some impressions. */
  decisionBits = 0;
  /** Bits for the fields that were missing in the last video state. */
  missingStateBits = 0;
  private pendingEvents = new Set<string>();
  private midpointTime = -1;

  constructor(
    state: ViewabilityState,
    readonly queryId: string,
    { element, startTime, kind = ElementKind.Ad, measurableCriterion, viewableCriteria = [] }: AdOptions = {},
  ) {
    super(state, element, startTime, KIND_CODE);
    this.kind = kind;
    this.measurableCriterion = measurableCriterion;
    this.viewableCriteria = viewableCriteria;
    this.computePosition(window, !state.isInIframe);
  }

  protected override createStats(): ViewabilityStats {
    return new ViewabilityStats();
  }

  protected override createExposureState(): VideoExposureState {
    return { ...super.createExposureState(), fullscreen: false, paused: false, mediaTime: -1 };
  }

  // Start, play state and quarters

  resetForStart(startTime: number, isPageVisible: boolean): void {
    this.playState = PlayState.Playing;
    this.pendingEvents = new Set(onceOnlyEvents);
    this.deltaReportCount = 0;
    if (!isPageVisible) this.stats.hiddenSince = startTime;
  }

  /** Sets the play state, but only once the ad's measurement has started. */
  changePlayState(playState: PlayState): void {
    if (this.playState !== PlayState.Created) this.playState = playState;
  }

  /**
   * Returns true for the first event with a name from `onceOnlyEvents`. "abandon" always counts as the first one,
   * because the viewer may come back and leave again.
   */
  isFirstOccurrence(event: string): boolean {
    return event === 'abandon' || this.pendingEvents.delete(event);
  }

  takeQuartileSnapshot(index: number): void {
    this.quartiles.takeQuartileSnapshot(index, this.currentState.exposure, this.stateFlags.instantaneousBits);
  }

  getHiddenTime(now: number): number {
    return this.stats.getHiddenTime(now, !this.state.isPageSeenVisible && this.playState === PlayState.Playing);
  }

  // Updating the values

  override updateExposure(observation: Observation<VideoState>): void {
    const extra = { ...this.getVideoState(), ...observation.extra };
    this.duration = extra.duration || this.duration;
    this.isVpaid = extra.isVpaid || this.isVpaid;
    this.isInServicePlayer = extra.isZuvio || this.isInServicePlayer;
    super.updateExposure({ ...observation, extra });
  }

  /** Checks the criteria for impressions, then calls `onUpdate`, which reports new impressions. */
  protected override finishUpdate(): void {
    for (const criterion of this.viewableCriteria) criterion.check(this);
    super.finishUpdate();
  }

  protected override makeExposureState(observation: Observation<VideoState>): VideoExposureState {
    const { volume, currentTime = -1 } = observation.extra ?? {};
    if (volume === undefined) this.missingVolumeCount++;
    return {
      ...super.makeExposureState(observation),
      fullscreen: this.isFullscreen,
      paused: this.playState === PlayState.Paused,
      volume: volume ?? this.currentState.volume,
      mediaTime: currentTime,
    };
  }

  protected override visibleFraction(viewport: Observation['viewport']): number {
    if (this.isSuspended) return 0;
    return this.isFullscreen ? 1 : super.visibleFraction(viewport);
  }

  protected override timeDelta(now: number, extra: VideoState = {}): number {
    const { duration, lastUpdateTime, progress, state } = this;
    const { wall, media } = progress.advance(extra.currentTime ?? progress.lastMediaTime, {
      lastUpdateTime,
      now,
      duration,
      isPaused: this.playState === PlayState.Paused,
      startTime: state.measurementStart,
    });
    return this.getTimeMode() === 1 ? media : wall;
  }

  /** Returns 1 if media time is measured, 0 if clock time is. */
  getTimeMode(): 0 | 1 {
    return !this.isVpaid && (this.isInServicePlayer || this.state.flags.getFlagValue('umt')) ? 1 : 0;
  }

  protected override updateStats(
    delta: number,
    next: VideoExposureState,
    wasVisible: boolean,
    isMeasurable: boolean,
  ): void {
    const { currentState, quartiles, stats } = this;
    super.updateStats(delta, next, wasVisible, isMeasurable);
    quartiles.getQuartileStats().update(delta, next, currentState, wasVisible, isMeasurable);
    if (this.isMidpointReached && this.midpointTime === -1) this.midpointTime = stats.measuredTimer.total;
    this.raiseStateFlags(currentState, isAudible(currentState) && isAudible(next), isMeasurable);
  }

  private raiseStateFlags(previous: VideoExposureState, wasAudible: boolean, isMeasurable: boolean): void {
    const { stateFlags, stats } = this;
    const isViewable = stats.isViewable();
    const flags: readonly (readonly [AdStateFlag, boolean])[] = [
      ['vs', isVisible(previous)],
      ['vw', isViewable],
      ['am', previous.volume !== undefined],
      ['a', wasAudible],
      ['f', previous.fullscreen],
      ['bm', previous.background !== -1],
      ['b', previous.background === 1],
      ['avw', wasAudible && isViewable],
      ['cm', isMeasurable],
      ['pv', isMeasurable && previous.exposure > 0],
      ['gdr', this.durationRuleMet(stats.measuredTimer.total, true)],
      ['pmx', stats.exposureTimers.longestRunAt(1) >= FULL_RUN],
    ];
    stateFlags.instantaneousBits = 0;
    for (const [name, isRaised] of flags) if (isRaised) stateFlags.raise(name);
  }

  /**
   * Returns whether `time` is at least 15 seconds or half of the ad's length. If `isMidpointEnough` is set, also
   * returns true once the ad has reached its middle, whatever `time` is.
   */
  durationRuleMet(time: number, isMidpointEnough: boolean): boolean {
    if (time >= LONG_VIEW) return true;
    if (!this.isMidpointReached) return false;
    if (isMidpointEnough) return true;
    if (this.isKnown(this.duration)) return time >= this.duration / 2;
    return this.isKnown(this.midpointTime) && time >= this.midpointTime;
  }

  private isKnown(time: number): boolean {
    return this.state.flags.getFlagValue('gmpd') === 1 ? time > 0 : time !== -1;
  }
}

/** Shortens a volume to three decimals, for reports. */
export function formatVolume(value: number | undefined): number | undefined {
  return value === undefined ? undefined : truncateDecimals(value || 0, 3);
}
