type ValueRecord = Record<string, unknown>;

export interface LaunchAssets {
  /** Address of the player script. Modules are loaded from the same folder. */
  js?: string;
  css?: string;
}

/** What the embed page hands to the player: arguments, addresses of its files, and a few flags. */
export class PlayerLaunchConfig {
  /** Address of the player script. Only the embed page uses this field: the player reads `assets`. */
  url: string;
  args: ValueRecord;
  assets: LaunchAssets;
  /** Attributes of the player's element: id, width, height. */
  attrs: ValueRecord;
  fallback: unknown;
  fallbackMessage: unknown;
  html5: boolean;
  /** Technologies that the page has switched off, by name. */
  disable: ValueRecord;
  /** Whether the player script has loaded. */
  loaded: boolean;
  /** Message texts handed to the player. */
  messages: Record<string, string>;

  /** Copies the given fields. Missing or empty ones get their defaults. */
  constructor(given?: Partial<PlayerLaunchConfig> | null) {
    const record = given ?? {};
    this.url = record.url || '';
    this.args = record.args || { enablejsapi: 1 };
    this.assets = record.assets || {};
    this.attrs = record.attrs || {};
    this.fallback = record.fallback || null;
    this.fallbackMessage = record.fallbackMessage || null;
    this.html5 = Boolean(record.html5);
    this.disable = record.disable || {};
    this.loaded = Boolean(record.loaded);
    this.messages = record.messages || {};
  }

  /** Returns a copy whose records can be changed without touching those of the original. */
  clone(): PlayerLaunchConfig {
    const copy = new PlayerLaunchConfig();
    for (const [key, value] of Object.entries(this)) {
      Object.assign(copy, { [key]: isPlainRecord(value) ? { ...value } : value });
    }
    return copy;
  }
}

/**
 * Whether the value is a plain object, which can be copied. The fallback content may be a page element, which can't.
 */
function isPlainRecord(value: unknown): value is ValueRecord {
  return Object.prototype.toString.call(value) === '[object Object]';
}
