import type { AdVideoPlayer } from './ad-video-player';
import { type AdErrorDetails, ChromelessAdPlayer, type PlainPlayerApi } from './chromeless-ad-player';

/** What ads managers see of the place where ads show. */
export interface DisplayContainerView {
  /** Takes the clicks of ads without a UI of their own. */
  getClickElement(): HTMLElement | null;
  getUiContainer(): HTMLElement;
  getVideoPlayer(): AdVideoPlayer;
}

/** The page's one place for ads: the player that plays them, and the element above it for their UI. */
export class AdDisplayContainer implements DisplayContainerView {
  private readonly videoPlayer: ChromelessAdPlayer;

  constructor(
    private readonly container: HTMLElement,
    private readonly clickElement: HTMLElement | null,
    playerApi: PlainPlayerApi,
    getErrorDetails: AdErrorDetails,
  ) {
    this.videoPlayer = new ChromelessAdPlayer(playerApi, getErrorDetails);
  }

  getClickElement(): HTMLElement | null {
    return this.clickElement;
  }

  getUiContainer(): HTMLElement {
    return this.container;
  }

  getVideoPlayer(): AdVideoPlayer {
    return this.videoPlayer;
  }

  destroy(): void {
    this.videoPlayer.dispose();
  }
}
