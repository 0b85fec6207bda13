import { getPageUrlSignals } from './page-signals';

/** Set by whoever runs the toolkit before anything else here is made. */
export const adsSdkSettings = {
  /** The toolkit runs in the player's own document. */
  embeddedInPlayer: false,
  /** It serves the service's own player. */
  servicePlayerMode: false,
  /** Wrappers that may lead from one to the next. */
  maxWrapperLevels: 4,
  /** Some measurement companies must not learn on which page an ad is shown. */
  hideReferrerForVendorPings: true,
  /** Outside code that watches the page is asked before each request. */
  activityMonitorEnabled: true,
  /** Where ads show, when they have no container of their own. */
  contentElement: undefined as HTMLElement | undefined,
  /** "always" also fills the slots that an ad leaves empty. */
  companionBackfill: 'always',
  /** An ad ends with the companion that fits the player best. */
  usesCompanionsAsEndSlate: false,
  /** Creatives with a program of their own: 0 none but surveys, 1 all, 2 all, those of Flash shown by the host. */
  vpaidMode: 1,
  /** One of the things that ad servers are told the toolkit can do. */
  capabilityBit8: true,
  signedIn: false,
  /** The page around the player shows the companions. */
  pageRendersCompanions: false,
  /** Ads of phones may play in the content's own element. */
  customPlaybackExperiment: false,
  customPlaybackOnMobile: false,
  // What the ad UI looks like outside the player
  fixedDirectionality: false,
  skipExperiment: false,
  preSkipLayout: false,
  /** What ad servers get to know of the page's place on the web. */
  pageContextValue: getPageUrlSignals()?.[0],
};

/** How an ads manager shows its ads. */
export class AdsRenderingSettings {
  /** Milliseconds that an ad's file may take to start. */
  loadTimeout = 10_000;
  /** The wanted one, in kbps; -1 for none. */
  bitrate = -1;
  /** If there are any, only these types of files play. */
  mimeTypes: readonly string[] = [];
  /** The service's address and the video that the ad interrupts. */
  baseUrl = '';
  contentId = '';
  /** Else the player draws its own. */
  useVideoAdUi = true;
  showContentThumbnail = true;
  /** Arguments that the player of the ad gets as well. */
  extraTrackingParams: Readonly<Record<string, unknown>> = {};
  /** The link to the advertiser has few words: phones have little room. */
  showVisitAdvertiser = false;
  /** A link beside the ad leads to its advertiser; a click on the ad only pauses it. */
  adClickThrough = false;
  /** Clicks on an ad's icons are the player's business. */
  suppressClickThrough = false;
  /** Looks up the title and the channel of ads that are videos of the service. */
  prepareAdInfo = false;
  /** Fetches the ad before it is asked to play. */
  enablePreloading = false;
  // Of a schedule
  /** How long before a break its ads are asked for; -1 for the usual time. */
  prefetchSeconds = -1;
  /** Overlays that belong to the start of the video appear so many seconds later. */
  delayedOverlaySeconds = 0;
  /** An overlay that names no time of its own goes after a while. */
  limitsOverlayTime = true;
  /** The device can show the ad within the page. */
  notFullscreenOnlyDevice = true;
  /** Which parts the ad UI has, as the ad server's own settings say. */
  adUxConfig: unknown = undefined;
  // Of overlays
  /** They have buttons, whoever their server is. */
  showOverlayButtons = false;
  /** They stand in the middle. */
  centersOverlays = false;
  /** Replaces what the ad server has sent for a survey that allows it. */
  surveyCreativeData = '';
  // What the ad UI has besides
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
  /** In the player, 0 when the flag is missing. */
  getNumber(name: string): number;
  getString(name: string): string;
}

let sdkFlags: AdsSdkFlags = { isEnabled: () => false, getNumber: () => Number.NaN, getString: () => '' };

export const getAdsSdkFlags = () => sdkFlags;

export function setAdsSdkFlags(flags: AdsSdkFlags): void {
  sdkFlags = flags;
}
