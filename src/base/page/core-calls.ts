import type { CoreFunctions } from './core-functions';
import { adoptPageGlobal, getPageGlobal } from './page-globals';

export type CoreCall = [name: keyof CoreFunctions, args: unknown[]];

/**
 * Name of the page global with the queued calls. The player core replaces it with an object whose `push` runs a call at
 * once.
 */
export const coreCallsName = 'zv.player.coreCalls_';

/** Calls a function of the player core. Until the core has loaded, the call is queued. */
export function callCore<Name extends keyof CoreFunctions>(name: Name, ...args: Parameters<CoreFunctions[Name]>): void {
  adoptPageGlobal<{ push(call: CoreCall): void }>(coreCallsName, () => []).push([name, args]);
}

/** Name of the page global with the core's function that creates a player. */
export const createFunctionName = 'zv.player.Application.create';

export const hasCore = () => Boolean(getPageGlobal(createFunctionName));
