import { getPageUrlSignals } from './page-signals';

/** General settings of the toolkit. They must be set before any of its other parts is created. */
export const adsSdkSettings = {
  /** The toolkit runs in the player's own document. */
  embeddedInPlayer: false,
  /** The toolkit plays ads for the service's own player. */
  servicePlayerMode: false,
  /** An ad server may refer to another one by a "wrapper". This many wrappers may follow one another before an ad. */
  maxWrapperLevels: 4,
  /** Hides the page's address from some measurement companies. */
  hideReferrerForVendorPings: true,
  /** Ad requests contain a description of the place where the ad will show. */
  activityMonitorEnabled: true,
  /** The element in which ads show, if the toolkit runs in the player's document. */
  contentElement: undefined as HTMLElement | undefined,
  /**
   * If "always", the page's own ad library may fill the places for which an ad has no companion (a banner beside it).
   */
  companionBackfill: 'always',
  /** After an ad's video, its best companion (a banner of the ad) fills the player for some seconds. */
  usesCompanionsAsEndSlate: false,
  /** Which ads that are programs may run: 0 only the service's surveys, 1 all, 2 all, but the host page runs them. */
  vpaidMode: 1,
  /** Outside the player, adds 8 to the number by which ad servers know what the toolkit can do. */
  capabilityBit8: true,
  signedIn: false,
  /** The page around the player draws the companions (banners of an ad) itself. */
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
  /** The service's address. */
  baseUrl = '';
  /** Id of the video that the ads interrupt. */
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
  /** An overlay that is due at the start of the video appears only after this many seconds. */
  delayedOverlaySeconds = 0;
  /** If the ad server has given no duration for an overlay, closes the overlay after a default time. */
  limitsOverlayTime = true;
  /** False on devices that play videos only in fullscreen. */
  notFullscreenOnlyDevice = true;
  /** The ad server's settings for the parts of the ad UI. */
  adUxConfig: unknown = undefined;
  // Settings for overlays
  /** Returns true if other things cover the content, or soon will. Overlays aren't shown then. */
  isContentCovered = () => false;
  /** Shows the info and close buttons on all overlays, not only on those of the contextual network. */
  showOverlayButtons = false;
  centersOverlays = false;
  /** Data for surveys. Used in place of the ad server's data if the server's data contain "zv_override". */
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
  /** Returns the flag's number. If the flag is missing, this is 0 in the player, and NaN outside it. */
  getNumber(name: string): number;
  getString(name: string): string;
}

let sdkFlags: AdsSdkFlags = { isEnabled: () => false, getNumber: () => Number.NaN, getString: () => '' };

export const getAdsSdkFlags = () => sdkFlags;

export function setAdsSdkFlags(flags: AdsSdkFlags): void {
  sdkFlags = flags;
}
