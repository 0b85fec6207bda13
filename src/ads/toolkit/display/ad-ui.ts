import type { EventDispatcher } from '../../../base/events/event-dispatcher';
import type { VastIcon } from '../model/vast-icon';
import type { AdUiConfig } from '../ui/ad-ui-config';

/** Clicks that are reported to the ad's servers or to the service's statistics. */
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

/** Events of the dialog that explains why an ad is shown. */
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
 * The UI over an ad. Raises the events in `adUiClickEvents` and `adInfoEvents`, and also "click", "skip", "skipshown",
 * "PUBLISHER_INVOKED_SKIP", "MUTE_AD", "videoIconClicked", "videoShareShown", "feedbackShown", "feedbackLike",
 * "feedbackDislike" and "zv-show-toast".
 */
export interface AdUi extends EventDispatcher {
  readonly config: AdUiConfig;
  show(): void;
  /** Skips the ad. Returns false if it can't be skipped. */
  skip(): boolean;
  /** Shows the ad's state. Times are in seconds. `adPosition` is the ad's number in the break, starting at 1. */
  update(time: number, bufferedTime: number, duration: number, adPosition: number, totalAds: number): void;
  setAdStarted(): void;
  setMuteToggleState(isMuted: boolean): void;
  /** Sets whether a click beside the controls leads to the advertiser. */
  setClickLayerActive(isActive: boolean): void;
  hideClickLayer(): void;
  disposeSkipControl(): void;
  /** Tells the ad UI whether the player's panel with the ad's cards is open. */
  setDrawerOpen(isOpen: boolean): void;
  setEndcapPlayerClasses(isShown: boolean): void;
  playBrandPrecap(milliseconds: number): void;
  setAdIcons(icons: readonly VastIcon[]): void;
  /** Sets the text of the link to the advertiser. An empty text selects the default text. */
  setVisitAdvertiserText(text: string): void;
  setAdVideoTitle(title: string): void;
  setAdChannel(authorName: string, iconUrl: string): void;
}
