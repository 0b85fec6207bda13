import { PubSub } from '../base/events/pub-sub';

/** Passed to the page's listeners: the widget, and the event's value. */
export interface WidgetEvent {
  target: unknown;
  data: unknown;
}

interface RegisteredWidget {
  /** The widget's kind. Its name is the first part of topics: "player" in "player.onStateChange". */
  readonly kind: { name: string };
  requestEvent(name: string): void;
}

/** All widgets of the page, and the page's subscriptions to events of all widgets of one kind. */
class WidgetRegistry {
  /** The element id of each widget, the newest widget last. */
  private readonly widgets = new Map<RegisteredWidget, string>();
  private readonly topics = new Set<string>();
  private readonly pubSub = new PubSub();

  /** Returns the newest widget of the element: several widgets can share one. */
  get(elementId: string): RegisteredWidget | undefined {
    return [...this.widgets.keys()].reverse().find((widget) => this.widgets.get(widget) === elementId);
  }

  add(elementId: string, widget: RegisteredWidget): void {
    this.widgets.set(widget, elementId);
  }

  remove(widget: RegisteredWidget): void {
    this.widgets.delete(widget);
  }

  subscribe(topic: string, callback: (event: WidgetEvent) => unknown, context?: unknown): void {
    this.pubSub.subscribe(topic, callback, context);
    this.topics.add(topic);
    for (const widget of this.widgets.keys()) requestTopic(widget, topic);
  }

  unsubscribe(topic: string, callback: (event: WidgetEvent) => unknown, context?: unknown): void {
    this.pubSub.unsubscribe(topic, callback, context);
  }

  publish(widget: RegisteredWidget, eventName: string, event: WidgetEvent): void {
    this.pubSub.publish(`${widget.kind.name}.${eventName}`, event);
  }

  /** Asks a new widget's frame for the events to which the page has already subscribed. */
  requestKnownTopics(widget: RegisteredWidget): void {
    for (const topic of this.topics) requestTopic(widget, topic);
  }
}

function requestTopic(widget: RegisteredWidget, topic: string): void {
  const parts = topic.split('.');
  if (parts.length === 2 && parts[0] === widget.kind.name) widget.requestEvent(parts[1]);
}

export const widgetRegistry = /* @__PURE__ */ new WidgetRegistry();
