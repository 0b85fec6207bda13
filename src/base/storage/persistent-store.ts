import { getCookie, removeCookie, setCookie } from './cookies';
import { ExpiringStore, getLocalStorageMechanism } from './storage-classes';

const ONE_YEAR = 31_104_000;

/** Stores values for later pages. Uses local storage, or cookies if local storage is blocked or full. */
export class PersistentStore {
  private readonly store: ExpiringStore | undefined;
  private readonly domain = document.domain || location.hostname;

  constructor() {
    const mechanism = getLocalStorageMechanism('zv.corewire');
    this.store = mechanism && new ExpiringStore(mechanism);
  }

  /**
   * Stores a value for `lifetime` seconds, or for a year if that is 0. With `asJson`, the value is written as JSON if
   * it has to be stored in a cookie. Local storage always keeps the value's type.
   */
  set(key: string, value: unknown, lifetime = 0, asJson = false): void {
    this.remove(key);
    const seconds = lifetime || ONE_YEAR;
    try {
      if (this.store) {
        this.store.set(key, value, Date.now() + seconds * 1000);
        return;
      }
    } catch {
      // Local storage is full: the value is stored in a cookie below.
    }
    this.setCookie(key, value, seconds, asJson);
  }

  private setCookie(key: string, value: unknown, seconds: number, asJson: boolean): void {
    try {
      const text = asJson ? JSON.stringify(value) : String(value);
      if (text !== undefined) setCookie(key, escape(text), seconds, this.domain);
    } catch {
      // Stores nothing if the value can't be written as JSON.
    }
  }

  /** Returns the value from local storage. Reads the cookie only if local storage is blocked or throws. */
  get(key: string, asJson = false): unknown {
    try {
      if (this.store) return this.store.get(key);
    } catch {
      // The stored text is damaged. A cookie may still have the value.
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
