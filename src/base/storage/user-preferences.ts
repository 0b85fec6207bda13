import { makeSingleton } from '../events/disposable';
import { getConfigValue } from '../page/config-registry';
import { adoptPageGlobal } from '../page/page-globals';
import { hasOwn } from '../values/own-properties';
import { getCookie, setCookie } from './cookies';

const TWO_YEARS = 63_072_000;
const FLAG_KEY = /^f[1-9]\d*$/;

/** Returns the preferences by key. All scripts of the page share this object. */
const getPreferences = () => adoptPageGlobal<Record<string, string>>('zvglobal.prefsUserPrefsPrefs_', () => ({}));

/** The viewer's preferences, shared with the service's other pages through one cookie. */
export class UserPrefs {
  static readonly getInstance = /* @__PURE__ */ makeSingleton(UserPrefs);

  readonly cookieName = getConfigValue('ALT_PREF_COOKIE_NAME', 'PREF');

  constructor() {
    const preferences = getPreferences();
    for (const entry of (getCookie(this.cookieName) ?? '').split('&')) {
      const [key, value] = entry.split('=');
      const text = decodeValue(value);
      if (text) preferences[key] = text;
    }
  }

  get(key: string, defaultValue = ''): string {
    assertWordKey(key);
    assertNotFlagKey(key);
    const preferences = getPreferences();
    return hasOwn(preferences, key) ? preferences[key] : defaultValue;
  }

  set(key: string, value: unknown): void {
    assertWordKey(key);
    assertNotFlagKey(key);
    if (value === undefined || value === null) throw new Error('ExpectedNotNull');
    getPreferences()[key] = String(value);
  }

  remove(key: string): void {
    assertWordKey(key);
    assertNotFlagKey(key);
    delete getPreferences()[key];
  }

  /** Writes the preferences into the cookie, so that the service's other pages get the changes. */
  save(): void {
    setCookie(this.cookieName, this.dump(), TWO_YEARS);
  }

  clear(): void {
    const preferences = getPreferences();
    for (const key of Object.keys(preferences)) delete preferences[key];
  }

  dump(): string {
    const preferences = getPreferences();
    return Object.keys(preferences)
      .map((key) => `${key}=${encodeURIComponent(preferences[key])}`)
      .join('&');
  }
}

/** Decodes a value of the cookie. Returns undefined if it is missing or can't be decoded. */
function decodeValue(text: string | undefined): string | undefined {
  try {
    return text && decodeURIComponent(text);
  } catch {
    return undefined;
  }
}

function assertWordKey(key: string): void {
  if (!/^\w+$/.test(key)) throw new Error(`ExpectedRegexMismatch: ${key}`);
}

/**
 * Throws if the key belongs to a flag word, a number that contains many on/off preferences. Flag words have their own
 * functions below.
 */
function assertNotFlagKey(key: string): void {
  if (FLAG_KEY.test(key)) throw new Error(`ExpectedRegexMatch: ${key}`);
}

/** Returns the flag word as a number. Null if it is missing or isn't hexadecimal. */
export function getPrefsFlagWord(key: string): number | null {
  const text = getPreferences()[key];
  return text && /^[\da-f]+$/i.test(text) ? Number.parseInt(text, 16) : null;
}

/** Stores a flag word, or deletes it if no flag is set. */
export function setPrefsFlagWord(key: string, word: number): void {
  if (word) getPreferences()[key] = word.toString(16);
  else delete getPreferences()[key];
}
