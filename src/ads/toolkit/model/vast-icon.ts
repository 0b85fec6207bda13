import { sendTrackingPings } from '../tracking/tracking-urls';
import type { CompanionCreative } from './resource-creatives';
import type { TimeOffset } from './time-offset';

interface IconSettings {
  /** Name of the program to which the icon belongs, such as "AdChoices". An ad shows one icon for each program. */
  readonly program: string;
  /** Pixels from the left edge, "left" or "right". */
  readonly xPosition: string;
  /** Pixels from the top edge, "top" or "bottom". */
  readonly yPosition: string;
  /** Seconds for which the icon is shown; -1 for the rest of the ad. */
  readonly duration: number;
  readonly offset?: TimeOffset;
  readonly clickThroughUrl?: string;
  readonly clickTrackingUrls?: readonly string[];
  readonly viewTrackingUrls: readonly string[];
}

/** A small icon that is shown over an ad for some time. The caller sets its position. */
export class VastIcon {
  readonly program: string;
  private duration: number;
  private isShown = false;

  constructor(
    private readonly creative: CompanionCreative,
    readonly settings: IconSettings,
  ) {
    this.program = settings.program;
    this.duration = settings.duration;
  }

  getDuration(): number {
    return this.duration;
  }

  getSize(): { width: number; height: number } {
    const { width, height } = this.creative;
    return { width, height };
  }

  /** Returns the icon's element, which is hidden until its time comes. */
  getElement(): HTMLElement {
    const element = this.creative.getElement();
    element.style.display = this.isShown ? '' : 'none';
    return element;
  }

  /** Shows or hides the icon. Times are in seconds. */
  update(time: number, adDuration: number): void {
    const { offset } = this.settings;
    const start = offset && !offset.isPercent ? offset.value : 0;
    if (this.duration < 0) this.duration = adDuration;
    this.setShown(start <= time && time <= start + this.duration);
  }

  /** Shows or hides the icon. Reports a view each time the icon appears. */
  private setShown(isShown: boolean): void {
    if (isShown === this.isShown) return;
    this.isShown = isShown;
    this.getElement();
    if (isShown) sendTrackingPings(this.settings.viewTrackingUrls);
  }
}
