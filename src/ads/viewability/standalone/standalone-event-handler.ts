import type { AdEventOptions } from '../ad-event-handler';
import type { MeasuredAd, VideoState } from '../measured-ad';
import { type AdsToolkit, ToolkitEventHandler } from '../toolkit-event-handler';
import { EnvironmentChooser } from './environment-chooser';
import { type ExternalViewabilityData, getExternalMeasurement } from './external-measurement';

/** Measures ads that others show or measure, too. */
export class StandaloneEventHandler extends ToolkitEventHandler {
  private nativeVolume: number | undefined;

  constructor(toolkit: AdsToolkit) {
    super(toolkit);
    this.measurement.methods.environments = new EnvironmentChooser(this.measurement);
  }

  /** A native app or an outside measurer knows where the ad is. */
  protected override createElementlessTrackedAd(
    queryId: string,
    { opt_nativeTime = -1 }: AdEventOptions,
  ): MeasuredAd | undefined {
    const { method } = this.measurement.state;
    if (method !== 'nis' && method !== 'gsv' && method !== 'exc') return undefined;
    const ad = this.createMeasuredAd(queryId, undefined, opt_nativeTime);
    ad.sdkName = this.getSdkLetter();
    this.track(ad);
    return ad;
  }

  protected override findVideoState(queryId: string): () => VideoState {
    const getState = super.findVideoState(queryId);
    return () => ({ volume: this.nativeVolume, ...getState?.() });
  }

  /** The app around the ads goes to sleep or comes back. */
  onAppStateChanged(appState: string): void {
    for (const ad of this.measurement.tracker.allTracked()) ad.isSuspended = appState === 'background';
  }

  /** Takes over what an outside measurer has found out. */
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
