import type { AdEventName, AdEventOptions } from '../ad-events';
import { type ImpressionThresholds, noThresholds } from '../impression-criteria';
import type { AdCriteria, MeasuredAd, VideoState } from '../measured-ad';
import { type AdsToolkit, ToolkitEventHandler } from '../toolkit-event-handler';
import { EnvironmentChooser } from './environment-chooser';
import { type ExternalViewabilityData, getExternalMeasurement } from './external-measurement';

/** Measures the toolkit's ads, and accepts measurements by native apps and other programs. */
export class StandaloneEventHandler extends ToolkitEventHandler {
  /** True if another program decides on impressions, so that this one reports none. */
  isImpressionsDisabled = false;
  /** Undefined until the ad server's conditions are known. Until then, no impression counts. */
  thresholds: ImpressionThresholds | undefined = noThresholds;
  private nativeVolume: number | undefined;

  constructor(toolkit: AdsToolkit) {
    super(toolkit);
    this.measurement.methods.environments = new EnvironmentChooser(this.measurement);
  }

  /** Accepts an ad without an element only if a native app or another program measures it. */
  protected override createTrackedAd(queryId: string, options: AdEventOptions): MeasuredAd | undefined {
    if (options.opt_adElement) return super.createTrackedAd(queryId, options);
    const { method } = this.measurement.state;
    if (method !== 'nis' && method !== 'gsv' && method !== 'exc') return undefined;
    return this.trackNewAd(queryId, { startTime: options.opt_nativeTime });
  }

  protected override createCriteria(): AdCriteria {
    const { isImpressionsDisabled, thresholds } = this;
    return isImpressionsDisabled || !thresholds ? {} : super.createCriteria(thresholds);
  }

  /** Returns whether the ad meets the ad server's conditions for this impression now. */
  checkImpression(ad: MeasuredAd, name: AdEventName): boolean {
    const NO_THRESHOLDS = 4;
    const bits = this.thresholds ? this.thresholds.evaluate(name, ad) : NO_THRESHOLDS;
    ad.decisionBits |= bits;
    return bits === 0;
  }

  protected override findVideoState(queryId: string): () => VideoState {
    const getState = super.findVideoState(queryId);
    return () => ({ volume: this.nativeVolume, ...getState?.() });
  }

  /** Called when the app around the ads goes to the background, or comes back. */
  onAppStateChanged(appState: string): void {
    for (const ad of this.measurement.tracker.allTracked()) ad.isSuspended = appState === 'background';
  }

  /** Updates an ad with the data that another measurement program sends. */
  onExternalMeasurement(queryId: string, data: ExternalViewabilityData): void {
    const { state } = this.measurement;
    if (state.method !== 'exc') return;
    this.nativeVolume = data.nativeVolume;
    const ad = this.findOrCreateTrackedAd(queryId, {});
    if (!ad) return;
    getExternalMeasurement(ad).add(data);
    if (data.insideIframe === 0) state.isInIframe = false;
    ad.isUnmeasurable ||= Boolean(data.unmeasurable);
    if (data.position) ad.setPosition(data.position);
    state.documentSize = data.documentSize ?? state.documentSize;
    state.viewportSize = data.viewportSize ?? state.viewportSize;
    ad.observation.setObservedExposure(data.exposure ?? 0, data.screenShare ?? 0);
  }
}
