import type { EventDispatcher } from '../../../base/events/event-dispatcher';
import type { VastIcon } from '../model/vast-icon';
import type { AdUiConfig } from '../ui/ad-ui-config';

/** Clicks that the ad's servers and the service's statistics may want to hear of. */
export const adUiClickEvents = [
  'videoAuthorIconClicked',
  'videoAuthorClicked',
  'videoClicked',
  'videoLearnMoreClicked',
  'videoMuteClicked',
  'videoTitleClicked',
  'videoShareClicked',
  'videoUnmuteClicked',
] as const;

/** What viewers do in the dialog that tells why they see an ad. */
export const adInfoEvents = [
  'why_this_ad_url',
  'why_this_ad_got_it',
  'why_this_ad_settings_url',
  'why_this_ad_learn_more',
  'mute_interaction_url',
  'mute_url',
  'mute_undo_url',
] as const;

/**
 * What lies over an ad. It raises the events above, "click", "skip", "skipshown", "PUBLISHER_INVOKED_SKIP", "MUTE_AD",
 * "videoIconClicked", "videoShareShown", "feedbackShown", "feedbackLike", "feedbackDislike" and "zv-show-toast".
 */
export interface AdUi extends EventDispatcher {
  readonly config: AdUiConfig;
  show(): void;
  /** Answers false while the ad can't be skipped. */
  skip(): boolean;
  /** Seconds; the position of the ad among those of its break, from 1. */
  update(time: number, bufferedTime: number, duration: number, adPosition: number, totalAds: number): void;
  setAdStarted(): void;
  setMuteToggleState(isMuted: boolean): void;
  /** A click beside the controls leads to the advertiser. */
  setClickLayerActive(isActive: boolean): void;
  hideClickLayer(): void;
  disposeSkipControl(): void;
  /** The cards beside the ad are open. */
  setDrawerOpen(isOpen: boolean): void;
  setEndcapPlayerClasses(isShown: boolean): void;
  playBrandPrecap(milliseconds: number): void;
  setAdIcons(icons: readonly VastIcon[]): void;
  /** An empty text stands for the usual one. */
  setVisitAdvertiserText(text: string): void;
  setAdVideoTitle(title: string): void;
  setAdChannel(authorName: string, iconUrl: string): void;
}
