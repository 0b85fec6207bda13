import type { AdEventOptions } from './ad-events';
import type { MeasuredAd } from './measured-ad';
import type { Measurement } from './measurement';
import { getMeasurementTime } from './page-measures';
import { type Rect, rectArea, shiftRect } from './rectangles';
import type { MeasurementMethod } from './viewability-state';

interface PassDetails {
  readonly measurement: Measurement;
  readonly now: number;
  readonly isHidden: boolean;
  readonly viewport: Rect | undefined;
  /** Data of the event that has caused this measurement. */
  readonly options: AdEventOptions;
}

export type UpdateElement = (ad: MeasuredAd, details: PassDetails) => void;

/** Updates an ad with the values of its observer, which reports nothing while the page is hidden. */
export const updateObserved: UpdateElement = (ad, { now, isHidden }) => {
  const { currentState, observation, position } = ad;
  const { exposure, intersection } = observation;
  ad.updateExposure({
    viewport:
      rectArea(intersection) > 0
        ? shiftRect(intersection, position.left, position.top)
        : isHidden
          ? currentState.exposure
          : exposure,
    now,
    isHidden,
    isConservative: true,
    isMeasurable: true,
    screenShare: currentState.screenShare,
  });
};

const updateGeometric: UpdateElement = (ad, { measurement, now, isHidden, viewport }) => {
  if (!viewport) return;
  if (!isHidden) ad.computePosition(window, !measurement.state.isInIframe);
  ad.updateExposure({ viewport, now, isHidden, isConservative: false, isMeasurable: true });
};

/** How an ad is measured by each method. The files in `standalone/` add further methods. */
export const updatesByMethod: Partial<Record<MeasurementMethod, UpdateElement>> = {
  geo: updateGeometric,
  nio: updateObserved,
};

/** Measures ads at one moment. Each pass restarts the tracker's timer, unless the page is hidden. */
export class MeasurementPass {
  constructor(private readonly measurement: Measurement) {}

  runMeasurementPass(ads: readonly MeasuredAd[], options: AdEventOptions = {}): void {
    const { measurement } = this;
    const { geometry, methods, state, tracker } = measurement;
    if (tracker.isDone) return;
    tracker.timer.stop();
    if (ads.length === 0) return;
    const isHidden = !tracker.isPageVisible();
    const started = performance.now();
    try {
      const viewport = geometry.takePageGeometrySnapshot();
      const now = getMeasurementTime();
      state.lastPassTime = now;
      const update = methods.environments?.update ?? updatesByMethod[state.method];
      const details = { measurement, now, isHidden, viewport, options };
      for (const ad of ads) if (ad.isMeasuring) update?.(ad, details);
      tracker.countPass(performance.now() - started);
    } finally {
      if (isHidden) for (const ad of ads) ad.currentState.exposure = 0;
      else tracker.scheduleNextPass();
    }
  }
}
