import { Disposable } from '../../base/events/disposable';
import { MAX_TIMER_DELAY, OneShotTimer } from '../../base/timing/timers';
import { type PlayerState, StateFlag } from '../state/player-state';
import { AFTER_MEDIA_END, type CueRange, compareCueRanges, MEDIA_END } from './cue-range';
import { CueRangeList, endsWithPlayback, findNextCueRangeBoundary } from './cue-range-list';

export interface CueRangeManagerSources {
  /** Returns the position in seconds. */
  getCurrentTime(): number;
  getPlaybackRate(): number;
  getState(): PlayerState;
  /**
   * Called when playback enters or leaves a range. `name` is "crn_" (entered) or "crx_" (left) with the range's
   * namespace.
   */
  raiseCueRangeEvent(name: string, range: CueRange): void;
}

const DRAG_INTERVAL = 250;
const MAX_PASSES = 3;
/**
 * Milliseconds. After a seek, cue ranges that begin or end up to this long before the last known position are checked
 * again.
 */
const SEEK_MARGIN = 2000;

/** Raises events when playback enters or leaves the cue ranges of a player. Times are in milliseconds. */
export class CueRangeManager extends Disposable {
  private readonly list = new CueRangeList();
  /** The ranges that playback is in at the moment, in the order in which it has entered them. */
  private readonly activeRanges = new Set<CueRange>();
  private readonly followUps: (() => void)[] = [];
  private lastTime = Number.NaN;
  private started = false;
  private evaluating = false;
  private rerunRequested = false;
  private readonly dragTimer = this.registerDisposable(new OneShotTimer(() => this.evaluateCueRanges(), DRAG_INTERVAL));
  private readonly boundaryTimer = this.registerDisposable(new OneShotTimer(() => this.evaluateCueRanges()));

  constructor(private readonly sources: CueRangeManagerSources) {
    super();
  }

  /** Starts to raise events. Before this call, the manager only collects ranges. */
  start(): void {
    this.started = true;
    this.evaluateCueRanges();
  }

  addCueRanges(ranges: readonly CueRange[]): void {
    if (this.isDisposed()) return;
    // Raises the events that are due for the old ranges, before the new ones are added.
    this.evaluateCueRanges();
    this.list.add(ranges);
    this.lastTime = Number.NaN;
    this.evaluateCueRanges();
  }

  /** Removes ranges. Raises no event for them, even if playback is inside a removed range. */
  removeCueRanges(...ranges: (CueRange | null | undefined)[]): void {
    this.removeCueRangeList(ranges);
  }

  /**
   * Does the same as `removeCueRanges`, but for long lists such as captions: JavaScript calls take only some ten
   * thousands of arguments.
   */
  removeCueRangeList(ranges: readonly (CueRange | null | undefined)[]): void {
    if (this.isDisposed()) return;
    for (const range of ranges) if (range) this.activeRanges.delete(range);
    this.list.remove(new Set(ranges));
    this.evaluateCueRanges();
  }

  /** Removes all ranges of this namespace, and returns them. */
  removeCueRangesInNamespace(namespace: string): CueRange[] {
    const ranges = this.getCueRanges().filter((range) => range.namespace === namespace);
    this.removeCueRangeList(ranges);
    return ranges;
  }

  /** Returns the sorted list itself and not a copy, so the result stays up to date. */
  getCueRanges(): readonly CueRange[] {
    return this.list.ranges;
  }

  /** Stops the manager and removes all ranges, without raising events for them. */
  reset(): void {
    this.started = false;
    this.boundaryTimer.stop();
    this.forgetRanges();
  }

  /** Raises the events of all ranges that are entered or left at the current time and in the current state. */
  evaluateCueRanges(): void {
    this.rerunRequested = true;
    if (this.evaluating) return;
    for (let pass = 0; pass < MAX_PASSES && this.rerunRequested; pass++) {
      this.rerunRequested = false;
      if (this.isRunning()) this.runPass();
    }
    if (this.isRunning()) this.startBoundaryTimer();
    for (const action of this.followUps.splice(0)) action();
  }

  /**
   * Runs `action` at once or, while ranges are being evaluated, after that. Actions that change the player's state need
   * this if an event of a range causes them.
   */
  whenEvaluated(action: () => void): void {
    if (this.evaluating) this.followUps.push(action);
    else action();
  }

  /** Checks the ranges again after a seek, which may have ended just before the start or end of a range. */
  evaluateAfterSeek(): void {
    if (!this.isRunning()) return;
    const boundary = findNextCueRangeBoundary(this.list.ranges, Math.max(this.lastTime - SEEK_MARGIN, 0));
    if (boundary < MEDIA_END) this.boundaryTimer.start();
  }

  private isRunning(): boolean {
    return this.started && !this.isDisposed();
  }

  private runPass(): void {
    this.evaluating = true;
    try {
      this.boundaryTimer.stop();
      const state = this.sources.getState();
      if (state.hasStateFlag(StateFlag.SeekPending)) this.dragTimer.start();
      const now = state.hasStateFlag(StateFlag.Ended) ? AFTER_MEDIA_END : 1000 * this.sources.getCurrentTime();
      const exits = this.takeExits(state, now);
      const enters = this.takeEnters(state, now);
      this.lastTime = now;
      for (const range of exits) this.raise(range, 'onExit', 'crx_');
      for (const range of enters) this.raise(range, 'onEnter', 'crn_');
    } finally {
      this.evaluating = false;
    }
  }

  private takeExits(state: PlayerState, now: number): CueRange[] {
    const isLeft = state.hasStateFlag(StateFlag.Ended) ? endsWithPlayback : (range: CueRange) => !range.contains(now);
    const exits = Array.from(this.activeRanges).filter((range) => range.active && isLeft(range));
    exits.sort(compareCueRanges);
    for (const range of exits) this.activeRanges.delete(range);
    return exits;
  }

  private takeEnters(state: PlayerState, now: number): CueRange[] {
    const enters = this.getCandidates(state, now).filter((range) => range.active && !this.activeRanges.has(range));
    for (const range of enters) this.activeRanges.add(range);
    return enters;
  }

  private getCandidates(state: PlayerState, now: number): CueRange[] {
    if (state.hasStateFlag(StateFlag.Ended)) return this.list.getRangesAtEnd();
    const isPlayingOn =
      this.lastTime <= now && state.isPlaying() && !state.hasStateFlag(StateFlag.Seeking | StateFlag.SeekPending);
    return isPlayingOn
      ? this.list.getRangesReached(this.list.getIndexAfter(this.lastTime), now)
      : this.list.getRangesAt(now);
  }

  private raise(range: CueRange, topic: 'onEnter' | 'onExit', prefix: string): void {
    range.publish(topic);
    this.sources.raiseCueRangeEvent(prefix + range.namespace, range);
  }

  /** Schedules the next evaluation for the moment at which playback enters or leaves a range. */
  private startBoundaryTimer(): void {
    if (!this.sources.getState().isPlaying()) return;
    const boundary = findNextCueRangeBoundary(this.list.ranges, this.lastTime);
    if (!(boundary < MEDIA_END)) return;
    const delay = (boundary - this.lastTime) / this.sources.getPlaybackRate();
    this.boundaryTimer.start(Math.min(delay, MAX_TIMER_DELAY));
  }

  private forgetRanges(): void {
    this.list.clear();
    this.activeRanges.clear();
  }

  protected override releaseResources(): void {
    this.forgetRanges();
    super.releaseResources();
  }
}
