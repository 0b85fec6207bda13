import type { TimeOffset } from './time-offset';
import { TrackingEvents, type TrackingUrl } from './tracking-events';
import type { VastAd } from './vast-ad';

/** One of the files among which the player chooses. Bitrates are in kbps, 0 when nothing is known. */
export interface MediaFile {
  readonly url: string;
  readonly delivery: string;
  readonly mimeType: string;
  readonly minBitrate: number;
  readonly maxBitrate: number;
  readonly width: number;
  readonly height: number;
  readonly apiFramework?: string;
}

/** A way in which an ad can be shown. Those of the wrappers above it only add to who hears of it. */
export class Creative {
  ad: VastAd | undefined;
  id = '';
  sequence = 0;
  readonly trackingEvents = new TrackingEvents();
  /** Pairs that the ad server has written for whoever shows the creative. */
  adParameters: Readonly<Record<string, string>> = {};

  /** With its counterparts in the wrappers, the outermost last. */
  getCreativeChain(): this[] {
    const chain = [this];
    for (const wrapper of this.ad?.getWrappers() ?? []) {
      const match = this.findMatchingCreative(wrapper);
      if (match) chain.push(match);
    }
    return chain;
  }

  /** The one in the same place, else the first of the same kind. */
  findMatchingCreative(ad: VastAd): this | undefined {
    const candidates = ad.creatives.filter((creative): creative is this => creative instanceof this.constructor);
    return candidates.find(({ sequence }) => sequence === this.sequence) ?? candidates[0];
  }

  /** The outermost wrapper's come first. */
  getChainTrackingEntries(eventName: string): TrackingUrl[] {
    return this.getCreativeChain()
      .reverse()
      .flatMap(({ trackingEvents }) => trackingEvents.getTrackingEntries(eventName));
  }
}

/** A video that plays in place of the content. */
export class LinearCreative extends Creative {
  /** In seconds. */
  duration = 0;
  clickThroughUrl: string | undefined;
  readonly mediaFiles: MediaFile[] = [];
  selectedMediaFile: MediaFile | undefined;
  skipOffset: TimeOffset | undefined;
}
