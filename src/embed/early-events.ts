import { Disposable } from '../base/events/disposable';
import { PromptTimer } from '../base/timing/prompt-timer';
import { OneShotTimer } from '../base/timing/timers';
import { type FrameMessage, PlayerState } from './widget-messages';

/** The host page has this many milliseconds to begin to listen, and then as many again to request events. */
const patience = 1000;
/** Milliseconds to wait for further requests of the host page before events are sent. */
const requestGap = 10;

/**
 * Keeps events that happen before the host page can request them, and sends them in the order in which they happened.
 * If the host page begins to listen much later, it gets only those that are still true.
 */
export class EarlyEvents extends Disposable {
  private unsent: FrameMessage[] = [];
  private readonly requested = new Set<string>();
  private isHostThere = false;
  private isTimeOver = false;
  private readonly patienceTimer = this.registerDisposable(new OneShotTimer(() => this.endTime(), patience));
  private readonly requestTimer = this.registerDisposable(new PromptTimer(() => this.update()));

  constructor(private readonly send: (event: string, info: unknown) => void) {
    super();
  }

  add(event: string, info: unknown): void {
    this.unsent.push({ event, info });
    if (!this.isTimeOver) this.patienceTimer.startTimerIfIdle();
    this.update();
  }

  /**
   * Sends values that the host page reads when it gets an event. If earlier events are about to be sent, the values
   * follow after them.
   */
  addValues(event: string, info: unknown): void {
    if (this.isHostThere && this.requestTimer.isActive()) {
      this.requested.add(event);
      this.unsent.push({ event, info });
    } else this.send(event, info);
  }

  /** Whether an event of this name is still waiting for its request. */
  isPending(event: string): boolean {
    return this.unsent.some((message) => message.event === event);
  }

  request(event: string): void {
    this.requested.add(event);
    this.requestTimer.start(requestGap);
  }

  /** Called when the host page begins to listen. It then has `patience` milliseconds to request earlier events. */
  start(): void {
    this.isHostThere = true;
    this.isTimeOver = false;
    this.patienceTimer.start();
    this.update();
  }

  private endTime(): void {
    this.isTimeOver = true;
    this.update();
  }

  private update(): void {
    if (this.isHostThere) this.sendRequested();
    else if (this.isTimeOver) this.unsent = this.unsent.filter(isStillTrue);
  }

  private sendRequested(): void {
    if (this.requestTimer.isActive()) return;
    const isRequested = ({ event }: FrameMessage) => this.requested.has(event);
    const messages = this.unsent.filter(isRequested);
    this.unsent = this.isTimeOver ? [] : this.unsent.filter((message) => !isRequested(message));
    for (const { event, info } of messages) this.send(event, info);
  }
}

/**
 * Whether the event still describes the player. False if a later event has the same name, or if the event is an error
 * and the video has played since.
 */
function isStillTrue({ event }: FrameMessage, index: number, messages: FrameMessage[]): boolean {
  return !messages
    .slice(index + 1)
    .some((later) => later.event === event || (event === 'onError' && later.info === PlayerState.PLAYING));
}
