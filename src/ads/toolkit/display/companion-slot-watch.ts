import { Disposable } from '../../../base/events/disposable';
import { ListenerGroup } from '../../../base/events/listener-group';
import { COMPANION_CLICK_MESSAGE } from '../creatives/html-companion';
import type { CompanionSlot } from '../model/companion-slot';
import { getIframeBody, IframeLoadWatcher } from './iframe-load-watcher';

/** Reports when a companion is shown in its slot, and when it is clicked. */
export class CompanionSlotWatch extends Disposable {
  private readonly listeners = this.registerDisposable(new ListenerGroup(this));
  private frameWatcher: IframeLoadWatcher | undefined;

  constructor(
    private readonly slot: CompanionSlot,
    private readonly tell: (type: 'companion_slot_init' | 'companion_click', slot: CompanionSlot) => void,
  ) {
    super();
  }

  /** The page calls this when it has filled the slot, and again when it redraws the slot. */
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
    const init = () => this.initCompanionSlot(getIframeBody(frame) ?? frame);
    if (this.frameWatcher.isReady()) init();
    else this.listeners.listen(this.frameWatcher, 'ifload', init);
  }

  /** Reports that the companion is shown, then its clicks. Frames of other sites report their clicks by a message. */
  private initCompanionSlot(place: Element): void {
    const tellClick = () => this.tell('companion_click', this.slot);
    this.tell('companion_slot_init', this.slot);
    this.listeners.listen(place, 'click', tellClick);
    this.listeners.listen(place.ownerDocument.defaultView!, 'message', ({ data, source }: MessageEvent) => {
      const frames = [place, ...Array.from(place.querySelectorAll('iframe'))] as HTMLIFrameElement[];
      if (data === COMPANION_CLICK_MESSAGE && frames.some(({ contentWindow }) => contentWindow === source)) tellClick();
    });
  }
}
