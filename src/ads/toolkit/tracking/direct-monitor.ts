import { makeSingleton } from '../../../base/events/disposable';
import type { EventDispatcher } from '../../../base/events/event-dispatcher';
import { runGuarded } from '../../library/shared-reporting';
import { type ElementBounds, getElementBounds, isElementFullscreen } from '../core/element-measures';
import { getPageUrlSignals } from '../core/page-signals';
import { adsSdkSettings } from '../core/settings';
import { ActivityEventSource } from './activity-events';

/** How much of an ad was seen at one of its events, as texts for tracking addresses. */
export interface ViewabilityReport {
  readonly viewability?: string;
  readonly norbixViewability?: string;
  readonly moatInit?: string;
  readonly moatViewability?: string;
  readonly integralAdsViewability?: string;
  readonly doubleVerifyViewability?: string;
}

/** Where the ad is on the page, for measurements. */
export interface VastEventOptions {
  opt_fullscreen?: boolean;
  opt_adElement?: Element;
  opt_overlayAdElement?: Element;
  opt_bounds?: ElementBounds;
}

/** The current state of an ad's video. */
export interface AdActivitySnapshot {
  readonly currentTime: number;
  readonly duration: number;
  readonly isPlaying: boolean;
  readonly isVpaid: boolean;
  readonly isZuvio: boolean;
  readonly volume: number;
}

export type VideoMetadataProvider = () => AdActivitySnapshot;

/** Sends messages to a toolkit in another frame. */
export interface ActivityChannel extends EventDispatcher {
  send(name: string, type: string, data?: object): void;
}

/** Measures how much of an ad is seen. Its errors are reported to the ad network, and don't stop the ad. */
export interface ViewabilityMeasurement {
  /** Called before the first ads are requested. */
  start?(channel: ActivityChannel | undefined): void;
  handleVastEvent(eventName: string, queryId: string, options: VastEventOptions): ViewabilityReport | undefined;
  /** Returns a text about the place where an ad will show. Ad servers get it before they choose an ad. */
  computeEngagementString?(getElement: () => Element | undefined, options: { fullscreen?: boolean }): string;
  setExperimentIds(ids: readonly number[]): void;
  /** Returns a code for the page's visibility. It is 0 if the browser doesn't report whether the page is visible. */
  getMeasurementState?(): number;
  /** Called when the ad has ended, whatever its last event was. */
  releaseAd?(queryId: string): void;
}

/** Reports how much of an ad was seen. If nothing measures that, all reports are empty. */
export class DirectActivityMonitor extends ActivityEventSource {
  private measurement: ViewabilityMeasurement | undefined;
  private channel: ActivityChannel | undefined;
  private isInitialized = false;
  private readonly metadataProviders = new Map<string, VideoMetadataProvider>();
  /** The elements in which ads show, by the id that the toolkit in another frame sends with its questions. */
  readonly adElements = new Map<string, Element>();
  /** The elements in which the players of this page show their ads, by the ads' ids. */
  readonly places = new Map<string, Element>();
  /** The overlays that are shown, by the elements in which players show their ads. */
  private readonly overlays = new Map<Element, Element>();
  /** If this function is set, the reports come from it instead of `measurement`. */
  customHandler: ViewabilityMeasurement['handleVastEvent'] | undefined;

  /** Sets what measures the ads. Can be called before or after `init`. */
  setMeasurement(measurement: ViewabilityMeasurement): void {
    this.measurement = measurement;
    if (this.isInitialized) this.startMeasurement();
  }

  /** Starts to measure. Before this call, all reports are empty. */
  init(channel?: ActivityChannel): void {
    if (this.isInitialized) return;
    this.isInitialized = true;
    this.channel = channel;
    this.customHandler = undefined;
    this.sendPageSignals();
    this.startMeasurement();
  }

  private startMeasurement(): void {
    runGuarded('tavrel::start', () => this.measurement?.start?.(this.channel));
  }

  sendPageSignals(): void {
    const pageSignals = getPageUrlSignals();
    if (pageSignals) this.channel?.send('activityMonitor', 'pageSignals', { pageSignals });
  }

  /**
   * Tells which ad a manager plays. If the manager (recognised by its `provider`) had another ad before, that ad has
   * ended.
   */
  setVideoMetadataProvider(adInstanceId: string, provider: VideoMetadataProvider): void {
    this.removeVideoMetadataProvider(provider);
    this.metadataProviders.set(adInstanceId, provider);
  }

  removeVideoMetadataProvider(provider: VideoMetadataProvider): void {
    for (const [id, other] of [...this.metadataProviders]) {
      if (other !== provider) continue;
      this.metadataProviders.delete(id);
      runGuarded('tavrel::release', () => this.measurement?.releaseAd?.(id));
    }
  }

  getVideoMetadataProvider(adInstanceId: string): VideoMetadataProvider | undefined {
    return this.metadataProviders.get(adInstanceId);
  }

  /** Sets the overlay that a player shows. `place` is the element in which the player shows its ads. */
  setOverlay(overlay: Element | undefined, place: Element): void {
    if (overlay) this.overlays.set(place, overlay);
    else this.overlays.delete(place);
  }

  /** Returns how much of the ad was seen at this event. */
  handleVastEventDirectly(
    eventName: string,
    queryId: string,
    osdId?: string,
    options: VastEventOptions = {},
  ): ViewabilityReport {
    if (!this.isInitialized) return {};
    const measure = () => {
      if (this.customHandler) return this.customHandler(eventName, queryId, options);
      this.completeOptions(options, this.findAdElement(osdId, queryId));
      return this.measurement?.handleVastEvent(eventName, queryId, options);
    };
    return runGuarded('tavrel::handlevast_html5', measure) ?? {};
  }

  private completeOptions(options: VastEventOptions, element: Element | undefined): void {
    if (!element) return;
    options.opt_fullscreen ??= isElementFullscreen(element);
    options.opt_adElement ??= element;
    const overlayElement = this.overlays.get(element);
    if (overlayElement) {
      if (adsSdkSettings.embeddedInPlayer) options.opt_overlayAdElement = overlayElement;
      options.opt_bounds ??= getElementBounds(overlayElement);
    }
  }

  private findAdElement(osdId: string | undefined, queryId = ''): Element | undefined {
    return osdId ? this.adElements.get(osdId) : (this.places.get(queryId) ?? adsSdkSettings.contentElement);
  }

  /** Returns a description of the place where the ad will show, for ad servers. */
  getEngagementString(osdId?: string, isFullscreen?: boolean): string {
    if (!adsSdkSettings.activityMonitorEnabled) return '';
    const options = isFullscreen === undefined ? {} : { fullscreen: isFullscreen };
    try {
      return this.measurement?.computeEngagementString?.(() => this.findAdElement(osdId), options) ?? '';
    } catch (error) {
      const { name, message } = error as Error;
      return `sdktle;${name.slice(0, 12)};${message.slice(0, 40)}`;
    }
  }

  /** Whether the browser doesn't report if the page is visible. Ads can't be measured then. */
  isVisibilityUnknown(): boolean {
    return runGuarded('tavrel::state', () => this.measurement?.getMeasurementState?.()) === 0;
  }

  /** Passes on the ids of active experiments, some of which change how ads are measured. */
  setExperimentIds(ids: readonly number[]): void {
    runGuarded('tavrel::experiments', () => this.measurement?.setExperimentIds(ids));
  }
}

export const getDirectActivityMonitor = /* @__PURE__ */ makeSingleton(DirectActivityMonitor);
