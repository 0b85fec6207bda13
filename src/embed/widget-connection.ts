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

/**
 * Milliseconds before the frame is called a second time. The first delays are short, because the page should get the
 * player's events as soon as it plays.
 */
const firstPollDelay = 50;
const longestPollDelay = 250;
const pollDelayGrowth = 1.1;

/** Sends the host page's commands to the player in a frame. Until the frame has answered, they are queued. */
export class WidgetConnection extends Disposable {
  private ready = false;
  /**
   * Whether the frame's window isn't the one that has answered. This is a function, because a field would contain that
   * window: some pages read all fields of their players, and reading the window of another site would fail.
   */
  private isMoved = () => false;
  /** Address of the page whose player has answered last. */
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
    // Adds the same listener for each connection. Browsers keep it only once.
    window.addEventListener('message', routeMessage);
    // Calls the frame without waiting for its "load" event: it may have loaded before this script, and may soon be too
    // busy to answer.
    this.callFrame();
  }

  sendCommand(func: string, args: unknown[]): void {
    const message: HostMessage = { event: 'command', func, args, id: this.widgetId, channel: widgetChannelName };
    // If the frame was moved or got a new address, it loads a new page. Commands wait until that page answers.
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
    // Each page in the frame sends this delivery first, and only once. So it tells which page answers now.
    if (message.event === initialDelivery) this.pageUrl = getPageUrl(frame);
    // Ignores the old page's last messages, which can still arrive after the frame got a new address.
    if (source && source === frame.contentWindow && !this.isLeaving()) {
      // Stops the calls, which the frame's "load" event may have started again after the first delivery.
      this.stopPolling();
      this.ready = true;
      this.isMoved = () => frame.contentWindow !== null && frame.contentWindow !== source;
      for (const command of this.waiting.splice(0)) this.post(command);
    }
    this.handleMessage(message);
  }

  /**
   * Whether the frame has a new address, but still shows the old page. An "about:" page doesn't count, because it will
   * have no player.
   */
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
    // Sends "listening" to any origin, because it contains no secrets. If the message were only for the service's
    // origin, it would cause a warning whenever the frame shows another page, such as the browser's own for a blocked
    // frame.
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

/** Returns the frame's address without its fragment, which doesn't change the page. */
const getPageUrl = ({ src }: HTMLIFrameElement) => src.replace(/#.*/, '');

/** All connections by the id of their widget. Each message from a frame contains this id. */
const connections = /* @__PURE__ */ new Map<string, WidgetConnection>();

function routeMessage(event: MessageEvent): void {
  const message = parseMessage<FrameMessage>(event.data);
  if (message) connections.get(String(message.id))?.receive(message, event);
}

/** Whether the frame's page hasn't begun to load. Browsers log a warning about messages to such a frame. */
export function isBlank({ contentWindow }: HTMLIFrameElement): boolean {
  try {
    return contentWindow!.location.protocol === 'about:';
  } catch {
    return false;
  }
}
