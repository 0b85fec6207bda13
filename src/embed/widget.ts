import { getNextDomId } from '../base/dom/element-data';
import { PubSub } from '../base/events/pub-sub';
import { pageWindow } from '../base/page/page-globals';
import { WidgetConnection } from './widget-connection';
import { buildMessagingParams, createWidgetFrame, type EmbedParams, supportsMessaging } from './widget-frame';
import { getDefaultHost, WidgetHostConfig, type WidgetListener, type WidgetOptions } from './widget-host-config';
import type { FrameMessage } from './widget-messages';
import { type WidgetEvent, widgetRegistry } from './widget-registry';

export interface WidgetKind {
  name: string;
  defaults: WidgetOptions;
  buildParams(config: WidgetHostConfig): EmbedParams;
}

/**
 * Something of the service in a frame of the host page. Its members share their names with the player's methods: a
 * method that the frame offers under a name taken here doesn't reach the page.
 */
export class Widget {
  protected readonly config: WidgetHostConfig;
  protected connection: WidgetConnection | undefined;
  private frame: HTMLIFrameElement | undefined;
  private placeholder: Element | undefined;
  private readonly hub = new PubSub<Record<string, [WidgetEvent]>>();
  /** Names of the events that the frame was asked to send. */
  private readonly requestedEvents = new Set<string>();

  /** Without an element the widget does nothing, whatever it is asked. */
  constructor(
    elementOrId: Element | string,
    options: WidgetOptions | undefined,
    readonly kind: WidgetKind,
  ) {
    const widgetId = getNextDomId();
    const ownOptions = { ...kind.defaults, ...options };
    const element = typeof elementOrId === 'string' ? document.getElementById(elementOrId) : elementOrId;
    if (element) ownOptions.host ??= getDefaultHost(element);
    this.config = new WidgetHostConfig(ownOptions);
    if (!element) return;

    this.frame = element instanceof HTMLIFrameElement ? element : this.replaceByFrame(element, widgetId);
    this.frame.id ||= `widget${getNextDomId()}`;
    widgetRegistry.add(this.frame.id, this);
    if (supportsMessaging()) this.connect(widgetId, this.frame);
  }

  destroy(): void {
    const { frame, placeholder } = this;
    if (!frame) return;
    widgetRegistry.remove(frame.id, this);
    this.hub.dispose();
    this.connection?.dispose();
    if (placeholder) frame.parentNode?.replaceChild(placeholder, frame);
    else frame.remove();
    this.frame = undefined;
    this.placeholder = undefined;
  }

  /** The player notices by itself. */
  setSize(width: number | string, height: number | string): this {
    if (this.frame) Object.assign(this.frame, { width, height });
    return this;
  }

  getIframe(): HTMLIFrameElement | undefined {
    return this.frame;
  }

  addEventListener(eventName: string, listener: WidgetListener): this {
    const callback = typeof listener === 'string' ? (event: WidgetEvent) => pageWindow[listener](event) : listener;
    this.hub.subscribe(eventName, callback);
    this.requestEvent(eventName);
    return this;
  }

  /** The frame sends only what it was asked for; asking once is enough. */
  requestEvent(eventName: string): void {
    if (this.requestedEvents.has(eventName)) return;
    this.requestedEvents.add(eventName);
    this.connection?.sendCommand('addEventListener', [eventName]);
  }

  protected handleMessage({ event, info }: Partial<FrameMessage>): void {
    if (!event || this.hub.isDisposed()) return;
    const widgetEvent = { target: this, data: info };
    this.hub.publish(event, widgetEvent);
    widgetRegistry.publish(this, event, widgetEvent);
  }

  /** A frame that was loaded again knows nothing of earlier requests. */
  protected repeatEventRequests(): void {
    for (const eventName of this.requestedEvents) this.connection?.sendCommand('addEventListener', [eventName]);
  }

  private replaceByFrame(placeholder: Element, widgetId: number): HTMLIFrameElement {
    const params = { ...this.kind.buildParams(this.config), ...buildMessagingParams(widgetId) };
    const frame = createWidgetFrame(placeholder, this.config, params);
    this.placeholder = placeholder;
    placeholder.parentNode?.replaceChild(frame, placeholder);
    return frame;
  }

  private connect(widgetId: number, frame: HTMLIFrameElement): void {
    this.connection = new WidgetConnection(widgetId, frame, this.config, (message) => this.handleMessage(message));
    const events = this.config.getOption('events') ?? {};
    for (const eventName of Object.keys(events)) this.addEventListener(eventName, events[eventName]);
    widgetRegistry.requestKnownTopics(this);
  }
}
