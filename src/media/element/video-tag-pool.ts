import { listenDomEvent, unlistenAllDomEvents } from '../../base/dom/dom-events';
import { adoptPageGlobal } from '../../base/page/page-globals';
import { getIosVersion, isHandheldIos, offersAirPlay } from '../../base/page/user-agent';
import { takeEarlyElement } from '../early-picture';
import { toSeekTarget } from './media-element';

const ACTIVATED_TAGS = 4;

/** Members that every pooled element carries for the page. */
const mediaElementMixin = {
  getDuration(this: HTMLMediaElement): number {
    return this.duration || 0;
  },
  getCurrentTime(this: HTMLMediaElement): number {
    return this.currentTime || 0;
  },
};

/**
 * Media elements that the page prepared inside a gesture of the viewer, so that they may play with sound later. Every
 * player script of the page shares one pool, and the page itself calls it too.
 */
export class VideoTagPool {
  /** Every element that the pool made and has not released. */
  private readonly owned: HTMLMediaElement[] = [];
  /** After an activation this holds elements in use too: they count, but are never handed out twice. */
  private available: HTMLMediaElement[] = [];
  /** Handed out before the activation, which loads them. */
  private readonly waiting: HTMLMediaElement[] = [];
  private readonly inUse = new Set<HTMLMediaElement>();

  fillPool(count: number): void {
    for (let missing = count - this.available.length; missing > 0; missing--) this.createPooledTag(false, false);
  }

  /** `waiting` and `audio` tell how to make an element; one that stands ready comes as it is. */
  getTag(waiting = false, audio = false): HTMLMediaElement {
    const ready = this.available.filter((element) => !this.inUse.has(element)).pop();
    const early = takeEarlyElement();
    const element = ready ?? this.createPooledTag(waiting, audio, audio ? undefined : early);
    remove(this.available, element);
    this.inUse.add(element);
    return element;
  }

  /** Unloads the element for good: later needs are met by new ones. */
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

  /** To be called inside a gesture of the viewer. */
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

/** Each player script calls this when it starts, so that the page finds the pool. */
export function getVideoTagPool(): VideoTagPool {
  return adoptPageGlobal('zvPlayerUtilsVideoTagPoolInstance', () => new VideoTagPool());
}
