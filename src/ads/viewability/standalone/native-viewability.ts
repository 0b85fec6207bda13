import { getPageGlobal } from '../../../base/page/page-globals';
import type { AdEventOptions } from '../ad-events';
import type { MeasuredAd } from '../measured-ad';
import { getMeasurementTime } from '../page-measures';
import { emptyRect, makeRect, type Rect } from '../rectangles';
import type { ReportRecord } from '../report-encoding';
import type { ElementSource } from '../tracked-element';

interface NativeBounds {
  left?: number;
  top?: number;
  width?: number;
  height?: number;
}

/** Data of a native app on an ad that the app itself shows. */
export interface NativeViewabilityData {
  opt_nativeTime?: number;
  opt_nativeViewBounds?: NativeBounds;
  opt_nativeViewVisibleBounds?: NativeBounds;
  opt_nativeViewAttached?: boolean;
  opt_nativeViewHidden?: boolean;
  opt_nativeVolume?: number;
}

/** After this many milliseconds without an answer, the app is asked again. */
const ANSWER_TIMEOUT = 1000;

type NativeQuery = (queryId: string, callback?: (data: NativeViewabilityData) => void) => void;

/** Asks the app around the page how much of an ad is visible. */
class NativeViewability implements ElementSource {
  /** Number of the app's answers that contained no data. */
  private emptyAnswers = 0;
  /** Whether the ad's view is on the screen. */
  private isAttached: boolean | undefined;
  private isPending = false;
  private lastRequestTime = -1;
  private lastDataTime = -1;

  constructor(private readonly ad: MeasuredAd) {}

  /** Asks the app for its data, which it returns by a callback. */
  requestNativeViewability(now: number): void {
    if (this.isPending && now - this.lastRequestTime <= ANSWER_TIMEOUT) return;
    const query = getPageGlobal<NativeQuery>('vak.bridge.getNativeViewability');
    if (!query) return;
    this.isPending = true;
    this.lastRequestTime = now;
    query(this.ad.queryId, (data) => {
      this.isPending = false;
      if (Object.keys(data).length === 0) this.emptyAnswers++;
      this.onNativeViewability(data);
    });
  }

  /** Asks the app to send its data later, unless data have come within the last `period` milliseconds. */
  requestPushedViewability(now: number, period: number): void {
    if (this.lastDataTime !== -1 && now - this.lastDataTime <= period) return;
    getPageGlobal<NativeQuery>('vak.mobvane.getViewability')?.(this.ad.queryId);
  }

  onPushedViewability(data: NativeViewabilityData): void {
    this.lastDataTime = getMeasurementTime();
    this.onNativeViewability(data);
  }

  onNativeViewability(data: NativeViewabilityData): void {
    const { ad } = this;
    if (data.opt_nativeViewAttached !== undefined) this.isAttached = Boolean(data.opt_nativeViewAttached);
    const isVolumeKnown = ad.sdkName === 'n' || ad.sdkName === 'ml';
    ad.setPosition(toNativeRect(data.opt_nativeViewBounds));
    ad.updateExposure({
      viewport: getVisibleNativeRect(data),
      now: data.opt_nativeTime || -1,
      isHidden: false,
      isConservative: true,
      isMeasurable: true,
      extra: isVolumeKnown ? { volume: data.opt_nativeVolume } : {},
    });
  }

  getReportFields(): ReportRecord {
    const { emptyAnswers, isAttached } = this;
    return { nnut: emptyAnswers || undefined, nvat: isAttached === undefined ? undefined : Number(isAttached) };
  }

  dispose(): void {}
}

/** Returns the ad's connection to the app. The first call creates it. */
export function getNativeViewability(ad: MeasuredAd): NativeViewability {
  if (ad.source instanceof NativeViewability) return ad.source;
  const native = new NativeViewability(ad);
  ad.source = native;
  return native;
}

/** Whether an event already contains the app's data. */
export const hasNativeData = (options: AdEventOptions) => options.opt_nativeViewBounds !== undefined;

function toNativeRect({ left = 0, top = 0, width = 0, height = 0 }: NativeBounds = {}): Rect {
  return makeRect(left, top, { width, height });
}

/** Returns the visible part of the ad's view. A hidden view has none. */
function getVisibleNativeRect(data: NativeViewabilityData): Rect {
  return data.opt_nativeViewHidden ? emptyRect : toNativeRect(data.opt_nativeViewVisibleBounds);
}
