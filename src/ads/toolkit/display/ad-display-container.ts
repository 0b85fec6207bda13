import { adsSdkSettings } from '../core/settings';
import { sendAdsSdkLogPing } from '../tracking/log-ping';
import type { AdVideoPlayer } from './ad-video-player';
import { type AdErrorDetails, ChromelessAdPlayer, type PlainPlayerApi } from './chromeless-ad-player';
import type { StandaloneDisplay } from './standalone-display';

/** What ads managers see of the place where ads show. */
export interface DisplayContainerView {
  /** Takes the clicks of ads without a UI of their own. */
  getClickElement(): HTMLElement | null;
  hasCustomClickElement(): boolean;
  /** For what lies over a video ad. */
  getUiContainer(): HTMLElement;
  /** For ads that aren't videos. */
  getCreativeContainer(): HTMLElement;
  getVideoPlayer(): AdVideoPlayer;
  showVideoDisplay(): void;
  hide(): void;
  /** Ads play in the player that shows the video. */
  usesServicePlayer(): boolean;
  /** Of an ad's files, that which is a video of the service fits best. */
  prefersServiceVideo(): boolean;
  /** -1 for all the room there is. */
  setSize(width: number, height: number): void;
}

/** The page's one place for ads: the player that plays them, and the element above it for their UI. */
export class AdDisplayContainer implements DisplayContainerView {
  private readonly servicePlayer: AdVideoPlayer | undefined;
  private readonly standalone: StandaloneDisplay | undefined;

  constructor(
    private readonly container: HTMLElement,
    private readonly clickElement: HTMLElement | null,
    playerApi: PlainPlayerApi | undefined,
    getErrorDetails: AdErrorDetails,
    /** Builds what shows ads outside the player, whose scripts leave it out. */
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

  /** Phones load media only while they handle a touch. */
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
