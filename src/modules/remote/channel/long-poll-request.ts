import { createXhr } from '../../../base/net/xhr';
import { nowMs } from '../../../base/page/page-clock';
import { OneShotTimer } from '../../../base/timing/timers';
import { ReplyFrames } from './reply-frames';

/** Why a channel ended. */
export enum ChannelError {
  RequestFailed = 2,
  NoData = 5,
  UnknownSession = 6,
  Stopped = 7,
  NetworkDown = 8,
  Blocked = 9,
  BadData = 10,
  BadReply = 11,
}

export interface RequestFailure {
  code: ChannelError;
  /** Status of the answer; 0 if there was none. */
  status: number;
}

export interface RequestEvents {
  /** Gets the content of each frame as soon as it is complete. If missing, the reply isn't split into frames. */
  onFrame?(content: unknown): void;
  /** Gets the whole text so far, each time that more has arrived. */
  onText?(text: string): void;
  onEnd(failure: RequestFailure | undefined, text: string): void;
}

export const DEFAULT_TIMEOUT = 45_000;

/**
 * One request of a channel. The reply is read while it arrives. If nothing arrives for `timeout` ms, the request fails.
 */
export class LongPollRequest {
  readonly startTime = nowMs();
  private readonly xhr = createXhr()!;
  private readonly frames = new ReplyFrames();
  private readonly watchdog: OneShotTimer;
  private isOver = false;

  /** Sends the request: a POST if there is a body, or else a GET. */
  constructor(
    url: string,
    body: string | undefined,
    private readonly events: RequestEvents,
    timeout = DEFAULT_TIMEOUT,
  ) {
    this.watchdog = new OneShotTimer(() => this.end({ code: ChannelError.RequestFailed, status: 0 }), timeout);
    this.watchdog.start();
    this.xhr.onreadystatechange = () => this.onChange();
    this.xhr.open(body === undefined ? 'GET' : 'POST', url);
    if (body !== undefined) this.xhr.setRequestHeader('Content-Type', 'application/x-www-form-urlencoded');
    this.xhr.send(body);
  }

  cancel(): void {
    if (this.isOver) return;
    this.isOver = true;
    this.watchdog.dispose();
    this.xhr.abort();
  }

  private onChange(): void {
    const { readyState, status } = this.xhr;
    if (this.isOver || readyState < 3) return;
    if (status === 200) this.readText(this.xhr.responseText, readyState === 4);
    else if (readyState === 4) this.end(this.describeRefusal());
  }

  private describeRefusal(): RequestFailure {
    const { status, responseText } = this.xhr;
    const isUnknown = status === 400 && responseText.indexOf('Unknown SID') > 0;
    return { code: isUnknown ? ChannelError.UnknownSession : ChannelError.RequestFailed, status };
  }

  private readText(text: string, hasEnded: boolean): void {
    if (text) this.watchdog.start();
    this.events.onText?.(text);
    const hasFrames = this.events.onFrame !== undefined;
    if (hasFrames && !this.readFrames(text)) this.fail(ChannelError.BadData);
    if (this.isOver || !hasEnded) return;
    if (hasFrames && !text) this.fail(ChannelError.NoData);
    else if (hasFrames && !this.frames.isAtEnd(text)) this.fail(ChannelError.BadData);
    else this.end();
  }

  /** Passes each complete frame to `onFrame`. Returns false if the reply is damaged. */
  private readFrames(text: string): boolean {
    while (!this.isOver) {
      let content: unknown;
      try {
        const frame = this.frames.readNext(text);
        if (frame === undefined) break;
        content = JSON.parse(frame);
      } catch {
        return false;
      }
      this.events.onFrame!(content);
    }
    return true;
  }

  private fail(code: ChannelError): void {
    this.end({ code, status: this.xhr.status });
  }

  private end(failure?: RequestFailure): void {
    if (this.isOver) return;
    const text = this.xhr.responseText;
    this.cancel();
    this.events.onEnd(failure, text);
  }
}

/** Whether another try may succeed. It can't if the service has refused the request. */
export function isWorthRetry({ code, status }: RequestFailure): boolean {
  return code !== ChannelError.UnknownSession && !(code === ChannelError.RequestFailed && status > 0);
}

/** Returns the milliseconds to wait before a retry. The first retry has no delay. */
export function getRetryDelay(retries: number): number {
  return (5000 + Math.floor(Math.random() * 10_000)) * retries;
}
