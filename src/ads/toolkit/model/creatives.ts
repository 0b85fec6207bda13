import { flatMap } from '../../../base/values/flat-map';
import type { TimeOffset } from './time-offset';
import { TrackingEvents, type TrackingUrl } from './tracking-events';
import type { VastAd } from './vast-ad';
import type { VastIcon } from './vast-icon';

/** One of the files from which the player can choose. Bitrates are in kbps, 0 if unknown. */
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

/** One of the forms in which an ad can be shown. Creatives of wrappers only have additional tracking addresses. */
export abstract class Creative {
  ad: VastAd | undefined;
  /** The ad server's id for the creative. */
  creativeId = '';
  sequence = 0;
  /** In seconds, -1 if unknown. */
  duration = -1;
  trackingEvents = new TrackingEvents();
  /** Parameters from the ad server for the player. */
  adParameters: Readonly<Record<string, string>> = {};
  /** The text from which `adParameters` was read. Creatives that are programs get this text. */
  rawAdParameters = '';
  clickThroughUrl: string | undefined;

  /** Returns the address of the selected file, the picture or the page. */
  abstract getMediaUrl(): string | undefined;
  abstract getApiFramework(): string | undefined;
  /** Returns the address of the creative's script, if it is a VPAID program. */
  abstract getJavaScriptVpaidUrl(): string | undefined;
  abstract getFlashVpaidUrl(): string | undefined;

  /** Returns this creative, then the matching ones of the ad's wrappers, innermost wrapper first. */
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

  /** Returns the creative of the same kind with the same sequence number, or else the first of that kind. */
  findMatchingCreative({ creatives }: VastAd): this | undefined {
    return this.findInSamePlace(creatives.filter((creative): creative is this => creative instanceof this.constructor));
  }

  /** Like `findMatchingCreative`, but also finds creatives of a base class. */
  findMatchingBaseCreative({ creatives }: VastAd): this | undefined {
    return this.findInSamePlace(creatives.filter((creative): creative is this => this instanceof creative.constructor));
  }

  private findInSamePlace(candidates: readonly this[]): this | undefined {
    return candidates.find(({ sequence }) => sequence === this.sequence) ?? candidates[0];
  }

  /**
   * Returns the tracking addresses of the wrappers' matching creatives, outermost wrapper first, then those of this
   * creative.
   */
  getChainTrackingEntries(eventName: string): TrackingUrl[] {
    const chain = this.getCreativeChain().reverse();
    return flatMap(chain, ({ trackingEvents }) => trackingEvents.getTrackingEntries(eventName));
  }
}

/** A video that plays in place of the content. */
export class LinearCreative extends Creative {
  override duration = 0;
  /** Addresses to call for clicks on parts of the ad, by the part's name in lower case. */
  customClicks: ReadonlyMap<string, readonly string[]> = new Map();
  readonly mediaFiles: MediaFile[] = [];
  selectedMediaFile: MediaFile | undefined;
  skipOffset: TimeOffset | undefined;
  icons: readonly VastIcon[] = [];

  /** Sets the ad's icons. If several icons have the same `program`, keeps only the first of them. */
  setIcons(icons: readonly VastIcon[]): void {
    const byProgram = new Map<string, VastIcon>();
    for (const icon of icons) if (!byProgram.has(icon.program)) byProgram.set(icon.program, icon);
    this.icons = [...byProgram.values()];
  }

  /**
   * Returns the addresses to call for clicks on parts of the ad, by the part's name: those of the wrappers, outermost
   * first, then those of this creative.
   */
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
