import {
  ExpiringStore,
  getLocalStorageMechanism,
  getSessionStorageMechanism,
  type StorageMechanism,
} from './storage-classes';

export const THIRTY_DAYS = 2_592_000;

let localStore: ExpiringStore | undefined;
let sessionStore: ExpiringStore | undefined;

/** Outlives the page. Undefined where the page's storage can't be used. */
export function getLocalExpiringStore(): ExpiringStore | undefined {
  return (localStore ??= openStore(getLocalStorageMechanism()));
}

/** Lasts as long as the browser's session with the page. */
export function getSessionExpiringStore(): ExpiringStore | undefined {
  return (sessionStore ??= openStore(getSessionStorageMechanism()));
}

function openStore(mechanism: StorageMechanism | undefined): ExpiringStore | undefined {
  return mechanism && new ExpiringStore(mechanism);
}

/** Every key of the page's local storage, those of others included. */
export function getLocalStorageKeys(): string[] {
  return getLocalExpiringStore() ? Object.keys(localStorage) : [];
}

/** With a lifetime in seconds the value outlives the page; without one it ends with the session. */
export function setStoredValue(key: string, value: unknown, lifetime = 0): void {
  const store = lifetime > 0 ? getLocalExpiringStore() : getSessionExpiringStore();
  if (!store) return;
  try {
    const text = typeof value === 'string' ? value : JSON.stringify(value);
    store.set(key, text, lifetime > 0 ? Date.now() + lifetime * 1000 : undefined);
  } catch {
    // A full storage: better no value than an old one.
    store.remove(key);
  }
}

/** The stored text as it was given, null when there is none. For ids, which may look like numbers. */
export function getStoredText(key: string): string | null {
  return readText(getSessionExpiringStore(), key) ?? readText(getLocalExpiringStore(), key) ?? null;
}

/** The stored value, null when there is none. */
export function getStoredValue<T = unknown>(key: string): T | null {
  const text = getStoredText(key);
  if (text === null) return null;
  try {
    return JSON.parse(text);
  } catch {
    return text as T;
  }
}

function readText(store: ExpiringStore | undefined, key: string): string | undefined {
  try {
    const text = store?.get(key);
    return typeof text === 'string' ? text : undefined;
  } catch {
    return undefined;
  }
}

export function removeStoredValue(key: string): void {
  getSessionExpiringStore()?.remove(key);
  getLocalExpiringStore()?.remove(key);
}

export interface StoredVolume {
  volume: number;
  muted: boolean;
}

export function getStoredVolume(): StoredVolume {
  const { volume, muted } = getStoredValue<Partial<StoredVolume>>('zv-player-volume') ?? {};
  const level = Number(volume ?? 100);
  return { volume: Number.isNaN(level) ? 100 : Math.max(0, Math.min(100, Math.floor(level))), muted: Boolean(muted) };
}

export function getRemoteSessionScreenId(): string | null {
  return getStoredText('zv-remote-session-screen-id');
}
