import { adsSdkSettings } from './settings';

/** Returns a random id below 2^52, so that every program can read the number exactly. */
export const drawRandomId = () => Math.floor(Math.random() * 2 ** 52);

export type SlotSize = readonly [width: number, height: number];

const TOKEN_LIFETIME = 3_600_000;

/** Counts how many times in a row the same value was passed. */
class RepeatCounter {
  private last: unknown;
  private count = 0;

  countRepeatedValue(value: unknown): number {
    this.count = value !== undefined && value === this.last ? this.count + 1 : 1;
    if (value !== undefined) this.last = value;
    return this.count;
  }
}

/** Data that all ad requests of a page share. A host page may set some of it. */
class AdsSdkSession {
  sessionId = drawRandomId();
  secondSessionId = drawRandomId();
  /** Whether this page is in a frame: 0 if not, 1 if it is, 2 if it can't access the top page either, -1 if unknown. */
  topFrameRelation = -1;
  sdkVersion = '';
  nativeSdkVersion: string | undefined;
  appName: string | undefined;
  submodel: string | undefined;
  publisherProvidedId: string | undefined;
  /** For each place that the page has for companions (banners of an ad): the sizes that fit into it. */
  companionSlotSizes: readonly (readonly SlotSize[])[] | undefined;
  msValue: string | undefined;
  /**
   * The latest ad's position in a series of ads that replace each other, -1 if there is no series. Sent only with the
   * next ad request.
   */
  fallbackIndex: number | undefined;
  remoteVideoElement = 0;
  /** Counts how often in a row ads are requested for the same page. */
  readonly requestRepeats = new RepeatCounter();
  private requestToken = { id: 0, time: 0 };

  /** Starts a new session, for the next content. */
  clearRequestState(): void {
    this.sessionId = drawRandomId();
    this.secondSessionId = drawRandomId();
    this.fallbackIndex = this.msValue = undefined;
  }

  /** Returns an id for a series of requests for the same page. It changes after 100 requests or an hour. */
  getRequestToken(requestCount: number): number {
    const isOver = Date.now() - this.requestToken.time > TOKEN_LIFETIME;
    if (isOver || requestCount === 1 || requestCount % 100 === 0) {
      this.requestToken = { id: drawRandomId(), time: Date.now() };
    }
    return this.requestToken.id;
  }

  /** Returns the toolkit's version in the form for ad servers. */
  getSdkVersionText(): string {
    if (adsSdkSettings.embeddedInPlayer) return 'h.3.0.0';
    const { appName, nativeSdkVersion, sdkVersion } = this;
    const host = nativeSdkVersion && `/n.${nativeSdkVersion}${appName ? `/${appName}` : ''}`;
    return `h.${sdkVersion}${host ?? ''}`;
  }
}

export const adsSdkSession = /* @__PURE__ */ new AdsSdkSession();
