import { hasOwn } from '../base/values/own-properties';
import type { PlayerLaunchConfig } from '../videodata/launch-config';

interface CalledByName {
  // Written as a method, so that those with arguments of their own count as one too.
  call(...args: unknown[]): unknown;
}

export type PlayerMethod = CalledByName['call'];

/** A function, or the dotted name of one that the page defines, maybe only later. */
export type ApiListener = ((value: never) => unknown) | string;

/** The player as the embed page and its relays know it. What the player itself can do is there while it is ready. */
export interface PlayerApi {
  addEventListener(event: string, listener: ApiListener): void;
  removeEventListener(event: string, listener: ApiListener): void;
  destroy(): void;
  /** What the latest failed call of a player method threw. */
  getLastError(): unknown;
  getPlayerType(): string | undefined;
  getCurrentVideoConfig(): PlayerLaunchConfig | undefined;
  loadNewVideoConfig(config: Partial<PlayerLaunchConfig>): void;
  isReady(): boolean;
  [method: string]: PlayerMethod | undefined;
}

/** Whether a call that came from another window can be handed on: the name may be any text. */
export function canCallPlayer(api: PlayerApi, method: string): boolean {
  return api.isReady() && hasOwn(api, method) && Boolean(api[method]);
}
