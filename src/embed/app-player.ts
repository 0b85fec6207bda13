import {
  type FrameMessage,
  firstWidgetId,
  getValueKey,
  type HostMessage,
  infoDelivery,
  initialDelivery,
  type PlayerValues,
  parseMessage,
  widgetChannelName,
} from './widget-messages';

/** Milliseconds. */
const callInterval = 250;

/** What the app's page uses of the player. */
export interface HostPlayer {
  getDuration(): number | undefined;
  getCurrentTime(): number;
  getPlaybackQuality(): string;
  getVideoData?(): { isLive?: boolean } | undefined;
  getVideoLoadedFraction(): number;
  setPlaybackQuality(quality: string): void;
  playVideo(): void;
  stopVideo?(): void;
  setSize(width: number, height: number): void;
}

export interface PlayerEvent<Data> {
  target: HostPlayer;
  data: Data;
}

type Listeners = Record<string, (event: PlayerEvent<never>) => void>;

/**
 * The player as the app's page knows it until the scripting interface comes. On a bad network that can take longer than the
 * player itself, and the app measures when things happen.
 */
export class AppPlayer {
  private timer = window.setTimeout(() => this.call(), callInterval);
  /** The frame's first, and what it has told since. */
  private delivery: MessageEvent | undefined;
  private values: PlayerValues | undefined;
  private successor: HostPlayer | undefined;
  /** Like those of the interface they are there once the frame has told its values. After that has come they are its own. */
  readonly methods = new Proxy({} as HostPlayer, {
    get: (_, name: keyof HostPlayer) =>
      this.successor?.[name] ?? (this.values && ((...args: unknown[]) => this.callMethod(name, args))),
  });

  constructor(
    private readonly frame: HTMLIFrameElement,
    private readonly listeners: Listeners,
  ) {}

  /** Whoever has called hears of the player as soon as that is ready. */
  call(): void {
    clearTimeout(this.timer);
    this.timer = window.setTimeout(() => this.call(), callInterval);
    this.post({ event: 'listening' });
  }

  receive(message: MessageEvent): void {
    clearTimeout(this.timer);
    const { event, info } = parseMessage<FrameMessage>(message.data) ?? {};
    // It has begun, and its script comes next.
    if (!event) this.call();
    else if (event === initialDelivery) {
      this.delivery = message;
      this.values = info as PlayerValues;
      for (const name of Object.keys(this.listeners)) this.callMethod('addEventListener', [name]);
    } else if (event === infoDelivery) Object.assign(this.values ?? {}, info);
    else this.listeners[event]?.({ target: this.methods, data: info as never });
  }

  /** The player of the scripting interface learns what the frame has told. */
  handOver(successor: HostPlayer): void {
    clearTimeout(this.timer);
    this.successor = successor;
    const { delivery, values } = this;
    if (!delivery) return;
    // Not every browser makes a new message that comes from a window of another site.
    const value = JSON.stringify({ event: initialDelivery, info: values, id: firstWidgetId });
    window.dispatchEvent(Object.defineProperty(delivery, 'data', { value }));
  }

  private callMethod(name: string, args: unknown[]): unknown {
    const key = getValueKey(name);
    if (key !== undefined) return this.values![key];
    return this.post({ event: 'command', func: name, args });
  }

  /** The frame itself knows whom it listens to, and nothing here is a secret. */
  private post(message: Pick<HostMessage, 'event' | 'func' | 'args'>): void {
    const text = JSON.stringify({ ...message, id: firstWidgetId, channel: widgetChannelName });
    this.frame.contentWindow?.postMessage(text, '*');
  }
}
