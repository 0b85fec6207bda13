/** The page's own ad library. Any of its functions may be missing or throw. */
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
  /** Whether the library has requested its own ads. Returns false before that. */
  isAdRequestFinished?(): unknown;
}

/** A companion in the form that the page's ad library expects. */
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

/** A window in which the page may provide functions for the toolkit. */
export interface PublisherWindow extends Window {
  readonly vexatag?: PublisherTag;
  norbixGetCompanionAdSlots?(): readonly PageSlot[];
  norbixSetCompanionAdContents?(contents: readonly CompanionContent[]): void;
}

/** Calls code of the page. Returns undefined if that throws. */
export function attempt<Result>(call: () => Result): Result | undefined {
  try {
    return call();
  } catch {
    return undefined;
  }
}

/** True as soon as the page has requested its ad library, even if the library hasn't loaded yet. */
export const isPublisherTagPresent = ({ vexatag }: PublisherWindow) => vexatag?.cmd !== undefined;

export const getPublisherCompanionAds = (page: PublisherWindow | undefined) =>
  attempt(() => page?.vexatag?.companionAds?.());

export const getPublisherAdsService = (page: PublisherWindow | undefined) => attempt(() => page?.vexatag?.pubads?.());
