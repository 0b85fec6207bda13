import { DomListenerGroup } from '../base/dom/dom-listener-group';
import { Disposable } from '../base/events/disposable';
import { logWarning } from '../base/logging/error-log';
import { getConfigValueOrUndefined } from '../base/page/config-registry';
import { type FrameMessage, type HostMessage, parseMessage, widgetChannelName } from './widget-messages';

const anyOrigin = '*';

export type CommandHandler = (method: string, args: unknown[], origin: string) => void;

/** The frame's end of an exchange with the window that embeds it. The first "listening" tells which window that is. */
export class WindowMessageChannel extends Disposable {
  /** Known from the page's settings or from "listening". */
  sessionId: string | number | undefined;
  /** Drops messages for another session or channel. */
  isEnforced = false;
  onListening: (() => void) | undefined;
  onCommand: CommandHandler | undefined;
  /** Without a list every command passes. */
  allowedCommands: readonly string[] | undefined;
  private targetWindow: Window | undefined;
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
    return this.targetWindow !== undefined;
  }

  send(message: FrameMessage, target = this.targetWindow): void {
    if (!target) return;
    if (this.sessionId !== undefined) message.id = this.sessionId;
    if (this.name) message.channel = this.name;
    postAsJson(target, message, this.postOrigin);
  }

  private receive({ data, origin, source }: MessageEvent): void {
    if (this.expectedOrigin !== anyOrigin && this.expectedOrigin !== origin) return;
    if (this.targetWindow && this.targetWindow !== source) return;
    const message = parseMessage<HostMessage>(data);
    if (!message || (this.isEnforced && !this.isAddressed(message))) return;
    if (message.event === 'listening') this.answerListening(message, origin, source as Window);
    else if (message.event === 'command') this.runCommand(message, origin);
  }

  private isAddressed({ id, channel }: Partial<HostMessage>): boolean {
    return channel === this.name && (this.sessionId === undefined || String(this.sessionId) === String(id));
  }

  private answerListening({ id }: Partial<HostMessage>, origin: string, source: Window): void {
    // Windows without an origin of their own can't be addressed by it.
    if (origin !== 'null') this.expectedOrigin = this.postOrigin = origin;
    this.targetWindow = source;
    this.sessionId = id;
    this.onListening?.();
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
