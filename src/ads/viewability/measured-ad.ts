import { type AdStateFlag, AdStateFlags } from './ad-state-flags';
import { isAudible, isVisible, type VideoExposureState } from './exposure-states';
import { ViewabilityStats } from './exposure-statistics';
import type { ImpressionCriterion } from './impression-criteria';
import { MediaProgress } from './media-progress';
import { QuartileRecords } from './quartile-records';
import { truncateDecimals } from './rectangles';
import { type Observation, TrackedElement } from './tracked-element';
import type { ViewabilityState } from './viewability-state';

/** How an ad's video stands. Times are in milliseconds. */
export interface VideoState {
  readonly currentTime?: number;
  readonly duration?: number;
  readonly isVpaid?: boolean;
  /** It plays in the service's own player. */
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
  /** It lies over a video. */
  Overlay = 2,
}

/** In an ad's life these are told once with what has happened since the last of them. */
const onceOnlyEvents = [
  'firstquartile',
  'midpoint',
  'thirdquartile',
  'complete',
  'pause',
  'skip',
  'viewable_impression',
];

/** Who has seen so much of an ad has seen enough, however long it is. */
const LONG_VIEW = 15_000;
const FULL_RUN = 2000;
const KIND_CODE = 7;

export interface AdPlace {
  readonly element?: Element;
  /** When the measurement has started, if it has. */
  readonly startTime?: number;
}

/** They decide about the ad's impressions. */
export interface AdCriteria {
  readonly measurableCriterion?: ImpressionCriterion;
  readonly viewableCriteria?: readonly ImpressionCriterion[];
}

interface AdOptions extends AdPlace, AdCriteria {
  readonly kind?: ElementKind;
}

/** A video ad: how it is seen, heard and played. */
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

  /** The kind of its integration: "n" and "ml" are native apps that know the volume. */
  sdkName = '';
  /** -1 if not known. */
  duration = -1;
  isVpaid = false;
  isInServicePlayer = false;
  isMidpointReached = false;
  /** While the app around it sleeps, nothing of it shows. */
  isSuspended = false;
  isPinged = false;
  deltaReportCount = 0;
  /** Updates that didn't know the volume. */
  missingVolumeCount = 0;
  /** Why it doesn't count for some impressions. */
  decisionBits = 0;
  /** Which fields the last video state lacked. */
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

  // Its life

  resetForStart(startTime: number, isPageVisible: boolean): void {
    this.playState = PlayState.Playing;
    this.pendingEvents = new Set(onceOnlyEvents);
    this.deltaReportCount = 0;
    if (!isPageVisible) this.stats.hiddenSince = startTime;
  }

  /** An ad that nobody measures yet stays as it is. */
  changePlayState(playState: PlayState): void {
    if (this.playState !== PlayState.Created) this.playState = playState;
  }

  /** Whoever leaves may come back and leave again. */
  isFirstOccurrence(event: string): boolean {
    return event === 'abandon' || this.pendingEvents.delete(event);
  }

  takeQuartileSnapshot(index: number): void {
    this.quartiles.takeQuartileSnapshot(index, this.currentState.exposure, this.stateFlags.instantaneousBits);
  }

  getHiddenTime(now: number): number {
    return this.stats.getHiddenTime(now, !this.state.isPageSeenVisible && this.playState === PlayState.Playing);
  }

  // One look at it

  override updateExposure(observation: Observation<VideoState>): void {
    const extra = { ...this.getVideoState(), ...observation.extra };
    this.duration = extra.duration || this.duration;
    this.isVpaid = extra.isVpaid || this.isVpaid;
    this.isInServicePlayer = extra.isZuvio || this.isInServicePlayer;
    super.updateExposure({ ...observation, extra });
  }

  /** Whoever hears of the update learns of new impressions at once. */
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

  /** 1 if the media time counts, 0 if the clock does. */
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

  /** Whether the time makes up half of the ad, or is long anyway. */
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

/** For reports. */
export function formatVolume(value: number | undefined): number | undefined {
  return value === undefined ? undefined : truncateDecimals(value || 0, 3);
}
