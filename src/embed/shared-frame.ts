import { setGuardedTimeout } from '../base/timing/timers';
import { WidgetConnection } from './widget-connection';
import { supportsMessaging } from './widget-frame';
import type { WidgetHostConfig } from './widget-host-config';
import { apiInfoDelivery, type FrameMessage, infoDelivery, initialDelivery, PlayerState } from './widget-messages';

interface FrameWidget {
  handleMessage(message: Partial<FrameMessage>): void;
}

/**
 * The last message of each of these kinds is kept for widgets that are added later, because it contains the player's
 * values or state.
 */
const basicEvents: readonly string[] = [
  ...[initialDelivery, 'onReady', apiInfoDelivery],
  ...['onPlaybackQualityChange', 'onError', 'onStateChange'],
];

/**
 * A frame and its widgets. Frameworks often create a second widget for the same element: all of them get the player's
 * events, and the frame is removed with the last one.
 */
export class SharedFrame {
  readonly connection: WidgetConnection | undefined;
  /** Ends the watch that reloads a silent frame. Called when the frame is removed. */
  stopWatching: (() => void) | undefined;
  private readonly widgets = new Set<FrameWidget>();
  /** Widgets that still have to get the earlier messages. */
  private readonly newcomers = new Set<FrameWidget>();
  /** For each of the `basicEvents`, its last value. Later updates are merged into it. */
  private readonly basics = new Map<string, unknown>();

  constructor(
    widgetId: number,
    readonly element: HTMLIFrameElement,
    config: WidgetHostConfig,
    /** The element that the frame has replaced. */
    private readonly placeholder?: Element,
  ) {
    if (supportsMessaging()) {
      this.connection = new WidgetConnection(widgetId, element, config, (message) => this.receive(message));
    }
    frames.add(this);
  }

  /**
   * Returns the frame that already has a widget for this element. The element is either the frame itself or the one
   * that the frame has replaced: pages may still use the old element.
   */
  static find(element: Element): SharedFrame | undefined {
    return [...frames].find(
      (frame) => frame.element === element || (frame.placeholder === element && !element.parentNode),
    );
  }

  add(widget: FrameWidget): void {
    this.widgets.add(widget);
    this.newcomers.add(widget);
    // Sends the earlier messages to the new widget in a later task, so that the page can add its listeners before.
    setGuardedTimeout(() => this.informNewcomers());
  }

  remove(widget: FrameWidget): void {
    this.widgets.delete(widget);
    this.newcomers.delete(widget);
    if (this.widgets.size) return;
    frames.delete(this);
    this.connection?.dispose();
    this.stopWatching?.();
    if (this.placeholder) this.element.parentNode?.replaceChild(this.placeholder, this.element);
    else this.element.remove();
  }

  private receive(message: Partial<FrameMessage>): void {
    this.informNewcomers();
    this.remember(message);
    this.widgets.forEach((widget) => {
      widget.handleMessage(message);
    });
  }

  private remember({ event = '', info }: Partial<FrameMessage>): void {
    if (event === initialDelivery) this.basics.clear();
    // The video plays, so an earlier error is outdated.
    if (event === 'onStateChange' && info === PlayerState.PLAYING) this.basics.delete('onError');
    const basic = event === infoDelivery ? initialDelivery : event;
    if (!basicEvents.includes(basic)) return;
    const isRecord = typeof info === 'object' && info;
    this.basics.set(basic, isRecord ? Object.assign(this.basics.get(basic) ?? {}, info) : info);
  }

  private informNewcomers(): void {
    this.newcomers.forEach((widget) => {
      this.newcomers.delete(widget);
      this.basics.forEach((info, event) => {
        widget.handleMessage({ event, info });
      });
    });
  }
}

const frames = /* @__PURE__ */ new Set<SharedFrame>();
