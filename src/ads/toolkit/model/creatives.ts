import { flatMap } from '../../../base/values/flat-map';
import type { TimeOffset } from './time-offset';
import { TrackingEvents, type TrackingUrl } from './tracking-events';
import type { VastAd } from './vast-ad';
import type { VastIcon } from './vast-icon';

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
export abstract class Creative {
  ad: VastAd | undefined;
  /** Under which its ad server knows it. */
  creativeId = '';
  sequence = 0;
  /** In seconds, -1 when it has none. */
  duration = -1;
  trackingEvents = new TrackingEvents();
  /** Pairs that the ad server has written for whoever shows the creative. */
  adParameters: Readonly<Record<string, string>> = {};
  /** The same as it came, for creatives that read it by themselves. */
  rawAdParameters = '';
  clickThroughUrl: string | undefined;

  /** Of what shows it: the file that was chosen, the picture, the page. */
  abstract getMediaUrl(): string | undefined;
  abstract getApiFramework(): string | undefined;
  /** Of a creative that is a program, which the ad's player talks to. */
  abstract getJavaScriptVpaidUrl(): string | undefined;
  abstract getFlashVpaidUrl(): string | undefined;

  /** With its counterparts in the wrappers, the outermost last. */
  getCreativeChain(): this[] {
    const chain = [this];
    for (const wrapper of this.ad?.getWrappers() ?? []) {
      const match = this.findCounterpart(wrapper);
      if (match) chain.push(match);
    }
    return chain;
  }

  protected findCounterpart(wrapper: VastAd): this | undefined {
    return this.findMatchingCreative(wrapper);
  }

  /** The one in the same place, else the first of the same kind. */
  findMatchingCreative({ creatives }: VastAd): this | undefined {
    return this.findInSamePlace(creatives.filter((creative): creative is this => creative instanceof this.constructor));
  }

  /** Takes one of a simpler kind as well. */
  findMatchingBaseCreative({ creatives }: VastAd): this | undefined {
    return this.findInSamePlace(creatives.filter((creative): creative is this => this instanceof creative.constructor));
  }

  private findInSamePlace(candidates: readonly this[]): this | undefined {
    return candidates.find(({ sequence }) => sequence === this.sequence) ?? candidates[0];
  }

  /** The outermost wrapper's come first. */
  getChainTrackingEntries(eventName: string): TrackingUrl[] {
    const chain = this.getCreativeChain().reverse();
    return flatMap(chain, ({ trackingEvents }) => trackingEvents.getTrackingEntries(eventName));
  }
}

/** A video that plays in place of the content. */
export class LinearCreative extends Creative {
  override duration = 0;
  /** Addresses by the place that is clicked, in lower case. */
  customClicks: ReadonlyMap<string, readonly string[]> = new Map();
  readonly mediaFiles: MediaFile[] = [];
  selectedMediaFile: MediaFile | undefined;
  skipOffset: TimeOffset | undefined;
  icons: readonly VastIcon[] = [];

  /** A program shows one icon. */
  setIcons(icons: readonly VastIcon[]): void {
    const byProgram = new Map<string, VastIcon>();
    for (const icon of icons) if (!byProgram.has(icon.program)) byProgram.set(icon.program, icon);
    this.icons = [...byProgram.values()];
  }

  /** The outermost wrapper's come first. */
  getCustomClicksOfChain(): Map<string, string[]> {
    const merged = new Map<string, string[]>();
    for (const { customClicks } of this.getCreativeChain().reverse()) {
      for (const [id, urls] of customClicks) merged.set(id, [...(merged.get(id) ?? []), ...urls]);
    }
    return merged;
  }

  override getMediaUrl(): string | undefined {
    return this.selectedMediaFile?.url;
  }

  override getApiFramework(): string | undefined {
    return (this.selectedMediaFile ?? (this.mediaFiles.length === 1 ? this.mediaFiles[0] : undefined))?.apiFramework;
  }

  override getJavaScriptVpaidUrl(): string | undefined {
    return this.findInteractiveMediaFile('javascript')?.url;
  }

  override getFlashVpaidUrl(): string | undefined {
    return this.findInteractiveMediaFile('x-shockwave-flash')?.url;
  }

  private findInteractiveMediaFile(type: string): MediaFile | undefined {
    return this.mediaFiles.find(
      ({ mimeType, apiFramework }) => mimeType.includes(type) && /^(VPAID|surveys)$/.test(apiFramework ?? ''),
    );
  }
}
