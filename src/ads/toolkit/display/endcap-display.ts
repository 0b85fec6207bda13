import type { EventDispatcher } from '../../../base/events/event-dispatcher';
import type { AdCard } from '../model/ad-cards';
import type { AdVideoPlayer } from './ad-video-player';

/** Stays for some seconds when an ad's video is over. Raises "timeUpdate", "end", "skip" and "click". */
export interface EndcapDisplay extends EventDispatcher {
  start(): void;
  /** Goes on after `pause`. */
  play(): void;
  pause(): void;
  /** In seconds. */
  getElapsedTime(): number;
}

/** Makes what is shown after an ad. */
export interface EndcapDisplays {
  /** With a countdown and a button to skip it at once. `element` holds the ad server's own content. */
  createEndSlate(element: HTMLElement, seconds: number): EndcapDisplay;
  /** Nothing for a card that can't be drawn. */
  createCardEndcap(
    player: AdVideoPlayer,
    container: HTMLElement,
    card: AdCard,
    seconds: number,
  ): EndcapDisplay | undefined;
}
