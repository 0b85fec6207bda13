import { makeSingleton } from '../events/disposable';
import { getConfigValue } from '../page/config-registry';
import { adoptPageGlobal } from '../page/page-globals';
import { hasOwn } from '../values/own-properties';
import { getCookie, setCookie } from './cookies';

const TWO_YEARS = 63_072_000;
const FLAG_KEY = /^f[1-9]\d*$/;

/** Adopted when needed: all scripts of the page share this record. */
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

  /** Changes reach the service's other pages only through this. */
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

/** Undefined for a value that isn't there or can't be decoded. */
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

/** Flag words hold many on/off preferences in their bits; they have functions of their own. */
function assertNotFlagKey(key: string): void {
  if (FLAG_KEY.test(key)) throw new Error(`ExpectedRegexMatch: ${key}`);
}

/** Null when the word is missing or no hexadecimal number. */
export function getPrefsFlagWord(key: string): number | null {
  const text = getPreferences()[key];
  return text && /^[\da-f]+$/i.test(text) ? Number.parseInt(text, 16) : null;
}

/** A word without any flag is deleted. */
export function setPrefsFlagWord(key: string, word: number): void {
  if (word) getPreferences()[key] = word.toString(16);
  else delete getPreferences()[key];
}
