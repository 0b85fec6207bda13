/*
 * Keeps values in one window that the copies of this code can reach, and derives from them a
 * number that identifies the page. The number comes from the page's context if that has usable
 * ids, and otherwise from a random number stored on the outermost readable window.
 */
import {
  findHighestReadableAncestor,
  getPageAdContext,
  getTopReachableWindow,
  isWindowAccessible,
} from './page-windows';

/** Values that all copies of the ads' code on a page share, by name. */
type SharedValues = Record<string, unknown>;

interface StateWindow {
  norbix_persistent_state_async?: { values: SharedValues };
  norbix_global_correlator?: number;
}

const CORRELATOR = 'norbix_ps_7';
const CLIENT_DIGITS = 6;

let sharedValues: SharedValues | undefined;

export function getPersistentPageState(): SharedValues {
  if (sharedValues) return sharedValues;
  const master = getPageAdContext(window)?.masterWindow;
  const holder = (isWindowAccessible(master) ? master : getTopReachableWindow()) as StateWindow;
  let state = holder.norbix_persistent_state_async;
  // `typeof null` is "object" too, hence the second check. An existing object is kept, since other
  // copies may already hold it.
  if (typeof state?.values !== 'object' || !state.values) {
    state = { values: {} };
    holder.norbix_persistent_state_async = state;
  }
  sharedValues = state.values;
  return sharedValues;
}

/** Returns a number that is the same in all reports from one page. */
export function getPageCorrelator(): number {
  const state = getPersistentPageState();
  state[CORRELATOR] ??= makePageCorrelator();
  return state[CORRELATOR] as number;
}

function makePageCorrelator(): number {
  const top = getTopReachableWindow();
  const { pageViewId = '', clientId = '' } = getPageAdContext(top) ?? {};
  // The ids are joined as text: "12" and "a345.6789" give 12345678. A result of 0 or NaN leads to
  // the random number.
  const fromContext = Number(pageViewId + clientId.replace(/\D/g, '').slice(0, CLIENT_DIGITS));
  if (fromContext) return fromContext;
  const root = findHighestReadableAncestor(top).window as StateWindow;
  // Adding 1 rules out 0. A number already set by another copy is kept.
  root.norbix_global_correlator ??= 1 + Math.floor(Math.random() * 2 ** 43);
  return root.norbix_global_correlator;
}
