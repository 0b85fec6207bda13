import { Event, EventDispatcher } from '../../../base/events/event-dispatcher';
import { ListenerGroup } from '../../../base/events/listener-group';
import { makeClientNonce } from '../../../base/values/nonces';
import { sendAdsSdkLogPing } from '../tracking/log-ping';

const PREFIX = 'vak://';
const UNREACHABLE_LOG_ID = 11;

/** One message between the toolkit's frames, as it is sent. */
export interface FrameMessage {
  /** The type of the event that listeners get. */
  readonly name: string;
  readonly type: string;
  readonly data?: object;
  /** Session id of the sender. */
  readonly sid: string;
  readonly channel: string;
}

/** Reads a message between the toolkit's frames. Returns nothing for any other message. */
export function parseFrameMessage(text: unknown): FrameMessage | undefined {
  if (typeof text !== 'string' || !text.startsWith(PREFIX)) return undefined;
  try {
    return JSON.parse(text.slice(PREFIX.length)) ?? undefined;
  } catch {
    return undefined;
  }
}

export class SdkFrameMessageEvent extends Event {
  constructor(
    name: string,
    readonly messageType: string,
    readonly data: object,
    readonly sessionId: string,
    private readonly origin: string,
  ) {
    super(name);
  }

  getOrigin(): string {
    return this.origin;
  }
}

/** Keeps messages until the channel is connected, then sends them. */
export abstract class QueuedMessageChannel extends EventDispatcher {
  private queue: Parameters<QueuedMessageChannel['send']>[] = [];
  private connected = false;

  /** Only messages with this session id are accepted. The id "*" accepts messages of every session. */
  constructor(readonly sessionId = makeClientNonce().replace(/[-_]/g, '0')) {
    super();
  }

  send(name: string, type: string, data?: object): void {
    if (this.connected) this.sendMessage(name, type, data);
    else this.queue.push([name, type, data]);
  }

  connect(): void {
    this.connected = true;
    const waiting = this.queue;
    this.queue = [];
    for (const message of waiting) this.sendMessage(...message);
  }

  isConnected(): boolean {
    return this.connected;
  }

  protected abstract sendMessage(name: string, type: string, data?: object): void;
}

/** Exchanges messages with one other window: `targetWindow` or, without one, the first that sends a message. */
export class SdkFrameChannel extends QueuedMessageChannel {
  targetWindow: Window | undefined;

  constructor(
    private readonly channelName: string,
    sessionId?: string,
  ) {
    super(sessionId);
    this.registerDisposable(new ListenerGroup(this)).listen(window, 'message', this.receive);
  }

  protected override sendMessage(name: string, type: string, data?: object): void {
    const { channelName, sessionId, targetWindow } = this;
    if (!targetWindow) return;
    const message: FrameMessage = { name, type, data, sid: sessionId, channel: channelName };
    if (targetWindow.postMessage) targetWindow.postMessage(PREFIX + JSON.stringify(message), '*');
    else sendAdsSdkLogPing(UNREACHABLE_LOG_ID);
  }

  private receive({ data, origin, source }: MessageEvent): void {
    const message = parseFrameMessage(data);
    if (!message || !this.accepts(message)) return;
    if (!this.targetWindow) {
      this.targetWindow = source as Window;
      if (!this.isConnected()) this.connect();
    }
    if (source !== this.targetWindow) return;
    this.dispatchEvent(new SdkFrameMessageEvent(message.name, message.type, message.data ?? {}, message.sid, origin));
  }

  private accepts({ channel, sid }: FrameMessage): boolean {
    return channel === this.channelName && Boolean(sid) && (this.sessionId === '*' || sid === this.sessionId);
  }
}
