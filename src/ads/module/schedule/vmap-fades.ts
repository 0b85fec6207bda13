import { Disposable } from '../../../base/events/disposable';
import { PlayerTypes } from '../../../base/values/player-numbers';
import type { CueRange } from '../../../player/cues/cue-range';
import type { FadeTimes } from '../ad-config';
import type { AdModule } from '../ad-module';
import { ContentFade } from '../breaks/content-fade';
import { BREAK_LATENESS, makeFadeOutRange } from '../breaks/midroll-fades';
import { formatVmapTimeOffset, isLinearBreak, parseVmapTimeOffset } from './vmap-break-times';

/**
 * Fades the video out before the breaks of a schedule, and in after them. Each break moves to the end of its fade-out,
 * rounded to a second. Parameters called `seconds` are times in the schedule. All other times are milliseconds.
 */
export class VmapFadeController extends Disposable {
  private readonly fade = this.registerDisposable(new ContentFade(this.module));
  private readonly videoLength = 1000 * this.module.application.players.getDuration(PlayerTypes.Main);
  /** The original times of the breaks in milliseconds, by their new times in seconds. */
  private readonly ownTimes = new Map<number, number>();
  private readonly fadeOutRanges = new Map<number, CueRange>();

  constructor(
    private readonly module: AdModule,
    private readonly times: FadeTimes,
  ) {
    super();
  }

  /** Seconds by which the fade-out begins before the break. */
  readonly leadSeconds = -this.times.fadeOutStart / 1000;

  /** Moves the breaks of a schedule. Returns false if none of them has room for a fade. */
  shiftBreakTimes({ documentElement }: XMLDocument): boolean {
    const { fadeInStart, fadeOutDuration, fadeOutStart } = this.times;
    const breaks = new Map<number, Element>();
    for (const element of Array.from(documentElement.children)) {
      const time = parseVmapTimeOffset(element.getAttribute('timeOffset'));
      if (time) breaks.set(time, element);
    }
    if (![...breaks.values()].some(isLinearBreak)) return false;

    const room = Math.max(Math.abs(fadeOutStart), Math.abs(fadeInStart));
    const times = [...breaks.keys()].sort((a, b) => a - b);
    times.forEach((time, i) => {
      const isCrowded = time - times[i - 1] <= room || times[i + 1] - time <= room;
      const shifted = Math.round((time + fadeOutStart + fadeOutDuration) / 1000);
      const moments = [time, 1000 * shifted, time + fadeOutStart, time + fadeInStart];
      if (isCrowded || !moments.every((moment) => moment > 0 && moment < this.videoLength)) return;
      this.ownTimes.set(shifted, time);
      breaks.get(time)!.setAttribute('timeOffset', formatVmapTimeOffset(1000 * shifted));
    });
    return this.ownTimes.size > 0;
  }

  /** Returns the original time of a break in seconds. `seconds`: the time to which the break was moved. */
  unshiftedTime(seconds: number): number {
    const time = this.ownTimes.get(seconds);
    return time === undefined ? seconds : time / 1000;
  }

  addFadeOutCueRanges(breakTimes: readonly number[]): void {
    const { fadeOutDuration, fadeOutStart } = this.times;
    if (fadeOutDuration <= 0) return;
    for (const seconds of breakTimes) {
      const ownTime = this.ownTimes.get(seconds);
      if (ownTime === undefined) continue;
      this.fadeOutRanges.set(
        seconds,
        makeFadeOutRange(seconds, ownTime + fadeOutStart, 1000 * seconds + BREAK_LATENESS),
      );
    }
    this.module.addAdCueRanges([...this.fadeOutRanges.values()]);
  }

  startFadeOut(seconds: number): void {
    if (this.ownTimes.has(seconds)) this.fade.fadeOut(Math.max(-this.getMsSince(seconds), 0));
  }

  private getMsSince(seconds: number): number {
    return 1000 * (this.module.getContentTime() - seconds);
  }

  /** Called when an ad begins. Ends the fade, because the ad plays in the same element. */
  onContentPause(seconds: number): void {
    const range = this.fadeOutRanges.get(seconds);
    if (range) this.module.removeAdCueRanges([range]);
    this.fadeOutRanges.delete(seconds);
    this.fade.reset();
  }

  onContentResume(seconds: number): void {
    const ownTime = this.ownTimes.get(seconds);
    if (ownTime === undefined || this.getMsSince(seconds) > BREAK_LATENESS) return;
    this.module.seekContentSoon((ownTime + this.times.fadeInStart) / 1000);
    this.fade.fadeIn(this.times.fadeInDuration);
  }

  reset(): void {
    this.fade.reset();
  }
}
