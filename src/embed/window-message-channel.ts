import { DomListenerGroup } from '../base/dom/dom-listener-group';
import { Disposable } from '../base/events/disposable';
import { logWarning } from '../base/logging/error-log';
import { getConfigValueOrUndefined } from '../base/page/config-registry';
import { type FrameMessage, type HostMessage, parseMessage, widgetChannelName } from './widget-messages';

const anyOrigin = '*';

/** A page that has more scripts with names of their own doesn't mean them all. */
const maxListeners = 10;

export type CommandHandler = (method: string, args: unknown[], origin: string) => void;

/** A script of the page, by the name under which it expects the messages. Scripts without one hear those of others. */
export interface MessageListener {
  readonly window: Window;
  id: string | number | undefined;
}

/**
 * The frame's end of an exchange with the page that embeds it. The first "listening" tells which window that is: if it
 * comes from another one of that page's site, the parent is heard, too.
 */
export class WindowMessageChannel extends Disposable {
  /** The only one that counts where ids are enforced. Known from the page's settings or from the first "listening". */
  sessionId: string | number | undefined;
  /** Drops messages for another session or channel. */
  isEnforced = false;
  /** `newcomer`: who hasn't listened before. */
  onListening: ((newcomer?: MessageListener) => void) | undefined;
  onCommand: CommandHandler | undefined;
  /** Without a list every command passes. */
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

  /** A "listening" has come. */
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
    // Windows without an origin of their own can't be addressed by it.
    if (origin !== 'null') this.expectedOrigin = this.postOrigin = origin;
    this.sessionId ??= id;
    this.onListening?.(this.addListener(source, id));
  }

  private addListener(window: Window, id: string | number | undefined): MessageListener | undefined {
    const { listeners } = this;
    const ownListeners = listeners.filter((listener) => listener.window === window);
    // 1 and "1" are the same.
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

/** Talks to a widget in the host page. */
export class WidgetChannel extends WindowMessageChannel {
  constructor() {
    const ownSite = `${location.protocol}//${location.hostname}`;
    super(widgetChannelName, getConfigValueOrUndefined<string>('POST_MESSAGE_ORIGIN') || ownSite);
  }
}

/** What can't be sent is reported: nothing in the frame may fail because of the page around it. */
export function postAsJson(target: Window, message: object, origin: string): void {
  try {
    target.postMessage(JSON.stringify(message), origin);
  } catch (error) {
    logWarning(error);
  }
}
