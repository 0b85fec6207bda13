import { EventPublisher } from '../../../base/events/event-publisher';
import { getMessage } from '../../../base/page/message-table';
import type { AdLogFields } from '../ad-log';
import type { AdModule } from '../ad-module';

/** Ad systems, as the service numbers them. */
export enum AdSystem {
  Tapwell = 1,
  Zelt = 2,
  Rondel = 4,
  Shopping = 14,
}

/** Kinds of ads, as the service numbers them. */
export enum AdType {
  Overlay = 1,
  Instream = 2,
  /** An ad beside the player. */
  Companion = 3,
  ProductShelf = 14,
}

export type PlayerAdEvents = {
  /** An ad in place of the video has ended or failed. */
  adEnd: [];
  /** An ad that doesn't stop the video is now shown, or there was none to show. */
  adSettled: [];
  /** The ad has failed. Its break reports the error to the service. */
  adError: [error: unknown];
  AD_LOGGING_EVENT: [code: number, fields: AdLogFields];
  /** The viewer has clicked on the ad and left the video. */
  select: [];
  /** The ad plays on after a pause, or was skipped. */
  resume: [];
};

/** An ad that a break can show. */
export abstract class PlayerAd extends EventPublisher<PlayerAdEvents> {
  /** False for ads that show nothing in the player, only on the page around it. */
  readonly isVisible: boolean = true;

  constructor(
    public adSystem: number,
    readonly adType: number,
  ) {
    super();
  }

  /** Returns the numbers of ad system and kind, such as "1_2". */
  getAdTypeCode(): string {
    return `${this.adSystem}_${this.adType}`;
  }

  /** Returns the type code, with a third number if the ad is a special variant: "1_2_1". */
  getAdFormatCode(): string {
    return this.getAdTypeCode();
  }

  /** Whether the video is stopped while the ad plays. */
  isInterruptive(): boolean {
    return this.adType === AdType.Instream;
  }

  abstract show(): void;

  /** Changes the size of an overlay. Other ads ignore it. */
  setSizeMode(_mode: 'normal' | 'fullscreen'): void {}

  /** Called when the viewer leaves the ad. */
  abandon(): void {}

  /** Returns the ad's state for pages that read the option "displaystate". */
  getDisplayState(): Record<string, unknown> {
    return { adFormat: this.adType, adSkipped: false, hasVideoStarted: false, skippable: false };
  }
}

/** Lets screen readers announce the ad, if the page has a text for it. */
export function announceAd(module: AdModule, key: string): void {
  const text = getMessage(key);
  if (text) module.raiseApiEvent('onAdAnnounce', text);
}

/** Returns the position of a click in the player as a field for the log. */
export function describeClick(module: AdModule, click: MouseEvent | null): AdLogFields {
  if (!click) return {};
  const { left, top } = module.getPlayerBounds();
  return { ck_xy: `${Math.round(click.clientX - left)}x${Math.round(click.clientY - top)}` };
}
