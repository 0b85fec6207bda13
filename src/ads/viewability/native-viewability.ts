import { getPageGlobal } from '../../base/page/page-globals';
import { getMeasurementTime } from './page-measures';
import { emptyRect, makeRect, type Rect } from './rectangles';

interface NativeBounds {
  left?: number;
  top?: number;
  width?: number;
  height?: number;
}

/** What a native app tells of an ad that it shows itself. */
export interface NativeViewabilityData {
  opt_nativeTime?: number;
  opt_nativeViewBounds?: NativeBounds;
  opt_nativeViewVisibleBounds?: NativeBounds;
  opt_nativeViewAttached?: boolean;
  opt_nativeViewHidden?: boolean;
  opt_nativeVolume?: number;
}

/** Longer than that nobody waits for an answer. */
const ANSWER_TIMEOUT = 1000;

type NativeQuery = (queryId: string, callback?: (data: NativeViewabilityData) => void) => void;

/** Asks the app around the page how much of an ad shows. */
export class NativeViewability {
  /** Answers that said nothing. */
  emptyAnswers = 0;
  /** Whether the app has its view on the screen. */
  isAttached: boolean | undefined;
  private isPending = false;
  private lastRequestTime = -1;
  private lastDataTime = -1;

  constructor(
    private readonly queryId: string,
    private readonly onData: (data: NativeViewabilityData) => void,
  ) {}

  /** The app answers at once or soon. */
  requestNativeViewability(now: number): void {
    if (this.isPending && now - this.lastRequestTime <= ANSWER_TIMEOUT) return;
    const query = getPageGlobal<NativeQuery>('vak.bridge.getNativeViewability');
    if (!query) return;
    this.isPending = true;
    this.lastRequestTime = now;
    query(this.queryId, (data) => {
      this.isPending = false;
      if (Object.keys(data).length === 0) this.emptyAnswers++;
      this.onData(data);
    });
  }

  /** The app pushes its numbers later, at most once in a period. */
  requestPushedViewability(now: number, period: number): void {
    if (this.lastDataTime !== -1 && now - this.lastDataTime <= period) return;
    getPageGlobal<NativeQuery>('vak.mobvane.getViewability')?.(this.queryId);
  }

  onPushedViewability(data: NativeViewabilityData): void {
    this.lastDataTime = getMeasurementTime();
    this.onData(data);
  }
}

export function toNativeRect({ left = 0, top = 0, width = 0, height = 0 }: NativeBounds = {}): Rect {
  return makeRect(left, top, { width, height });
}

/** Hidden views have no visible part. */
export function getVisibleNativeRect(data: NativeViewabilityData): Rect {
  return data.opt_nativeViewHidden ? emptyRect : toNativeRect(data.opt_nativeViewVisibleBounds);
}
