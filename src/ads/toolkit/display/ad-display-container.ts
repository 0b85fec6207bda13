import { adsSdkSettings } from '../core/settings';
import { sendAdsSdkLogPing } from '../tracking/log-ping';
import type { AdVideoPlayer } from './ad-video-player';
import { type AdErrorDetails, ChromelessAdPlayer, type PlainPlayerApi } from './chromeless-ad-player';
import type { StandaloneDisplay } from './standalone-display';

/** The place where ads are shown, as ads managers see it. */
export interface DisplayContainerView {
  /** Returns the element that gets the clicks if an ad has no UI of its own. */
  getClickElement(): HTMLElement | null;
  hasCustomClickElement(): boolean;
  /** The container for the UI over video ads. */
  getUiContainer(): HTMLElement;
  /** The container for ads that aren't videos. */
  getCreativeContainer(): HTMLElement;
  getVideoPlayer(): AdVideoPlayer;
  showVideoDisplay(): void;
  hide(): void;
  /** Whether ads play in the player that shows the video. */
  usesServicePlayer(): boolean;
  /** Whether a video of the service is preferred to an ad's other files. */
  prefersServiceVideo(): boolean;
  /** Sets the size in pixels. -1 means the full width or height. */
  setSize(width: number, height: number): void;
}

/** A player's place for ads: the player that plays them, and the element for their UI above it. */
export class AdDisplayContainer implements DisplayContainerView {
  private readonly servicePlayer: AdVideoPlayer | undefined;
  private readonly standalone: StandaloneDisplay | undefined;

  constructor(
    private readonly container: HTMLElement,
    private readonly clickElement: HTMLElement | null,
    playerApi: PlainPlayerApi | undefined,
    getErrorDetails: AdErrorDetails,
    /**
     * Creates the display for pages without the player. Passed as a parameter, so that the player's scripts leave it
     * out.
     */
    createStandaloneDisplay?: (container: HTMLElement, servicePlayer?: AdVideoPlayer) => StandaloneDisplay,
  ) {
    this.servicePlayer = playerApi && new ChromelessAdPlayer(playerApi, getErrorDetails);
    if (adsSdkSettings.embeddedInPlayer) adsSdkSettings.contentElement = container;
    else this.standalone = createStandaloneDisplay?.(container, this.servicePlayer);
    this.standalone?.openBridge(this);
    sendAdsSdkLogPing(8, {
      enabled: this.usesServicePlayer(),
      zv: Boolean(playerApi),
      customClick: this.hasCustomClickElement(),
    });
  }

  private get videoPlayer(): AdVideoPlayer | undefined {
    return this.standalone ? this.standalone.videoPlayer : this.servicePlayer;
  }

  /** Prepares the media elements for ads. Call this while the page handles a touch: phones load media only then. */
  initialize(): void {
    this.standalone?.initialize();
  }

  getClickElement(): HTMLElement | null {
    return this.hasCustomClickElement() ? this.clickElement : (this.standalone?.clickElement ?? null);
  }

  hasCustomClickElement(): boolean {
    return Boolean(this.clickElement && this.videoPlayer);
  }

  getUiContainer(): HTMLElement {
    return this.container;
  }

  getCreativeContainer(): HTMLElement {
    return this.container;
  }

  getVideoPlayer(): AdVideoPlayer {
    const player = this.videoPlayer ?? this.standalone?.createServicePlayer();
    if (!player) throw new Error('There is no player for ads.');
    return player;
  }

  showVideoDisplay(): void {
    this.standalone?.show();
  }

  hide(): void {
    this.standalone?.hide();
  }

  usesServicePlayer(): boolean {
    return this.standalone?.usesServicePlayer ?? Boolean(this.videoPlayer);
  }

  prefersServiceVideo(): boolean {
    return this.standalone?.prefersServiceVideo ?? Boolean(this.videoPlayer);
  }

  setSize(width: number, height: number): void {
    this.standalone?.setSize(width, height);
  }

  destroy(): void {
    this.servicePlayer?.dispose();
    this.standalone?.dispose();
  }
}
