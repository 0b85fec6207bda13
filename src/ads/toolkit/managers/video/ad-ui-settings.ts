import { splitUrl } from '../../../../base/net/url-parts';
import { translateMessage } from '../../../../base/page/message-table';
import { isMobileDevice, isTvOrConsoleDevice } from '../../core/devices';
import { isAdsExperimentActive } from '../../core/experiments';
import { type AdsRenderingSettings, adsSdkSettings } from '../../core/settings';
import { isPharmaUrl } from '../../model/ad-urls';
import { LinearCreative } from '../../model/creatives';
import { getSkipOffset } from '../../model/skippability';
import type { VastAd } from '../../model/vast-ad';
import type { MacroValues } from '../../tracking/tracking-urls';
import { type AdUiConfig, createAdUiConfig } from '../../ui/ad-ui-config';
import { adUnitAdUiLearnMoreTemplate, adUnitAdUiTemplate } from '../../ui/overlay-templates';
import { getPlayedCreative } from './media-choice';

/** Whether the ad is for a medicine. The player gets this as an argument. */
export function isPharmaAd(ad: VastAd, mediaUrl: string): boolean {
  return isPharmaUrl(mediaUrl) || Boolean(ad.extensions.Adlume?.isPharma);
}

export const showsAdvertiserDomain = () => adsSdkSettings.servicePlayerMode && !isMobileDevice();

const preSkipExperiments = [324123001, 324123021];
const SKIP_EXPERIMENT = 420706069;

/** Turns on other skip buttons if the page takes part in an experiment with them. */
export function applySkipExperiments(): void {
  if (preSkipExperiments.some(isAdsExperimentActive)) adsSdkSettings.preSkipLayout = true;
  if (isAdsExperimentActive(SKIP_EXPERIMENT)) adsSdkSettings.skipExperiment = true;
}

/** Builds the settings of the ad UI. `hasFreeTouch` means that on this phone, the page handles the clicks on the ad. */
export function buildAdUiConfig(
  ad: VastAd,
  mediaUrl: string,
  settings: AdsRenderingSettings,
  macros: MacroValues,
  hasFreeTouch: boolean,
): AdUiConfig {
  const { servicePlayerMode } = adsSdkSettings;
  const isAnnotated = isPharmaUrl(mediaUrl) || splitUrl(mediaUrl).fragment?.toLowerCase() === 'modules';
  const learnMore = showsAdvertiserDomain() || isAnnotated || Boolean(ad.extensions.Adlume?.showsAnnotations);
  const isBumper = ad.isBumper();
  const skipOffset = isBumper ? undefined : getSkipOffset(ad);
  // Outside the player, some ads need the toolkit's full UI. The ads after such an ad get the full UI, too.
  if (!servicePlayerMode && (learnMore || needsFullUi(ad, settings, hasFreeTouch))) {
    settings.adClickThrough = settings.useFullAdUi = true;
  }
  const config = createAdUiConfig(learnMore, skipOffset, isBumper, settings, macros);
  config.learnMoreWaitsForStart ||= !servicePlayerMode;
  if (servicePlayerMode || settings.useFullAdUi) return addFullUi(config, ad, mediaUrl, settings);
  if (ad.isInnermostKnownAdSystemIn('contextual', 'survey')) {
    config.learnMoreUi ||= Boolean(ad.serviceVideoId) && ad.getSkipOffsetSeconds(ad.getDuration()) > 0;
    config.rootTemplate = config.learnMoreUi ? adUnitAdUiLearnMoreTemplate : adUnitAdUiTemplate;
  } else {
    config.showTopBarControls = config.showAttribution = config.showCountdown = false;
  }
  return config;
}

function needsFullUi(ad: VastAd, { useFullAdUi }: AdsRenderingSettings, hasFreeTouch: boolean): boolean {
  if (isTvOrConsoleDevice()) return false;
  return (isMobileDevice() && !hasFreeTouch) || ad.isSkippableInstreamAd() || useFullAdUi;
}

function addFullUi(config: AdUiConfig, ad: VastAd, mediaUrl: string, settings: AdsRenderingSettings): AdUiConfig {
  const { servicePlayerMode } = adsSdkSettings;
  const { selectedCreative } = ad;
  const asksForFeedback =
    selectedCreative instanceof LinearCreative &&
    selectedCreative.getChainTrackingEntries('feedbackShown').length > 0 &&
    !isPharmaAd(ad, mediaUrl);
  return Object.assign(config, {
    showLearnMore: Boolean(getPlayedCreative(ad)?.clickThroughUrl) && settings.adClickThrough,
    showMuteToggle: settings.showMuteToggle,
    showProgressBar: servicePlayerMode,
    showTimeInAttribution: true,
    showAttributionIcon: servicePlayerMode,
    torvikUi: settings.showVisitAdvertiser,
    showShare: settings.showShare,
    lookUpAdMetadata: settings.prepareAdInfo,
    showTopBarControls: settings.showTopBarControls,
    minTopBarDurationMs: 0,
    ...(settings.showVisitAdvertiser && { learnMoreText: translateMessage('Visit Advertiser') }),
    showBrandInteraction: asksForFeedback,
  });
}

/** Returns the text of the link to the advertiser: its domain, or an empty text if that is unknown. */
export function getAdvertiserDomain({ extensions }: VastAd): string {
  const { host = '', port } = splitUrl(extensions.Adlume?.visibleUrl ?? '');
  return `${host.replace(/^www\./i, '')}${port ? `:${port}` : ''}`.slice(0, 35);
}
