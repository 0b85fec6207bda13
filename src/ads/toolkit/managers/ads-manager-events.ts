import type { Event } from '../../../base/events/event-dispatcher';
import type { AdError, AdErrorEvent } from '../core/ad-errors';
import type { AdEvent } from '../core/ad-event';

/** What happens to an ad, a break or the video around them. Such events carry only the ad. */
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

/** What the others carry besides the ad. A new kind of ads manager adds its events here or above. */
export interface AdEventData {
  /** Tells of what happens to the companions of the ad from now on. */
  companionInitialized: unknown;
  /** An error that costs one ad, not all of them. */
  log: AdError;
  volumeChange: { readonly volume: number };
  /** The page around the toolkit is to run the program, and to call its methods. */
  initInsecureFlashVpaid: { readonly url: string };
  callFlashVpaidMethod: { readonly methodName: string; readonly args: readonly unknown[] };
  /** The same for a program that needs a frame. */
  vpaidEvent: {
    readonly action: 'createFriendlyIframe' | 'destroyFriendlyIframe';
    /** Names the program in its messages. */
    readonly sessionId: string;
  };
  /** What the viewer does in a creative that is a program, by the program's own names. */
  interaction: { readonly id: unknown };
  // Of a schedule
  /** When its breaks are, in seconds; -1 after the video. */
  cuePoints: readonly number[];
  /** A break's ads are there. */
  prefetched: { readonly adBreakTime: number };
  /** A break will start in some seconds. "discardAdNotify" takes it back. */
  adNotify: { readonly adBreakTime: number };
}

export type AdEventType = PlainAdEvent | keyof AdEventData;

/** Everything that an ads manager raises. */
export type AdsManagerEvents = { [Type in PlainAdEvent]: AdEvent } & {
  [Type in keyof AdEventData]: AdEvent & { readonly data: AdEventData[Type] };
} & {
  /** Nothing more will be shown. */
  adError: AdErrorEvent;
  // Passed on as the ad UI has raised them
  urlNavigationRequested: Event;
  videoIconClicked: AdEvent & { readonly data: { readonly clickThroughUrl: string } };
  'zv-show-toast': Event;
};
