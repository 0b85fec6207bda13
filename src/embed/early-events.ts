import { Disposable } from '../base/events/disposable';
import { OneShotTimer } from '../base/timing/timers';
import type { FrameMessage } from './widget-messages';

/** Milliseconds within which a host's next request follows the one before. */
const requestGap = 10;

/**
 * Events that can happen before the host was able to ask for them. Whatever the order of its requests, it gets them in the
 * order in which they happened.
 */
export class EarlyEvents extends Disposable {
  private unsent: FrameMessage[] = [];
  private readonly requested = new Set<string>();
  private isOver = false;
  private readonly requestTimer = this.registerDisposable(new OneShotTimer(() => this.sendRequested(), requestGap));

  constructor(private readonly send: (event: string, info: unknown) => void) {
    super();
  }

  add(event: string, info: unknown): void {
    this.unsent.push({ event, info });
    if (!this.requestTimer.isActive()) this.sendRequested();
  }

  request(event: string): void {
    this.requested.add(event);
    this.requestTimer.start();
  }

  /** The host has had its time to ask. What it asks for later begins then. */
  end(): void {
    this.isOver = true;
    this.sendRequested();
  }

  private sendRequested(): void {
    const isRequested = ({ event }: FrameMessage) => this.requested.has(event);
    const messages = this.unsent.filter(isRequested);
    this.unsent = this.isOver ? [] : this.unsent.filter((message) => !isRequested(message));
    for (const { event, info } of messages) this.send(event, info);
  }
}
