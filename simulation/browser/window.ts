/*
 * Builds the object that stands in for a browser window, with one simulated clock behind its
 * timers, dates, media and requests. The constructor sets up the request line first and then the
 * globals that use it. A media source gets a URL from `createObjectURL`, and a video element finds
 * it again by that URL when its `src` is set. Random numbers come from the dice, so neither time
 * nor chance is taken from the host. Much of the rest of the DOM consists of fixed values and
 * empty functions.
 */
import type { SimulatedClock } from '../clock';
import type { Dice } from '../dice';
import type { SimulatedNetwork } from '../network';
import { EPOCH, type SimulatedService } from '../service';
import { SimulatedMediaSource } from './media-source';
import { makeFetch, makeXhrClass, RequestLine, SimulatedBlob } from './requests';
import { SimulatedVideo } from './video-element';
import { SimulatedXmlParser } from './xml';

class SimulatedStorage {
  private readonly values = new Map<string, string>();
  /**
   * A missing key gives null, as in browsers, not undefined.
   */
  getItem = (key: string) => this.values.get(key) ?? null;
  setItem = (key: string, value: string) => void this.values.set(key, String(value));
  removeItem = (key: string) => void this.values.delete(key);
  key = (i: number) => [...this.values.keys()][i] ?? null;
  clear = () => this.values.clear();
  get length(): number {
    return this.values.size;
  }
}

/** The player's script keeps the storages that it has found first, so all pages have the same ones. */
const storages = { localStorage: new SimulatedStorage(), sessionStorage: new SimulatedStorage() };

/** The globals of a page, as far as the player needs them. */
export class SimulatedPage {
  readonly requests: RequestLine;
  readonly storage = storages.localStorage;
  /** The player reads all its globals from this object. */
  readonly globals: Record<string, unknown>;

  constructor(
    private readonly clock: SimulatedClock,
    network: SimulatedNetwork,
    service: SimulatedService,
    dice: Dice,
    quality: string,
  ) {
    this.requests = new RequestLine(clock, network, service);
    // The storages outlive a page, so each new page has to empty them. This also empties them for
    // pages made before.
    for (const storage of Object.values(storages)) storage.clear();
    // Must follow the creation of `requests`, which `makeGlobals` reads.
    this.globals = this.makeGlobals(dice, quality);
  }

  private makeGlobals(dice: Dice, quality: string): Record<string, unknown> {
    const { clock, requests } = this;
    const sources = new Map<string, SimulatedMediaSource>();
    const MediaSource = class extends SimulatedMediaSource {
      constructor() {
        super(clock);
      }
    };
    const PageUrl = class extends URL {
      static override createObjectURL = (source: unknown) => {
        // The map's size serves as a number. Since entries are not removed, no URL is given twice.
        const url = `blob:${sources.size}`;
        sources.set(url, source as SimulatedMediaSource);
        return url;
      };
      /**
       * Keeps the entry, so a URL that is revoked early still leads to its source.
       */
      static override revokeObjectURL = () => {};
    };
    const PageDate = class extends Date {
      constructor(...values: [number]) {
        // Without arguments, a date shows the simulated time; with them, it behaves like any
        // `Date`.
        super(...((values.length ? values : [EPOCH + clock.now]) as [number]));
      }
      /**
       * The clock may stand at a fraction of a millisecond, but `Date.now` returns whole ones.
       */
      static override now = () => Math.floor(EPOCH + clock.now);
    };
    // Repeats by a chain of single timers. The next one is set and recorded before the callback
    // runs, so that the callback can clear its own interval.
    const every = (callback: () => void, delay: number): number => {
      const id = clock.wait(delay, () => {
        const next = every(callback, delay);
        replaced.set(id, next);
        callback();
      });
      return id;
    };
    // Leads from each timer of an interval that has run to the one after it.
    const replaced = new Map<number, number>();
    const clearTimer = (id?: number) => {
      let latest = id;
      // The page knows only the first id. If 5 was replaced by 8 and 8 by 12, clearing 5 cancels
      // 12. A timeout isn't in the map and is cancelled directly.
      while (replaced.has(latest!)) latest = replaced.get(latest!);
      clock.cancel(latest);
    };
    const target = new EventTarget();
    // Any tag name gives a video element. The source is looked up when `src` is set, so it may be
    // registered after the element is made.
    const element = () => Object.assign(new SimulatedVideo(clock, (url) => sources.get(url)));
    const document = Object.assign(new EventTarget(), {
      createElement: element,
      cookie: '',
      referrer: '',
      visibilityState: 'visible',
      hidden: false,
      readyState: 'complete',
      domain: 'www.zuvio.com',
      location: { hostname: 'www.zuvio.com', protocol: 'https:' },
      documentElement: { style: {}, requestFullscreen: undefined },
      body: { style: {}, appendChild: () => {}, classList: { add: () => {}, remove: () => {} } },
      querySelector: () => null,
      querySelectorAll: () => [],
      getElementById: () => null,
      getElementsByTagName: () => [],
    });
    // The members of `Math` aren't enumerable, so a spread would copy none. Working on a copy
    // leaves the host's `Math.random` alone.
    const random = Object.defineProperties({}, Object.getOwnPropertyDescriptors(Math)) as Math;
    // Called as a method of the copy, so `next` must not depend on its own `this`.
    random.random = dice.next;
    const url = new URL(`https://www.zuvio.com/embed/simulated?vq=${quality}`);
    // Picked one by one, because a URL's properties are getters of its prototype and a spread
    // would miss them.
    const location = { href: url.href, search: url.search, pathname: url.pathname, hostname: url.hostname };
    const globals: Record<string, unknown> = {
      document,
      location: { ...location, host: url.host, protocol: url.protocol, origin: url.origin, hash: '' },
      navigator: {
        userAgent:
          'Mozilla/5.0 (X11; Linux x86_64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/130.0.0.0 Safari/537.36',
        language: 'en',
        onLine: true,
        // Reports success without sending anything.
        sendBeacon: () => true,
      },
      performance: {
        // Agrees with `PageDate`: `timeOrigin` plus this is the simulated date, apart from
        // rounding.
        now: () => clock.now,
        timing: { navigationStart: EPOCH },
        timeOrigin: EPOCH,
        getEntriesByType: () => [],
        getEntriesByName: () => [],
        mark: () => {},
        measure: () => {},
        clearMarks: () => {},
      },
      setTimeout: (callback: () => void, delay = 0) => clock.wait(delay, callback),
      setInterval: every,
      clearTimeout: clearTimer,
      clearInterval: clearTimer,
      // About 60 frames in a second.
      requestAnimationFrame: (callback: (time: number) => void) => clock.wait(16, () => callback(clock.now)),
      cancelAnimationFrame: clearTimer,
      addEventListener: target.addEventListener.bind(target),
      removeEventListener: target.removeEventListener.bind(target),
      dispatchEvent: target.dispatchEvent.bind(target),
      ...storages,
      Date: PageDate,
      Math: random,
      MediaSource,
      URL: PageUrl,
      XMLHttpRequest: makeXhrClass(clock, requests),
      fetch: makeFetch(requests),
      ReadableStream,
      Blob: SimulatedBlob,
      DOMParser: SimulatedXmlParser,
      Event,
      EventTarget,
      HTMLMediaElement: SimulatedVideo,
      HTMLVideoElement: SimulatedVideo,
      Image: class {
        onload: (() => void) | undefined;
        set src(_url: string) {
          // No image is requested. The handler is looked up after the wait, so it may be set after
          // `src`.
          clock.wait(0, () => this.onload?.());
        }
      },
      MutationObserver: class {
        observe() {}
        disconnect() {}
      },
      MessageChannel: undefined,
      scheduler: undefined,
      screen: { width: 1920, height: 1080 },
      innerWidth: 1920,
      innerHeight: 1080,
      devicePixelRatio: 1,
      matchMedia: () => ({ matches: false, addEventListener: () => {}, addListener: () => {} }),
      crypto: { getRandomValues: (bytes: Uint8Array) => bytes.map(() => 256 * dice.next()) },
      console: { log: () => {}, warn: () => {}, error: () => {}, info: () => {} },
      // This `console` is the host's, not the silent one given to the page, so errors that the
      // player reports stay visible.
      reportError: (error: unknown) => console.error(error),
    };
    // All names lead to the same object, so `top === self` holds as in a page without a frame.
    // Being circular, it can't be turned into JSON.
    for (const name of ['window', 'self', 'top', 'parent', 'globalThis']) globals[name] = globals;
    return globals;
  }
}
