/** A place for texts by key, such as the page's storages. */
export type StorageMechanism = Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>;

/** Keeps its keys apart from others in the same storage. */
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

/** With a name the storage shows only the keys under that name. Undefined where the page's storage is blocked. */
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

/** Keeps each value as its JSON text. */
export class KeyValueStorage {
  constructor(private readonly mechanism: StorageMechanism) {}

  /** Throws when the storage is full. */
  set(key: string, value: unknown): void {
    if (value === undefined) this.remove(key);
    else this.mechanism.setItem(key, JSON.stringify(value));
  }

  /** Undefined when the key is absent. Throws when another's text stands there. */
  get(key: string): unknown {
    const text = this.mechanism.getItem(key);
    if (text === null) return undefined;
    try {
      return JSON.parse(text);
    } catch {
      throw new InvalidValueError();
    }
  }

  /** A damaged storage refuses even this. It can't be read then, either. */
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
  /** Milliseconds since 1970 after which the record is void. */
  expiration?: number;
  /** Milliseconds since 1970 when it was written. */
  creation?: number;
}

/** Also true for a record from the future: the clock was set back since, so its age can't be told. */
export function isStoredRecordExpired({ expiration, creation }: StoredRecord): boolean {
  const now = Date.now();
  return Boolean((expiration && expiration < now) || (creation && creation > now));
}

/** Keeps values together with the time until which they count. */
export class ExpiringStore {
  private readonly storage: KeyValueStorage;

  constructor(mechanism: StorageMechanism) {
    this.storage = new KeyValueStorage(mechanism);
  }

  /** An `expiration` in the past removes the key. */
  set(key: string, data: unknown, expiration?: number): void {
    const creation = Date.now();
    const isAbsent = data === undefined || (expiration && expiration < creation);
    this.storage.set(key, isAbsent ? undefined : { data, expiration: expiration || undefined, creation });
  }

  /** An expired record counts as absent. */
  get(key: string): unknown {
    const record = this.getRecord(key);
    return record && !isStoredRecordExpired(record) ? record.data : undefined;
  }

  /** The whole record, expired or not. */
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
