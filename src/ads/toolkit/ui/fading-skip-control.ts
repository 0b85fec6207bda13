import { getPageGlobal } from '../../../base/page/page-globals';
import { OneShotTimer } from '../../../base/timing/timers';
import { getMessageField } from './ad-ui-config';
import { type CssTransitionAnimation, fadeIn, opacityFade } from './css-transition';
import { isDravon444, SkipControl } from './skip-control';

const SINCE_OFFSET_MS = 15_000;
const SINCE_ACTIVITY_MS = 300_000;
/** How long the button doesn't change after the pointer has left it, in ms. */
const HOVER_MS = 5000;
const DIM_OPACITY = 0.5;

/**
 * Positions in the list of settings that the ad server sends. Some settings have an opposite, which may be set instead.
 */
enum Field {
  StaysBright = 8,
  DimsLater = 9,
  BrightensLater = 10,
  SinceOffset = 11,
  SinceActivity = 12,
  Threshold = 13,
  Opacity = 26,
}

/** A skip button that becomes more transparent if nobody has used it for a while. */
export class FadingSkipControl extends SkipControl {
  private readonly staysBright = this.isOn(Field.StaysBright);
  private readonly brightensLater = this.isOn(Field.BrightensLater) || this.isOff(Field.DimsLater);
  private readonly countsActivity = this.isOn(Field.SinceActivity) || this.isOff(Field.SinceOffset);
  private readonly dimOpacity = Number(getMessageField(this.settings, Field.Opacity) ?? DIM_OPACITY) || 0;
  private isDimmed = false;
  private isHovered = false;
  private fade: CssTransitionAnimation | undefined;
  private readonly hoverTimer = this.registerDisposable(
    new OneShotTimer(() => {
      this.isHovered = false;
    }, HOVER_MS),
  );

  private isOff(field: number): boolean {
    const value = getMessageField(this.settings, field);
    return value !== undefined && !value;
  }

  private getDimThreshold(): number {
    const usual = this.countsActivity ? SINCE_ACTIVITY_MS : SINCE_OFFSET_MS;
    return Number(getMessageField(this.settings, Field.Threshold) ?? usual);
  }

  /**
   * Returns the ms since the ad can be skipped or, if the settings say so, since the viewer's last action. Undefined if
   * the page can't tell.
   */
  private measureSkipElapsed(time: number): number | undefined {
    if (!this.countsActivity) return 1000 * (time - (this.getOffset() ?? 0));
    const getTimeSinceActive = getPageGlobal<() => unknown>('zv.util.activity.getTimeSinceActive');
    return getTimeSinceActive && Number(getTimeSinceActive());
  }

  private mustBeDimmed(elapsed: number): boolean {
    return elapsed >= this.getDimThreshold() !== this.brightensLater;
  }

  override update(time: number, duration: number): void {
    super.update(time, duration);
    if (!this.isSkippable() || this.staysBright || this.isHovered) return;
    const elapsed = this.measureSkipElapsed(time);
    if (elapsed && this.mustBeDimmed(elapsed) !== this.isDimmed && !isDravon444()) this.setDimmed(!this.isDimmed);
  }

  private setDimmed(isDimmed: boolean): void {
    this.isDimmed = isDimmed;
    const { dimOpacity, skipContainer } = this;
    this.playFade(opacityFade(skipContainer, 0.5, 'ease-in', isDimmed ? 1 : dimOpacity, isDimmed ? dimOpacity : 1));
  }

  private playFade(fade: CssTransitionAnimation): void {
    this.fade?.dispose();
    this.fade = this.registerDisposable(fade);
    fade.play();
  }

  protected override fadeSkipButtonIn(): void {
    const elapsed = this.measureSkipElapsed(this.getOffset() ?? 0);
    this.isDimmed = !this.staysBright && elapsed !== undefined && this.mustBeDimmed(elapsed);
    const { dimOpacity, skipContainer } = this;
    this.playFade(this.isDimmed ? opacityFade(skipContainer, 0.5, 'ease-in', 0, dimOpacity) : fadeIn(skipContainer));
    if (this.staysBright) return;
    this.sources.listen(this.container, 'mouseover', this.onMouseOver);
    this.sources.listen(this.container, 'mouseout', () => this.hoverTimer.start());
  }

  private onMouseOver(): void {
    this.hoverTimer.stop();
    this.isHovered = true;
    if (!this.isDimmed) return;
    this.isDimmed = false;
    this.fade?.dispose();
    this.skipContainer.style.opacity = '1';
  }
}
