import { DomListenerGroup } from '../base/dom/dom-listener-group';
import { Disposable } from '../base/events/disposable';
import { logWarning } from '../base/logging/error-log';
import { getConfigValueOrUndefined } from '../base/page/config-registry';
import { type FrameMessage, type HostMessage, parseMessage, widgetChannelName } from './widget-messages';

const anyOrigin = '*';

/** At most this many scripts can listen. Any further ones are ignored. */
const maxListeners = 10;

export type CommandHandler = (method: string, args: unknown[], origin: string) => void;

/**
 * A script of the host page that listens to the frame. Its id is added to each message for it. Scripts without an id
 * read the messages for other scripts.
 */
export interface MessageListener {
  readonly window: Window;
  id: string | number | undefined;
}

/**
 * Exchanges messages with the page around the frame. Accepts them from the parent window, and from the window that has
 * sent the first "listening".
 */
export class WindowMessageChannel extends Disposable {
  /**
   * The id of the widget with which messages are exchanged, from the page's settings or the first "listening". With
   * `isEnforced`, messages with another id are ignored.
   */
  sessionId: string | number | undefined;
  /** Whether messages for another session or channel are ignored. */
  isEnforced = false;
  /** Called for each "listening". `newcomer` is its sender, if it hasn't listened before. */
  onListening: ((newcomer?: MessageListener) => void) | undefined;
  onCommand: CommandHandler | undefined;
  /** The names of the commands that the other side may call. If this is undefined, all are allowed. */
  allowedCommands: readonly string[] | undefined;
  private readonly listeners: MessageListener[] = [];
  private postOrigin = anyOrigin;

  constructor(
    private readonly name: string,
    private expectedOrigin: string,
  ) {
    super();
    this.registerDisposable(new DomListenerGroup(this)).listen(window, 'message', this.receive);
  }

  /** Whether a script of the host page has sent "listening". */
  isConnected(): boolean {
    return this.listeners.length > 0;
  }

  send(message: FrameMessage, listeners: readonly MessageListener[] = this.listeners): void {
    if (this.name) message.channel = this.name;
    for (const { window, id } of listeners) postAsJson(window, { ...message, id }, this.postOrigin);
  }

  private receive({ data, origin, source }: MessageEvent): void {
    if (this.expectedOrigin !== anyOrigin && this.expectedOrigin !== origin) return;
    if (!this.isHeard(source as Window)) return;
    const message = parseMessage<HostMessage>(data);
    if (!message || (this.isEnforced && !this.isAddressed(message))) return;
    if (message.event === 'listening') this.answerListening(message, origin, source as Window);
    else if (message.event === 'command') this.runCommand(message, origin);
  }

  private isHeard(source: Window): boolean {
    const { listeners } = this;
    return !listeners.length || source === window.parent || listeners.some((listener) => listener.window === source);
  }

  private isAddressed({ id, channel }: Partial<HostMessage>): boolean {
    return channel === this.name && (this.sessionId === undefined || String(this.sessionId) === String(id));
  }

  private answerListening({ id }: Partial<HostMessage>, origin: string, source: Window): void {
    // The origin "null" stands for a window without an origin, as in a sandboxed frame. No message can be addressed to
    // "null", so the expected origin stays.
    if (origin !== 'null') this.expectedOrigin = this.postOrigin = origin;
    this.sessionId ??= id;
    this.onListening?.(this.addListener(source, id));
  }

  private addListener(window: Window, id: string | number | undefined): MessageListener | undefined {
    const { listeners } = this;
    const ownListeners = listeners.filter((listener) => listener.window === window);
    // The sender already listens under this id. The ids 1 and "1" are the same.
    if (ownListeners.some((listener) => id === undefined || String(listener.id) === String(id))) return undefined;
    const nameless = ownListeners.find((listener) => listener.id === undefined);
    if (nameless) nameless.id = id;
    else if (listeners.length < maxListeners) listeners.push({ window, id });
    return nameless ?? listeners.find((listener) => listener.window === window && listener.id === id);
  }

  private runCommand({ func = '', args }: Partial<HostMessage>, origin: string): void {
    if (this.allowedCommands && !this.allowedCommands.includes(func)) return;
    this.onCommand?.(func, Array.isArray(args) ? args : [], origin);
  }
}

/** The frame's channel to a widget in the host page. */
export class WidgetChannel extends WindowMessageChannel {
  constructor() {
    const ownSite = `${location.protocol}//${location.hostname}`;
    super(widgetChannelName, getConfigValueOrUndefined<string>('POST_MESSAGE_ORIGIN') || ownSite);
  }
}

/**
 * Sends the message as JSON text. A failure is only logged, so that the page around the frame can't stop the player.
 */
export function postAsJson(target: Window, message: object, origin: string): void {
  try {
    target.postMessage(JSON.stringify(message), origin);
  } catch (error) {
    logWarning(error);
  }
}
