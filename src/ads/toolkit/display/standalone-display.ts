import { Disposable, type DisposableLike } from '../../../base/events/disposable';
import { dravonVersion, isHandheldIos } from '../../../base/page/user-agent';
import { isMobileDevice, isTvOrConsoleDevice, mustPlayAdsInContentPlayer } from '../core/devices';
import { isAdsExperimentActive } from '../core/experiments';
import { adsSdkSettings } from '../core/settings';
import type { AdVideoPlayer } from './ad-video-player';
import { ChromelessAdPlayer } from './chromeless-ad-player';
import { ScriptedPlayer } from './scripted-player';

/** Id of the page element in which the service's scripting interface creates an ad player. */
const PLAYER_ELEMENT = 'vak-chromeless-video';
const CUSTOM_PLAYBACK_EXPERIMENT = 136961005;

/** A hidden box with a media element for ads. */
export interface VideoDisplayBox extends DisposableLike {
  readonly videoElement: HTMLVideoElement;
  readonly clickElement: HTMLElement | null;
  /** Prepares the media element for ads. Call this while the page handles a touch: phones load media only then. */
  initialize(): void;
  show(): void;
  hide(): void;
}

/** Lets another frame control a media element in this frame. */
export interface RemoteProxy extends DisposableLike {
  setElement(element: HTMLVideoElement): void;
}

/** Lets the toolkit in another frame show its ads here. */
export interface DisplayBridge extends DisposableLike {
  setSize(width: number, height: number): void;
}

/** The methods of the display's owner that the bridge calls. */
export interface DisplayOwner {
  getClickElement(): HTMLElement | null;
  showVideoDisplay(): void;
  hide(): void;
}

/** Creates the parts of a standalone display. */
export interface StandaloneParts {
  createVideoDisplay(container: HTMLElement): VideoDisplayBox;
  createVideoPlayer(element: HTMLVideoElement): AdVideoPlayer;
  createRemoteProxy(element: HTMLVideoElement): RemoteProxy;
  createBridge(container: HTMLElement, display: StandaloneDisplay, owner: DisplayOwner): DisplayBridge;
}

/** Shows ads in a page without the service's player: in the toolkit's media elements, or in a scripted player. */
export class StandaloneDisplay extends Disposable {
  readonly usesServicePlayer: boolean;
  readonly prefersServiceVideo: boolean;
  videoPlayer: AdVideoPlayer | undefined;
  /** Loads the next ad while the current one plays. */
  preloadVideoPlayer: AdVideoPlayer | undefined;
  private videoDisplay: VideoDisplayBox | undefined;
  private preloadVideoDisplay: VideoDisplayBox | undefined;
  private readonly remoteProxy: RemoteProxy | undefined;
  private readonly box = document.createElement('div');
  private bridge: DisplayBridge | undefined;
  private scriptedPlayer: ScriptedPlayer | undefined;

  /** Devices that can play ads only in the service's player use `servicePlayer`. */
  constructor(
    container: HTMLElement,
    servicePlayer: AdVideoPlayer | undefined,
    private readonly parts: StandaloneParts,
  ) {
    super();
    const isMobile = isMobileDevice();
    this.usesServicePlayer = Boolean(servicePlayer) && mustPlayAdsInContentPlayer();
    if (this.usesServicePlayer) this.videoPlayer = servicePlayer;
    if (isAdsExperimentActive(CUSTOM_PLAYBACK_EXPERIMENT)) adsSdkSettings.customPlaybackExperiment = true;
    if (adsSdkSettings.customPlaybackExperiment && !this.usesServicePlayer && !adsSdkSettings.servicePlayerMode) {
      adsSdkSettings.customPlaybackOnMobile ||= isMobile;
    }
    const isRemote = adsSdkSettings.customPlaybackOnMobile;
    const playsServiceVideos = !this.usesServicePlayer && (isRemote || !isMobile) && !isTvOrConsoleDevice();
    this.prefersServiceVideo = playsServiceVideos || this.usesServicePlayer;

    this.box.style.position = 'absolute';
    container.insertBefore(this.box, container.firstChild);
    if (isMobile && !this.usesServicePlayer) {
      this.videoDisplay = this.registerDisposable(parts.createVideoDisplay(this.box));
      this.videoPlayer = this.registerDisposable(parts.createVideoPlayer(this.videoDisplay.videoElement));
      if (isRemote && playsServiceVideos) {
        this.remoteProxy = this.registerDisposable(parts.createRemoteProxy(this.videoDisplay.videoElement));
      }
      if (canHoldTwoVideos()) {
        this.preloadVideoDisplay = this.registerDisposable(parts.createVideoDisplay(this.box));
        const { videoElement } = this.preloadVideoDisplay;
        this.preloadVideoPlayer = this.registerDisposable(parts.createVideoPlayer(videoElement));
      }
    }
  }

  /** Lets a toolkit in another frame show its ads here. Call this when the methods of `owner` can be used. */
  openBridge(owner: DisplayOwner): void {
    this.bridge = this.registerDisposable(this.parts.createBridge(this.box, this, owner));
  }

  /** Makes the preloaded ad the current one. */
  swapVideoDisplays(): void {
    const { preloadVideoDisplay, preloadVideoPlayer, remoteProxy, videoDisplay, videoPlayer } = this;
    if (!preloadVideoDisplay || !preloadVideoPlayer) return;
    this.videoPlayer = preloadVideoPlayer;
    this.preloadVideoPlayer = videoPlayer;
    this.videoDisplay = preloadVideoDisplay;
    this.preloadVideoDisplay = videoDisplay;
    remoteProxy?.setElement(preloadVideoDisplay.videoElement);
  }

  get clickElement(): HTMLElement | null {
    return this.videoDisplay?.clickElement ?? null;
  }

  /** Creates a player for one ads manager. The players of all managers use the same frame. */
  createServicePlayer(): AdVideoPlayer {
    this.scriptedPlayer ??= this.registerDisposable(new ScriptedPlayer(PLAYER_ELEMENT));
    const player = this.scriptedPlayer;
    return new ChromelessAdPlayer(player, (isDetailed) => (isDetailed ? '' : player.errorText), false);
  }

  initialize(): void {
    this.videoDisplay?.initialize();
    this.preloadVideoDisplay?.initialize();
  }

  show(): void {
    this.videoDisplay?.show();
  }

  hide(): void {
    this.videoDisplay?.hide();
  }

  /** Sets the size in pixels. -1 means the full width or height. */
  setSize(width: number, height: number): void {
    const { style } = this.box;
    if (width === -1) style.right = style.left = '0';
    else style.width = `${width}px`;
    if (height === -1) style.bottom = style.top = '0';
    else style.height = `${height}px`;
    this.bridge?.setSize(width, height);
  }

  protected override releaseResources(): void {
    this.box.remove();
    super.releaseResources();
  }
}

const canHoldTwoVideos = () => !isTvOrConsoleDevice() && !(dravonVersion() < 4) && !isHandheldIos();
