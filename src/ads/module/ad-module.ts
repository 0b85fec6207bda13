import { addElementClasses, removeElementClasses } from '../../base/dom/element-classes';
import { sendPing } from '../../base/net/pings';
import { isStellinRuntime } from '../../base/page/platform-tests';
import { clearGuardedTimeout, setGuardedTimeout, type TimerHandle } from '../../base/timing/timers';
import { AdPlayerApi } from '../../player/api/ad-api';
import type { PlayerModuleApi } from '../../player/api/module-api';
import type { ApplicationContext, Rect } from '../../player/app/application-context';
import type { PlayerEvent, PlayerEventMap } from '../../player/app/player-event-map';
import { PlayerTypes } from '../../player/app/player-numbers';
import type { CueRange } from '../../player/cues/cue-range';
import type { AdModule as PlayerAdModule } from '../../player/modules/module-types';
import { releasePlaybackHold, removeCueRangeNamespace } from '../../player/modules/player-facade';
import { PlayerListeners } from '../../player/modules/player-listeners';
import { PlayerModule } from '../../player/modules/player-module';
import { type PlayerStateChange, StateFlag } from '../../player/state/player-state';
import type { VideoData } from '../../videodata/video-data';
import { adsSdkSettings } from '../toolkit/core/settings';
import { AdDisplayContainer } from '../toolkit/display/ad-display-container';
import { createAdsManager } from '../toolkit/managers/create-ads-manager';
import { PlayerAdsLoader } from '../toolkit/requests/ads-loader';
import { AdConfig } from './ad-config';
import { AdEventLogger } from './ad-log';
import { readAdOption } from './ad-options';
import { AdTimings } from './ad-timings';
import { AdBreakScheduler } from './breaks/ad-break-scheduler';
import { VideoAdsContainer } from './video-ads-container';

const NAMESPACE = 'ad';
const ADS_LAYER = 4;

/** Brings ads before, in and after the videos that have any: all that the ads know of the player goes through here. */
export class AdModule extends PlayerModule implements PlayerAdModule {
  created = false;
  // Made anew for each video
  adConfig!: AdConfig;
  logger!: AdEventLogger;
  timings!: AdTimings;
  contentVideoData!: VideoData;
  scheduler: AdBreakScheduler | null = null;
  private playerEvents!: PlayerListeners;

  readonly adsContainer = this.registerDisposable(new VideoAdsContainer(this.application.config));
  // The toolkit, kept across videos
  displayContainer!: AdDisplayContainer;
  adsLoader!: PlayerAdsLoader;

  /** -1 before any ad, 1 while one plays, 0 after it. */
  private adState = -1;
  private isTimePingSent = false;
  private lastErrorText = '';
  private resumeTimer: TimerHandle | undefined;

  constructor(
    readonly application: ApplicationContext,
    api: PlayerModuleApi,
  ) {
    super(api);
    this.setUpToolkit();
    application.rootView.insertIntoPlayerLayer(this.adsContainer.element, ADS_LAYER);
  }

  /** The toolkit's parts read their settings when they are made. */
  private setUpToolkit(): void {
    const { config } = this.application;
    const wrapperLevels = config.experiments.getNumber('sdk_wrapper_levels_allowed');
    Object.assign(adsSdkSettings, {
      embeddedInPlayer: true,
      servicePlayerMode: true,
      hideReferrerForVendorPings: !isStellinRuntime(),
      ...(wrapperLevels > 0 && { maxWrapperLevels: wrapperLevels }),
    });
  }

  override shouldUnloadOnVideoChange(): boolean {
    return false;
  }

  // One video

  create(): void {
    const { application, api } = this;
    const { modules, players } = application;
    this.created = true;
    this.playerEvents = new PlayerListeners(api);
    this.contentVideoData = players.getMainVideoData();
    this.adConfig = new AdConfig(application.config, this.contentVideoData.playerArgs);
    this.timings = new AdTimings(modules);
    this.timings.mark('i');
    this.logger = new AdEventLogger(this);
    this.isTimePingSent = false;
    this.createToolkit();
    addElementClasses(application.rootView.element, ['ad-created']);

    this.playerEvents.listen('crn_ad', (range) => this.onAdCueRangeEnter(range));
    this.playerEvents.listen('presentingplayerstatechange', (change) => this.recordAdPlayerError(change));
    this.scheduler = new AdBreakScheduler(this);
    this.timings.mark('bd');
    this.scheduler.startAdBreakLoading();
  }

  destroy(): void {
    if (!this.created) return;
    this.created = false;
    clearGuardedTimeout(this.resumeTimer);
    if (this.adState === 1) this.setAdStarted(false);
    this.playerEvents.dispose();
    this.scheduler?.dispose();
    this.scheduler = null;
    removeCueRangeNamespace(this.api, NAMESPACE);
    removeElementClasses(this.application.rootView.element, ['ad-created']);
  }

  /** They outlast the video: the page has only one player for ads. */
  private createToolkit(): void {
    if (this.adsLoader) return;
    const { adContainer } = this.adsContainer;
    const clickElement = this.adConfig.useVideoAdUi ? null : this.adsContainer.getClickTrackingElement();
    const adApi = this.registerDisposable(new AdPlayerApi(this.application, PlayerTypes.Ad));
    this.displayContainer = new AdDisplayContainer(
      adContainer,
      clickElement,
      adApi.getPlayerApiObject(),
      (isDetailed) => this.getAdVideoErrorText(isDetailed),
    );
    this.addDisposeCallback(() => this.displayContainer.destroy());
    this.adsLoader = this.registerDisposable(new PlayerAdsLoader(createAdsManager));
  }

  private onAdCueRangeEnter({ id }: CueRange): void {
    const { states } = this.application.players.mainPlayer;
    if (states.state.hasStateFlag(StateFlag.SeekPending)) this.awaitSeek();
    else this.scheduler?.showAdBreakAt(Number(id));
  }

  /** Nobody is interrupted while dragging: what counts is where that ends. */
  private awaitSeek(): void {
    const key = this.playerEvents.listen('endseeking', () => {
      this.playerEvents.unlisten(key);
      const { cueRanges, seeking } = this.application.players.mainPlayer;
      const time = 1000 * seeking.getCurrentTime();
      const range = cueRanges.getCueRanges().find((other) => other.namespace === NAMESPACE && other.contains(time));
      if (range) this.scheduler?.showAdBreakAt(Number(range.id));
    });
  }

  // What the breaks do with the video

  releaseAdPlaybackHold(): void {
    releasePlaybackHold(this.api, NAMESPACE, PlayerTypes.Main);
  }

  /** Before the ad presents: afterwards the pause would hit the ad. What hasn't started yet waits by itself. */
  interruptContent(): void {
    const { commands, players, states } = this.application;
    const { mainPlayer } = players;
    if (mainPlayer.states.state.hasStateFlag(StateFlag.Unstarted | StateFlag.Ended)) return;
    commands.pausePlayback(PlayerTypes.Main);
    // A seek that leads here is still being told.
    states.reportPlayerState(mainPlayer.states.state);
  }

  /** After whoever told of the ad's end. */
  resumeContentSoon(): void {
    this.resumeTimer = setGuardedTimeout(() => this.application.commands.startPlayback(PlayerTypes.Main), 0);
  }

  restoreAfterAd(): void {
    const { players, rootView } = this.application;
    const hadFocus = this.adsContainer.element.contains(document.activeElement);
    removeElementClasses(rootView.element, ['ad-showing', 'ad-interrupting']);
    if (players.presentingPlayer?.playerType === PlayerTypes.Ad) players.stopPresentingPlayer(PlayerTypes.Ad);
    if (hadFocus) rootView.focus();
  }

  /** Lets the service know when the viewer has seen an ad last. */
  sendMidrollTimePing(): void {
    const { baseZvUrl, experiments } = this.application.config;
    if (this.isTimePingSent && !experiments.isEnabled('enable_html5_midroll_tsla_update')) return;
    this.isTimePingSent = true;
    sendPing(`${baseZvUrl}mac_204?action_fcts=1`);
  }

  // What the host hears and asks

  raiseApiEvent<E extends PlayerEvent>(name: E, ...args: PlayerEventMap[E]): void {
    this.application.events.raiseApiEvent(name, ...args);
  }

  setAdStarted(isStarted: boolean): void {
    this.adState = isStarted ? 1 : 0;
    this.raiseApiEvent(isStarted ? 'onAdStart' : 'onAdEnd');
  }

  getAdState(): number {
    return this.adState;
  }

  getStatsParams(): Record<string, unknown> | undefined {
    if (!this.created) return undefined;
    const { adConfig, logger } = this;
    return { allowed: logger.allowedFormats, ex_ad: adConfig.excludedAds, at: logger.lastAdType };
  }

  handleOption(name: string): unknown {
    return readAdOption(this, name);
  }

  getPlayerBounds(): Rect {
    const { config, rootView } = this.application;
    if (config.isTvClient()) return { left: 0, top: 0, ...rootView.computePlayerSize() };
    const { left, top, width, height } = rootView.element.getBoundingClientRect();
    return { left, top, width, height };
  }

  // Errors of the ad player, for the toolkit's reports

  private recordAdPlayerError({ state }: PlayerStateChange): void {
    if (!state.isError() || !this.isAdPresenting()) return;
    this.lastErrorText = `Error code: ${state.errorInfo?.errorCode ?? ''}; ${this.describeAdPlayer()}`;
  }

  private getAdVideoErrorText(isDetailed?: boolean): string {
    if (!isDetailed) return this.lastErrorText;
    return this.isAdPresenting() ? this.describeAdPlayer() : '';
  }

  private isAdPresenting(): boolean {
    return this.application.players.presentingPlayer?.playerType === PlayerTypes.Ad;
  }

  private describeAdPlayer(): string {
    const player = this.application.players.presentingPlayer;
    const element = player?.mediaElement;
    return `s:${player?.states.state.flags}; rs:${element?.getReadyState() ?? ''}; ec:${element?.getErrorCode() ?? ''}`;
  }

  protected override releaseResources(): void {
    this.destroy();
    super.releaseResources();
  }
}
