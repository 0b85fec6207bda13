import { adErrors, createAdPlayError } from '../../core/ad-errors';
import { viewabilityImpressionNames } from '../../core/ad-events';
import type { AdsRenderingSettings } from '../../core/settings';
import type { DisplayContainerView } from '../../display/ad-display-container';
import { LinearCreative } from '../../model/creatives';
import { parseCompanionAdsXml } from '../../parsing/resource-parser';
import { getActivityEvents } from '../activity-link';
import { type AdContent, AdsManager, type ViewMode } from '../ads-manager';

/** Base of managers for ads that are programs. Such a program draws the ad and reports its events itself. */
export abstract class ProgramAdsManager extends AdsManager {
  /** True if the ad replaces the content, false if it lies over it. */
  protected linear = true;

  override configure(
    display: DisplayContainerView,
    settings?: Partial<AdsRenderingSettings>,
    content?: AdContent,
  ): void {
    super.configure(display, settings, content);
    this.linear = this.currentAd?.selectedCreative instanceof LinearCreative;
  }

  /** Reports nothing: the program itself reports when it has loaded. */
  protected override onLoaded(): void {}

  override init(viewMode?: ViewMode): void {
    super.init(viewMode);
    const activityTypes = [...viewabilityImpressionNames, 'externalActivityEvent'];
    this.events.listen(getActivityEvents(), activityTypes, this.onActivityMonitorEvent);
  }

  /** Selects the file with this address among the creative's files. This file is the program to run. */
  protected selectProgramFile(url: string): void {
    const creative = this.currentAd?.selectedCreative;
    if (!(creative instanceof LinearCreative)) return;
    creative.selectedMediaFile = creative.mediaFiles.find((file) => file.url === url) ?? creative.selectedMediaFile;
  }

  /** If the ad server has sent no companions, uses those that the program names. */
  protected takeCompanions(xml: unknown): void {
    const ad = this.currentAd;
    if (!ad || ad.companionGroups.length > 0 || typeof xml !== 'string') return;
    const groups = parseCompanionAdsXml(xml, ad.selectedCreative?.sequence ?? 0);
    if (groups.length > 0) ad.setCompanionGroups(groups);
  }

  /** Shows the ad's companions. If required ones can't be shown, ends the ad and returns false. */
  protected showCompanions(): boolean {
    const ad = this.currentAd;
    try {
      if (ad && ad.getCompanionEntries().length > 0) this.fillCompanions(ad);
      return true;
    } catch (error) {
      this.failCurrentAd(createAdPlayError(adErrors.missingCompanions, error));
      return false;
    }
  }

  isLinear(): boolean {
    return this.linear;
  }

  /** Sets whether the ad replaces the content. Returns true if this is a change. */
  protected setLinear(isLinear: boolean): boolean {
    const hasChanged = isLinear !== this.linear;
    this.linear = isLinear;
    if (this.currentAd) this.currentAd.reportedLinearity = isLinear;
    if (hasChanged) this.dispatchAdEvent(isLinear ? 'contentPauseRequested' : 'contentResumeRequested');
    return hasChanged;
  }

  protected onVolumeTold(volume: number): void {
    const before = this.volume;
    this.volume = volume;
    if (volume === before) return;
    this.dispatchAdEvent('volumeChange', { volume });
    if (volume === 0) this.reportAdEvent('mute');
    else if (before === 0) this.tracker.trackEvent('unmute');
  }

  protected endWithProgramError(cause: string): void {
    this.failCurrentAd(createAdPlayError(adErrors.vpaidFailed, new Error(cause)));
  }

  protected endWithLoadTimeout(): void {
    const seconds = this.renderingSettings.loadTimeout / 1000;
    this.failCurrentAd(createAdPlayError(adErrors.mediaLoadTimeout, undefined, seconds));
  }

  /** Hides the ad before the content resumes, because a listener may then start the next manager. */
  protected override releaseResources(): void {
    if (this.isConfigured()) this.display.hide();
    if (this.linear) this.dispatchAdEvent('contentResumeRequested');
    this.dispatchAdEvent('allAdsCompleted');
    super.releaseResources();
  }
}
