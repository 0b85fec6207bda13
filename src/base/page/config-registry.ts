import { getPageGlobal, setPageGlobal } from './page-globals';

/** Settings of the page, shared by all scripts in it. The embed page fills the record before the player starts. */
export type ConfigRegistry = Record<string, unknown>;

const registry: ConfigRegistry =
  getPageGlobal<ConfigRegistry>('zv.config_') ?? getPageGlobal<ConfigRegistry>('zvcfg.data_') ?? {};
setPageGlobal('zv.config_', registry);

export function setConfigValues(key: string, value: unknown): void;
export function setConfigValues(record: ConfigRegistry): void;
export function setConfigValues(key: string | ConfigRegistry, value?: unknown): void {
  if (typeof key === 'string') registry[key] = value;
  else Object.assign(registry, key);
}

/** The stored value when the key is present, whatever it is (false and null included); else the default. */
export function getConfigValue<T>(key: string, defaultValue: T): T {
  return key in registry ? (registry[key] as T) : defaultValue;
}

export function getConfigValueOrUndefined<T = unknown>(key: string): T | undefined {
  return registry[key] as T | undefined;
}

export function getPlayerConfigValue(): Record<string, unknown> {
  return getConfigValue('PLAYER_CONFIG', {});
}

/** The page's experiment flag as the server sent it. The player's own flags stand in its configuration. */
export function getExperimentFlag(name: string): unknown {
  return getConfigValue<Record<string, unknown>>('EXPERIMENT_FLAGS', {})?.[name];
}

/** With it the page's content policy lets scripts run. */
export function getScriptNonce(): string {
  const { args } = getPlayerConfigValue() as { args?: Record<string, unknown> };
  return String(args?.csp_nonce ?? '');
}

/** A page in private mode tells advertisers nothing of its viewer. */
export function isPrivateEmbed(): boolean {
  const { args } = getPlayerConfigValue() as { args?: Record<string, unknown> };
  return args?.privembed === '1';
}

/** Whether the page's viewer is signed in. */
export function isLoggedIn(): boolean {
  const args = getPlayerConfigValue()?.args as Record<string, unknown> | undefined;
  return Boolean((args && 'authuser' in args) || registry.SESSION_INDEX || registry.LOGGED_IN);
}
