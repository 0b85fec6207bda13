import { listenDomEvent, unlistenAllDomEvents } from '../../base/dom/dom-events';
import { adoptPageGlobal } from '../../base/page/page-globals';
import { getIosVersion, isHandheldIos, offersAirPlay } from '../../base/page/user-agent';
import { takeEarlyElement } from '../early-picture';
import { toSeekTarget } from './media-element';

const ACTIVATED_TAGS = 4;

/** Methods that are added to each element of the pool, because the page's scripts call them. */
const mediaElementMixin = {
  getDuration(this: HTMLMediaElement): number {
    return this.duration || 0;
  },
  getCurrentTime(this: HTMLMediaElement): number {
    return this.currentTime || 0;
  },
};

/**
 * Media elements that were prepared during a click or tap. Browsers then let them play with sound later. All player
 * scripts of the page share one pool, and the page itself also uses it.
 */
export class VideoTagPool {
  /** Every element that the pool has created and not released. */
  private readonly owned: HTMLMediaElement[] = [];
  /**
   * Elements that can be used. After an activation, this list also contains elements in use: `hasTags` counts them, but
   * `getTag` never returns them.
   */
  private available: HTMLMediaElement[] = [];
  /** Elements in use that haven't been loaded. The next activation loads them. */
  private readonly waiting: HTMLMediaElement[] = [];
  private readonly inUse = new Set<HTMLMediaElement>();

  fillPool(count: number): void {
    for (let missing = count - this.available.length; missing > 0; missing--) this.createPooledTag(false, false);
  }

  /**
   * Returns a free element. If there is none, creates one. `waiting`: leaves it to `activateTags` to load a new
   * element. `audio`: creates an `<audio>` element.
   */
  getTag(waiting = false, audio = false): HTMLMediaElement {
    const ready = this.available.filter((element) => !this.inUse.has(element)).pop();
    const early = takeEarlyElement();
    const element = ready ?? this.createPooledTag(waiting, audio, audio ? undefined : early);
    remove(this.available, element);
    this.inUse.add(element);
    return element;
  }

  /** Unloads the element, and removes it from the pool. It is never used again. */
  releaseTag(element: HTMLMediaElement): void {
    if (!this.owned.includes(element)) return;
    if (element.src) {
      if (offersAirPlay() && element.readyState > 0) element.currentTime = toSeekTarget(0);
      element.removeAttribute('src');
      element.load();
    }
    unlistenAllDomEvents(element);
    for (const list of [this.owned, this.available, this.waiting]) remove(list, element);
    this.inUse.delete(element);
  }

  hasTags(count = 1): boolean {
    return this.available.length >= count;
  }

  /**
   * Prepares the elements, so that they may play with sound later. Must be called during a click, tap or key press of
   * the viewer.
   */
  activateTags(): void {
    for (const element of this.waiting.slice().reverse()) this.makeTagAvailable(element);
    const count = this.owned.length;
    if (count >= ACTIVATED_TAGS && this.available.length === count) return;
    if (count < ACTIVATED_TAGS) {
      this.fillPool(ACTIVATED_TAGS);
      return;
    }
    this.available = [];
    for (const element of this.owned) this.makeTagAvailable(element);
  }

  private createPooledTag(waiting: boolean, audio: boolean, early?: HTMLMediaElement): HTMLMediaElement {
    const element = early ?? document.createElement(audio ? 'audio' : 'video');
    Object.assign(element, mediaElementMixin);
    listenDomEvent(element, 'loadeddata', showControls);
    if (isHandheldIos() && getIosVersion() >= 6) listenDomEvent(element, 'webkitbeginfullscreen', playElement);
    this.owned.push(element);
    if (waiting) this.waiting.push(element);
    else this.makeTagAvailable(element);
    return element;
  }

  private makeTagAvailable(element: HTMLMediaElement): void {
    if (!this.owned.includes(element) || this.available.includes(element)) return;
    if (!element.src) element.load();
    if (!remove(this.waiting, element)) this.available.push(element);
  }
}

function remove(list: HTMLMediaElement[], element: HTMLMediaElement): boolean {
  const index = list.indexOf(element);
  if (index >= 0) list.splice(index, 1);
  return index >= 0;
}

function showControls(this: HTMLMediaElement): void {
  if (this.hasAttribute('controls')) this.setAttribute('controls', 'true');
}

function playElement(this: HTMLMediaElement): void {
  this.play();
}

/**
 * Returns the page's pool, and creates it if necessary. `core-media` calls this when it starts, because the page may
 * need the pool during a tap, before there is a player.
 */
export function getVideoTagPool(): VideoTagPool {
  return adoptPageGlobal('zvPlayerUtilsVideoTagPoolInstance', () => new VideoTagPool());
}
