/** Stores texts by key. Has some of the methods of `localStorage`. */
export type StorageMechanism = Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>;

/** Adds a prefix to all keys, so that they differ from those of other scripts in the same storage. */
export class PrefixedStorageMechanism implements StorageMechanism {
  constructor(
    private readonly mechanism: StorageMechanism,
    private readonly name: string,
  ) {}

  setItem(key: string, text: string): void {
    this.mechanism.setItem(this.getFullKey(key), text);
  }

  getItem(key: string): string | null {
    return this.mechanism.getItem(this.getFullKey(key));
  }

  removeItem(key: string): void {
    this.mechanism.removeItem(this.getFullKey(key));
  }

  private getFullKey(key: string): string {
    return `${this.name}::${key}`;
  }
}

/**
 * Returns the browser's local storage, or undefined if the browser blocks it. With `name`, all keys get this prefix.
 */
export function getLocalStorageMechanism(name?: string): StorageMechanism | undefined {
  const storage = openStorage('localStorage');
  return storage && name ? new PrefixedStorageMechanism(storage, name) : storage;
}

export function getSessionStorageMechanism(): StorageMechanism | undefined {
  return openStorage('sessionStorage');
}

function openStorage(name: 'localStorage' | 'sessionStorage'): StorageMechanism | undefined {
  try {
    return window[name] ?? undefined;
  } catch {
    return undefined;
  }
}

/** Stores values as JSON. */
export class KeyValueStorage {
  constructor(private readonly mechanism: StorageMechanism) {}

  /** Stores the value, or removes the key if it is undefined. Throws if the storage is full. */
  set(key: string, value: unknown): void {
    if (value === undefined) this.remove(key);
    else this.mechanism.setItem(key, JSON.stringify(value));
  }

  /** Returns the value, or undefined if there is none. Throws if the stored text isn't JSON. */
  get(key: string): unknown {
    const text = this.mechanism.getItem(key);
    if (text === null) return undefined;
    try {
      return JSON.parse(text);
    } catch {
      throw new InvalidValueError();
    }
  }

  /** Does nothing if the browser's storage is damaged: the value can't be read from it anyway. */
  remove(key: string): void {
    try {
      this.mechanism.removeItem(key);
    } catch {}
  }
}

export class InvalidValueError extends Error {
  constructor() {
    super('Storage: Invalid value was encountered');
  }
}

export interface StoredRecord {
  data: unknown;
  /** When the record expires, in milliseconds since 1970. */
  expiration?: number;
  /** When the record was written, in milliseconds since 1970. */
  creation?: number;
}

/**
 * Whether the record has expired. Also true if its date is in the future: the device's clock was changed, so the
 * record's age is unknown.
 */
export function isStoredRecordExpired({ expiration, creation }: StoredRecord): boolean {
  const now = Date.now();
  return Boolean((expiration && expiration < now) || (creation && creation > now));
}

/** Stores values that can expire. */
export class ExpiringStore {
  private readonly storage: KeyValueStorage;

  constructor(mechanism: StorageMechanism) {
    this.storage = new KeyValueStorage(mechanism);
  }

  /** Stores a value until `expiration`, in milliseconds since 1970. If that time has passed, removes the key. */
  set(key: string, data: unknown, expiration?: number): void {
    const creation = Date.now();
    const isAbsent = data === undefined || (expiration && expiration < creation);
    this.storage.set(key, isAbsent ? undefined : { data, expiration: expiration || undefined, creation });
  }

  /** Returns the value, or undefined if there is none or if it has expired. */
  get(key: string): unknown {
    const record = this.getRecord(key);
    return record && !isStoredRecordExpired(record) ? record.data : undefined;
  }

  /** Returns the value together with its dates, even if it has expired. */
  getRecord(key: string): StoredRecord | undefined {
    const record = this.storage.get(key);
    if (record === undefined) return undefined;
    if (typeof record !== 'object' || !record || !('data' in record)) throw new InvalidValueError();
    return record as StoredRecord;
  }

  remove(key: string): void {
    this.storage.remove(key);
  }
}
