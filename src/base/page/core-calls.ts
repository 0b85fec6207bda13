import type { CoreFunctions } from './core-functions';
import { adoptPageGlobal, getPageGlobal } from './page-globals';

export type CoreCall = [name: keyof CoreFunctions, args: unknown[]];

/** Under this name lies a list, until a player core puts something there that runs what is pushed. */
export const coreCallsName = 'zv.player.coreCalls_';

/** Has the player core do something that a page needs only together with a player: now, or as soon as it is there. */
export function callCore<Name extends keyof CoreFunctions>(name: Name, ...args: Parameters<CoreFunctions[Name]>): void {
  adoptPageGlobal<{ push(call: CoreCall): void }>(coreCallsName, () => []).push([name, args]);
}

/** The core's function that makes a player. */
export const createFunctionName = 'zv.player.Application.create';

export const hasCore = () => Boolean(getPageGlobal(createFunctionName));
