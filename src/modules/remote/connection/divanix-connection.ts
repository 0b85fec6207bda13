/*
 * Ties one screen's channel to a local copy of its player state, and keeps both going from
 * connecting to disposal. Incoming messages first pass the check for unconfirmed videos and then
 * change the context, while commands go out through the channel. Helpers watch whether the screen
 * is present, ask for its state and call back into the connection, which publishes the resulting
 * states. The end runs through `disconnect` and `dispose`, where the channel is either closed or
 * handed to a withdrawal that outlives the connection.
 */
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
import { RemotePlayerContext, type RemotePlayerContextData } from './remote-player-context';
import { type ScreenEvents, type ScreenMessageHost, ScreenMessages } from './screen-messages';
import { ScreenPresence } from './screen-presence';
import { StateQuestions } from './state-questions';
import { UnconfirmedVideo } from './unconfirmed-video';
import { cancelWithdrawal, VideoWithdrawal } from './video-withdrawal';

/**
 * The first three states can follow each other repeatedly. `Gone` is final, because it comes with
 * the disposal.
 */
export enum ProxyState {
  Connecting = 0,
  Connected = 1,
  Reconnecting = 2,
  Gone = 3,
}

/**
 * Also passed to the channel. A resumed connection is given a different wait for its screen than a
 * chosen one.
 */
export enum ConnectReason {
  Resumed = 0,
  ChosenByUser = 1,
}

export enum DisconnectReason {
  /** The viewer has ended the connection, or the screen doesn't answer any more. */
  Ended = 1,
  /**
   * The page goes away, but the stored ids stay, so that the tab's next page can return to the
   * screen.
   */
  PageUnload = 2,
}

export type ConnectionEvents = ScreenEvents & {
  proxyStateChange: [state: ProxyState];
  beforeDisconnect: [reason: DisconnectReason];
  beforeDispose: [];
};

const log = (message: string) => writeDebugLog('conn', message);

/**
 * A connection to one screen through the pairing server. It follows the screen's player, and sends commands to it.
 * Scripts of other builds use it, too, so the names of its public methods are fixed.
 */
export class DivanixConnection extends EventPublisher<ConnectionEvents> implements ScreenMessageHost {
  readonly context = new RemotePlayerContext();
  private readonly messages = new ScreenMessages(this);
  private readonly channel = new DivanixChannel(this.api.getUrl('/bc'), this.channelParams);
  private readonly channelKeys: number[];
  private isEnding = false;
  /** Whether a `VideoWithdrawal` has taken over the channel. */
  private isWithdrawn = false;

  /**
   * Stands before the fields that receive it, because fields are set up in the order in which they
   * are written. It uses `send`, so that questions asked by the connection itself don't count as
   * use by the viewer.
   */
  private readonly queryState = () => this.send('getNowPlaying');
  /**
   * Decides how long to wait for the screen. When the time is up, it calls `giveUp`, which ends
   * the connection.
   */
  private readonly presence = this.registerDisposable(new ScreenPresence(this.channel, (why) => this.giveUp(why)));
  private readonly questions = this.registerDisposable(new StateQuestions(this.channel, this.context, this.queryState));
  private readonly unconfirmedVideo = this.registerDisposable(new UnconfirmedVideo(this.context, this.queryState));
  /**
   * Ends a connection 24 hours after the last command. It is started by `sendMessage`, not by
   * connecting.
   */
  private readonly idleTimer = this.registerDisposable(
    new OneShotTimer(() => this.disconnect(DisconnectReason.Ended), 86_400_000),
  );

  constructor(
    private readonly api: PairingServerApi,
    private readonly screen: RemoteScreen,
    private readonly channelParams: ChannelParams,
  ) {
    super();
    this.channel.setToken(screen.token);
    // The keys are kept so that `disconnect` can take these handlers off a channel that lives on.
    this.channelKeys = [
      this.channel.subscribe('handlerOpened', this.onOpened, this),
      this.channel.subscribe('handlerClosed', this.onClosed, this),
      this.channel.subscribe('handlerError', this.onError, this),
      this.channel.subscribe('handlerMessage', this.onMessage, this),
    ];
    // Keeps the stored video in step with the queue, for a later page of the tab.
    this.subscribe('remoteQueueChange', () => storeSessionVideoId(this.context.values.videoId));
    // Ends the connection with the page. If `persisted` is true, the browser may show the page again. Unlike
    // "beforeunload", this event doesn't fire for downloads.
    const onHide = ({ persisted }: PageTransitionEvent) => {
      if (!persisted) this.disconnect(DisconnectReason.PageUnload);
    };
    window.addEventListener('pagehide', onHide);
    this.addDisposeCallback(() => window.removeEventListener('pagehide', onHide));
  }

  /**
   * Connects to the screen. With `launchParams`, the screen starts that video. Without them, it continues what it
   * plays.
   */
  connect(reason: ConnectReason, launchParams?: LaunchParams | null): void {
    const session = getStoredChannelSession();
    // If an earlier connection to this screen is still waiting to stop its video, it must not do
    // so now that the screen is wanted again.
    cancelWithdrawal(this.screen.id);
    if (launchParams) {
      // Remembered until the screen reports itself. If the connection ends before that,
      // `disconnect` knows that a video may still start.
      this.unconfirmedVideo.launchId = launchParams.videoId;
      const params = JSON.stringify(toPlaylistParams(launchParams));
      this.adoptLaunchParams(launchParams);
      log(`Connecting with setPlaylist and params: ${params}`);
      this.channel.connect({ method: 'setPlaylist', params }, reason, session);
    } else {
      log('Connecting without params');
      this.channel.connect(undefined, reason, session);
    }
    this.presence.startConnecting(reason === ConnectReason.Resumed);
  }

  /**
   * Shows the requested video at once, before the screen has said anything. Without an index or a
   * time, both are 0, and a missing list leaves the known one as it is.
   */
  private adoptLaunchParams({ listId, videoId, index, currentTime }: LaunchParams): void {
    if (listId) this.context.update({ listId });
    this.context.setVideo(videoId, index || 0);
    this.context.setPlayerTime(currentTime || 0);
    this.messages.autoplayMode = 'UNSUPPORTED';
  }

  /**
   * The order of the checks matters. A later page that is still looking for its screen counts as
   * connecting even while a new attempt is planned, so it has to be checked before the timer. An
   * open channel isn't enough for `Connected`: the screen must have reported itself, too.
   */
  getProxyState(): ProxyState {
    const { channel, presence } = this;
    if (this.isEnding) return ProxyState.Gone;
    if (presence.isResuming()) return ProxyState.Connecting;
    if (channel.reconnectTimer.isActive() || presence.isAbsent()) return ProxyState.Reconnecting;
    const isConnected = channel.isOpen() && !presence.isConnecting();
    return isConnected ? ProxyState.Connected : ProxyState.Connecting;
  }

  getPlayerContextData(): RemotePlayerContextData {
    const { id } = this.unconfirmedVideo;
    // Null means that no chosen video awaits its confirmation, so the context can be returned as
    // it is. Otherwise the chosen video is put into a copy, and the context keeps what the screen
    // has said.
    if (id === null) return this.context.serialize();
    const context = this.context.clone();
    context.setVideo(id, context.values.index);
    return context.serialize();
  }

  /** Sets the expected result of a command, before the screen confirms it. */
  setPlayerContextData(data: RemotePlayerContextData): void {
    // A copy, because `reset` overwrites the context and the comparison below needs the old
    // values.
    const before = this.context.clone();
    if (data.videoId !== before.values.videoId) this.unconfirmedVideo.expect(data.videoId || null);
    this.context.reset(data);
    // Queue and player are compared separately. Changing only the volume from 40 to 50 publishes
    // `remotePlayerChange` alone.
    if (describeQueue(before) !== describeQueue(this.context)) this.publish('remoteQueueChange');
    if (describePlayer(before) !== describePlayer(this.context)) this.publish('remotePlayerChange');
  }

  /** Returns the id of another remote control of the same screen, or an empty text. */
  getOtherConnectedRemoteId(): string {
    // This device is in the screen's list itself, so its own id has to be left out.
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
    // Hears of the command before it is sent, because later reports have to be judged by it.
    this.unconfirmedVideo.onCommand(command);
    this.send(command, params);
    this.idleTimer.start();
  }

  private send(command: string, params?: Record<string, unknown>): void {
    log(`Sending: action=${command}${params ? `, params=${JSON.stringify(params)}` : ''}`);
    this.channel.sendMessage(command, params);
  }

  disconnect(reason: DisconnectReason): void {
    // Ending takes place once. Later calls, such as from a handler that runs during the end, do
    // nothing.
    if (this.isEnding) return;
    log(`Disconnecting with ${reason}`);
    this.presence.stopConnecting();
    // Published while the connection still works, so that subscribers can read its last state.
    this.publish('beforeDisconnect', reason);
    if (reason === DisconnectReason.Ended) releaseSession();
    const { channel } = this;
    const { launchId } = this.unconfirmedVideo;
    // The screen may already have been asked to start the video, which now goes on here.
    this.isWithdrawn = reason === DisconnectReason.Ended && !!launchId && channel.isBound();
    // The channel lives on only if the viewer has ended a bound connection whose launched video
    // the screen hasn't answered yet. The handlers are removed first, so that the channel's later
    // messages no longer reach this connection. Forgetting the stored session keeps the next
    // connection from resuming the channel that the withdrawal still needs.
    if (this.isWithdrawn) {
      for (const key of this.channelKeys) channel.unsubscribeByKey(key);
      forgetChannelSession();
      new VideoWithdrawal(this.screen.id, channel, launchId, reason);
    } else {
      channel.disconnect(reason);
    }
    this.dispose();
  }

  override dispose(): void {
    if (this.isEnding) return;
    // Set before publishing, so that subscribers who ask for the state get `Gone`, and those who
    // call `disconnect` again change nothing.
    this.isEnding = true;
    this.publish('beforeDispose');
    this.publish('proxyStateChange', ProxyState.Gone);
    // After a withdrawal, the channel belongs to the `VideoWithdrawal`, and disposing it here
    // would cut off the request to stop the video.
    if (!this.isWithdrawn) this.channel.dispose();
    super.dispose();
  }

  handleScreenStatus(isPresent: boolean): void {
    const { presence } = this;
    if (isPresent) {
      // The screen has answered, so from now on the end of the connection no longer needs a
      // withdrawal.
      this.unconfirmedVideo.launchId = '';
      const wasAbsent = presence.onPresent();
      // A status can be handled while the channel isn't open. Then nothing is published or sent.
      if (!this.channel.isOpen()) return;
      this.publish('proxyStateChange', ProxyState.Connected);
      this.send('getSubtitlesTrack');
      // What the screen did during its absence is unknown here, so the context may be out of date.
      if (wasAbsent) this.queryState();
    } else if (presence.isConnecting()) {
      presence.onLate();
    } else {
      this.handleAbsence();
    }
  }

  /** Ends the connection, unless the screen has a video: it may play on, and be back in a moment. */
  private handleAbsence(): void {
    const { context, presence } = this;
    if (!context.values.videoId) {
      this.disconnect(DisconnectReason.Ended);
    } else if (!presence.isAbsent()) {
      // Saves the time to return to before the absence begins, while it can still be worked out
      // from the screen's last reports.
      context.update({ returnTime: context.getReturnTime() });
      presence.startAbsence();
      this.publish('proxyStateChange', ProxyState.Reconnecting);
    }
  }

  handlePlaybackReport(isPlaying: boolean): void {
    this.questions.onReport(isPlaying);
  }

  private onOpened(): void {
    log('Channel opened');
    this.presence.onChannelOpened();
    // Saved as soon as the channel is open, so that even a page closed right afterwards leaves a
    // session to continue.
    storeSession(this.channel.getSession(), this.screen.id);
  }

  private onClosed(): void {
    log('Channel closed');
    // The ids are kept only if the screen had been reached. A page that was still connecting
    // leaves no screen for the next one.
    releaseSession(!this.presence.isConnecting());
    this.dispose();
  }

  private onError(code: number): void {
    const timeout = this.getReconnectTimeout();
    // Without a planned attempt, the channel won't come back by itself, so the session is released
    // and the connection ends.
    if (timeout === undefined) {
      releaseSession();
      log(`Channel error: ${code} without reconnection`);
      this.dispose();
      return;
    }
    log(`Channel error: ${code} with reconnection in ${timeout} ms`);
    this.presence.onChannelBroken();
    // A resumed connection hasn't been connected on this page yet, so it stays at `Connecting`
    // during its retries.
    if (!this.presence.isResuming()) this.publish('proxyStateChange', ProxyState.Reconnecting);
  }

  private onMessage(message: ChannelMessage): void {
    // A report that contradicts a video just chosen here can be held back, and then changes
    // nothing.
    if (this.unconfirmedVideo.onMessage(message)) this.messages.handle(message);
  }

  private giveUp(reason: string): void {
    log(reason);
    this.disconnect(DisconnectReason.Ended);
  }
}

/**
 * Turns the values into text, so that two states can be compared by content and not by object.
 */
const describeQueue = ({ values }: RemotePlayerContext) =>
  JSON.stringify([values.listId, values.videoId, values.index]);

/**
 * Includes the current time, so that a seek counts as a change even if the state stays the same.
 */
const describePlayer = (context: RemotePlayerContext) => {
  const { playerState, volume, muted, trackData } = context.values;
  return JSON.stringify([playerState, volume, muted, context.getCurrentTime(), trackData]);
};

/** In seconds. If the video would start earlier than this, it starts at 0, because a seek isn't worth it. */
const MIN_START_TIME = 5;

/**
 * A `currentTime` of 5 becomes 0, while 6 stays 6 and a missing one stays undefined. Empty texts
 * become undefined as well, because `JSON.stringify` leaves such fields out of the message.
 */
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
