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
  /** Beside the player. */
  Companion = 3,
  ProductShelf = 14,
}

export type PlayerAdEvents = {
  /** An ad in place of the video is over, well or badly. */
  adEnd: [];
  /** Any other one is where it belongs, and stays; or there is none for its place. */
  adSettled: [];
  /** Either has failed, and its break tells the service why. */
  adError: [error: unknown];
  AD_LOGGING_EVENT: [code: number, fields: AdLogFields];
  /** The viewer follows the ad. */
  select: [];
  /** They are back. */
  resume: [];
};

/** What a break shows. */
export abstract class PlayerAd extends EventPublisher<PlayerAdEvents> {
  /** False for ads that only stand for what the page around the player shows. */
  readonly isVisible: boolean = true;

  constructor(
    public adSystem: number,
    readonly adType: number,
  ) {
    super();
  }

  /** "1_2": ad system and kind. */
  getAdTypeCode(): string {
    return `${this.adSystem}_${this.adType}`;
  }

  /** The same, with its variety if it has several. */
  getAdFormatCode(): string {
    return this.getAdTypeCode();
  }

  /** The video waits while it plays. */
  isInterruptive(): boolean {
    return this.adType === AdType.Instream;
  }

  abstract show(): void;

  /** Of an overlay. */
  setSizeMode(_mode: 'normal' | 'fullscreen'): void {}

  /** The viewer leaves it. */
  abandon(): void {}

  /** The answer to the option "displaystate". */
  getDisplayState(): Record<string, unknown> {
    return { adFormat: this.adType, adSkipped: false, hasVideoStarted: false, skippable: false };
  }
}

/** Screen readers say what the page has a text for. */
export function announceAd(module: AdModule, key: string): void {
  const text = getMessage(key);
  if (text) module.raiseApiEvent('onAdAnnounce', text);
}

/** Where in the player the viewer has clicked. */
export function describeClick(module: AdModule, click: MouseEvent | null): AdLogFields {
  if (!click) return {};
  const { left, top } = module.getPlayerBounds();
  return { ck_xy: `${Math.round(click.clientX - left)}x${Math.round(click.clientY - top)}` };
}
