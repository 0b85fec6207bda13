/*
 * Builds a hidden box with a media element and a click layer inside the page's container, and
 * shows or hides both together by switching the box. Disposing the display takes the box out of
 * the page again. Depending on `isMockWanted`, a mock stands in for the real video element.
 */
import { Disposable } from '../../../base/events/disposable';
import { translateMessage } from '../../../base/page/message-table';
import { adErrors, createAdPlayError } from '../core/ad-errors';
import { isMobileDevice } from '../core/devices';
import type { VideoDisplayBox } from '../display/standalone-display';
import { isMockWanted, MockVideoElement } from './mock-video-element';

/**
 * The box has no position of its own, so these sizes refer to the nearest positioned ancestor
 * outside it.
 */
const filled = 'position:absolute;width:100%;height:100%;';

/** The toolkit's own media element, which is hidden until an ad plays, and a layer above it for clicks. */
export class VideoDisplay extends Disposable implements VideoDisplayBox {
  /**
   * Initialised after `super()` but before the constructor's body, so `registerDisposable` is
   * already usable for the mock.
   */
  readonly videoElement = this.createVideoElement();
  readonly clickElement = document.createElement('div');
  private readonly box = document.createElement('div');

  constructor(container: HTMLElement) {
    super();
    // A container that is missing or not attached to the document is refused before anything is
    // added to the page.
    if (!container?.isConnected) {
      throw createAdPlayError(adErrors.invalidValue, undefined, 'containerElement', 'element');
    }
    this.videoElement.setAttribute('webkit-playsinline', 'true');
    this.videoElement.setAttribute('playsinline', 'true');
    this.clickElement.style.cssText = filled;
    this.box.style.display = 'none';
    // The order matters: both elements fill the same area, and the later one lies on top and
    // receives the clicks.
    this.box.append(this.videoElement, this.clickElement);
    container.append(this.box);
  }

  private createVideoElement(): HTMLVideoElement {
    if (isMockWanted()) return this.registerDisposable(new MockVideoElement()).element;
    const element = document.createElement('video');
    element.style.cssText = `background-color:#000;${filled}`;
    element.title = translateMessage('Advertisement');
    return element;
  }

  initialize(): void {
    if (isMobileDevice()) this.videoElement.load();
  }

  show(): void {
    this.box.style.display = 'block';
  }

  hide(): void {
    this.box.style.display = 'none';
  }

  protected override releaseResources(): void {
    this.box.remove();
    super.releaseResources();
  }
}
