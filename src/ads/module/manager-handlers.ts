/*
 * Registers a table of handlers for an ads manager with a listener group.
 */
import type { ListenerGroup } from '../../base/events/listener-group';
import type { AdsManager } from '../toolkit/managers/ads-manager';
import type { AdsManagerEvents } from '../toolkit/managers/ads-manager-events';

/** Handlers for the events of an ads manager, by event name. */
export type ManagerHandlers = { readonly [Type in keyof AdsManagerEvents]?: (event: AdsManagerEvents[Type]) => void };

export function handleManagerEvents(events: ListenerGroup, adsManager: AdsManager, handlers: ManagerHandlers): void {
  for (const type of Object.keys(handlers) as (keyof AdsManagerEvents)[]) {
    // The cast is needed because TypeScript can't pair a name from the loop with its event type;
    // ManagerHandlers checks that pairing where the table is written.
    events.listen(adsManager, type, handlers[type] as (event: unknown) => void);
  }
}
