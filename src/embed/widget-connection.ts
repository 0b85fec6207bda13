import { DomListenerGroup } from '../base/dom/dom-listener-group';
import { Disposable } from '../base/events/disposable';
import { logWarning } from '../base/logging/error-log';
import { setGuardedTimeout, type TimerHandle } from '../base/timing/timers';
import type { WidgetHostConfig } from './widget-host-config';
import {
  type FrameMessage,
  type HostMessage,
  initialDelivery,
  parseMessage,
  widgetChannelName,
} from './widget-messages';

/** Milliseconds. A video may play soon, and then the page should hear of it at once. */
const firstPollDelay = 50;
const longestPollDelay = 250;
const pollDelayGrowth = 1.1;

/** Way from the page to the player in a frame. Calls wait until the frame has answered. */
export class WidgetConnection extends Disposable {
  private ready = false;
  /**
   * Whether the frame has another window than the one that answered. That one isn't kept as a value: it belongs to another
   * site, and stops pages that look through their players.
   */
  private isMoved = () => false;
  /** Of the page whose player has answered last. */
  private pageUrl: string | undefined;
  private readonly waiting: HostMessage[] = [];
  private poll: TimerHandle = 0;

  constructor(
    private readonly widgetId: number,
    private readonly frame: HTMLIFrameElement,
    private readonly config: WidgetHostConfig,
    private readonly handleMessage: (message: Partial<FrameMessage>) => void,
  ) {
    super();
    this.registerDisposable(new DomListenerGroup(this)).listen(frame, 'load', this.startPolling);
    this.startPolling();
    connections.set(String(widgetId), this);
    // The browser takes the same listener only once.
    window.addEventListener('message', routeMessage);
    // The frame may have been there before this script, and soon be too busy to listen.
    this.callFrame();
  }

  sendCommand(func: string, args: unknown[]): void {
    const message: HostMessage = { event: 'command', func, args, id: this.widgetId, channel: widgetChannelName };
    // A frame that was moved in the page has a new window, and loads its page anew.
    if (this.ready && (this.isMoved() || this.isLeaving())) {
      this.ready = false;
      this.startPolling();
    }
    if (this.ready) this.post(message);
    else this.waiting.push(message);
  }

  receive(message: Partial<FrameMessage>, { origin, source }: MessageEvent): void {
    const { config, frame } = this;
    if (!config.isFrameOrigin(origin)) return;
    if (/^https:/.test(origin)) config.isSecure = true;
    // Each page says this once, before anything else of the player.
    if (message.event === initialDelivery) this.pageUrl = getPageUrl(frame);
    // The last messages of a page that went with a move come after it.
    if (source && source === frame.contentWindow && !this.isLeaving()) {
      // The frame's "load" event can come after the first delivery and start the polling again.
      this.stopPolling();
      this.ready = true;
      this.isMoved = () => frame.contentWindow !== null && frame.contentWindow !== source;
      for (const command of this.waiting.splice(0)) this.post(command);
    }
    this.handleMessage(message);
  }

  /** The frame was given another address, and still has the old page. An emptied one gets no player to wait for. */
  private isLeaving(): boolean {
    const url = getPageUrl(this.frame);
    return this.pageUrl !== undefined && this.pageUrl !== url && !/^about:/.test(url);
  }

  private stopPolling(): void {
    window.clearTimeout(this.poll);
  }

  private startPolling(): void {
    this.stopPolling();
    this.pollAfter(firstPollDelay);
  }

  private pollAfter(delay: number): void {
    this.poll = setGuardedTimeout(() => {
      if (!this.frame.contentWindow) return;
      this.pollAfter(Math.min(delay * pollDelayGrowth, longestPollDelay));
      this.callFrame();
    }, delay);
  }

  private callFrame(): void {
    const { frame, widgetId: id } = this;
    // There is nothing in it that others may not know. Sent to the service alone, each call of a frame with another page would
    // bring a warning: browsers put a page of their own there when the host page's policy forbids the service's.
    if (frame.contentWindow && !isBlank(frame)) this.post({ event: 'listening', id, channel: widgetChannelName }, '*');
  }

  private post(message: HostMessage, origin = this.config.getTargetOrigin(this.frame.src)): void {
    const target = this.frame.contentWindow;
    if (!target) throw new Error('The Zuvio player is not attached to the DOM.');
    try {
      target.postMessage(JSON.stringify(message), origin);
    } catch (error) {
      if ((error as Error | undefined)?.name !== 'SyntaxError') throw error;
      logWarning(error);
    }
  }

  protected override releaseResources(): void {
    this.stopPolling();
    connections.delete(String(this.widgetId));
    super.releaseResources();
  }
}

/** Another fragment is no other page. */
const getPageUrl = ({ src }: HTMLIFrameElement) => src.replace(/#.*/, '');

/** By the id under which their frame answers. */
const connections = /* @__PURE__ */ new Map<string, WidgetConnection>();

function routeMessage(event: MessageEvent): void {
  const message = parseMessage<FrameMessage>(event.data);
  if (message) connections.get(String(message.id))?.receive(message, event);
}

/** Whether the frame's page is still to come: nobody is there yet, and the browser would complain about the message. */
export function isBlank({ contentWindow }: HTMLIFrameElement): boolean {
  try {
    return contentWindow!.location.protocol === 'about:';
  } catch {
    return false;
  }
}
