import { Disposable } from '../../../base/events/disposable';
import { ListenerGroup } from '../../../base/events/event-dispatcher';
import type { CompanionSlot } from '../model/companion-slot';
import { getIframeBody, IframeLoadWatcher } from './iframe-load-watcher';

/** Follows one companion from the moment when the page has put it into its slot. */
export class CompanionSlotWatch extends Disposable {
  private readonly listeners = this.registerDisposable(new ListenerGroup(this));
  private frameWatcher: IframeLoadWatcher | undefined;

  constructor(
    private readonly slot: CompanionSlot,
    private readonly tell: (type: 'companion_slot_init' | 'companion_click', slot: CompanionSlot) => void,
  ) {
    super();
  }

  /** The page may do so again, when it draws the slot anew. */
  onCompanionContentSet(container: HTMLElement): void {
    if (this.isDisposed()) return;
    this.listeners.removeAll();
    this.frameWatcher?.dispose();
    const { contentElement, friendlyIframeRendering } = this.slot.content;
    if (contentElement) {
      const place = container.firstElementChild ?? container.appendChild(document.createElement('div'));
      place.appendChild(contentElement);
      this.initCompanionSlot(place);
      return;
    }
    const frame = friendlyIframeRendering
      ? container.querySelector('iframe')
      : container.firstElementChild?.firstElementChild;
    if (frame?.tagName === 'IFRAME') this.watchCompanionIframe(frame as HTMLIFrameElement);
  }

  private watchCompanionIframe(frame: HTMLIFrameElement): void {
    this.frameWatcher = this.registerDisposable(new IframeLoadWatcher(frame, true));
    const init = () => this.initCompanionSlot(getIframeBody(frame));
    if (this.frameWatcher.isReady()) init();
    else this.listeners.listen(this.frameWatcher, 'ifload', init);
  }

  private initCompanionSlot(clickable: Element | undefined): void {
    this.tell('companion_slot_init', this.slot);
    if (clickable) this.listeners.listen(clickable, 'click', () => this.tell('companion_click', this.slot));
  }
}
