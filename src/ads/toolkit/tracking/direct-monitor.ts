import { makeSingleton } from '../../../base/events/disposable';
import type { EventDispatcher } from '../../../base/events/event-dispatcher';
import { runGuarded } from '../../library/shared-reporting';
import { type ElementBounds, getElementBounds, isElementFullscreen } from '../core/element-measures';
import { getPageUrlSignals } from '../core/page-signals';
import { adsSdkSettings } from '../core/settings';
import { ActivityEventSource } from './activity-events';

/** What is known of an ad at one of its events, as texts for tracking addresses. */
export interface ViewabilityReport {
  readonly viewability?: string;
  readonly norbixViewability?: string;
  readonly moatInit?: string;
  readonly moatViewability?: string;
  readonly integralAdsViewability?: string;
  readonly doubleVerifyViewability?: string;
}

/** Where the ad is to be looked for at an event. */
export interface VastEventOptions {
  opt_fullscreen?: boolean;
  opt_adElement?: Element;
  opt_overlayAdElement?: Element;
  opt_bounds?: ElementBounds;
}

/** How an ad's video stands at the moment. */
export interface AdActivitySnapshot {
  readonly currentTime: number;
  readonly duration: number;
  readonly isPlaying: boolean;
  readonly isVpaid: boolean;
  readonly isZuvio: boolean;
  readonly volume: number;
}

export type VideoMetadataProvider = () => AdActivitySnapshot;

/** Carries messages to the toolkit when it runs in a frame of its own. */
export interface ActivityChannel extends EventDispatcher {
  send(name: string, type: string, data?: object): void;
}

/** Measures how much of an ad is seen. Its errors are told to the ad network; the ad plays on. */
export interface ViewabilityMeasurement {
  /** The first ads are about to be asked for. */
  start?(channel: ActivityChannel | undefined): void;
  handleVastEvent(eventName: string, queryId: string, options: VastEventOptions): ViewabilityReport | undefined;
  /** Ad servers get to know it before they send an ad. */
  computeEngagementString?(getElement: () => Element | undefined, options: { fullscreen?: boolean }): string;
  setExperimentIds(ids: readonly number[]): void;
  /** 0 on pages that don't tell whether they are visible. */
  getMeasurementState?(): number;
  /** The ad is over, whatever its last event was. */
  releaseAd?(queryId: string): void;
}

/** Where the toolkit asks how much of an ad was seen. Without a measurement, nobody knows. */
export class DirectActivityMonitor extends ActivityEventSource {
  private measurement: ViewabilityMeasurement | undefined;
  private channel: ActivityChannel | undefined;
  private isInitialized = false;
  private readonly metadataProviders = new Map<string, VideoMetadataProvider>();
  /** The elements in which ads show, by the id that a toolkit in a frame of its own has for them. */
  readonly adElements = new Map<string, Element>();
  overlayElement: Element | undefined;
  /** Answers in place of the measurement. */
  customHandler: ViewabilityMeasurement['handleVastEvent'] | undefined;

  /** Before or after `init`. */
  setMeasurement(measurement: ViewabilityMeasurement): void {
    this.measurement = measurement;
    if (this.isInitialized) this.startMeasurement();
  }

  /** Until then every report is empty. */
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

  /** Of an ads manager. It plays one ad at a time: the one before is over. */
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

  /** The report of an ad at one of its events. */
  handleVastEventDirectly(
    eventName: string,
    queryId: string,
    osdId?: string,
    options: VastEventOptions = {},
  ): ViewabilityReport {
    if (!this.isInitialized) return {};
    const measure = () => {
      if (this.customHandler) return this.customHandler(eventName, queryId, options);
      this.completeOptions(options, osdId);
      return this.measurement?.handleVastEvent(eventName, queryId, options);
    };
    return runGuarded('tavrel::handlevast_html5', measure) ?? {};
  }

  private completeOptions(options: VastEventOptions, osdId: string | undefined): void {
    const { overlayElement } = this;
    const element = this.findAdElement(osdId);
    if (element) {
      options.opt_fullscreen ??= isElementFullscreen(element);
      options.opt_adElement ??= element;
    }
    if (overlayElement) {
      if (adsSdkSettings.embeddedInPlayer) options.opt_overlayAdElement = overlayElement;
      options.opt_bounds ??= getElementBounds(overlayElement);
    }
  }

  private findAdElement(osdId: string | undefined): Element | undefined {
    return osdId ? this.adElements.get(osdId) : adsSdkSettings.contentElement;
  }

  /** What ad servers get to know of the place where their ad will show. */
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

  /** Then ad servers can't expect reports. */
  isVisibilityUnknown(): boolean {
    return runGuarded('tavrel::state', () => this.measurement?.getMeasurementState?.()) === 0;
  }

  /** Of the toolkit's own experiments, those that concern the measurement. */
  setExperimentIds(ids: readonly number[]): void {
    runGuarded('tavrel::experiments', () => this.measurement?.setExperimentIds(ids));
  }
}

export const getDirectActivityMonitor = /* @__PURE__ */ makeSingleton(DirectActivityMonitor);
