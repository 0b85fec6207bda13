import { setGuardedTimeout } from '../base/timing/timers';
import { WidgetConnection } from './widget-connection';
import { supportsMessaging } from './widget-frame';
import type { WidgetHostConfig } from './widget-host-config';
import { apiInfoDelivery, type FrameMessage, infoDelivery, initialDelivery, PlayerState } from './widget-messages';

interface FrameWidget {
  handleMessage(message: Partial<FrameMessage>): void;
}

/** What a widget needs to begin: the player's values, and the newest event of each kind that tells how it stands. */
const basicEvents: readonly string[] = [
  ...[initialDelivery, 'onReady', apiInfoDelivery],
  ...['onPlaybackQualityChange', 'onError', 'onStateChange'],
];

/**
 * A frame and the widgets on it. Frameworks often make a second widget for the same element: all of them hear the one
 * player, which goes with the last.
 */
export class SharedFrame {
  readonly connection: WidgetConnection | undefined;
  /** Whoever looks after the frame leaves with it. */
  stopWatching: (() => void) | undefined;
  private readonly widgets = new Set<FrameWidget>();
  /** They have missed the beginning. */
  private readonly newcomers = new Set<FrameWidget>();
  /** By event, with all updates since. */
  private readonly basics = new Map<string, unknown>();

  constructor(
    widgetId: number,
    readonly element: HTMLIFrameElement,
    config: WidgetHostConfig,
    /** What the frame took the place of. */
    private readonly placeholder?: Element,
  ) {
    if (supportsMessaging()) {
      this.connection = new WidgetConnection(widgetId, element, config, (message) => this.receive(message));
    }
    frames.add(this);
  }

  /** The frame that has widgets already. A page may still name it by the element that it replaced. */
  static find(element: Element): SharedFrame | undefined {
    return [...frames].find(
      (frame) => frame.element === element || (frame.placeholder === element && !element.parentNode),
    );
  }

  add(widget: FrameWidget): void {
    this.widgets.add(widget);
    this.newcomers.add(widget);
    // The page can still add its listeners.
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
    // A video that plays has left its error behind.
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
