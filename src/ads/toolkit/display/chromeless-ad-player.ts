import { EventDispatcher } from '../../../base/events/event-dispatcher';
import { isHandheldIos } from '../../../base/page/platform-tests';
import {
  clearGuardedTimeout,
  setGuardedInterval,
  setGuardedTimeout,
  type TimerHandle,
} from '../../../base/timing/timers';
import { type AdError, adErrors, createAdPlayError } from '../core/ad-errors';
import { getAdsSdkFlags } from '../core/settings';
import { getVideoIdFromAdUrl } from '../model/ad-urls';
import type { MediaFile } from '../model/creatives';
import type { AdPlaybackOptions, AdVideoPlayer, AdVideoPlayerEvent } from './ad-video-player';
import { selectAdMediaFile } from './media-file-selection';

/** The ad player's API as a plain object: its listeners get event records. */
// biome-ignore lint/suspicious/noExplicitAny: methods are looked up by name there.
export type PlainPlayerApi = Readonly<Record<string, (...args: any[]) => any>>;

/** Answers the last error's text; with `true` the state that the ad player is in. */
export type AdErrorDetails = (isDetailed?: boolean) => string;

/** What it uses of that object. */
interface AdPlayerApi {
  addEventListener(event: string, listener: PlayerListener): void;
  removeEventListener(event: string, listener: PlayerListener): void;
  cueVideoByPlayerVars(vars: Record<string, unknown>, playerType: number): void;
  playVideo(): void;
  pauseVideo(): void;
  seekTo(seconds: number, allowSeekAhead: boolean): void;
  getCurrentTime(playerType: number): number;
  getDuration(playerType: number): number;
  getPlayerSize(): { width: number; height: number };
  getVideoData(): { cpn?: string } | null;
  getVolume(): number;
  isMuted(): boolean;
  canPlayType(type: string): boolean;
  sendVideoStatsEngageEvent(code: number): void;
}

type PlayerListener = (event: { data: never }) => void;

const AD_PLAYER = 2;
const TICK_MS = 100;
/** Seconds that playback may jump ahead by itself. */
const MAX_JUMP = 1.5;

enum ApiState {
  /** Before the start, and after an error. */
  None = -1,
  Ended = 0,
  Playing = 1,
  Paused = 2,
}

/** Plays ads in the player that shows the video, which it hands over to its player for ads. */
export class ChromelessAdPlayer extends EventDispatcher implements AdVideoPlayer {
  private readonly api: AdPlayerApi;
  private videoUrl = '';
  private timeout = 0;
  private state = ApiState.None;
  private started = false;
  private furthestTime = 0;
  private error: AdError | undefined;
  private loadTimer: TimerHandle | undefined;
  private ticker: TimerHandle | undefined;

  /** The video's own states come under another name. */
  private readonly playerListeners: Readonly<Record<string, PlayerListener>> = {
    onAdStateChange: ({ data }) => this.onStateChange(data),
    onVolumeChange: () => this.raise('volumeChange'),
    // The browser lets nothing play by itself: the ad waits for the viewer, not for its file.
    onDompaused: () => {
      clearGuardedTimeout(this.loadTimer);
      if (getAdsSdkFlags().isEnabled('abort_ad_on_browser_autoplay_blocked')) this.fail('dom.paused');
    },
    onFullscreenChange: ({ data }: { data: { fullscreen: boolean } }) =>
      this.raise(data.fullscreen ? 'beginFullscreen' : 'endFullscreen'),
  };

  constructor(
    playerApi: PlainPlayerApi,
    private readonly getErrorDetails: AdErrorDetails,
  ) {
    super();
    this.api = playerApi as unknown as AdPlayerApi;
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

  load(url: string, mimeType: string, { playerVars, timeout }: AdPlaybackOptions): void {
    this.reset();
    this.videoUrl = url;
    this.timeout = timeout;
    this.api.cueVideoByPlayerVars({ ...playerVars, ...describeMedia(url, mimeType) }, AD_PLAYER);
  }

  unload(): void {
    if (!this.videoUrl) return;
    this.reset();
    this.api.cueVideoByPlayerVars({}, AD_PLAYER);
  }

  private reset(): void {
    this.videoUrl = '';
    this.state = ApiState.None;
    this.started = false;
    this.error = undefined;
    this.stopTimers();
  }

  private stopTimers(): void {
    clearGuardedTimeout(this.loadTimer);
    clearInterval(this.ticker);
  }

  getVideoUrl(): string {
    return this.videoUrl;
  }

  play(): void {
    if (!this.videoUrl) return;
    if (!this.started) {
      clearGuardedTimeout(this.loadTimer);
      this.loadTimer = setGuardedTimeout(() => this.onLoadTimeout(), this.timeout);
    }
    this.api.playVideo();
  }

  pause(): void {
    if (this.started) this.api.pauseVideo();
  }

  isMuted(): boolean {
    return this.api.isMuted();
  }

  getVolume(): number {
    return this.api.getVolume() / 100;
  }

  getCurrentTime(playerType = AD_PLAYER): number {
    return this.api.getCurrentTime(playerType);
  }

  getDuration(): number {
    return this.started ? this.api.getDuration(AD_PLAYER) : -1;
  }

  getSize(): { width: number; height: number } {
    return this.api.getPlayerSize();
  }

  getError(): AdError | undefined {
    return this.error;
  }

  getAdCpn(): string | undefined {
    return this.api.getVideoData()?.cpn;
  }

  sendEngageEvent(code: number): void {
    if (getVideoIdFromAdUrl(this.videoUrl)) this.api.sendVideoStatsEngageEvent(code);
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
      clearGuardedTimeout(this.loadTimer);
      this.started = true;
      this.furthestTime = 0;
      this.raise('start');
    }
    this.raise('play');
  }

  private onTick(): void {
    const time = this.getCurrentTime();
    // The system's own player has a progress bar that the viewer can drag.
    if (isHandheldIos() && time > this.furthestTime + MAX_JUMP) {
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

/** A video of the service by its id, any other as its file. */
function describeMedia(url: string, mimeType: string): Record<string, unknown> {
  const videoId = getVideoIdFromAdUrl(url);
  if (videoId) return { videoId };
  const media = `url=${encodeURIComponent(url)}&type=${encodeURIComponent(mimeType)}`;
  return { url_encoded_third_party_media: media };
}
