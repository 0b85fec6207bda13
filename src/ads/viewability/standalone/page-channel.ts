import { Event, EventDispatcher } from '../../../base/events/event-dispatcher';
import type { ActivityChannel } from '../../toolkit/tracking/direct-monitor';

/**
 * One end of a channel within this page. The other end gets each message at once, so that reports on ads aren't
 * delayed.
 */
export class PageChannel extends EventDispatcher implements ActivityChannel {
  constructor(private otherEnd?: PageChannel) {
    super();
    if (otherEnd) otherEnd.otherEnd = this;
  }

  send(name: string, messageType: string, data: object = {}): void {
    this.otherEnd?.dispatchEvent(Object.assign(new Event(name), { messageType, data }));
  }
}
