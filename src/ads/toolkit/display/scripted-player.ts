import { Disposable } from '../../../base/events/disposable';
import { loadScriptOnce } from '../../../base/net/script-loader';
import { mainWebHost, serviceProtocol } from '../../../base/page/service-settings';
import { setGuardedInterval, type TimerHandle } from '../../../base/timing/timers';
import { isElementFullscreen } from '../core/element-measures';
import { adsSdkSession } from '../core/session';
import { adsSdkSettings } from '../core/settings';
import type { ServicePlayerApi, ServicePlayerListener } from './chromeless-ad-player';

/** Global variables of the service's scripting interface. */
interface ScriptingWindow {
  ZV?: {
    Player?: new (
      elementId: string,
      options: { playerVars: object; events: Record<string, (event: { data: unknown }) => void> },
    ) => ServicePlayerApi;
  };
  onZuvioIframeAPIReady?: () => void;
}

/** Translates the events of a scripted player into those that `ChromelessAdPlayer` expects. */
const eventNames: Readonly<Record<string, string>> = {
  cardstatechange: 'cardstatechange',
  onAdStateChange: 'onAdStateChange',
  onStateChange: 'onAdStateChange',
  onVolumeChange: 'onVolumeChange',
};

const FULLSCREEN_CHECK_MS = 1000;

/** A player for ads, created by the service's scripting interface. Calls are kept until it is ready. */
export class ScriptedPlayer extends Disposable implements ServicePlayerApi {
  private player: ServicePlayerApi | undefined;
  private isRequested = false;
  /** Calls to make when the player is ready. Of each method, only the last call is kept. */
  private readonly pendingCalls = new Map<keyof ServicePlayerApi, (player: ServicePlayerApi) => void>();
  private readonly listeners = new Map<string, Set<ServicePlayerListener>>();
  /** Arguments of the video that was cued last. */
  private cuedVars: Record<string, unknown> | undefined;
  private fullscreenTimer: TimerHandle | undefined;
  private wasFullscreen = false;
  private volume = -1;
  /** The error that is being reported; empty at all other times. */
  errorText = '';

  constructor(private readonly elementId: string) {
    super();
  }

  /** Starts to create the player. Called when a video is loaded, so that pages without ads don't need the player. */
  private requestPlayer(): void {
    if (this.isRequested) return;
    this.isRequested = true;
    whenScriptingIsReady(() => this.createPlayer());
  }

  private createPlayer(): void {
    const { Player } = (window as ScriptingWindow).ZV ?? {};
    if (!Player || this.isDisposed()) return;
    const events: Record<string, (event: { data: unknown }) => void> = {
      onReady: () => this.onReady(player),
      onError: () => this.onError(),
    };
    for (const name of Object.keys(eventNames)) events[name] = ({ data }) => this.tell(eventNames[name], data);
    const remoteVars = { remoteve: adsSdkSession.remoteVideoElement, remotevewin: 'discover' };
    const player = new Player(this.elementId, {
      playerVars: {
        el: 'adunit',
        controls: 0,
        html5: 1,
        playsinline: 1,
        ps: 'qmz',
        showinfo: 0,
        ...(adsSdkSettings.customPlaybackOnMobile && remoteVars),
      },
      events,
    });
  }

  private onReady(player: ServicePlayerApi): void {
    if (this.isDisposed()) return;
    this.player = player;
    for (const name of ['addInfoCardXml', 'setVolume', 'cueVideoByPlayerVars', 'seekTo', 'playVideo'] as const) {
      this.pendingCalls.get(name)?.(player);
    }
    this.pendingCalls.clear();
  }

  /** Reports the error as other ad players do: by the states -1 and 0. */
  private onError(): void {
    this.errorText = 'unexpected.player.error';
    this.tell('onAdStateChange', -1);
    this.tell('onAdStateChange', 0);
    this.errorText = '';
  }

  private tell(event: string, data: unknown): void {
    for (const listener of [...(this.listeners.get(event) ?? [])]) listener({ data: data as never });
  }

  private call<Name extends keyof ServicePlayerApi>(name: Name, ...args: Parameters<ServicePlayerApi[Name]>): void {
    const run = (player: ServicePlayerApi) => (player[name] as (...args: unknown[]) => void).apply(player, args);
    if (this.player) run(this.player);
    else this.pendingCalls.set(name, run);
  }

  addEventListener(event: string, listener: ServicePlayerListener): void {
    this.listeners.set(event, (this.listeners.get(event) ?? new Set()).add(listener));
    this.fullscreenTimer ??= setGuardedInterval(() => this.checkFullscreen(), FULLSCREEN_CHECK_MS);
  }

  removeEventListener(event: string, listener: ServicePlayerListener): void {
    this.listeners.get(event)?.delete(listener);
    if ([...this.listeners.values()].some(({ size }) => size > 0)) return;
    clearInterval(this.fullscreenTimer);
    this.fullscreenTimer = undefined;
  }

  /** Checks by a timer whether the player fills the screen, because its frame doesn't report that. */
  private checkFullscreen(): void {
    const fullscreen = isElementFullscreen(this.getElement());
    if (fullscreen === this.wasFullscreen) return;
    this.wasFullscreen = fullscreen;
    this.tell('onFullscreenChange', { fullscreen });
  }

  private getElement(): HTMLElement | undefined {
    return document.getElementById(this.elementId) ?? undefined;
  }

  cueVideoByPlayerVars(vars: Record<string, unknown>): void {
    this.cuedVars = vars;
    this.requestPlayer();
    this.call('cueVideoByPlayerVars', vars);
  }

  /**
   * Loads the next video while another one plays. Before the player is ready, nothing plays: the video is loaded at
   * once.
   */
  preloadVideoByPlayerVars(vars: Record<string, unknown>): void {
    if (this.player) this.player.preloadVideoByPlayerVars(vars);
    else this.cueVideoByPlayerVars(vars);
  }

  /** Loads and plays the video. If it is cued already, only plays it. */
  loadVideoByPlayerVars(vars: Record<string, unknown>): void {
    if (this.player && vars !== this.cuedVars) this.player.loadVideoByPlayerVars(vars);
    else this.playVideo();
  }

  playVideo(): void {
    this.call('playVideo');
  }

  pauseVideo(): void {
    this.player?.pauseVideo();
  }

  seekTo(seconds: number, allowSeekAhead: boolean): void {
    this.call('seekTo', seconds, allowSeekAhead);
  }

  setVolume(percent: number): void {
    this.volume = percent;
    this.call('setVolume', percent);
  }

  getVolume(): number {
    return this.player?.getVolume() ?? this.volume;
  }

  isMuted(): boolean {
    return this.player?.isMuted() ?? this.volume === 0;
  }

  getCurrentTime(): number {
    return this.player?.getCurrentTime() ?? -1;
  }

  getDuration(): number {
    return this.player?.getDuration() ?? -1;
  }

  getVideoLoadedFraction(): number {
    return this.player?.getVideoLoadedFraction() ?? 0;
  }

  getPlayerSize(): { width: number; height: number } {
    const { offsetWidth: width = 0, offsetHeight: height = 0 } = this.getElement() ?? {};
    return { width, height };
  }

  getVideoData(): { cpn?: string } | null {
    return this.player?.getVideoData() ?? null;
  }

  canPlayType(type: string): boolean {
    return this.player?.canPlayType(type) ?? ['video/mp4', 'video/webm'].includes(type);
  }

  sendVideoStatsEngageEvent(code: number): void {
    this.player?.sendVideoStatsEngageEvent(code);
  }

  addInfoCardXml(videoId: string, cardsXml?: string, trackingXml?: string): void {
    this.call('addInfoCardXml', videoId, cardsXml, trackingXml);
  }

  setCardsVisible(isVisible: boolean, flag: boolean, reason: string): void {
    this.player?.setCardsVisible(isVisible, flag, reason);
  }

  showControls(): void {
    this.player?.showControls();
  }

  hideControls(): void {
    this.player?.hideControls();
  }

  protected override releaseResources(): void {
    clearInterval(this.fullscreenTimer);
    this.player = undefined;
    super.releaseResources();
  }
}

/** Calls `run` when the service's scripting interface has loaded, after the page's own function that waits for this. */
function whenScriptingIsReady(run: () => void): void {
  const page = window as ScriptingWindow;
  if (page.ZV?.Player) {
    run();
    return;
  }
  const tellPage = page.onZuvioIframeAPIReady;
  page.onZuvioIframeAPIReady = () => {
    tellPage?.();
    run();
  };
  loadScriptOnce(`${serviceProtocol}://${mainWebHost}/iframe_api`);
}
