import { Disposable } from '../../../base/events/disposable';
import { type CueRange, MEDIA_END } from '../../../player/cues/cue-range';
import { AdBreakKind } from '../../ad-break-position';
import type { FadeTimes } from '../ad-config';
import type { AdModule } from '../ad-module';
import type { AdBreak } from './ad-break';
import { createAdCueRange } from './ad-cue-range';
import { ContentFade } from './content-fade';

/** Style of the cue ranges in which the video fades out. The ranges in which ads are shown have another style. */
export const FADE_OUT_STYLE = 'zvp-ad-fadeout';
/** Playback may notice a break up to this many milliseconds late. */
export const BREAK_LATENESS = 500;

export function makeFadeOutRange(id: number, start: number, end: number): CueRange {
  return createAdCueRange(id, start, end, { style: FADE_OUT_STYLE });
}

/** Fades the video out before a break in it. Afterwards the video seeks back a little and fades in. */
export class MidrollFadeController extends Disposable {
  private readonly fade = this.registerDisposable(new ContentFade(this.module));
  private readonly fadeOutRanges = new Map<number, CueRange>();
  /** Milliseconds from a break's time to the end of its fade-out, when the ad begins. */
  private readonly delay = this.times.fadeOutStart + this.times.fadeOutDuration;

  constructor(
    private readonly module: AdModule,
    private readonly times: FadeTimes,
  ) {
    super();
  }

  adjustCueRangeStart(adBreak: AdBreak, start: number): number {
    return isInterruptiveMidroll(adBreak) ? start + this.delay : start;
  }

  adjustCueRangeEnd(adBreak: AdBreak, end: number): number {
    return adBreak.interruptive && end < MEDIA_END ? end + this.delay : end;
  }

  addFadeOutCueRange(adBreak: AdBreak): void {
    const { fadeOutDuration, fadeOutStart } = this.times;
    if (!isInterruptiveMidroll(adBreak) || fadeOutDuration <= 0) return;
    const start = adBreak.getAdBreakStartMs() + fadeOutStart;
    const range = makeFadeOutRange(adBreak.id, start, start + fadeOutDuration - 1);
    this.fadeOutRanges.set(adBreak.id, range);
    this.module.addAdCueRanges([range]);
  }

  removeFadeOutCueRange(id: number): void {
    const range = this.fadeOutRanges.get(id);
    if (range) this.module.removeAdCueRanges([range]);
    this.fadeOutRanges.delete(id);
  }

  startFadeOut(adBreak: AdBreak): void {
    this.fade.fadeOut(Math.max(this.getMsToAd(adBreak), 0));
  }

  private getMsToAd(adBreak: AdBreak): number {
    return adBreak.getAdBreakStartMs() + this.delay - 1000 * this.module.getContentTime();
  }

  onBreakShow(adBreak: AdBreak): void {
    if (!adBreak.interruptive) return;
    this.removeFadeOutCueRange(adBreak.id);
    this.fade.reset();
  }

  /** Fades in only if the video is still at the break. The viewer may have jumped away during the ad. */
  onBreakComplete(adBreak: AdBreak): void {
    if (!isInterruptiveMidroll(adBreak) || this.getMsToAd(adBreak) < -BREAK_LATENESS) return;
    const { fadeInDuration, fadeInStart } = this.times;
    this.module.seekContentSoon((adBreak.getAdBreakStartMs() + fadeInStart) / 1000);
    this.fade.fadeIn(fadeInDuration);
  }
}

function isInterruptiveMidroll({ interruptive, position }: AdBreak): boolean {
  return interruptive && position.kind === AdBreakKind.Midroll;
}
