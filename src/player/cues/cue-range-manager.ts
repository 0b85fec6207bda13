import { Disposable } from '../../base/events/disposable';
import { MAX_TIMER_DELAY, OneShotTimer } from '../../base/timing/timers';
import { type PlayerState, StateFlag } from '../state/player-state';
import { AFTER_MEDIA_END, type CueRange, compareCueRanges, MEDIA_END } from './cue-range';
import { CueRangeList, endsWithPlayback, findNextCueRangeBoundary } from './cue-range-list';

export interface CueRangeManagerSources {
  /** Seconds. */
  getCurrentTime(): number;
  getPlaybackRate(): number;
  getState(): PlayerState;
  /** Gets "crn_" and the namespace for an entered range, "crx_" and the namespace for a left one. */
  raiseCueRangeEvent(name: string, range: CueRange): void;
}

const DRAG_INTERVAL = 250;
const MAX_PASSES = 3;
/** After a seek the boundaries this shortly before the last position count again. */
const SEEK_MARGIN = 2000;

/** Tells the owners of a player's cue ranges when playback enters or leaves them. Times are milliseconds. */
export class CueRangeManager extends Disposable {
  private readonly list = new CueRangeList();
  /** Entered and not yet left, in the order in which they were entered. */
  private readonly activeRanges: CueRange[] = [];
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

  /** Until then evaluations do nothing. */
  start(): void {
    this.started = true;
    this.evaluateCueRanges();
  }

  addCueRanges(ranges: readonly CueRange[]): void {
    if (this.isDisposed()) return;
    // The current situation is settled first, so that the new ranges don't mix into it.
    this.evaluateCueRanges();
    this.list.add(ranges);
    this.lastTime = Number.NaN;
    this.evaluateCueRanges();
  }

  /** Removing an entered range raises no exit. */
  removeCueRanges(...ranges: (CueRange | null | undefined)[]): void {
    if (this.isDisposed()) return;
    for (const range of ranges) if (range) this.deactivate(range);
    this.list.remove(new Set(ranges));
    this.evaluateCueRanges();
  }

  /** Answers the removed ranges. */
  removeCueRangesInNamespace(namespace: string): CueRange[] {
    const ranges = this.getCueRanges().filter((range) => range.namespace === namespace);
    this.removeCueRanges(...ranges);
    return ranges;
  }

  /** The sorted list itself; it stays up to date. */
  getCueRanges(): readonly CueRange[] {
    return this.list.ranges;
  }

  /** Stops the manager and forgets all ranges without raising exits. */
  reset(): void {
    this.started = false;
    this.boundaryTimer.stop();
    this.forgetRanges();
  }

  /** Raises the exits and enters that the current time and state bring. */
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

  /** For a change of the state that a range brings: the ranges follow it only when they are through with this one. */
  whenEvaluated(action: () => void): void {
    if (this.evaluating) this.followUps.push(action);
    else action();
  }

  /** A seek may have ended just before a boundary that was passed already. */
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
    const exits = this.activeRanges.filter((range) => range.active && isLeft(range)).sort(compareCueRanges);
    for (const range of exits) this.deactivate(range);
    return exits;
  }

  private takeEnters(state: PlayerState, now: number): CueRange[] {
    const enters = this.getCandidates(state, now).filter((range) => range.active && !this.activeRanges.includes(range));
    this.activeRanges.push(...enters);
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

  /** While the video plays, the manager sleeps until something can change. */
  private startBoundaryTimer(): void {
    if (!this.sources.getState().isPlaying()) return;
    const boundary = findNextCueRangeBoundary(this.list.ranges, this.lastTime);
    if (!(boundary < MEDIA_END)) return;
    const delay = (boundary - this.lastTime) / this.sources.getPlaybackRate();
    this.boundaryTimer.start(Math.min(delay, MAX_TIMER_DELAY));
  }

  private deactivate(range: CueRange): void {
    const index = this.activeRanges.indexOf(range);
    if (index >= 0) this.activeRanges.splice(index, 1);
  }

  private forgetRanges(): void {
    this.list.clear();
    this.activeRanges.length = 0;
  }

  protected override releaseResources(): void {
    this.forgetRanges();
    super.releaseResources();
  }
}
