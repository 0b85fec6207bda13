import { isHandheldIos, isMacintosh, isWiiU, userAgentContains } from '../../../base/page/user-agent';
import { PatienceTimer } from '../../../base/timing/patience-timer';
import { setGuardedInterval, type TimerHandle } from '../../../base/timing/timers';
import { PlayerTypes } from '../../../base/values/player-numbers';
import { type AdError, adErrors, createAdPlayError } from '../core/ad-errors';
import { isMobileDevice, isTvOrConsoleDevice } from '../core/devices';
import { isElementFullscreen } from '../core/element-measures';
import { adsSdkSettings, getAdsSdkFlags } from '../core/settings';
import { getVideoIdFromAdUrl } from '../model/ad-urls';
import type { MediaFile } from '../model/creatives';
import { type AdPlaybackOptions, buildPlayerVars } from './ad-playback-options';
import { AdVideoPlayer, type AdVideoPlayerEvent, adVideoMimeTypes } from './ad-video-player';
import { selectAdMediaFile } from './media-file-selection';

/** The ad player's API as a plain object. Its listeners get objects with `data`, not DOM events. */
// biome-ignore lint/suspicious/noExplicitAny: the methods are looked up by name.
export type PlainPlayerApi = Readonly<Record<string, (...args: any[]) => any>>;

/** Returns the text of the last error or, with `true`, a description of the ad player's state. */
export type AdErrorDetails = (isDetailed?: boolean) => string;

/** The methods of the ad player that `ChromelessAdPlayer` uses. */
export interface ServicePlayerApi {
  addEventListener(event: string, listener: ServicePlayerListener): void;
  removeEventListener(event: string, listener: ServicePlayerListener): void;
  cueVideoByPlayerVars(vars: Record<string, unknown>, playerType?: number): void;
  preloadVideoByPlayerVars(vars: Record<string, unknown>, playerType?: number): void;
  loadVideoByPlayerVars(vars: Record<string, unknown>, keepsPlaylist?: boolean, playerType?: number): void;
  playVideo(): void;
  pauseVideo(): void;
  seekTo(seconds: number, allowSeekAhead: boolean): void;
  getCurrentTime(playerType?: number): number;
  getDuration(playerType?: number): number;
  getVideoLoadedFraction(playerType?: number): number;
  getPlayerSize(): { width: number; height: number };
  getVideoData(): { cpn?: string } | null;
  getVolume(): number;
  setVolume(percent: number): void;
  isMuted(): boolean;
  canPlayType(type: string): boolean;
  sendVideoStatsEngageEvent(code: number): void;
  addInfoCardXml(videoId: string, cardsXml?: string, trackingXml?: string): void;
  setCardsVisible(isVisible: boolean, flag: boolean, reason: string): void;
  showControls(): void;
  hideControls(): void;
}

/** Additional methods from the module that shows the ads. */
interface AdPlayerOwner {
  /** Returns true if this state only informs the host page about an ad, and isn't a new state of the ad player. */
  isAdStateEcho?(state: number): boolean;
  /** Whether the viewer has paused the player, even if this was before the ad. */
  isPausedByViewer?(): boolean;
}

export type ServicePlayerListener = (event: { data: never }) => void;

const TICK_MS = 100;
/** On iPhones, for example, viewers can jump ahead in an ad. Jumps of more than this many seconds are undone. */
const MAX_JUMP = 1.5;

enum ApiState {
  /** The ad hasn't started, or has failed. */
  None = -1,
  Ended = 0,
  Playing = 1,
  Paused = 2,
}

/** Plays ads through the service's player, which also shows the video. */
export class ChromelessAdPlayer extends AdVideoPlayer {
  private readonly api: ServicePlayerApi & AdPlayerOwner;
  private videoUrl = '';
  private options: AdPlaybackOptions | undefined;
  /** Arguments of a file that was preloaded and hasn't started yet. */
  private preloadedVars: Record<string, unknown> | undefined;
  private state = ApiState.None;
  private started = false;
  private isPlayIssued = false;
  private furthestTime = 0;
  private areCardsOpen = false;
  private error: AdError | undefined;
  private readonly loadTimer = this.registerDisposable(new PatienceTimer(() => this.onLoadTimeout()));
  private ticker: TimerHandle | undefined;

  /** Listeners for events of the ad player. The states of the video itself aren't among them. */
  private readonly playerListeners: Readonly<Record<string, ServicePlayerListener>> = {
    onAdStateChange: ({ data }) => {
      if (!this.api.isAdStateEcho?.(data)) this.onStateChange(data);
    },
    onVolumeChange: () => this.raise('volumeChange'),
    onSharePanelOpened: () => this.raise('shareClicked'),
    // The browser has blocked autoplay. The ad waits for the viewer, so its loading time isn't limited.
    onDompaused: () => {
      this.loadTimer.stop();
      if (getAdsSdkFlags().isEnabled('abort_ad_on_browser_autoplay_blocked')) this.fail('dom.paused');
    },
    onFullscreenChange: ({ data }: { data: { fullscreen: boolean } }) =>
      this.raise(data.fullscreen ? 'beginFullscreen' : 'endFullscreen'),
    cardstatechange: ({ data }) => {
      this.areCardsOpen = data === 1;
      this.raise('cardsStateChange');
    },
  };

  constructor(
    playerApi: PlainPlayerApi | ServicePlayerApi,
    private readonly getErrorDetails: AdErrorDetails = () => '',
    /** Whether the player also shows the video. Ads must not change the volume of such a player. */
    private readonly isShared = true,
  ) {
    super();
    this.api = playerApi as ServicePlayerApi;
  }

  private raise(event: AdVideoPlayerEvent): void {
    this.dispatchEvent(event);
  }

  selectMediaFile(files: readonly MediaFile[], bitrate: number, mimeTypes: readonly string[]): MediaFile | undefined {
    const serviceVideo = files.find(({ url }) => getVideoIdFromAdUrl(url));
    if (serviceVideo) return serviceVideo;
    const playable = files.filter(({ mimeType }) => this.api.canPlayType(mimeType));
    return selectAdMediaFile(playable, bitrate, mimeTypes) ?? selectAdMediaFile(playable, bitrate);
  }

  getSupportedMimeTypes(): readonly string[] {
    return adVideoMimeTypes;
  }

  setPlaybackOptions(options: AdPlaybackOptions): void {
    this.options = options;
  }

  load(url: string, mimeType: string): void {
    this.reset();
    this.videoUrl = url;
    this.loadAdVideoByPlayerVars(url, mimeType);
    this.raise('loaded');
  }

  private loadAdVideoByPlayerVars(url: string, mimeType: string): void {
    const { options } = this;
    const vars = {
      autoplay: '1',
      ...(adsSdkSettings.customPlaybackOnMobile && { dash: 0 }),
      ...(options && buildPlayerVars(options)),
      ...describeMedia(url, mimeType),
      ...(!adsSdkSettings.servicePlayerMode && { enabled_engage_types: '3,4,5,6' }),
    };
    if (options?.isPreloaded) {
      this.preloadedVars = vars;
      this.api.preloadVideoByPlayerVars(vars, PlayerTypes.Ad);
    } else {
      this.api.cueVideoByPlayerVars(vars, PlayerTypes.Ad);
    }
  }

  unload(): void {
    if (!this.videoUrl) return;
    this.reset();
    this.api.cueVideoByPlayerVars({}, PlayerTypes.Ad);
  }

  private reset(): void {
    this.videoUrl = '';
    this.preloadedVars = undefined;
    this.state = ApiState.None;
    this.started = false;
    this.isPlayIssued = false;
    this.error = undefined;
    this.stopTimers();
  }

  private stopTimers(): void {
    this.loadTimer.stop();
    clearInterval(this.ticker);
  }

  getVideoUrl(): string {
    return this.videoUrl;
  }

  /**
   * Plays the ad. If the viewer has paused before its start, pauses the ad instead, without a time limit for loading.
   */
  play(): void {
    if (!this.videoUrl) return;
    if (!this.started && this.api.isPausedByViewer?.()) {
      this.api.pauseVideo();
      return;
    }
    if (!this.started) this.startLoadTimer();
    this.isPlayIssued = true;
    if (this.preloadedVars) {
      this.api.loadVideoByPlayerVars(this.preloadedVars, false, PlayerTypes.Ad);
      this.preloadedVars = undefined;
    } else {
      this.api.playVideo();
    }
  }

  /**
   * Limits the time for loading. Pressing "play" again doesn't restart the limit, so that impatient viewers wait no
   * longer.
   */
  private startLoadTimer(): void {
    if (this.isPlayIssued && getAdsSdkFlags().isEnabled('vak_disable_reset_active_media_load_timeout')) return;
    const timeout = this.options?.timeout ?? 0;
    this.loadTimer.startTimerIfIdle(timeout > 0 ? timeout : 10_000);
  }

  pause(): void {
    this.loadTimer.stop();
    if (this.isPlayIssued) this.api.pauseVideo();
  }

  isPlaying(): boolean {
    return this.state === ApiState.Playing;
  }

  isPaused(): boolean {
    return this.state === ApiState.Paused;
  }

  isEnded(): boolean {
    return this.state === ApiState.Ended;
  }

  isSeeking(): boolean {
    return false;
  }

  isMuted(): boolean {
    return this.api.isMuted();
  }

  /** Sets the volume, from 0 to 1. If the player also shows the video, only the viewer may change its volume. */
  setVolume(volume: number): void {
    if (!this.isShared) this.api.setVolume(Math.min(Math.max(100 * volume, 0), 100));
    this.raise('volumeChange');
  }

  getVolume(): number {
    return this.api.getVolume() / 100;
  }

  leaveFullscreen(): void {}

  isFullscreen(): boolean {
    return isElementFullscreen(adsSdkSettings.contentElement);
  }

  hasPlayedTo(time: number): boolean {
    return this.getCurrentTime() >= time;
  }

  setCurrentTime(time: number): void {
    this.api.seekTo(time, false);
  }

  getCurrentTime(playerType = PlayerTypes.Ad): number {
    return this.api.getCurrentTime(playerType);
  }

  getBufferedTime(): number {
    return this.started ? this.api.getVideoLoadedFraction(PlayerTypes.Ad) * this.getDuration() : 0;
  }

  getDuration(): number {
    return this.started ? this.api.getDuration(PlayerTypes.Ad) : -1;
  }

  getSize(): { width: number; height: number } {
    return this.api.getPlayerSize();
  }

  getError(): AdError | undefined {
    return this.error;
  }

  override getAdCpn(): string | undefined {
    return this.api.getVideoData()?.cpn;
  }

  override sendEngageEvent(code: number): void {
    if (getVideoIdFromAdUrl(this.videoUrl)) this.api.sendVideoStatsEngageEvent(code);
  }

  override addInfoCardXml(videoId: string, cardsXml: string | undefined, trackingXml: string | undefined): void {
    if (cardsXml || trackingXml) this.api.addInfoCardXml(videoId, cardsXml, trackingXml);
  }

  override isInfoCardDrawerOpen(): boolean {
    return this.areCardsOpen;
  }

  override setCardsVisible(isVisible: boolean): void {
    this.api.setCardsVisible(isVisible, false, 'ZUVIO_DRAWER_AUTO_OPEN');
  }

  override showControls(): void {
    this.api.showControls();
  }

  override hideControls(): void {
    this.api.hideControls();
  }

  startTracking(): void {
    for (const name of Object.keys(this.playerListeners)) this.api.addEventListener(name, this.playerListeners[name]);
  }

  stopTracking(): void {
    for (const name of Object.keys(this.playerListeners)) {
      this.api.removeEventListener(name, this.playerListeners[name]);
    }
  }

  private onStateChange(state: ApiState): void {
    const hasFailed = this.state === ApiState.None;
    this.state = state;
    clearInterval(this.ticker);
    if (state === ApiState.Playing) this.onPlaying();
    else if (state === ApiState.Paused) this.raise('pause');
    else if (state === ApiState.Ended && this.started && !hasFailed) this.raise('end');
    else if (state === ApiState.Ended) this.fail();
  }

  private onPlaying(): void {
    this.ticker = setGuardedInterval(() => this.onTick(), TICK_MS);
    if (!this.started) {
      this.loadTimer.stop();
      this.started = true;
      this.furthestTime = 0;
      this.raise('start');
    }
    this.raise('play');
  }

  private onTick(): void {
    const time = this.getCurrentTime();
    if (time > this.furthestTime + MAX_JUMP && mustSeekBack()) {
      this.api.seekTo(this.furthestTime, true);
      return;
    }
    this.furthestTime = Math.max(this.furthestTime, time);
    this.raise('timeUpdate');
  }

  private onLoadTimeout(): void {
    const cause = `Error code: load_timeout; ${this.getErrorDetails(true)}`;
    this.error = createAdPlayError(adErrors.videoPlayTimeout, undefined, cause);
    this.raise('mediaLoadTimeout');
  }

  private fail(cause = this.getErrorDetails() || 'na'): void {
    this.error = createAdPlayError(adErrors.videoPlay, undefined, cause);
    this.raise('error');
  }

  protected override releaseResources(): void {
    this.stopTimers();
    this.stopTracking();
    super.releaseResources();
  }
}

/**
 * Whether the player undoes a viewer's jump ahead in an ad. iPhones and the Wii U play ads in their own player, where
 * viewers can drag the progress bar.
 */
function mustSeekBack(): boolean {
  const flags = getAdsSdkFlags();
  if (flags.isEnabled('seek_back_for_all')) return true;
  if (flags.isEnabled('seek_back_for_all_no_lorvan') && !isTvOrConsoleDevice()) return true;
  if (flags.isEnabled('seek_back_for_safari') && isMacintosh() && userAgentContains('safari')) return true;
  if (flags.isEnabled('mweb_should_disable_instream_seek_back') && isMobileDevice()) return false;
  return isHandheldIos() || isWiiU();
}

/** Returns the id of a service video, or the address and the type of any other file. */
function describeMedia(url: string, mimeType: string): Record<string, unknown> {
  const videoId = getVideoIdFromAdUrl(url);
  if (videoId) return { videoId };
  const media = `url=${encodeURIComponent(url)}&type=${encodeURIComponent(mimeType)}`;
  return { url_encoded_third_party_media: media };
}
