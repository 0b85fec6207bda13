import {
  ExpiringStore,
  getLocalStorageMechanism,
  getSessionStorageMechanism,
  type StorageMechanism,
} from './storage-classes';

export const THIRTY_DAYS = 2_592_000;

let localStore: ExpiringStore | undefined;
let sessionStore: ExpiringStore | undefined;

/** Returns the store for values that later pages need, too. Undefined if the browser blocks it. */
export function getLocalExpiringStore(): ExpiringStore | undefined {
  return (localStore ??= openStore(getLocalStorageMechanism()));
}

/** Returns the store for values that end with the browser's session. Undefined if the browser blocks it. */
export function getSessionExpiringStore(): ExpiringStore | undefined {
  return (sessionStore ??= openStore(getSessionStorageMechanism()));
}

function openStore(mechanism: StorageMechanism | undefined): ExpiringStore | undefined {
  return mechanism && new ExpiringStore(mechanism);
}

/** Returns all keys of the local storage, including those of other scripts. */
export function getLocalStorageKeys(): string[] {
  return getLocalExpiringStore() ? Object.keys(localStorage) : [];
}

/** Stores a value for `lifetime` seconds, or until the browser's session ends if `lifetime` is 0. */
export function setStoredValue(key: string, value: unknown, lifetime = 0): void {
  const store = lifetime > 0 ? getLocalExpiringStore() : getSessionExpiringStore();
  if (!store) return;
  try {
    const text = typeof value === 'string' ? value : JSON.stringify(value);
    store.set(key, text, lifetime > 0 ? Date.now() + lifetime * 1000 : undefined);
  } catch {
    // The storage is full. Removes the old value, because it would be wrong now.
    store.remove(key);
  }
}

/** Returns the stored text, or null. Use it for ids, because `getStoredValue` turns some of them into numbers. */
export function getStoredText(key: string): string | null {
  return readText(getSessionExpiringStore(), key) ?? readText(getLocalExpiringStore(), key) ?? null;
}

/** Returns the stored value, or null if there is none. */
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
