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

/** The number that `breakType` has for ads after the video. */
export const POSTROLL = 3;

/** The texts and switches for the UI of an ad. */
export class AdUiConfig {
  /** The text beside the ad until its time is known. */
  adCounterText = formatAdCounterText('', 0, 0);
  learnMoreText = translateMessage('Learn More {$suffix}', { suffix: '' }).trim();
  visitAdvertiserText = translateMessage("Visit Advertiser's Site");
  adInfoTooltip = renderTemplateToElement(renderAdSettingsTooltip());
  /** The dialog that explains why the ad is shown, and lets the viewer mute the ad. */
  adInfoPopup: AdInfoPopup | undefined;
  rootTemplate: (data: AdUiData) => UiTemplate = videoAdUiOverlayTemplate;
  /** When the ad can be skipped. Undefined if it can't. */
  skipOffset: TimeOffset | undefined;
  /** 1 for an ad before the video, 2 for one within it, 3 for one after it. */
  breakType = 0;

  // For ads without a skip button
  showPreviewCountdown = false;
  showBumperCountdown = false;
  persistPreviewText = false;
  showContentThumbnail = true;
  contentVideoId = '';

  /**
   * Whether the advertiser's card is shown before the ad. If `brandPrecapAdId` is set, only the ad with this id has the
   * card.
   */
  showBrandPrecap = false;
  brandPrecapAdId: string | undefined;
  showBrandInteraction = false;

  // Above the ad
  showTopBarControls = true;
  /** An ad must be longer than this to have a bar above it. */
  minTopBarDurationMs = 6000;
  showTitle = false;
  showAuthorName = false;
  showAuthorIcon = false;
  showLearnMore = false;
  learnMoreWaitsForStart = !adsSdkSettings.skipExperiment;
  showShare = false;

  // Below the ad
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
  /** Whether the title and the channel of the ad are looked up. */
  lookUpAdMetadata = false;
  adUxConfig: unknown;
  /** Macros for the tracking addresses of the advertiser's card. */
  macroValues: MacroValues = {};

  /**
   * Creates the dialog that explains why the ad is shown. Without `whyThisAdInfo`, the dialog names general reasons.
   */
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

/** Called for ads that can't be skipped: lets the UI show which video follows the ad, and when. */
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

/** Parts of the ad UI for which the ad server may send settings. */
export enum UxPart {
  Skip = 1,
  VideoAdUi = 2,
  BrandInteraction = 3,
  /** The video's title over the ad. */
  InfoBar = 4,
  BrandPrecap = 6,
}

export const getUxSettings = ({ adUxConfig }: AdUiConfig, part: UxPart) => getMessageField(adUxConfig, 1, part);

/** Reads a value from nested lists. Each of `fields` is a position in a list, counted from 1. */
export function getMessageField(message: unknown, ...fields: number[]): unknown {
  return fields.reduce((value, field) => (Array.isArray(value) ? (value[field - 1] ?? undefined) : undefined), message);
}

export const getMessageText = (message: unknown, ...fields: number[]) =>
  String(getMessageField(message, ...fields) ?? '');
