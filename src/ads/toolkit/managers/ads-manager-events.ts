import type { Event } from '../../../base/events/event-dispatcher';
import type { AdError, AdErrorEvent } from '../core/ad-errors';
import type { AdEvent } from '../core/ad-event';

/** Events that carry the current ad, but no other data. */
type PlainAdEvent =
  | 'adMetadata'
  | 'loaded'
  | 'contentPauseRequested'
  | 'contentResumeRequested'
  | 'allAdsCompleted'
  | 'adCanPlay'
  | 'impression'
  | 'start'
  | 'firstquartile'
  | 'midpoint'
  | 'thirdquartile'
  | 'complete'
  | 'pause'
  | 'resume'
  | 'mute'
  | 'engagedview'
  | 'skippableStateChanged'
  | 'skipshown'
  | 'skip'
  | 'click'
  | 'videoClicked'
  | 'MUTE_AD'
  | 'why_this_ad_url'
  | 'why_this_ad_got_it'
  | 'measurable_impression'
  | 'viewable_impression'
  | 'fully_viewable_audible_half_duration_impression'
  | 'overlay_unmeasurable_impression'
  | 'overlay_unviewable_impression'
  | 'overlay_viewable_immediate_impression'
  | 'overlay_viewable_end_of_session_impression'
  | 'video_card_endcap_impression'
  | 'video_card_endcap_action'
  | 'video_card_endcap_collapse'
  | 'video_card_endcap_dismiss'
  | 'zuvioVantorCompanionShow'
  | 'zuvioVantorCompanionHide'
  | 'zuvioVideoMetadata'
  | 'zuvioChannelMetadata'
  | 'userClose'
  | 'autoClose'
  | 'companionBackfill'
  | 'discardAdNotify'
  | 'durationChange'
  | 'expandedChanged'
  | 'linearChanged'
  | 'destroyInsecureFlashVpaid';

/** The data of all other events. A new kind of ads manager adds its events here or to `PlainAdEvent`. */
export interface AdEventData {
  /** An object that raises the events of the ad's companions. */
  companionInitialized: unknown;
  /** An error after which other ads may still play. */
  log: AdError;
  volumeChange: { readonly volume: number };
  /** Asks the host page to run a Flash ad. */
  initInsecureFlashVpaid: { readonly url: string };
  /** Asks the host page to call a method of this Flash ad. */
  callFlashVpaidMethod: { readonly methodName: string; readonly args: readonly unknown[] };
  /** Asks the host page to create or remove the frame of an ad that is a program. */
  vpaidEvent: {
    readonly action: 'createFriendlyIframe' | 'destroyFriendlyIframe';
    /** Messages to and from this ad contain the same id. */
    readonly sessionId: string;
  };
  /** The viewer did something in an ad that is a program. Each program defines its own ids. */
  interaction: { readonly id: unknown };
  // Events of schedules
  /** Start times of the breaks in seconds; -1 means after the video. */
  cuePoints: readonly number[];
  /** The ads of a break have loaded. */
  prefetched: { readonly adBreakTime: number };
  /** A break starts in some seconds. If it doesn't, the event "discardAdNotify" follows. */
  adNotify: { readonly adBreakTime: number };
}

export type AdEventType = PlainAdEvent | keyof AdEventData;

/** All events of ads managers, by type. */
export type AdsManagerEvents = { [Type in PlainAdEvent]: AdEvent } & {
  [Type in keyof AdEventData]: AdEvent & { readonly data: AdEventData[Type] };
} & {
  /** An error that ends this list of ads, or a break of a schedule. */
  adError: AdErrorEvent;
  // Events of the ad UI, passed on unchanged
  urlNavigationRequested: Event;
  videoIconClicked: AdEvent & { readonly data: { readonly clickThroughUrl: string } };
  'zv-show-toast': Event;
};
