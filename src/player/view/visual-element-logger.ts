import type { Disposable } from '../../base/events/disposable';
import type { PubSub } from '../../base/events/pub-sub';
import type { VideoData } from '../../videodata/video-data';

const ID_ATTRIBUTE = 'data-visual-id';

/** Reports to the host page which parts of the player the viewer has seen and clicked. */
export class VisualElementLogger {
  private paused = false;
  private queue: { type: string; data: unknown }[] = [];
  private screenNonce = '';
  private nextId = 1;
  private readonly elementIds = new Map<Element, string>();
  private readonly shownIds = new Set<string>();
  /** Elements that have been reported as shown on the current screen. */
  private reportedIds = new Set<string>();

  constructor(private readonly channel: PubSub) {}

  /** Raises the event or, while the logger is paused, keeps it until `resume`. */
  emitVisualElementEvent(type: string, data: unknown): void {
    if (this.paused) this.queue.push({ type, data });
    else this.channel.publish(type, data);
  }

  pause(): void {
    this.paused = true;
  }

  resume(): void {
    this.paused = false;
    const queue = this.queue;
    this.queue = [];
    for (const { type, data } of queue) this.emitVisualElementEvent(type, data);
  }

  /**
   * Registers an element for the host page's log, until its owner is disposed. `type` is the service's number for this
   * kind of element.
   */
  registerVisualElement(element: Element, owner: Disposable, type: number): void {
    const id = this.trackVisualElement(element, owner);
    this.emitVisualElementEvent('onLogClientVeCreated', { id, ve_type: type });
  }

  /** Registers an element whose kind only the service knows, and returns its id. `nameServerElement` then logs it. */
  trackVisualElement(element: Element, owner: Disposable): string {
    const id = String(this.nextId++);
    this.elementIds.set(element, id);
    element.setAttribute(ID_ATTRIBUTE, id);
    owner.addDisposeCallback(() => this.forgetVisualElement(element));
    return id;
  }

  /** Logs an element by `trackingParams`, from which the service knows what the element shows. */
  nameServerElement(element: Element, trackingParams: string): void {
    const id = this.elementIds.get(element);
    if (id) this.emitVisualElementEvent('onLogServerVeCreated', { id, tracking_params: trackingParams });
  }

  forgetVisualElement(element: Element): void {
    const id = this.elementIds.get(element);
    if (!id) return;
    this.elementIds.delete(element);
    this.reportedIds.delete(id);
    this.shownIds.delete(id);
    element.removeAttribute(ID_ATTRIBUTE);
  }

  setVisualElementShown(element: Element, shown: boolean): void {
    const id = this.elementIds.get(element);
    if (!id) return;
    if (!shown) {
      this.shownIds.delete(id);
      return;
    }
    this.shownIds.add(id);
    if (this.reportedIds.has(id)) return;
    this.reportedIds.add(id);
    this.emitVisualElementEvent('onLogVesShown', { ids: [id] });
  }

  click(element: Element): void {
    const id = this.elementIds.get(element);
    if (id) this.emitVisualElementEvent('onLogVeClicked', { id });
  }

  /**
   * Called with each video. If the video belongs to a new screen of the page, reports again which elements are visible.
   */
  updateScreen({ clientScreenNonce, rootVeType }: VideoData): void {
    if (!clientScreenNonce || !rootVeType || clientScreenNonce === this.screenNonce) return;
    this.screenNonce = clientScreenNonce;
    this.emitVisualElementEvent('onScreenChanged', { csn: clientScreenNonce, root_ve_type: rootVeType });
    if (this.shownIds.size) this.emitVisualElementEvent('onLogVesShown', { ids: Array.from(this.shownIds) });
    this.reportedIds = new Set(this.shownIds);
  }
}
