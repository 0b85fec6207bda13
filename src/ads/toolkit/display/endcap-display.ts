import type { EventDispatcher } from '../../../base/events/event-dispatcher';
import type { AdCard } from '../model/ad-cards';
import type { AdVideoPlayer } from './ad-video-player';

/** Something that is shown for some seconds after an ad's video. Raises "timeUpdate", "end", "skip" and "click". */
export interface EndcapDisplay extends EventDispatcher {
  start(): void;
  /** Continues the countdown after `pause`. */
  play(): void;
  pause(): void;
  /** In seconds. */
  getElapsedTime(): number;
}

/** Creates what is shown after an ad's video. */
export interface EndcapDisplays {
  /** Shows `element`, which contains the ad server's content, with a countdown and a skip button. */
  createEndSlate(element: HTMLElement, seconds: number): EndcapDisplay;
  /** Shows one of the ad's cards with a countdown. Returns nothing if this type of card can't be shown. */
  createCardEndcap(
    player: AdVideoPlayer,
    container: HTMLElement,
    card: AdCard,
    seconds: number,
  ): EndcapDisplay | undefined;
}
