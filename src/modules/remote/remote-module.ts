import { publishGlobalTopicSync, subscribeGlobalTopic, unsubscribeGlobalKeys } from '../../base/events/global-topics';
import { getStoredValue } from '../../base/storage/stored-values';
import { makeClientNonce } from '../../base/values/nonces';
import type { PlayerModuleApi } from '../../player/api/module-api';
import type { ProgressState } from '../../player/api/progress-state';
import { AppStates, PlayerTypes } from '../../player/app/player-numbers';
import type { RemoteModule as RemoteModuleSlot } from '../../player/modules/module-types';
import {
  getPlayerChrome,
  getPlayerConfig,
  getPlayerRootElement,
  getPresentingPlayerState,
  releasePlaybackHold,
} from '../../player/modules/player-facade';
import { PlayerListeners } from '../../player/modules/player-listeners';
import { PlayerModule } from '../../player/modules/player-module';
import { PlayerState, PlayerStateChange } from '../../player/state/player-state';
import { VideoData } from '../../videodata/video-data';
import { CastFacade } from './cast/cast-facade';
import { writeDebugLog } from './client/debug-log';
import { CAST_RECEIVER_KEY, type Receiver, SecondScreenClient } from './client/second-screen-client';
import { SESSION_VIDEO_ID } from './client/stored-session';
import { ConnectReason, DisconnectReason, type DivanixConnection, ProxyState } from './connection/divanix-connection';
import { RemotePlayerContext, RemotePlayerState } from './connection/remote-player-context';
import { RemotePlayerProxy } from './connection/remote-player-proxy';
import { makeLaunchParams } from './launch-params';
import { PlayOnMenuItem } from './play-on-menu-item';
import { RemotePlayerController, type RemotePresentation } from './remote-player-controller';
import { RemoteStatusOverlay } from './status-overlay';

const OVERLAY_LAYER = 4;

/** Lets the viewer choose a screen. While one plays, the module is loaded and the player is its remote control. */
export class RemoteModule extends PlayerModule implements RemoteModuleSlot, RemotePresentation {
  presentingState = new PlayerState();
  /** Seconds. */
  currentTime = 0;

  private readonly localReceiver: Receiver = { key: makeClientNonce(), name: 'This computer' };
  private receivers = [this.localReceiver];
  private currentReceiver = this.localReceiver;

  private readonly cast = new CastFacade();
  private readonly client = this.registerDisposable(new SecondScreenClient(this.cast));
  private readonly topicKeys: number[] = [];
  private proxy: RemotePlayerProxy | null = null;
  /** Exactly while the module is loaded. */
  private controller: RemotePlayerController | null = null;
  /** The connection ends with the page: nothing has to go on here. */
  private isPageUnloading = false;
  /** The next screen takes over at once: nothing happens here in between. */
  private isSwitching = false;
  private menuItem: PlayOnMenuItem | null = null;

  constructor(api: PlayerModuleApi) {
    super(api);
    this.addDisposeCallback(() => unsubscribeGlobalKeys(this.topicKeys));
    if (getPlayerConfig(api).isLiveTvWebClient()) return;
    const overlay = this.registerDisposable(new RemoteStatusOverlay(api));
    getPlayerRootElement(api).insertIntoPlayerLayer(overlay.element, OVERLAY_LAYER);
    this.registerDisposable(new PlayerListeners(api)).listen('controlsready', () => this.addMenuItem());
    this.addMenuItem();
  }

  /** The controls may come later than this module. */
  private addMenuItem(): void {
    const settingsMenu = getPlayerChrome(this.api)?.getSettingsMenu();
    if (settingsMenu) this.menuItem ??= this.registerDisposable(new PlayOnMenuItem(this.api, settingsMenu));
  }

  create(): void {
    this.client.initialize(getPlayerConfig(this.api).isEmbeddedPage());
    const subscribe = (topic: string, callback: (argument: never) => void) =>
      this.topicKeys.push(subscribeGlobalTopic(topic, callback));
    subscribe('zv-remote-before-disconnect', (reason: DisconnectReason) => {
      this.isPageUnloading = reason === DisconnectReason.PageUnload;
    });
    subscribe('zv-remote-connection-change', () => this.onConnectionChange());
    subscribe('zv-remote-receiver-availability-change', () => this.refreshReceivers());
    subscribe('zv-remote-auto-connect', () => {
      // The device that was picked before may never have connected: this pick has to bring its video, too.
      if (!this.loaded) this.currentReceiver = this.localReceiver;
      const receiver = this.client.getCurrentReceiver();
      if (receiver) this.selectReceiver(receiver);
    });
    subscribe('zv-remote-receiver-resumed', () => {
      this.currentReceiver = this.client.getCurrentReceiver() ?? this.localReceiver;
    });
    this.refreshReceivers();
    this.releaseHoldOnceSettled();
  }

  override shouldUnloadOnVideoChange(): boolean {
    return false;
  }

  private get mainVideo(): VideoData {
    return this.api.application.players.getMainVideoData();
  }

  /** The video waits until it is clear whether the screen of the last page still plays. */
  private releaseHoldOnceSettled(): void {
    const release = () => releasePlaybackHold(this.api, 'remote', PlayerTypes.Main);
    if (this.proxy?.state === ProxyState.Connecting) this.proxy.subscribe('proxyStateChange', release);
    else release();
  }

  // Choosing a screen

  private refreshReceivers(): void {
    const { client } = this;
    this.receivers = [this.localReceiver, ...client.getReceivers()];
    const target = client.getCurrentReceiver() ?? this.localReceiver;
    // A device of the cast platform turns out to be one of the screens once it is connected.
    if (this.loaded && target.key === client.getCurrentScreen()?.id) this.currentReceiver = target;
    // What the screen has played since the last page goes on.
    else this.selectReceiver(target, getStoredValue(SESSION_VIDEO_ID) === this.mainVideo.videoId);
    this.api.application.events.raiseApiEvent('onQrxReceiversChange');
  }

  private selectReceiver(receiver: Receiver, keepsVideo = false): void {
    const { api, cast, client } = this;
    if (receiver.key === this.currentReceiver.key) return;
    if (receiver.key === this.localReceiver.key) {
      client.stopConnection();
      return;
    }
    const hasVideo = !keepsVideo && (api.getPlaylistId() || this.mainVideo.videoId);
    const params = hasVideo ? makeLaunchParams(api, api.getCurrentTime(PlayerTypes.Main)) : null;
    this.currentReceiver = receiver;
    writeDebugLog('remote', `Connecting to: ${JSON.stringify(receiver)}`);
    if (receiver.key === CAST_RECEIVER_KEY) {
      client.setConnectData(params);
      cast.setLaunchParams(params);
    } else if (!params && client.hasConnection() && client.getCurrentScreen()?.id === receiver.key) {
      if (keepsVideo) this.expectMainVideo();
      publishGlobalTopicSync('zv-remote-connection-change', true);
    } else {
      const screen = client.findScreen(receiver.key);
      this.isSwitching = Boolean(screen);
      client.stopConnection();
      this.isSwitching = false;
      // The end of the last connection has reset it.
      this.currentReceiver = receiver;
      client.setConnectData(params);
      if (screen) client.connectToScreen(screen, ConnectReason.ChosenByUser);
    }
  }

  /** Until the screen has told what it plays, a "play" of the page would start the video anew there. */
  private expectMainVideo(): void {
    const connection = this.client.getConnection();
    const context = new RemotePlayerContext(connection?.getPlayerContextData());
    if (context.values.videoId) return;
    context.setVideo(this.mainVideo.videoId ?? '');
    connection?.setPlayerContextData(context.serialize());
  }

  // The connection

  private onConnectionChange(): void {
    const { client } = this;
    const connection = client.getConnection();
    if (connection && client.hasConnection()) this.followConnection(connection);
    else this.comeBack();
    this.api.application.events.raiseInternalEvent('videodatachange', 'newdata', this.mainVideo, PlayerTypes.Remote);
  }

  private followConnection(connection: DivanixConnection): void {
    const receiver = this.currentReceiver;
    if (this.loaded) this.unload();
    this.proxy?.dispose();
    this.proxy = new RemotePlayerProxy(connection, true, this.cast.getCastSession());
    if (receiver === this.localReceiver) return;
    this.currentReceiver = receiver;
    this.load();
  }

  private comeBack(): void {
    const { api, presentingState } = this;
    const time = this.isSwitching || this.isPageUnloading ? null : this.getReturnTime();
    this.proxy?.dispose();
    this.proxy = null;
    if (!this.loaded) return;
    this.unload();
    if (this.isSwitching) return;
    const change = new PlayerStateChange(getPresentingPlayerState(api), presentingState);
    api.application.events.raiseInternalEvent('presentingplayerstatechange', change);
    if (time !== null) this.cueVideo(time);
  }

  /** Seconds at which the page's video goes on here; null when the screen has moved on to another one. */
  private getReturnTime(): number | null {
    const context = this.proxy?.getContext();
    const videoId = context?.values.videoId;
    // A screen that is switched off stops its video first.
    if (!context || !videoId) return this.controller?.stoppedAt ?? null;
    if (videoId !== this.mainVideo.videoId) return null;
    if (context.values.playerState === RemotePlayerState.Ended) return 0;
    // A video that was sent a moment ago stays in the context when the screen drops it, but without its time.
    return context.getCurrentTime() || this.currentTime;
  }

  /** The page's list stays. */
  private cueVideo(startSeconds: number): void {
    const { videoId } = this.mainVideo;
    this.api.application.loading.cueVideoData(new VideoData({ videoId, startSeconds }), PlayerTypes.Main);
  }

  override load(): void {
    const { api, proxy } = this;
    if (!proxy) return;
    api.cancelPlayback();
    super.load();
    this.presentingState = new PlayerState();
    this.currentTime = proxy.getContext().getCurrentTime();
    // First: the player's parts ask it who presents.
    api.application.states.setAppState(AppStates.Remote);
    this.controller = new RemotePlayerController(this, api, proxy);
    const { events } = api.application;
    events.raiseInternalEvent('progresssync');
    const { presentingState } = this;
    events.raiseInternalEvent('presentingplayerstatechange', new PlayerStateChange(presentingState, presentingState));
  }

  override unload(): void {
    const { events, states } = this.api.application;
    events.raiseInternalEvent('qrxautoplaycanceled');
    this.currentReceiver = this.localReceiver;
    this.controller?.dispose();
    this.controller = null;
    this.proxy?.dispose();
    this.proxy = null;
    super.unload();
    states.setAppState(AppStates.Ready);
  }

  // What the player asks and tells while the screen plays

  sendControlCommand(command: string, ...args: unknown[]): void {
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
        if (isOnlyChoice && value) this.cast.requestCastSelector();
        return isOnlyChoice;
      }
    }
    return undefined;
  }

  private chooseReceiver(receiver: Receiver): void {
    if (receiver.key === CAST_RECEIVER_KEY) this.cast.requestCastSelector();
    else this.selectReceiver(receiver);
  }
}
