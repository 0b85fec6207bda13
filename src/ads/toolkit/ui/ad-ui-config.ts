import { translateMessage } from '../../../base/page/message-table';
import type { UiTemplate } from '../../../ui/ui-component';
import { renderAdSettingsTooltip } from '../core/ad-settings-tooltip';
import { type AdsRenderingSettings, adsSdkSettings, getAdsSdkFlags } from '../core/settings';
import { renderTemplateToElement } from '../core/templates';
import type { TimeOffset } from '../model/time-offset';
import type { MuteAdInfo, WhyThisAdInfo } from '../model/vast-extensions';
import type { MacroValues } from '../tracking/tracking-urls';
import { AdInfoPopup } from './ad-info-popup';
import { type AdUiData, formatAdCounterText, videoAdUiOverlayTemplate } from './overlay-templates';

/** After the video. */
export const POSTROLL = 3;

/** The texts and switches from which the UI of an ad is built. */
export class AdUiConfig {
  /** Until the ad tells its time. */
  adCounterText = formatAdCounterText('', 0, 0);
  learnMoreText = translateMessage('Learn More {$suffix}', { suffix: '' }).trim();
  visitAdvertiserText = translateMessage("Visit Advertiser's Site");
  adInfoTooltip = renderTemplateToElement(renderAdSettingsTooltip());
  /** Tells why the ad is shown, and hides it. */
  adInfoPopup: AdInfoPopup | undefined;
  rootTemplate: (data: AdUiData) => UiTemplate = videoAdUiOverlayTemplate;
  /** Without it the ad must be seen whole. */
  skipOffset: TimeOffset | undefined;
  /** 3 after the video. */
  breakType = 0;

  // In place of a skip button
  showPreviewCountdown = false;
  showBumperCountdown = false;
  persistPreviewText = false;
  showContentThumbnail = true;
  contentVideoId = '';

  /** The advertiser's card before the ad, and the one ad that it belongs to. */
  showBrandPrecap = false;
  brandPrecapAdId: string | undefined;
  showBrandInteraction = false;

  // Above the ad
  showTopBarControls = true;
  /** Ads up to this length have nothing there. */
  minTopBarDurationMs = 6000;
  showTitle = false;
  showAuthorName = false;
  showAuthorIcon = false;
  showLearnMore = false;
  learnMoreWaitsForStart = !adsSdkSettings.skipExperiment;
  showShare = false;

  // Below it
  showAttribution = true;
  showAttributionIcon = false;
  showCountdown = true;
  showTimeInAttribution = true;
  showProgressBar = false;
  showMuteToggle = false;

  useClickLayer = true;
  learnMoreUi = false;
  torvikUi = false;
  allowTouchMove = false;
  /** Look up the title and the channel of the ad. */
  lookUpAdMetadata = false;
  adUxConfig: unknown;
  /** For the addresses that hear of the advertiser's card. */
  macroValues: MacroValues = {};

  /** Both may be missing: what ads go by in general can always be told. */
  setAdInfoTooltip(whyThisAdInfo: WhyThisAdInfo | undefined, muteAdInfo: MuteAdInfo | undefined): void {
    this.adInfoPopup = new AdInfoPopup(whyThisAdInfo, muteAdInfo);
    this.adInfoTooltip = renderTemplateToElement(
      { tag: 'span', class: 'videoAdUiAdSettingsShortTooltip', text: '{{text}}' },
      { text: whyThisAdInfo?.menuText || translateMessage('Click for Ad Settings') },
    );
  }
}

export function createAdUiConfig(
  learnMoreUi: boolean,
  skipOffset: TimeOffset | undefined,
  isBumper: boolean,
  settings: AdsRenderingSettings,
  macroValues: MacroValues = {},
): AdUiConfig {
  const { adUxConfig, allowTouchMove, contentId, useClickLayer } = settings;
  const config = Object.assign(new AdUiConfig(), {
    learnMoreUi,
    skipOffset,
    contentVideoId: contentId,
    useClickLayer,
    allowTouchMove,
    adUxConfig,
    macroValues,
    showContentThumbnail: Boolean(contentId && settings.showContentThumbnail),
  });
  if (!skipOffset) addPreview(config, isBumper);
  if (adsSdkSettings.servicePlayerMode) addBrandPrecap(config);
  return config;
}

/** Who can't skip may at least see what follows. */
function addPreview(config: AdUiConfig, isBumper: boolean): void {
  const flags = getAdsSdkFlags();
  config.showBumperCountdown = isBumper && flags.isEnabled('show_countdown_on_bumper');
  config.showPreviewCountdown = config.showBumperCountdown || flags.isEnabled('show_thumbnail_on_standard');
  config.persistPreviewText = !isBumper && flags.isEnabled('persist_text_on_preview_button');
}

function addBrandPrecap(config: AdUiConfig): void {
  const precap = getUxSettings(config, UxPart.BrandPrecap);
  const [name, image, message, adId, isGenerated, generatedImage] = [1, 2, 3, 4, 5, 6].map((field) =>
    getMessageField(precap, field),
  );
  if (isGenerated === undefined) return;
  const isComplete = [name, image, message].every((text) => text !== undefined);
  config.showBrandPrecap = isComplete || Boolean(isGenerated && generatedImage !== undefined);
  if (config.showBrandPrecap && adId !== undefined) config.brandPrecapAdId = String(adId);
}

/** What the ad server sets for each part of the UI. */
export enum UxPart {
  Skip = 1,
  VideoAdUi = 2,
  BrandInteraction = 3,
  /** The video's title over the ad. */
  InfoBar = 4,
  BrandPrecap = 6,
}

export const getUxSettings = ({ adUxConfig }: AdUiConfig, part: UxPart) => getMessageField(adUxConfig, 1, part);

/** Such messages are lists of fields, which count from 1, in lists of fields. */
export function getMessageField(message: unknown, ...fields: number[]): unknown {
  return fields.reduce((value, field) => (Array.isArray(value) ? (value[field - 1] ?? undefined) : undefined), message);
}

export const getMessageText = (message: unknown, ...fields: number[]) =>
  String(getMessageField(message, ...fields) ?? '');
