import { publishGlobalTopicSync, subscribeGlobalTopic, unsubscribeGlobalKeys } from '../../base/events/global-topics';
import { makeClientNonce } from '../../base/values/nonces';
import { AppStates, PlayerTypes } from '../../base/values/player-numbers';
import type { PlayerModuleApi } from '../../player/api/module-api';
import type { ProgressState } from '../../player/api/progress-state';
import type { RemoteModule as RemoteModuleSlot } from '../../player/modules/module-types';
import {
  getModuleManager,
  getPlayerChrome,
  getPlayerConfig,
  getPlayerRootElement,
  getPresentingPlayerState,
  releasePlaybackHold,
} from '../../player/modules/player-facade';
import { PlayerListeners } from '../../player/modules/player-listeners';
import { PlayerModule } from '../../player/modules/player-module';
import { PlayerState, PlayerStateChange, StateFlag } from '../../player/state/player-state';
import { Layer } from '../../player/view/layers';
import { VideoData } from '../../videodata/video-data';
import { CastFacade } from './cast/cast-facade';
import { writeDebugLog } from './client/debug-log';
import { CAST_RECEIVER_KEY, type Receiver, SecondScreenClient } from './client/second-screen-client';
import { getSessionPageVideoId, storeSessionPageVideoId } from './client/stored-session';
import { ConnectReason, DisconnectReason, type DivanixConnection, ProxyState } from './connection/divanix-connection';
import { RemotePlayerState } from './connection/remote-player-context';
import { RemotePlayerProxy } from './connection/remote-player-proxy';
import { type LaunchParams, makeLaunchParams } from './launch-params';
import { PlayOnMenuItem } from './play-on-menu-item';
import { RemotePlayerController, type RemotePresentation } from './remote-player-controller';
import { describeStatus, RemoteStatusOverlay } from './status-overlay';

/**
 * The modules of all players in the page. They share one connection, which only one of them uses. The last one gets the
 * device that the viewer chooses in the cast platform's list.
 */
const pageModules = new Set<RemoteModule>();

/**
 * Lets the viewer choose a TV or another screen. While that screen plays, the module is loaded, and the player is its
 * remote control.
 */
export class RemoteModule extends PlayerModule implements RemoteModuleSlot, RemotePresentation {
  presentingState = new PlayerState();
  /** The position in the video on the screen, in seconds. */
  currentTime = 0;

  private readonly localReceiver: Receiver = { key: makeClientNonce(), name: 'This computer' };
  private receivers = [this.localReceiver];
  private currentReceiver = this.localReceiver;

  private readonly cast = new CastFacade();
  private readonly client = this.registerDisposable(new SecondScreenClient(this.cast));
  private readonly topicKeys: number[] = [];
  /** Controls the chosen screen, which may not have answered yet. */
  private proxy: RemotePlayerProxy | null = null;
  /** Exists exactly while the module is loaded. */
  private controller: RemotePlayerController | null = null;
  private menuItem: PlayOnMenuItem | null = null;
  /** Id of the video with which the page was opened. */
  private openedVideoId: string | undefined;
  /** Whether the page has stopped its video while the screen hadn't answered yet. */
  private isStopWanted = false;

  constructor(api: PlayerModuleApi) {
    super(api);
    pageModules.add(this);
    this.addDisposeCallback(() => {
      pageModules.delete(this);
      unsubscribeGlobalKeys(this.topicKeys);
      this.proxy?.dispose();
    });
    if (getPlayerConfig(api).isLiveTvWebClient()) return;
    const overlay = this.registerDisposable(new RemoteStatusOverlay(api));
    getPlayerRootElement(api).insertIntoPlayerLayer(overlay.element, Layer.Overlay);
    const playerEvents = this.registerDisposable(new PlayerListeners(api));
    for (const event of ['controlsready', 'menusready'] as const) playerEvents.listen(event, () => this.addMenuItem());
    this.addMenuItem();
  }

  /**
   * Adds the menu item in which the viewer chooses a screen. Called again when the menus have loaded, which may be
   * later than this module.
   */
  private addMenuItem(): void {
    const settingsMenu = getPlayerChrome(this.api)?.getSettingsMenu();
    if (settingsMenu) this.menuItem ??= this.registerDisposable(new PlayOnMenuItem(this.api, settingsMenu));
  }

  create(): void {
    const { api, client } = this;
    // This module may load late, when another video plays already.
    this.openedVideoId = api.application.loading.firstVideoId;
    client.initialize(getPlayerConfig(api).isEmbeddedPage(), this.describeVideo());
    const subscribe = (topic: string, callback: (argument: never) => void) =>
      this.topicKeys.push(subscribeGlobalTopic(topic, callback));
    subscribe('zv-remote-before-disconnect', (reason: DisconnectReason) => {
      // If the connection ends with the page, the video doesn't continue in this player.
      if (reason === DisconnectReason.PageUnload) this.leaveScreen();
    });
    subscribe('zv-remote-connection-change', () => this.onConnectionChange());
    subscribe('zv-remote-receiver-availability-change', () => this.refreshReceivers());
    subscribe('zv-remote-auto-connect', () => {
      if (this.getsCastDevice()) this.goOnWithClient();
    });
    subscribe('zv-remote-receiver-resumed', () => {
      if (this.getsCastDevice()) this.currentReceiver = client.getCurrentReceiver() ?? this.localReceiver;
    });
    if (!this.isScreenTaken()) this.goOnWithClient();
    this.refreshReceivers();
    if (!this.isAwaitingScreen()) this.releaseHold();
  }

  override shouldUnloadOnVideoChange(): boolean {
    return false;
  }

  private get mainVideo(): VideoData {
    return this.api.application.players.getMainVideoData();
  }

  describeError(): string {
    return describeStatus(new PlayerState(StateFlag.Error), this.currentReceiver.name);
  }

  /**
   * Lets the page's video start. After a reload, the video waits until the player knows whether the screen still plays.
   */
  private releaseHold(): void {
    const { api, mainVideo } = this;
    getModuleManager(api).isScreenAwaited = false;
    // A video that is only cued would wait once more when it starts.
    mainVideo.requiredModules = mainVideo.requiredModules.filter((name) => name !== 'remote');
    releasePlaybackHold(api, 'remote', PlayerTypes.Main);
  }

  // Choosing a screen

  private refreshReceivers(): void {
    const { client } = this;
    this.receivers = [this.localReceiver, ...client.getReceivers()];
    // The entry "Cast..." stands for any device. Only the connection tells which one the viewer has chosen.
    if (this.loaded) this.currentReceiver = client.getCurrentReceiver() ?? this.currentReceiver;
    this.api.application.events.raiseApiEvent('onQrxReceiversChange');
  }

  /** Whether another player of the page uses the screen. */
  private isScreenTaken(): boolean {
    const user = [...pageModules].find(({ currentReceiver, localReceiver }) => currentReceiver !== localReceiver);
    const videoId = getSessionPageVideoId();
    // After a reload, the page's first player has connected, even if the screen was this player's.
    return !!user && (user.openedVideoId === videoId || this.openedVideoId !== videoId);
  }

  /** Uses the screen that an earlier page of the tab had, or that the viewer has chosen in the cast platform's list. */
  private goOnWithClient(): void {
    const receiver = this.client.getCurrentReceiver();
    if (receiver) this.playOn(receiver);
  }

  private chooseReceiver(receiver: Receiver): void {
    if (receiver.key === CAST_RECEIVER_KEY) this.openCastList();
    else if (receiver.key === this.localReceiver.key) this.client.stopConnection();
    else if (receiver.key !== this.currentReceiver.key) this.playOn(receiver);
  }

  private openCastList(): void {
    // Makes this module the last one.
    pageModules.delete(this);
    pageModules.add(this);
    this.cast.requestCastSelector();
  }

  private getsCastDevice(): boolean {
    return [...pageModules].pop() === this;
  }

  private playOn(receiver: Receiver): void {
    const { api, cast, client } = this;
    const video = this.describeVideo();
    writeDebugLog('remote', `Connecting to: ${JSON.stringify(receiver)}`);
    if (receiver.key === CAST_RECEIVER_KEY) {
      this.currentReceiver = receiver;
      client.setConnectData(video);
      cast.setLaunchParams(video);
    } else if (client.isConnectedFor(receiver.key, video?.videoId)) {
      this.currentReceiver = receiver;
      publishGlobalTopicSync('zv-remote-connection-change', true);
    } else {
      const wasPlayingOnScreen = this.loaded && getPresentingPlayerState(api).isEffectivelyPlaying();
      client.stopConnection();
      // The video plays here until the next screen answers. That may take long, or never happen.
      if (wasPlayingOnScreen) api.playVideo();
      this.currentReceiver = receiver;
      client.setConnectData(video);
      const screen = client.findScreen(receiver.key);
      if (screen) client.connectToScreen(screen, ConnectReason.ChosenByUser);
    }
  }

  /** Describes the page's video, for a screen that continues it at the current position. */
  private describeVideo(): LaunchParams | null {
    const { api } = this;
    if (!api.getPlaylistId() && !this.mainVideo.videoId) return null;
    const { playerType } = api.application.cameras;
    // If the video has ended, the screen starts it at the beginning, as the play button does here.
    const hasEnded = getPresentingPlayerState(api, playerType).hasStateFlag(StateFlag.Ended);
    const time = this.loaded ? this.getReturnTime() : hasEnded ? 0 : api.getCurrentTime(playerType);
    return makeLaunchParams(api, time ?? 0);
  }

  // The connection

  private onConnectionChange(): void {
    const { client } = this;
    const connection = client.getConnection();
    if (!connection || !client.hasConnection()) this.comeBack();
    // Ignores the connection if no screen was chosen here: another script of the page has made it for itself.
    else if (this.currentReceiver !== this.localReceiver) this.awaitScreen(connection);
    this.refreshReceivers();
    this.api.application.events.raiseInternalEvent('videodatachange', 'newdata', this.mainVideo, PlayerTypes.Remote);
  }

  /** Waits for the screen's answer. Until then, the video stays here. */
  private awaitScreen(connection: DivanixConnection): void {
    if (this.loaded) this.unload();
    this.proxy?.dispose();
    this.isStopWanted = false;
    this.proxy = new RemotePlayerProxy(connection, true, this.cast.getCastSession());
    const { videoId } = this.mainVideo;
    this.proxy.subscribe('proxyStateChange', () => this.followScreen(videoId, this.getWatchedTime()));
    this.followScreen(videoId);
  }

  private isAwaitingScreen(): boolean {
    return this.proxy?.state === ProxyState.Connecting;
  }

  /**
   * Shows the screen's playback as soon as the screen has answered. `askedVideoId`: the video that the screen was asked
   * for. If the viewer has chosen another one since, the screen gets that. If the page has stopped the video, the screen
   * stops, too. `watchedUntil`: the second that the viewer has reached here while he waited for the screen.
   */
  private followScreen(askedVideoId: string | undefined, watchedUntil = 0): void {
    if (this.isAwaitingScreen()) return;
    if (!this.loaded) {
      const isStopped = this.isStopWanted && this.api.application.states.appState === AppStates.Cued;
      this.load();
      if (isStopped && this.loaded) this.proxy?.stop();
      else if (askedVideoId && askedVideoId !== this.mainVideo.videoId) this.controller?.startMainVideo();
      else if (this.controller) this.controller.watchedUntil = watchedUntil;
    }
    this.releaseHold();
  }

  /**
   * Continues the screen's video here. Called when the connection has ended. The viewer has to start the video, unless
   * the screen was gone before it could get it.
   */
  private comeBack(): void {
    const { mainPlayer } = this.api.application.players;
    let time = this.loaded ? this.getReturnTime() : null;
    // While the screen plays, the host page doesn't hear of failures here. A video that has failed is loaded again.
    if (this.loaded && mainPlayer.states.state.isError()) time ??= this.mainVideo.startSeconds;
    const isUnsent = this.controller?.isStartUnsent();
    this.leaveScreen();
    if (time === null) return;
    const { loading } = this.api.application;
    const videoData = this.copyVideo(time);
    if (isUnsent) loading.loadVideoIntoPlayer(videoData, PlayerTypes.Main);
    else loading.cueVideoData(videoData, PlayerTypes.Main);
  }

  private leaveScreen(): void {
    const { api, loaded, presentingState } = this;
    this.currentReceiver = this.localReceiver;
    if (loaded) this.unload();
    this.proxy?.dispose();
    this.proxy = null;
    if (!loaded) return;
    const change = new PlayerStateChange(getPresentingPlayerState(api), presentingState);
    api.application.events.raiseInternalEvent('presentingplayerstatechange', change);
  }

  /** Returns the position of the video that plays here, or 0 if none does or if it is live. */
  private getWatchedTime(): number {
    const { api, mainVideo } = this;
    const { playerType } = api.application.cameras;
    const state = getPresentingPlayerState(api, playerType);
    const isOver = state.hasStateFlag(StateFlag.Unstarted) || state.hasStateFlag(StateFlag.Ended);
    return isOver || mainVideo.isLivePlayback ? 0 : api.getCurrentTime(playerType);
  }

  /** Returns the second at which the page's video continues here, or null if the screen hasn't played it. */
  private getReturnTime(): number | null {
    const { mainVideo } = this;
    const context = this.proxy?.getContext();
    // The screen plays another video, or none after it was switched off. Returns where it had stopped the page's video.
    if (!context || context.values.videoId !== mainVideo.videoId) return this.controller?.stoppedAt ?? null;
    // While the screen hasn't started the video, its time is the one at which the viewer chose the screen.
    if (this.controller?.watchedUntil) return this.controller.watchedUntil;
    if (context.values.playerState === RemotePlayerState.Refused) return mainVideo.startSeconds;
    // If the screen drops a video that was just sent, the context has no time for it. The last known time is used
    // instead.
    return context.getKeptTime() ?? (context.getCurrentTime() || this.currentTime);
  }

  /** Returns a new record of the page's video, with `time` as its start. The language of the captions stays. */
  private copyVideo(time: number): VideoData {
    const { author, lengthSeconds, title, videoId } = this.mainVideo;
    // Some screens report the end as the position of an unstarted video. The play button starts it from the beginning.
    const startSeconds = lengthSeconds > 0 && time >= lengthSeconds ? 0 : time;
    const captions = this.api.getOption('captions', 'track') as { languageCode?: string } | null;
    return new VideoData({ videoId, title, author, startSeconds, cc_lang_pref: captions?.languageCode });
  }

  override load(): void {
    const { api, proxy } = this;
    if (proxy?.state !== ProxyState.Connected) return;
    api.cancelPlayback();
    super.load();
    // The ads here have just been removed. Without this, the video would wait for them for ever if it plays here again.
    releasePlaybackHold(api, 'ad', PlayerTypes.Main);
    this.presentingState = new PlayerState();
    this.currentTime = proxy.getContext().getCurrentTime();
    // This state is set before the events below are raised, because their listeners check it.
    api.application.states.setAppState(AppStates.Remote);
    this.controller = new RemotePlayerController(this, api, proxy);
    storeSessionPageVideoId(this.openedVideoId);
    const { events } = api.application;
    events.raiseInternalEvent('progresssync');
    const { presentingState } = this;
    events.raiseInternalEvent('presentingplayerstatechange', new PlayerStateChange(presentingState, presentingState));
  }

  override unload(): void {
    const { events, states } = this.api.application;
    events.raiseInternalEvent('qrxautoplaycanceled');
    this.controller?.dispose();
    this.controller = null;
    super.unload();
    states.setAppState(AppStates.Ready);
  }

  // While the screen plays

  sendControlCommand(command: string, ...args: unknown[]): void {
    if (command === 'control_stop') this.isStopWanted = this.isAwaitingScreen();
    this.controller?.dispatchControlCommand(command, ...args);
  }

  getSuggestion(): VideoData | null {
    return this.controller?.suggestion ?? null;
  }

  hasPrevious(): boolean {
    return this.proxy?.getContext().values.hasPrevious ?? false;
  }

  hasNext(): boolean {
    return this.proxy?.getContext().values.hasNext ?? false;
  }

  playPreviousOnReceiver(): void {
    this.proxy?.previous();
  }

  playNextOnReceiver(): void {
    this.proxy?.next();
  }

  sendStatsDebugCommand(): void {
    this.proxy?.send('sendDebugCommand', { debugCommand: 'techstats ' });
  }

  getCurrentTime(): number {
    return this.currentTime;
  }

  getProgressState(): ProgressState {
    const { api, currentTime, mainVideo, proxy } = this;
    const context = proxy?.getContext();
    const seekableEnd = context?.getSeekableEnd() ?? 0;
    return {
      allowSeeking: api.isSeekAllowed(),
      clipStart: mainVideo.clipStart,
      clipEnd: mainVideo.clipEnd,
      current: currentTime,
      displayedStart: -1,
      duration: context?.getDuration() ?? 0,
      ingestionTime: context?.getLiveIngestionTime(),
      seekableStart: context?.getSeekableStart() ?? 0,
      seekableEnd,
      isPeggedToLive: seekableEnd - currentTime <= 1,
      loaded: context?.values.loadedTime ?? 0,
    };
  }

  applyOption(name: string, value?: unknown): unknown {
    switch (name) {
      case 'casting':
        return this.loaded;
      case 'receivers':
        return this.receivers;
      case 'currentReceiver':
        if (value) this.chooseReceiver(value as Receiver);
        return this.loaded ? this.currentReceiver : this.localReceiver;
      case 'quickCast': {
        const isOnlyChoice = this.receivers.length === 2 && this.receivers[1].key === CAST_RECEIVER_KEY;
        if (isOnlyChoice && value) this.openCastList();
        return isOnlyChoice;
      }
    }
    return undefined;
  }
}
