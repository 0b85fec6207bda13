import { EventPublisher } from '../../../base/events/event-publisher';
import type { AdLogFields } from '../ad-log';

/** Ad systems, as the service numbers them. */
export const AdSystem = { Tapwell: 1 } as const;

/** Kinds of ads, as the service numbers them. */
export const AdType = { Instream: 2 } as const;

export type PlayerAdEvents = {
  /** It is over, well or badly. */
  adEnd: [];
  AD_LOGGING_EVENT: [code: number, fields: AdLogFields];
  /** The viewer follows the ad. */
  select: [];
};

/** What a break shows. */
export abstract class PlayerAd extends EventPublisher<PlayerAdEvents> {
  constructor(
    readonly adSystem: number,
    readonly adType: number,
  ) {
    super();
  }

  /** "1_2": ad system and kind. */
  getAdTypeCode(): string {
    return `${this.adSystem}_${this.adType}`;
  }

  abstract show(): void;

  /** The viewer leaves it. */
  abstract abandon(): void;

  /** The answer to the option "displaystate". */
  abstract getDisplayState(): Record<string, unknown>;
}
