import { Disposable } from '../../../base/events/disposable';
import { ListenerGroup } from '../../../base/events/listener-group';
import { hasOwn } from '../../../base/values/own-properties';

const CHANNEL = 'remoteplayer';
const MAX_WAITING = 100;

interface RemoteMessage {
  /** "syn" opens the channel, "ack" confirms that. */
  readonly event: 'syn' | 'ack' | 'command';
  readonly func?: string;
  readonly args?: readonly unknown[];
  readonly id?: number;
  readonly channel?: string;
}

// biome-ignore lint/suspicious/noExplicitAny: each command has arguments of its own.
export type RemoteCommands = Readonly<Record<string, (...args: any[]) => void>>;

/**
 * Exchanges commands with one other frame of the page, the first that knows the session id. Ignores all other frames.
 */
export class RemotePlayerChannel extends Disposable {
  private peer: Window | undefined;
  private origin = '*';
  private isConnected = false;
  private waiting: RemoteMessage[] = [];

  constructor(
    private readonly sessionId: number,
    private readonly commands: RemoteCommands,
  ) {
    super();
    this.registerDisposable(new ListenerGroup(this)).listen(window, 'message', this.receive);
  }

  /** Sends a command. Until the channel is connected, keeps a limited number of commands. */
  sendCommand(func: string, ...args: unknown[]): void {
    const message: RemoteMessage = { event: 'command', func, ...(args.length > 0 && { args }) };
    if (this.isConnected) this.send(message);
    else if (this.waiting.length < MAX_WAITING) this.waiting.push(message);
  }

  private send(message: RemoteMessage): void {
    try {
      this.peer?.postMessage(JSON.stringify({ ...message, id: this.sessionId, channel: CHANNEL }), this.origin);
    } catch {
      // The frame no longer exists, so there is nobody to tell.
    }
  }

  private receive({ data, origin, source }: MessageEvent): void {
    const message = parseMessage(data);
    if (!message || message.id !== this.sessionId || message.channel !== CHANNEL) return;
    if (!this.isKnownSender(source as Window | null, origin)) return;
    const { args = [], event, func = '' } = message;
    if (event === 'command') {
      if (hasOwn(this.commands, func)) this.commands[func](...args);
    } else if (event === 'syn' || event === 'ack') {
      this.connect(source as Window, origin);
      if (event === 'syn') this.send({ event: 'ack' });
    }
  }

  private isKnownSender(source: Window | null, origin: string): boolean {
    if (this.origin !== '*' && this.origin !== origin) return false;
    return this.peer ? source === this.peer : source?.top === window.top;
  }

  private connect(peer: Window, origin: string): void {
    // Sends later messages only to this origin. Sandboxed frames are an exception: their origin is "null", to which no
    // message can be sent.
    if (origin !== 'null') this.origin = origin;
    this.peer = peer;
    this.isConnected = true;
    for (const message of this.waiting.splice(0)) this.send(message);
  }
}

function parseMessage(data: unknown): RemoteMessage | undefined {
  if (typeof data !== 'string') return undefined;
  try {
    return JSON.parse(data) ?? undefined;
  } catch {
    return undefined;
  }
}
