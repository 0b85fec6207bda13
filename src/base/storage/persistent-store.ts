import { getCookie, removeCookie, setCookie } from './cookies';
import { ExpiringStore, getLocalStorageMechanism } from './storage-classes';

const ONE_YEAR = 31_104_000;

/** Keeps values beyond the page: in local storage, or in cookies where that is blocked or full. */
export class PersistentStore {
  private readonly store: ExpiringStore | undefined;
  private readonly domain = document.domain || location.hostname;

  constructor() {
    const mechanism = getLocalStorageMechanism('zv.corewire');
    this.store = mechanism && new ExpiringStore(mechanism);
  }

  /** A lifetime in seconds. Only a cookie needs the JSON flag: local storage keeps any value. */
  set(key: string, value: unknown, lifetime = 0, asJson = false): void {
    this.remove(key);
    const seconds = lifetime || ONE_YEAR;
    try {
      if (this.store) {
        this.store.set(key, value, Date.now() + seconds * 1000);
        return;
      }
    } catch {
      // A full storage: the cookie takes the value.
    }
    this.setCookie(key, value, seconds, asJson);
  }

  private setCookie(key: string, value: unknown, seconds: number, asJson: boolean): void {
    try {
      const text = asJson ? JSON.stringify(value) : String(value);
      if (text !== undefined) setCookie(key, escape(text), seconds, this.domain);
    } catch {
      // What has no JSON form isn't stored.
    }
  }

  /** A local storage that answers, even with nothing, counts; the cookie is read only without one. */
  get(key: string, asJson = false): unknown {
    try {
      if (this.store) return this.store.get(key);
    } catch {
      // A damaged record: the cookie may know better.
    }
    const text = getCookie(key);
    if (text === undefined) return undefined;
    const value = unescape(text);
    if (!asJson) return value;
    try {
      return JSON.parse(value);
    } catch {
      this.remove(key);
      return undefined;
    }
  }

  remove(key: string): void {
    this.store?.remove(key);
    removeCookie(key, '/', this.domain);
  }
}
