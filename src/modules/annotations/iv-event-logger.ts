import { sendPing } from '../../base/net/pings';
import { addUrlParams, parseLooseQuery } from '../../base/net/query-strings';
import { isTrustedPromotedVideoUrl } from '../../base/net/trusted-urls';
import { fillUrlMacros } from '../../base/net/url-macros';
import type { PlayerModuleApi } from '../../player/api/module-api';
import { getPlayerConfig, logPlayerEvent } from '../../player/modules/player-facade';
import { runAfterAll } from './run-after-all';

/** The service's numbers for the reported events. */
export enum IvEvent {
  Unload = 1,
  ShownWithLink = 2,
  Clicked = 3,
  Closed = 4,
  Shown = 7,
  TeaserShown = 8,
  TeaserClicked = 9,
  /** A click on the cards' button without a teaser beside it. */
  IconClicked = 12,
}

type IvParams = Record<string, unknown>;
type ConversionLabel = 'cta_annotation_shown' | 'cta_annotation_clicked' | 'cta_annotation_closed';

/** Before a link replaces the page, the reports about the click are sent. This takes at most this many milliseconds. */
const CALLBACK_LIMIT = 1000;

/** Values of `a-type` for promotions and for the drawer. */
const PROMOTION_TYPE = '30';
const DRAWER_TYPE = 51;

const ID_PLACEHOLDER = /\[ANNOTATION_ID\]|%5BANNOTATION_ID%5D/;

/**
 * Reports what viewers see and do with annotations. `logData` describes the element: a query string from the service,
 * whose values are sent back to it. Elements without `logData` aren't reported.
 */
export class IvEventLogger {
  /** The video's time when each element was last shown. Keys are the elements' log data. */
  private readonly shownTimes = new Map<string, string>();

  constructor(private readonly api: PlayerModuleApi) {}

  /** Reports that an element was shown. `macros`: values for the names in brackets in the tracking addresses. */
  logAnnotationShown(logData: string, trackingUrls?: readonly string[], macros?: Record<string, unknown>): void {
    if (!logData) return;
    const params = this.buildIvEventParams(logData);
    this.shownTimes.set(logData, String(params['p-time']));
    const hasLink = params.link || params['l-class'] || params['link-id'];
    params['iv-event'] = hasLink ? IvEvent.ShownWithLink : IvEvent.Shown;
    const urls = this.getConversionTrackingUrls('cta_annotation_shown', params, trackingUrls);
    this.sendIvEvent(params, macros ? urls.map((url) => fillUrlMacros(url, macros)) : urls);
  }

  /** Reports a click. `callback` runs when the reports have been sent, or after a second at the latest. */
  logAnnotationClicked(
    logData: string,
    callback?: () => void,
    extraParams?: IvParams,
    trackingUrls?: readonly string[],
    engageType?: number,
  ): void {
    if (!logData) {
      callback?.();
      return;
    }
    const params = { ...this.buildInteractionParams(logData, IvEvent.Clicked), ...extraParams };
    const urls = this.getConversionTrackingUrls('cta_annotation_clicked', params, trackingUrls);
    this.sendIvEvent(params, urls, callback, engageType);
  }

  logAnnotationClosed(logData: string): void {
    if (!logData) return;
    const params = this.buildInteractionParams(logData, IvEvent.Closed);
    this.sendIvEvent(params, this.getConversionTrackingUrls('cta_annotation_closed', params));
  }

  logDrawerEvent(eventId: string, event: IvEvent, trackingUrls?: readonly string[], logData = ''): void {
    const params = this.buildIvEventParams(logData);
    params['iv-event'] = event;
    if (eventId) params.ei = eventId;
    params['a-id'] ||= 'card:drawer';
    params['a-type'] = DRAWER_TYPE;
    this.sendIvEvent(params, trackingUrls);
  }

  logCardEvent(event: IvEvent, logData: string, trackingUrls?: readonly string[]): void {
    if (logData) this.sendIvEvent({ ...this.buildIvEventParams(logData), 'iv-event': event }, trackingUrls);
  }

  logAnnotationsUnload(): void {
    this.sendIvEvent({ 'iv-event': IvEvent.Unload });
  }

  private buildIvEventParams(logData: string): IvParams {
    const params: IvParams = {};
    const given = parseLooseQuery(logData);
    for (const key of Object.keys(given)) {
      const value = given[key];
      // The service expects these values in the old encoding of `escape`.
      params[key] = escape(typeof value === 'string' ? value : value[0]);
    }
    params['p-time'] = this.api.getCurrentTime().toFixed(2);
    params.ps = getPlayerConfig(this.api).playerStyle;
    return params;
  }

  private buildInteractionParams(logData: string, event: IvEvent): IvParams {
    const shownTime = this.shownTimes.get(logData) ?? '';
    return { ...this.buildIvEventParams(logData), 'iv-event': event, 'i-time': shownTime };
  }

  /** Returns the addresses to ping. For promotions, these include an address that counts the promotion's success. */
  private getConversionTrackingUrls(
    label: ConversionLabel,
    params: IvParams,
    trackingUrls: readonly string[] = [],
  ): string[] {
    const urls = [...trackingUrls];
    if (String(params['a-type']) !== PROMOTION_TYPE) return urls;
    const id = String(params['a-id']);
    const { ctaConversionUrls, pzvConvUrl } = this.api.getVideoData() ?? {};
    if (ctaConversionUrls) {
      const url = ctaConversionUrls[label];
      if (url && isTrustedPromotedVideoUrl(url)) urls.push(url.replace(ID_PLACEHOLDER, () => id));
    } else if (pzvConvUrl) {
      urls.push(addUrlParams(pzvConvUrl, { label, value: `a_id=${id}` }));
    }
    return urls;
  }

  private sendIvEvent(
    params: IvParams,
    urls: readonly string[] = [],
    callback?: () => void,
    engageType?: number,
  ): void {
    const track = callback ? runAfterAll(callback, CALLBACK_LIMIT) : () => undefined;
    // Registers this event before the pings are sent. If all pings ended first, the callback would run without waiting
    // for the event.
    const onEventSent = track();
    for (const url of urls) sendPing(url, track());
    if (engageType) this.api.sendVideoStatsEngageEvent(engageType, track());
    logPlayerEvent(this.api, 'iv', params, onEventSent);
  }
}
