import { adsSdkSettings } from './settings';

/** Below 2^52, so that every program reads it exactly. */
export const drawRandomId = () => Math.floor(Math.random() * 2 ** 52);

/** Width and height. */
export type SlotSize = readonly [width: number, height: number];

const TOKEN_LIFETIME = 3_600_000;

/** Counts how often a value came in a row. */
class RepeatCounter {
  private last: unknown;
  private count = 0;

  countRepeatedValue(value: unknown): number {
    this.count = value !== undefined && value === this.last ? this.count + 1 : 1;
    if (value !== undefined) this.last = value;
    return this.count;
  }
}

/** What all requests of one page have in common. The page around the toolkit may fill in the rest. */
class AdsSdkSession {
  sessionId = drawRandomId();
  secondSessionId = drawRandomId();
  /** 0 in the page itself, 1 in a frame, 2 in one that can't read the page, -1 not known. */
  topFrameRelation = -1;
  sdkVersion = '';
  nativeSdkVersion: string | undefined;
  appName: string | undefined;
  submodel: string | undefined;
  publisherProvidedId: string | undefined;
  /** Those of each slot. */
  companionSlotSizes: readonly (readonly SlotSize[])[] | undefined;
  msValue: string | undefined;
  /** Where the next request goes on in a waterfall. Only that one tells it. */
  fallbackIndex: number | undefined;
  remoteVideoElement = 0;
  /** Of the pages that ads were asked for. */
  readonly requestRepeats = new RepeatCounter();
  private requestToken = { id: 0, time: 0 };

  /** The next content has a session of its own. */
  clearRequestState(): void {
    this.sessionId = drawRandomId();
    this.secondSessionId = drawRandomId();
    this.fallbackIndex = this.msValue = undefined;
  }

  /** Names a row of requests for the same page; a long row or an old one ends. */
  getRequestToken(requestCount: number): number {
    const isOver = Date.now() - this.requestToken.time > TOKEN_LIFETIME;
    if (isOver || requestCount === 1 || requestCount % 100 === 0) {
      this.requestToken = { id: drawRandomId(), time: Date.now() };
    }
    return this.requestToken.id;
  }

  /** Under which ad servers know the toolkit. */
  getSdkVersionText(): string {
    if (adsSdkSettings.embeddedInPlayer) return 'h.3.0.0';
    const { appName, nativeSdkVersion, sdkVersion } = this;
    const host = nativeSdkVersion && `/n.${nativeSdkVersion}${appName ? `/${appName}` : ''}`;
    return `h.${sdkVersion}${host ?? ''}`;
  }
}

export const adsSdkSession = /* @__PURE__ */ new AdsSdkSession();
