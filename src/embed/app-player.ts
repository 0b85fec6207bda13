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

/** Milliseconds between two calls of a frame that hasn't answered. */
const callInterval = 250;

/** The player's methods that the app's page uses. */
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
 * Stands in for the scripting interface's player until the interface has loaded. On a slow network, the interface may
 * load for longer than the player itself. The app must get the events in time, because it measures when they happen.
 */
export class AppPlayer {
  private timer = window.setTimeout(() => this.call(), callInterval);
  /**
   * The message with which the player has sent its first values. `values` has the same values with all later changes.
   */
  private delivery: MessageEvent | undefined;
  private values: PlayerValues | undefined;
  private successor: HostPlayer | undefined;
  /** Whether the network may be too slow for the first quality that the player reports. */
  isNetworkSlow = false;
  /**
   * The player's methods: those declared here, and all others that the frame has listed. Once the scripting interface
   * has loaded, the methods of its player replace them.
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
    /**
     * The app's listeners. The scripting interface's player gets the same object, so it also calls listeners that the
     * app adds here.
     */
    private readonly listeners: Listeners,
  ) {}

  /** Calls the frame until it answers. The frame sends its first values as soon as the player is ready. */
  call(): void {
    clearTimeout(this.timer);
    this.timer = window.setTimeout(() => this.call(), callInterval);
    this.post({ event: 'listening' });
  }

  receive(message: MessageEvent): void {
    const { event, info, id = firstWidgetId } = parseMessage<FrameMessage>(message.data) ?? {};
    this.isNetworkSlow = (info as PlayerValues | null)?.isNetworkSlow ?? this.isNetworkSlow;
    // Ignores messages with another id, which are for other scripts of the page.
    if (this.successor || Number(id) !== firstWidgetId) return;
    clearTimeout(this.timer);
    // A message without an event only means that the frame's page runs. Its script is still loading, so the frame is
    // called again.
    if (!event) this.call();
    else if (event === initialDelivery) {
      this.delivery = message;
      this.values = info as PlayerValues;
      for (const name of Object.keys(this.listeners)) this.callMethod('addEventListener', [name]);
    } else if (event === infoDelivery) Object.assign(this.values ?? {}, info);
    else this.listeners[event]?.({ target: this.methods, data: info as never });
  }

  /** Passes the known values to the scripting interface's player, which replaces this one. */
  handOver(successor: HostPlayer): void {
    clearTimeout(this.timer);
    this.successor = successor;
    const { delivery, values } = this;
    if (!delivery) return;
    // Sends the old message again with new data. A new message isn't possible: some browsers can't create one whose
    // source is a window of another site.
    const value = JSON.stringify({ event: initialDelivery, info: values, id: firstWidgetId });
    window.dispatchEvent(Object.defineProperty(delivery, 'data', { value }));
  }

  private callMethod(name: string, args: unknown[]): unknown {
    const key = getValueKey(name);
    if (key !== undefined) return this.values![key];
    this.post({ event: 'command', func: name, args });
    return this.methods;
  }

  /**
   * Sends a message to the frame, whatever its origin: the message contains no secrets, and the frame checks who has
   * sent it.
   */
  private post(message: Pick<HostMessage, 'event' | 'func' | 'args'>): void {
    const text = JSON.stringify({ ...message, id: firstWidgetId, channel: widgetChannelName });
    this.frame.contentWindow?.postMessage(text, '*');
  }
}
