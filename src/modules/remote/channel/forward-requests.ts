import { Disposable } from '../../../base/events/disposable';
import { nowMs } from '../../../base/page/page-clock';
import { OneShotTimer } from '../../../base/timing/timers';
import {
  DEFAULT_TIMEOUT,
  getRetryDelay,
  isWorthRetry,
  LongPollRequest,
  type RequestFailure,
} from './long-poll-request';

/** A message to the server. */
export type ChannelMap = Record<string, unknown>;

/** The channel that sends the messages. */
export interface ForwardChannel {
  /** Version of the server's protocol. */
  readonly version: number;
  isOpen(): boolean;
  buildBindUrl(params: Record<string, string>): string;
  /** Called for each frame of an answer. `startTime`: when the request was sent. */
  handleForwardFrame(content: unknown, startTime: number): void;
  fail(failure: RequestFailure): void;
}

interface NumberedMap {
  id: number;
  map: ChannelMap;
}

const MAX_MAPS = 1000;
const MAX_RETRIES = 2;

/** Sends the client's messages in order, one request at a time. */
export class ForwardRequests extends Disposable {
  private pending: NumberedMap[] = [];
  /** The messages of the current request. If that has failed, they are sent again. */
  private sent: NumberedMap[] = [];
  private nextMapId = 0;
  private requestId = Math.floor(Math.random() * 100_000);
  private retries = 0;
  private request: LongPollRequest | undefined;
  private readonly timer = this.registerDisposable(new OneShotTimer(() => this.send()));

  constructor(private readonly channel: ForwardChannel) {
    super();
    this.addDisposeCallback(() => this.cancelRequest());
  }

  /** Opens the session. */
  bind(): void {
    this.send();
  }

  add(map: ChannelMap): void {
    this.pending.push({ id: this.nextMapId++, map });
    this.scheduleNext();
  }

  private cancelRequest(): void {
    this.request?.cancel();
    this.request = undefined;
  }

  isBusy(): boolean {
    return this.request !== undefined;
  }

  /** Whether the server has received all messages. */
  hasDelivered(): boolean {
    return !this.pending.length && !this.sent.length;
  }

  retryNow(): void {
    this.timer.fireTimerIfPending();
  }

  takeNextRequestId(): string {
    return String(++this.requestId);
  }

  /** Returns the messages that weren't in any request yet. */
  takeUnsentMaps(): ChannelMap[] {
    return this.pending.splice(0).map(({ map }) => map);
  }

  /** Returns the messages of the request that has failed. The server may not have received them. */
  takeLostMaps(): ChannelMap[] {
    return this.sent.splice(0).map(({ map }) => map);
  }

  private scheduleNext(): void {
    if (!this.channel.isOpen() || !this.pending.length || this.request || this.timer.isActive()) return;
    this.retries = 0;
    this.timer.start(0);
  }

  private send(): void {
    const { channel, retries } = this;
    const isOpen = channel.isOpen();
    if (isOpen && !retries) this.requestId++;
    // Old servers recognize a repeated request only by its id, so it must contain the same messages.
    const count = retries && channel.version <= 6 ? this.sent.length : MAX_MAPS;
    this.pending.unshift(...this.sent);
    this.sent = this.pending.splice(0, count);
    const params = { RID: String(this.requestId), t: String(retries + 1) };
    const startTime = nowMs();
    this.request = new LongPollRequest(
      channel.buildBindUrl(isOpen ? params : { ...params, CVER: '1' }),
      buildForwardBody(this.sent, channel.version),
      {
        onFrame: (content) => channel.handleForwardFrame(content, startTime),
        onEnd: (failure) => this.onEnd(failure),
      },
      isOpen ? 10_000 + Math.floor(Math.random() * 10_001) : DEFAULT_TIMEOUT,
    );
  }

  private onEnd(failure: RequestFailure | undefined): void {
    this.request = undefined;
    if (!failure) {
      this.sent = [];
      this.scheduleNext();
    } else if (isWorthRetry(failure) && this.retries < MAX_RETRIES) {
      this.timer.start(getRetryDelay(this.retries++));
    } else {
      this.channel.fail(failure);
    }
  }
}

function buildForwardBody(maps: readonly NumberedMap[], version: number): string {
  const fields = [`count=${maps.length}`];
  const isNumberedOn = version > 6 && maps.length > 0;
  const offset = maps[0]?.id;
  if (isNumberedOn) fields.push(`ofs=${offset}`);
  maps.forEach(({ id, map }, i) => {
    fields.push(...describeMap(map, `req${isNumberedOn ? id - offset : i}_`));
  });
  return fields.join('&');
}

function describeMap(map: ChannelMap, prefix: string): string[] {
  try {
    return Object.keys(map).map((key) => `${prefix}${key}=${encodeURIComponent(String(map[key]))}`);
  } catch {
    return [`${prefix}type=_badmap`];
  }
}
