import { hasOwn } from '../base/values/own-properties';
import type { PlayerLaunchConfig } from '../videodata/launch-config';

interface CalledByName {
  // Any method of the player. The type is written as a method, because TypeScript then also accepts functions whose
  // arguments have other types.
  call(...args: unknown[]): unknown;
}

export type PlayerMethod = CalledByName['call'];

/** A function, or the name of a global one, such as "a.b". The page may define a named function later. */
export type ApiListener = ((value: never) => unknown) | string;

/** The player as the embed page uses it. The player's own methods are there only while it is ready. */
export interface PlayerApi {
  addEventListener(event: string, listener: ApiListener): void;
  removeEventListener(event: string, listener: ApiListener): void;
  destroy(): void;
  /** Returns the error that the latest call of a player method has thrown, if any. */
  getLastError(): unknown;
  getPlayerType(): string | undefined;
  getCurrentVideoConfig(): PlayerLaunchConfig | undefined;
  loadNewVideoConfig(config: Partial<PlayerLaunchConfig>): void;
  isReady(): boolean;
  [method: string]: PlayerMethod | undefined;
}

/** Whether the player has this method now. The name comes from another window, and may be any text. */
export function canCallPlayer(api: PlayerApi, method: string): boolean {
  return api.isReady() && hasOwn(api, method) && Boolean(api[method]);
}
