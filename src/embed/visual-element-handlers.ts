/*
 * Subscribes to the player's logging events and turns them into calls of the page's core
 * functions. Created elements are kept by id, so that later clicks and views, which carry only
 * ids, can be resolved. The current screen isn't stored here but read anew for each call, and
 * without one nothing about an element is logged. A screen change attaches all known elements to
 * the new root.
 */
import { Disposable } from '../base/events/disposable';
import { getCurrentCsn } from '../base/logging/screen-state';
import { getRootVisualElement, type VisualElement } from '../base/logging/visual-elements';
import { callCore } from '../base/page/core-calls';
import type { ApiListener, PlayerApi } from './embed-player-api';

/** Logs which elements of the player the viewer sees and clicks, and on which screen of the service. */
export class VisualElementHandlers extends Disposable {
  /** The player's elements by the id that the player has given them, oldest first. */
  private readonly elements = new Map<string, VisualElement>();
  /**
   * Counts client elements only and continues across screens: the first gets 1, the second 2, even
   * if a server element was added between them.
   */
  private lastCounter = 0;

  constructor(private readonly api: PlayerApi) {
    super();
    this.listen('onScreenChanged', this.changeScreen);
    this.listen('onLogClientVeCreated', this.addClientElement);
    this.listen('onLogServerVeCreated', this.addServerElement);
    this.listen('onLogToGel', this.logEvent);
    this.listen('onLogVeClicked', this.logClick);
    this.listen('onLogVesShown', this.logShown);
    this.listen('onReady', () => api.startInteractionLogging?.());
  }

  private listen<Payload>(event: string, handler: (payload: Payload) => void): void {
    // `bind` returns a new function each time, so this one is kept: removal needs the same
    // reference that was added.
    const listener: ApiListener = handler.bind(this);
    this.api.addEventListener(event, listener);
    this.addDisposeCallback(() => this.api.removeEventListener(event, listener));
  }

  private changeScreen({ csn, root_ve_type: rootType }: { csn?: string; root_ve_type?: number }): void {
    if (!csn || !rootType) return;
    // Must come before the loop, because `attachToScreen` reads the current screen and root.
    callCore('setCurrentScreen', csn, rootType);
    this.elements.forEach(attachToScreen);
  }

  private addClientElement({ id, ve_type: veType }: { id: string; ve_type: number }): void {
    const element = { veType, veCounter: ++this.lastCounter };
    this.elements.set(id, element);
    attachToScreen(element);
  }

  private addServerElement({ id, tracking_params: trackingParams }: { id: string; tracking_params: string }): void {
    // Unlike a client element, this one isn't attached at once, but at the next screen change.
    this.elements.set(id, { trackingParams });
  }

  private logEvent({ payload_name: name, payload }: { payload_name: string; payload: object }): void {
    callCore('logGenericEvent', name, payload);
  }

  private logClick({ id }: { id: string }): void {
    this.logElement(id, 'logVisualElementGestured');
  }

  private logShown({ ids }: { ids: string[] }): void {
    for (const id of ids) this.logElement(id, 'logVisualElementShown');
  }

  private logElement(id: string, log: 'logVisualElementGestured' | 'logVisualElementShown'): void {
    const csn = getCurrentCsn();
    const element = this.elements.get(id);
    // Drops the event if there is no screen or the id is unknown. It isn't repeated later.
    if (csn && element) callCore(log, csn, element);
  }

  protected override releaseResources(): void {
    super.releaseResources();
    this.elements.clear();
  }
}

function attachToScreen(element: VisualElement): void {
  const csn = getCurrentCsn();
  const root = getRootVisualElement();
  if (csn && root) callCore('logAttachChild', csn, root, element);
}
