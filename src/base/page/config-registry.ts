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

/** Returns the stored value, even if it is false or null. The default is only for missing keys. */
export function getConfigValue<T>(key: string, defaultValue: T): T {
  return key in registry ? (registry[key] as T) : defaultValue;
}

export function getConfigValueOrUndefined<T = unknown>(key: string): T | undefined {
  return registry[key] as T | undefined;
}

export function getPlayerConfigValue(): Record<string, unknown> {
  return getConfigValue('PLAYER_CONFIG', {});
}

/** Returns an experiment flag of the page, as the server sent it. The player has other flags, in its arguments. */
export function getExperimentFlag(name: string): unknown {
  return getConfigValue<Record<string, unknown>>('EXPERIMENT_FLAGS', {})?.[name];
}

/** Returns the nonce that the page's content policy requires of scripts, or "" if there is none. */
export function getScriptNonce(): string {
  const { args } = getPlayerConfigValue() as { args?: Record<string, unknown> };
  return String(args?.csp_nonce ?? '');
}

/** Whether the page is in private mode, in which advertisers learn nothing about the viewer. */
export function isPrivateEmbed(): boolean {
  const { args } = getPlayerConfigValue() as { args?: Record<string, unknown> };
  return args?.privembed === '1';
}

/** Whether the page's viewer is signed in. */
export function isLoggedIn(): boolean {
  const args = getPlayerConfigValue()?.args as Record<string, unknown> | undefined;
  return Boolean((args && 'authuser' in args) || registry.SESSION_INDEX || registry.LOGGED_IN);
}
