import { Disposable, type DisposableLike } from '../../../base/events/disposable';
import { dravonVersion, isHandheldIos } from '../../../base/page/platform-tests';
import { isMobileDevice, isTvOrConsoleDevice, mustPlayAdsInContentPlayer } from '../core/devices';
import { isAdsExperimentActive } from '../core/experiments';
import { adsSdkSettings } from '../core/settings';
import type { AdVideoPlayer } from './ad-video-player';
import { ChromelessAdPlayer } from './chromeless-ad-player';
import { ScriptedPlayer } from './scripted-player';

/** The page element in which the service's scripting interface makes a player for ads. */
const PLAYER_ELEMENT = 'vak-chromeless-video';
const CUSTOM_PLAYBACK_EXPERIMENT = 136961005;

/** A hidden box with a media element for ads. */
export interface VideoDisplayBox extends DisposableLike {
  readonly videoElement: HTMLVideoElement;
  readonly clickElement: HTMLElement | null;
  /** Lets a phone load media, while it handles a touch. */
  initialize(): void;
  show(): void;
  hide(): void;
}

/** Lets the ads of another frame show here. */
export interface DisplayBridge extends DisposableLike {
  setSize(width: number, height: number): void;
}

/** Makes what a standalone display consists of. */
export interface StandaloneParts {
  createVideoDisplay(container: HTMLElement): VideoDisplayBox;
  createVideoPlayer(element: HTMLVideoElement): AdVideoPlayer;
  createRemoteProxy(element: HTMLVideoElement): DisposableLike;
  createBridge(container: HTMLElement, display: StandaloneDisplay): DisplayBridge;
}

/** Shows ads in a page without the service's player around them: in media elements of their own, or in a player for ads. */
export class StandaloneDisplay extends Disposable {
  readonly usesServicePlayer: boolean;
  readonly prefersServiceVideo: boolean;
  readonly videoPlayer: AdVideoPlayer | undefined;
  /** Takes the next ad while this one plays. */
  readonly preloadVideoPlayer: AdVideoPlayer | undefined;
  readonly videoDisplay: VideoDisplayBox | undefined;
  readonly preloadVideoDisplay: VideoDisplayBox | undefined;
  private readonly box = document.createElement('div');
  private readonly bridge: DisplayBridge;

  constructor(container: HTMLElement, hasPlayerApi: boolean, parts: StandaloneParts) {
    super();
    const isMobile = isMobileDevice();
    this.usesServicePlayer = hasPlayerApi && mustPlayAdsInContentPlayer();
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
      this.videoPlayer = parts.createVideoPlayer(this.videoDisplay.videoElement);
      if (isRemote && playsServiceVideos) {
        this.registerDisposable(parts.createRemoteProxy(this.videoDisplay.videoElement));
      }
      if (canHoldTwoVideos()) {
        this.preloadVideoDisplay = this.registerDisposable(parts.createVideoDisplay(this.box));
        const { videoElement } = this.preloadVideoDisplay;
        this.preloadVideoPlayer = this.registerDisposable(parts.createVideoPlayer(videoElement));
      }
    }
    this.bridge = this.registerDisposable(parts.createBridge(this.box, this));
  }

  get clickElement(): HTMLElement | null {
    return this.videoDisplay?.clickElement ?? null;
  }

  /** A new one each time: its owner disposes it. */
  createServicePlayer(): AdVideoPlayer {
    const player = new ScriptedPlayer(PLAYER_ELEMENT);
    const adPlayer = new ChromelessAdPlayer(player, undefined, false);
    adPlayer.addDisposeCallback(() => player.dispose());
    return adPlayer;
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

  /** -1 for all the room there is. */
  setSize(width: number, height: number): void {
    const { style } = this.box;
    if (width === -1) style.right = style.left = '0';
    else style.width = `${width}px`;
    if (height === -1) style.bottom = style.top = '0';
    else style.height = `${height}px`;
    this.bridge.setSize(width, height);
  }

  protected override releaseResources(): void {
    this.box.remove();
    super.releaseResources();
  }
}

const canHoldTwoVideos = () => !isTvOrConsoleDevice() && !(dravonVersion() < 4) && !isHandheldIos();
