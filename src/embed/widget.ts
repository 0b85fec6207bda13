import { getNextDomId } from '../base/dom/element-data';
import { PubSub } from '../base/events/pub-sub';
import { pageWindow } from '../base/page/page-globals';
import { SharedFrame } from './shared-frame';
import { buildMessagingParams, createWidgetFrame, type EmbedParams } from './widget-frame';
import { getDefaultHost, WidgetHostConfig, type WidgetListener, type WidgetOptions } from './widget-host-config';
import type { FrameMessage } from './widget-messages';
import { type WidgetEvent, widgetRegistry } from './widget-registry';

export interface WidgetKind {
  name: string;
  defaults: WidgetOptions;
  buildParams(config: WidgetHostConfig): EmbedParams;
  /** Watches a new frame, and reloads it if it stays silent. Returns a function that ends this. */
  watchFrame?(frame: HTMLIFrameElement): (() => void) | undefined;
}

/**
 * The host page's object for a frame of the service. The frame's player methods become members of this object, except
 * for names that it already has.
 */
export class Widget {
  protected readonly config: WidgetHostConfig;
  private frame: SharedFrame | undefined;
  private readonly hub = new PubSub<Record<string, [WidgetEvent]>>();
  /** Names of the events that the frame was asked to send. */
  private readonly requestedEvents = new Set<string>();

  /** If the page doesn't have the given element, all methods of the widget do nothing. */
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

    this.frame = SharedFrame.find(element) ?? this.createFrame(element, widgetId);
    const frame = this.frame.element;
    frame.id ||= `widget${getNextDomId()}`;
    widgetRegistry.add(frame.id, this);
    this.frame.add(this);
    const events = this.config.getOption('events') ?? {};
    for (const eventName of Object.keys(events)) this.addEventListener(eventName, events[eventName]);
    widgetRegistry.requestKnownTopics(this);
  }

  destroy(): void {
    const { frame } = this;
    if (!frame) return;
    this.frame = undefined;
    widgetRegistry.remove(this);
    this.hub.dispose();
    frame.remove(this);
  }

  /** Resizes the frame. The player in it adapts to the new size by itself. */
  setSize(width: number | string, height: number | string): this {
    if (this.frame) Object.assign(this.frame.element, { width, height });
    return this;
  }

  getIframe(): HTMLIFrameElement | undefined {
    return this.frame?.element;
  }

  addEventListener(eventName: string, listener: WidgetListener): this {
    const callback = typeof listener === 'string' ? (event: WidgetEvent) => pageWindow[listener](event) : listener;
    this.hub.subscribe(eventName, callback);
    this.requestEvent(eventName);
    return this;
  }

  /** Asks the frame to send this event, but only once. The frame sends no events that nobody has requested. */
  requestEvent(eventName: string): void {
    if (this.requestedEvents.has(eventName)) return;
    this.requestedEvents.add(eventName);
    this.sendCommand('addEventListener', [eventName]);
  }

  protected sendCommand(method: string, args: unknown[]): void {
    this.frame?.connection?.sendCommand(method, args);
  }

  handleMessage({ event, info }: Partial<FrameMessage>): void {
    if (!event || this.hub.isDisposed()) return;
    const widgetEvent = { target: this, data: info };
    this.hub.publish(event, widgetEvent);
    widgetRegistry.publish(this, event, widgetEvent);
  }

  /** Requests all events again, because a frame that was reloaded doesn't know the earlier requests. */
  protected repeatEventRequests(): void {
    for (const eventName of this.requestedEvents) this.sendCommand('addEventListener', [eventName]);
  }

  private createFrame(element: Element, widgetId: number): SharedFrame {
    const isFrame = element instanceof HTMLIFrameElement;
    const frame = isFrame ? element : this.replaceByFrame(element, widgetId);
    const shared = new SharedFrame(widgetId, frame, this.config, isFrame ? undefined : element);
    shared.stopWatching = this.kind.watchFrame?.(frame);
    return shared;
  }

  private replaceByFrame(element: Element, widgetId: number): HTMLIFrameElement {
    const params = { ...this.kind.buildParams(this.config), ...buildMessagingParams(widgetId) };
    const frame = createWidgetFrame(element, this.config, params);
    element.parentNode?.replaceChild(frame, element);
    return frame;
  }
}
