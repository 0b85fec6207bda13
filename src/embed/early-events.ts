import { Disposable } from '../base/events/disposable';
import { PromptTimer } from '../base/timing/prompt-timer';
import { OneShotTimer } from '../base/timing/timers';
import { type FrameMessage, PlayerState } from './widget-messages';

/** Milliseconds that a host has to listen after the first event, and to ask for events once it listens. */
const patience = 1000;
/** Milliseconds within which a host's next request follows the one before. */
const requestGap = 10;

/**
 * Events that can happen before the host was able to ask for them. Whatever the order of its requests, it gets them in the
 * order in which they happened. A host that comes to a running player only hears how things are by now.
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

  /** Values that a host reads at its events. Those of later ones don't overtake events that it is about to get. */
  addValues(event: string, info: unknown): void {
    if (this.isHostThere && this.requestTimer.isActive()) {
      this.requested.add(event);
      this.unsent.push({ event, info });
    } else this.send(event, info);
  }

  /** It will still be sent, once somebody asks for it. */
  isPending(event: string): boolean {
    return this.unsent.some((message) => message.event === event);
  }

  request(event: string): void {
    this.requested.add(event);
    this.requestTimer.start(requestGap);
  }

  /** The host listens. What it asks for after its time begins with the request. */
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

/** The next event of its name replaces an event, and a video that plays has left its error behind. */
function isStillTrue({ event }: FrameMessage, index: number, messages: FrameMessage[]): boolean {
  return !messages
    .slice(index + 1)
    .some((later) => later.event === event || (event === 'onError' && later.info === PlayerState.PLAYING));
}
