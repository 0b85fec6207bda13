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
}

/** The player's experiment flags. */
export interface AdsSdkFlags {
  isEnabled(name: string): boolean;
  /** 0 when the flag is missing. */
  getNumber(name: string): number;
}

let sdkFlags: AdsSdkFlags = { isEnabled: () => false, getNumber: () => 0 };

export const getAdsSdkFlags = () => sdkFlags;

export function setAdsSdkFlags(flags: AdsSdkFlags): void {
  sdkFlags = flags;
}

/** Under which ad servers know the toolkit. */
export const getSdkVersionText = () => 'h.3.0.0';
