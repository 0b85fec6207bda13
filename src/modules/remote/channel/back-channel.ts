import { Disposable } from '../../../base/events/disposable';
import { OneShotTimer } from '../../../base/timing/timers';
import { ChannelError, getRetryDelay, isWorthRetry, LongPollRequest, type RequestFailure } from './long-poll-request';

/** The channel that gets the received messages. */
export interface ReceivingChannel {
  /** Whether the page can read a reply while it is still being written. */
  readonly isChunked: boolean;
  buildBindUrl(params: Record<string, string>): string;
  receiveArrays(content: unknown): void;
  fail(failure: RequestFailure): void;
}

const MAX_RETRIES = 3;
/** In milliseconds. A request younger than this may not have reached the server yet. */
const MIN_AGE = 3000;

/** Keeps a request open. The server writes its messages as the reply. */
export class BackChannel extends Disposable {
  private request: LongPollRequest | undefined;
  private attempt = 1;
  /** Number of retries since data last arrived. */
  private retries = 0;
  private readonly timer = this.registerDisposable(new OneShotTimer(() => this.send()));
  private readonly deadTimer = this.registerDisposable(new OneShotTimer(() => this.replaceRequest(), 6000));

  constructor(private readonly channel: ReceivingChannel) {
    super();
    this.addDisposeCallback(() => this.cancelRequest());
  }

  start(): void {
    this.attempt = 1;
    this.retries = 0;
    this.timer.start(0);
  }

  private cancelRequest(): void {
    this.request?.cancel();
    this.request = undefined;
  }

  isBusy(): boolean {
    return this.request !== undefined;
  }

  retryNow(): void {
    this.timer.fireTimerIfPending();
  }

  /** Resets the number of retries, because a message has arrived. */
  noteData(): void {
    this.retries = 0;
  }

  /**
   * Called when the server reports that it has no open request to write its messages on. `time`: when the page sent the
   * request whose answer says so.
   */
  handleMissing(time: number): void {
    if (this.timer.isActive()) return;
    if (!this.request || this.request.startTime + MIN_AGE < time) this.replaceRequest();
  }

  /**
   * Called when messages that the server has written haven't arrived. If none arrives within seconds, the open request
   * is replaced.
   */
  handleBacklog(): void {
    if (this.channel.isChunked && !this.retries) this.deadTimer.startTimerIfIdle();
  }

  private replaceRequest(): void {
    this.deadTimer.stop();
    this.cancelRequest();
    if (!this.retry()) this.channel.fail({ code: ChannelError.RequestFailed, status: 0 });
  }

  private send(): void {
    const { channel } = this;
    this.request = new LongPollRequest(
      channel.buildBindUrl({
        RID: 'rpc',
        CI: channel.isChunked ? '0' : '1',
        TYPE: 'xmlhttp',
        t: String(this.attempt),
      }),
      undefined,
      {
        onText: (text) => {
          if (text) this.deadTimer.stop();
        },
        onFrame: (content) => channel.receiveArrays(content),
        onEnd: (failure) => this.onEnd(failure),
      },
    );
  }

  private onEnd(failure: RequestFailure | undefined): void {
    this.request = undefined;
    this.deadTimer.stop();
    if (!failure) this.start();
    else if (!isWorthRetry(failure) || !this.retry()) this.channel.fail(failure);
  }

  private retry(): boolean {
    if (this.timer.isActive()) return true;
    if (this.retries === MAX_RETRIES) return false;
    this.attempt++;
    this.timer.start(getRetryDelay(this.retries++));
    return true;
  }
}
