import { getPageUrlSignals } from './page-signals';

/** These must be set before any other part of the toolkit is created. */
export const adsSdkSettings = {
  /** The toolkit runs in the player's own document. */
  embeddedInPlayer: false,
  /** The toolkit plays ads for the service's own player. */
  servicePlayerMode: false,
  /** Number of wrappers that may follow one another before an ad. */
  maxWrapperLevels: 4,
  /** Hides the page's address from some measurement companies. */
  hideReferrerForVendorPings: true,
  /** Ad requests contain a description of the place where the ad will show. */
  activityMonitorEnabled: true,
  /** The element in which ads show, if the toolkit runs in the player's document. */
  contentElement: undefined as HTMLElement | undefined,
  /** If "always", companion slots without an ad are offered to the page's own ad library. */
  companionBackfill: 'always',
  /** After an ad's video, its best companion fills the player for some seconds. */
  usesCompanionsAsEndSlate: false,
  /** Which ads with a program run: 0 only surveys, 1 all, 2 all, but in the host page. */
  vpaidMode: 1,
  /** Sets the bit 8 in the capabilities that ad servers get. */
  capabilityBit8: true,
  signedIn: false,
  /** The page around the player draws the companions itself. */
  pageRendersCompanions: false,
  /** On phones, a player in another frame may play service videos in the toolkit's media element. */
  customPlaybackExperiment: false,
  customPlaybackOnMobile: false,
  // Variants of the ad UI outside the player
  fixedDirectionality: false,
  skipExperiment: false,
  preSkipLayout: false,
  /** The description of the page that ad servers get. */
  pageContextValue: getPageUrlSignals()?.[0],
};

/** How an ads manager shows its ads. */
export class AdsRenderingSettings {
  /** Milliseconds that an ad's file may take to start. */
  loadTimeout = 10_000;
  /** The preferred bitrate in kbps, -1 for none. */
  bitrate = -1;
  /** Types of files that may play, all if empty. The service's player falls back to other types. */
  mimeTypes: readonly string[] = [];
  /** The service's address, and the id of the video that the ads interrupt. */
  baseUrl = '';
  contentId = '';
  /** Shows the toolkit's own UI over ads. If false, the player draws one. */
  useVideoAdUi = true;
  showContentThumbnail = true;
  /** Additional arguments for the player that plays the ad. */
  extraTrackingParams: Readonly<Record<string, unknown>> = {};
  /** Uses the ad UI for phones, with a shorter link to the advertiser. */
  showVisitAdvertiser = false;
  /** A link beside the ad leads to its advertiser; a click on the ad only pauses it. */
  adClickThrough = false;
  /** A click on an ad's icon doesn't pause the ad. */
  suppressClickThrough = false;
  /** Looks up the title and the channel of ads that are videos of the service. */
  prepareAdInfo = false;
  /** Loads an ad's file before the ad starts. */
  enablePreloading = false;
  // Settings for schedules
  /** The ads of a break are requested this many seconds before it; -1 for the default. */
  prefetchSeconds = -1;
  /** Delay of overlays that are due at the start of the video. */
  delayedOverlaySeconds = 0;
  /** Closes an overlay after a default time if its server has given none. */
  limitsOverlayTime = true;
  /** False on devices that play videos only in fullscreen. */
  notFullscreenOnlyDevice = true;
  /** The ad server's settings for the parts of the ad UI. */
  adUxConfig: unknown = undefined;
  // Settings for overlays
  /** Shows the info and close buttons on all overlays, not only on those of the contextual network. */
  showOverlayButtons = false;
  centersOverlays = false;
  /** Replaces the ad server's data for a survey if that contains "zv_override". */
  surveyCreativeData = '';
  // Parts of the ad UI
  useFullAdUi = false;
  showTopBarControls = true;
  useClickLayer = true;
  allowTouchMove = false;
  showMuteToggle = false;
  showShare = false;
}

/** The player's experiment flags. */
export interface AdsSdkFlags {
  isEnabled(name: string): boolean;
  /** A missing flag returns 0 in the player, and NaN outside it. */
  getNumber(name: string): number;
  getString(name: string): string;
}

let sdkFlags: AdsSdkFlags = { isEnabled: () => false, getNumber: () => Number.NaN, getString: () => '' };

export const getAdsSdkFlags = () => sdkFlags;

export function setAdsSdkFlags(flags: AdsSdkFlags): void {
  sdkFlags = flags;
}
