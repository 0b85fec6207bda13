/** The library with which a page has its own ads shown. Nothing in it can be relied on. */
interface PublisherTag {
  readonly cmd?: unknown;
  readonly console?: Readonly<Record<string, unknown>>;
  companionAds?(): CompanionAdsApi | undefined;
  pubads?(): PublisherAdsApi | undefined;
}

export interface CompanionAdsApi {
  getDisplayAdsCorrelator?(): unknown;
  setVideoSession?(sessionId: number, pod: number, position: number, isForced: boolean): void;
  refreshAllSlots?(): void;
  notifyUnfilledSlots?(slotIds: readonly string[]): void;
}

interface PublisherAdsApi {
  setVideoContent?(videoId: string, contentSourceId: string): void;
  /** Answers false until the library has asked for its own ads. */
  isAdRequestFinished?(): unknown;
}

/** How the page's library wants to get a companion. */
export interface CompanionContent {
  readonly slotId: string;
  readonly adContent: string;
  readonly adWidth: number;
  readonly adHeight: number;
  readonly friendlyIframeRendering: boolean;
  /** Called with the slot's element once the content is in it. */
  readonly onAdContentSet: (container: HTMLElement) => void;
}

interface PageSlot {
  readonly slotId: string;
  readonly adSizes: readonly { readonly adWidth: number; readonly adHeight: number }[];
}

/** A window with what its page may offer to the toolkit. */
export interface PublisherWindow extends Window {
  readonly vexatag?: PublisherTag;
  norbixGetCompanionAdSlots?(): readonly PageSlot[];
  norbixSetCompanionAdContents?(contents: readonly CompanionContent[]): void;
}

/** For calls into the page's code: what throws answers nothing. */
export function attempt<Result>(call: () => Result): Result | undefined {
  try {
    return call();
  } catch {
    return undefined;
  }
}

/** The library may have been asked for without having come yet. */
export const isPublisherTagPresent = ({ vexatag }: PublisherWindow) => vexatag?.cmd !== undefined;

export const getPublisherCompanionAds = (page: PublisherWindow | undefined) =>
  attempt(() => page?.vexatag?.companionAds?.());

export const getPublisherAdsService = (page: PublisherWindow | undefined) => attempt(() => page?.vexatag?.pubads?.());
