import { pageWindow } from '../base/page/page-globals';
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
  getPlayerState?(): number;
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

type Listener = (event: PlayerEvent<never>) => void;
type Listeners = Record<string, Listener>;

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
  /** Whether the network may be too slow for the first quality that the player reports. */
  isNetworkSlow = false;
  /**
   * Like those of the interface they are there once the frame has told its values. After that has come they are its own. These
   * few concern the page, whatever the frame has under their names.
   */
  readonly methods: HostPlayer = new Proxy(
    {
      getIframe: () => this.frame,
      setSize: (width: number, height: number) => Object.assign(this.frame, { width, height }) && this.methods,
      addEventListener: (name: string, listener: Listener | string) => {
        const first = this.listeners[name];
        this.listeners[name] = (event) => {
          first?.(event);
          (typeof listener === 'string' ? pageWindow[listener] : listener)(event);
        };
        return this.callMethod('addEventListener', [name]);
      },
    } as unknown as HostPlayer,
    {
      get: (own, name: keyof HostPlayer) =>
        (this.successor ?? own)[name] ??
        (this.values?.apiInterface?.includes(name) ? (...args: unknown[]) => this.callMethod(name, args) : undefined),
    },
  );

  constructor(
    private readonly frame: HTMLIFrameElement,
    /** The interface gets the same, with all that the app has added. */
    private readonly listeners: Listeners,
  ) {}

  /** Whoever has called hears of the player as soon as that is ready. */
  call(): void {
    clearTimeout(this.timer);
    this.timer = window.setTimeout(() => this.call(), callInterval);
    this.post({ event: 'listening' });
  }

  receive(message: MessageEvent): void {
    const { event, info, id = firstWidgetId } = parseMessage<FrameMessage>(message.data) ?? {};
    if (event === initialDelivery) this.isNetworkSlow = Boolean((info as PlayerValues).isNetworkSlow);
    // Other scripts in the page may listen to the frame, too.
    if (this.successor || Number(id) !== firstWidgetId) return;
    clearTimeout(this.timer);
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
    this.post({ event: 'command', func: name, args });
    return this.methods;
  }

  /** The frame itself knows whom it listens to, and nothing here is a secret. */
  private post(message: Pick<HostMessage, 'event' | 'func' | 'args'>): void {
    const text = JSON.stringify({ ...message, id: firstWidgetId, channel: widgetChannelName });
    this.frame.contentWindow?.postMessage(text, '*');
  }
}
