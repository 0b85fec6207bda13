import { EventPublisher } from '../../../base/events/event-publisher';
import { OneShotTimer } from '../../../base/timing/timers';
import { type ChannelMessage, type ChannelParams, DivanixChannel } from '../channel/divanix-channel';
import { writeDebugLog } from '../client/debug-log';
import {
  forgetChannelSession,
  getStoredChannelSession,
  releaseSession,
  storeSession,
  storeSessionVideoId,
} from '../client/stored-session';
import type { LaunchParams } from '../launch-params';
import type { PairingServerApi } from '../screens/pairing-server-api';
import type { RemoteScreen } from '../screens/remote-screen';
import { REMOTE_CONTROL_TYPE } from './remote-device';
import { RemotePlayerContext, type RemotePlayerContextData, RemotePlayerState } from './remote-player-context';
import { type ScreenEvents, type ScreenMessageHost, ScreenMessages } from './screen-messages';
import { cancelWithdrawal, VideoWithdrawal } from './video-withdrawal';

export enum ProxyState {
  Connecting = 0,
  Connected = 1,
  Reconnecting = 2,
  Gone = 3,
}

export enum ConnectReason {
  Resumed = 0,
  ChosenByUser = 1,
}

export enum DisconnectReason {
  /** The viewer has ended the connection, or the screen doesn't answer any more. */
  Ended = 1,
  PageUnload = 2,
}

export type ConnectionEvents = ScreenEvents & {
  proxyStateChange: [state: ProxyState];
  beforeDisconnect: [reason: DisconnectReason];
  beforeDispose: [];
};

const log = (message: string) => writeDebugLog('conn', message);

/**
 * Milliseconds in which a screen must answer. A resumed screen has less time, because the viewer's video waits for it.
 */
const patience = { [ConnectReason.Resumed]: 5000, [ConnectReason.ChosenByUser]: 20_000 };

/** Milliseconds until a failed channel is opened again while the viewer's video waits for a resumed screen. */
const RESUME_DELAY = 1000;

/** Milliseconds after which a screen that doesn't report its state is asked again. */
const ANSWER_PATIENCE = 5000;

/**
 * A connection to one screen through the pairing server. It follows the screen's player, and sends commands to it.
 * Scripts of other builds use it, too, so the names of its public methods are fixed.
 */
export class DivanixConnection extends EventPublisher<ConnectionEvents> implements ScreenMessageHost {
  readonly context = new RemotePlayerContext();
  private readonly messages = new ScreenMessages(this);
  private readonly channel: DivanixChannel;
  private readonly channelKeys: number[];
  /** Whether the channel has broken and will be opened again. */
  private isReconnecting = false;
  private isEnding = false;
  private isResumed = false;
  /** Whether a resumed screen wasn't there when the channel opened. */
  private isLate = false;
  /** Whether a `VideoWithdrawal` has taken over the channel. */
  private isWithdrawn = false;
  /** Id of a video that was chosen on this page, until the screen confirms it. Empty if the page has stopped the video. */
  private pendingVideoId: string | null = null;
  /** Id of the video with which the screen was chosen, until the screen answers. */
  private unansweredVideoId = '';
  /** Whether the screen was sent a video, and has only repeated the end of the last one since. */
  private isStartAwaited = false;
  /** How often the screen was asked for its state since it last reported it. */
  private questionCount = 0;

  /** Ends the connection if the screen doesn't report in time that it is there. */
  private readonly connectingTimer = this.makeTimer(() => this.giveUp('Connecting timeout'));
  private readonly resumeTimer = this.makeTimer(() => this.reconnect(), RESUME_DELAY);
  private readonly waitingTimer = this.makeTimer(() => this.giveUp('Timing out waiting for a screen.'), 15_000);
  /** Ends the connection if a screen that was cut off while it played doesn't come back. */
  private readonly absenceTimer = this.makeTimer(() => this.giveUp('The screen is gone.'), 4000);
  private readonly nowPlayingTimer = this.makeTimer(() => this.askForState(), 20_000);
  private readonly pendingVideoTimer = this.makeTimer(() => this.checkPendingVideo(), 5000);
  private readonly idleTimer = this.makeTimer(() => this.disconnect(DisconnectReason.Ended), 86_400_000);

  constructor(
    api: PairingServerApi,
    private readonly screen: RemoteScreen,
    private readonly channelParams: ChannelParams,
  ) {
    super();
    this.channel = new DivanixChannel(api.getUrl('/bc'), channelParams);
    this.channel.setToken(screen.token);
    this.channelKeys = [
      this.channel.subscribe('handlerOpened', this.onOpened, this),
      this.channel.subscribe('handlerClosed', this.onClosed, this),
      this.channel.subscribe('handlerError', this.onError, this),
      this.channel.subscribe('handlerMessage', this.onMessage, this),
    ];
    this.subscribe('remoteQueueChange', () => storeSessionVideoId(this.context.values.videoId));
    // Ends the connection with the page. If `persisted` is true, the browser may show the page again. Unlike
    // "beforeunload", this event doesn't fire for downloads.
    const onHide = ({ persisted }: PageTransitionEvent) => {
      if (!persisted) this.disconnect(DisconnectReason.PageUnload);
    };
    window.addEventListener('pagehide', onHide);
    this.addDisposeCallback(() => window.removeEventListener('pagehide', onHide));
  }

  private makeTimer(callback: () => void, delay?: number): OneShotTimer {
    return this.registerDisposable(new OneShotTimer(callback, delay));
  }

  /**
   * Connects to the screen. With `launchParams`, the screen starts that video. Without them, it continues what it
   * plays.
   */
  connect(reason: ConnectReason, launchParams?: LaunchParams | null): void {
    const session = getStoredChannelSession();
    cancelWithdrawal(this.screen.id);
    if (launchParams) {
      this.unansweredVideoId = launchParams.videoId;
      const params = JSON.stringify(toPlaylistParams(launchParams));
      this.adoptLaunchParams(launchParams);
      log(`Connecting with setPlaylist and params: ${params}`);
      this.channel.connect({ method: 'setPlaylist', params }, reason, session);
    } else {
      log('Connecting without params');
      this.channel.connect(undefined, reason, session);
    }
    this.isResumed = reason === ConnectReason.Resumed;
    this.connectingTimer.start(patience[reason]);
  }

  /** Whether the viewer's video waits for this screen, to which an earlier page was connected. */
  private isResuming(): boolean {
    return this.isResumed && this.connectingTimer.isActive();
  }

  private adoptLaunchParams({ listId, videoId, index, currentTime }: LaunchParams): void {
    if (listId) this.context.update({ listId });
    this.context.setVideo(videoId, index || 0);
    this.context.setPlayerTime(currentTime || 0);
    this.messages.autoplayMode = 'UNSUPPORTED';
  }

  getProxyState(): ProxyState {
    if (this.isEnding) return ProxyState.Gone;
    if (this.isResuming()) return ProxyState.Connecting;
    if (this.channel.reconnectTimer.isActive() || this.absenceTimer.isActive()) return ProxyState.Reconnecting;
    const isConnected = this.channel.isOpen() && !this.connectingTimer.isActive();
    return isConnected ? ProxyState.Connected : ProxyState.Connecting;
  }

  getPlayerContextData(): RemotePlayerContextData {
    if (this.pendingVideoId === null) return this.context.serialize();
    const context = this.context.clone();
    context.setVideo(this.pendingVideoId, context.values.index);
    return context.serialize();
  }

  /** Sets the expected result of a command, before the screen confirms it. */
  setPlayerContextData(data: RemotePlayerContextData): void {
    const before = this.context.clone();
    if (data.videoId !== before.values.videoId) this.expectVideo(data.videoId || null);
    this.context.reset(data);
    if (describeQueue(before) !== describeQueue(this.context)) this.publish('remoteQueueChange');
    if (describePlayer(before) !== describePlayer(this.context)) this.publish('remotePlayerChange');
  }

  private expectVideo(videoId: string | null): void {
    this.pendingVideoId = videoId;
    this.pendingVideoTimer.start();
  }

  /** Returns the id of another remote control of the same screen, or an empty text. */
  getOtherConnectedRemoteId(): string {
    const isOther = (type: string, id: string) => type === REMOTE_CONTROL_TYPE && id !== this.channelParams.id;
    return this.messages.devices.find(({ type, id }) => isOther(type, id))?.id ?? '';
  }

  /** Milliseconds until the next attempt to reconnect; undefined if none is planned. */
  getReconnectTimeout(): number | undefined {
    const { reconnectTimer } = this.channel;
    return reconnectTimer.isActive() ? reconnectTimer.getRemainingTime() : undefined;
  }

  getAutoplayMode(): string {
    return this.messages.autoplayMode;
  }

  getAutoplayVideoId(): string {
    return this.messages.autoplayVideoId;
  }

  /** Makes the next planned attempt to reconnect now. */
  reconnect(): void {
    this.channel.reconnectTimer.fireIfActive();
  }

  sendMessage(command: string, params?: Record<string, unknown>): void {
    if (command === 'setPlaylist') this.isStartAwaited = true;
    // The page has stopped the video while the connection was interrupted: the screen still reports it once.
    if (command === 'stopVideo' && !this.context.values.videoId) this.expectVideo('');
    else if (this.pendingVideoId === '') this.pendingVideoId = null;
    this.send(command, params);
    this.idleTimer.start();
  }

  private send(command: string, params?: Record<string, unknown>): void {
    log(`Sending: action=${command}${params ? `, params=${JSON.stringify(params)}` : ''}`);
    this.channel.sendMessage(command, params);
  }

  disconnect(reason: DisconnectReason): void {
    if (this.isEnding) return;
    log(`Disconnecting with ${reason}`);
    this.connectingTimer.stop();
    this.publish('beforeDisconnect', reason);
    if (reason === DisconnectReason.Ended) releaseSession();
    const { channel, unansweredVideoId } = this;
    // The screen may already have been asked to start the video, which now goes on here.
    this.isWithdrawn = reason === DisconnectReason.Ended && !!unansweredVideoId && channel.isBound();
    if (this.isWithdrawn) {
      for (const key of this.channelKeys) channel.unsubscribeByKey(key);
      forgetChannelSession();
      new VideoWithdrawal(this.screen.id, channel, unansweredVideoId, reason);
    } else {
      channel.disconnect(reason);
    }
    this.dispose();
  }

  override dispose(): void {
    if (this.isEnding) return;
    this.isEnding = true;
    this.publish('beforeDispose');
    this.publish('proxyStateChange', ProxyState.Gone);
    if (!this.isWithdrawn) this.channel.dispose();
    super.dispose();
  }

  handleScreenStatus(isPresent: boolean): void {
    if (isPresent) {
      this.unansweredVideoId = '';
      const wasAbsent = this.absenceTimer.isActive() || this.isLate;
      this.isLate = false;
      for (const timer of [this.connectingTimer, this.waitingTimer, this.absenceTimer]) timer.stop();
      if (!this.channel.isOpen()) return;
      this.publish('proxyStateChange', ProxyState.Connected);
      this.send('getSubtitlesTrack');
      if (wasAbsent) this.send('getNowPlaying');
    } else if (this.connectingTimer.isActive()) {
      // The screen may still join. A resumed one then has to be asked what it plays.
      this.isLate = this.isResumed;
    } else {
      this.handleAbsence();
    }
  }

  /** Ends the connection, unless the screen has a video: it may play on, and be back in a moment. */
  private handleAbsence(): void {
    const { absenceTimer, context } = this;
    if (!context.values.videoId) {
      this.disconnect(DisconnectReason.Ended);
    } else if (!absenceTimer.isActive()) {
      context.update({ returnTime: context.getReturnTime() });
      absenceTimer.start();
      this.publish('proxyStateChange', ProxyState.Reconnecting);
    }
  }

  /**
   * Called when the screen reports its state. While it plays, the state is also requested now and then, in case a
   * report was lost.
   */
  handlePlaybackReport(isPlaying: boolean): void {
    this.questionCount = 0;
    if (isPlaying) this.nowPlayingTimer.start();
    else this.nowPlayingTimer.stop();
  }

  private askForState(): void {
    const { channel, context } = this;
    // Questions that didn't reach the server don't count.
    if (!channel.hasDelivered()) this.questionCount = 0;
    // A screen that ignores two questions was unplugged. Where it had stopped is unknown, but not before its last report.
    if (this.questionCount === 2) context.update({ returnTime: context.getKeptTime() ?? context.values.playerTime });
    this.questionCount++;
    this.send('getNowPlaying');
    if (channel.isOpen()) this.nowPlayingTimer.start(this.questionCount > 2 ? undefined : ANSWER_PATIENCE);
  }

  private onOpened(): void {
    log('Channel opened');
    if (this.isReconnecting) {
      this.isReconnecting = false;
      this.waitingTimer.start();
    }
    storeSession(this.channel.getSession(), this.screen.id);
  }

  private onClosed(): void {
    log('Channel closed');
    releaseSession(!this.connectingTimer.isActive());
    this.dispose();
  }

  private onError(code: number): void {
    const timeout = this.getReconnectTimeout();
    if (timeout === undefined) {
      releaseSession();
      log(`Channel error: ${code} without reconnection`);
      this.dispose();
      return;
    }
    this.isReconnecting = true;
    this.absenceTimer.stop();
    log(`Channel error: ${code} with reconnection in ${timeout} ms`);
    if (this.isResuming()) this.resumeTimer.start();
    else this.publish('proxyStateChange', ProxyState.Reconnecting);
  }

  private onMessage(message: ChannelMessage): void {
    const { action, params } = message;
    // The screen has confirmed the video that was chosen here. If it reports another one later, that is its own choice.
    if (action === 'nowPlaying' && (params.videoId ?? '') === this.pendingVideoId) this.pendingVideoId = null;
    const isEnd = Number(params.state) === RemotePlayerState.Ended;
    // Some screens report an end twice. By then, the page may have sent the next video.
    if (isEnd && action === 'onStateChange' && this.isStartAwaited) return;
    if (params.state && !isEnd) this.isStartAwaited = false;
    this.messages.handle(message);
  }

  private checkPendingVideo(): void {
    const videoId = this.pendingVideoId;
    this.pendingVideoId = null;
    if (videoId !== null && videoId !== this.context.values.videoId) this.send('getNowPlaying');
  }

  private giveUp(reason: string): void {
    log(reason);
    this.disconnect(DisconnectReason.Ended);
  }
}

const describeQueue = ({ values }: RemotePlayerContext) =>
  JSON.stringify([values.listId, values.videoId, values.index]);

const describePlayer = (context: RemotePlayerContext) => {
  const { playerState, volume, muted, trackData } = context.values;
  return JSON.stringify([playerState, volume, muted, context.getCurrentTime(), trackData]);
};

/** In seconds. If the video would start earlier than this, it starts at 0, because a seek isn't worth it. */
const MIN_START_TIME = 5;

function toPlaylistParams({ videoId, currentTime, index, ...others }: LaunchParams): Record<string, unknown> {
  return {
    videoId,
    currentTime: currentTime === undefined || currentTime > MIN_START_TIME ? currentTime : 0,
    playerParams: others.playerParams || undefined,
    locationInfo: others.locationInfo || undefined,
    clickTrackingParams: others.clickTrackingParams || undefined,
    listId: others.listId || undefined,
    currentIndex: index,
  };
}
