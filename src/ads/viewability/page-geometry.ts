import type { Measurement } from './measurement';
import {
  getDocumentSize,
  getOuterSize,
  getTopViewport,
  getWindowSize,
  isHandheldDevice,
  isReadableSize,
  unreadableSize,
} from './page-measures';
import { getRectSize, type Rect, type Size } from './rectangles';

/** Keeps the page's sizes up to date. */
export class PageGeometry {
  private readonly usesInnerSize = isHandheldDevice();

  constructor(private readonly measurement: Measurement) {}

  updateViewportMetrics(isViewportOnly: boolean): void {
    const { state } = this.measurement;
    state.viewportSize = this.findViewportSize();
    if (isViewportOnly) return;
    state.outerSize = getOuterSize(window);
    state.documentSize = getDocumentSize(state.viewportSize ?? { width: 0, height: 0 });
  }

  private findViewportSize(): Size | undefined {
    const { methods, state } = this.measurement;
    if (methods.environments?.update) return methods.environments.viewportSize;
    if (!state.isFrameDataMode) {
      // If another site's page is around this frame, the size can't be read, and each try would fail.
      return state.isInIframe ? unreadableSize : getWindowSize(true, window, this.usesInnerSize);
    }
    const { width, height } = state.frameViewport ? getRectSize(state.frameViewport) : { width: 0, height: 0 };
    return { width: Math.round(width), height: Math.round(height) };
  }

  /** Returns the visible part of the page, if the method needs it and it can be read. */
  takePageGeometrySnapshot(): Rect | undefined {
    const { state } = this.measurement;
    if (!state.isFrameDataMode && state.method !== 'exc') this.updateViewportMetrics(true);
    if (state.method !== 'geo' || !isReadableSize(state.viewportSize)) return undefined;
    return state.isFrameDataMode ? state.frameViewport : getTopViewport(state.viewportSize);
  }
}
