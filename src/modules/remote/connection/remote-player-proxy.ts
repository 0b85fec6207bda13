import { EventPublisher } from '../../../base/events/event-publisher';
import { OneShotTimer } from '../../../base/timing/timers';
import type { AudioTrack } from '../../../media/language-tracks';
import type { PlatformSession } from '../cast/cast-platform';
import { CastMediaPath, type MediaCommand } from './cast-media-path';
import { type DivanixConnection, ProxyState } from './divanix-connection';
import { RemotePlayerContext, RemotePlayerState } from './remote-player-context';
import type { ScreenEvents } from './screen-messages';

type ForwardedEvents = Omit<ScreenEvents, 'assistedSignInRequested'>;

export type ProxyEvents = ForwardedEvents & { proxyStateChange: [previous: ProxyState, state: ProxyState] };

const forwardedEvents: readonly (keyof ForwardedEvents)[] = [
  'nowAutoplaying',
  'autoplayDismissed',
  'remotePlayerChange',
  'remoteQueueChange',
  'autoplayModeChange',
  'autoplayUpNext',
  'previousNextChange',
];

const MAX_DEFERRED_CALLS = 50;

/** A caption track as the player describes it, with the style of its text. */
export interface CaptionChoice {
  style?: unknown;
  name?: string;
  languageCode?: string;
  languageName?: string;
  format?: string;
  kind?: string;
  translationLanguage?: { languageCode?: string };
}

/**
 * Controls the screen's player, and follows its state. The state changes with each command, before the screen confirms
 * it. While there is no connection, commands wait.
 */
export class RemotePlayerProxy extends EventPublisher<ProxyEvents> {
  private currentState = ProxyState.Connecting;
  private connection: DivanixConnection | null;
  private forwardingKeys: number[] = [];
  private deferredCalls: (() => void)[] = [];
  private readonly cast = new CastMediaPath(this);

  /** If `startsAtOnce` is false, the first state is published a little later, so that listeners can be added before. */
  constructor(connection: DivanixConnection | null, startsAtOnce: boolean, session?: PlatformSession | null) {
    super();
    const state = connection?.getProxyState() ?? ProxyState.Gone;
    this.connection = connection;
    if (connection && state !== ProxyState.Gone) {
      const key = connection.subscribe('proxyStateChange', this.changeState, this);
      this.addDisposeCallback(() => connection.unsubscribeByKey(key));
      this.startForwarding();
    }
    if (startsAtOnce) this.changeState(state);
    else this.registerDisposable(new OneShotTimer(() => this.changeState(state))).start();
    if (session && state !== ProxyState.Gone) this.cast.attachSession(session);
  }

  get state(): ProxyState {
    return this.currentState;
  }

  private changeState(state: ProxyState): void {
    const previous = this.currentState;
    if (previous === ProxyState.Gone || state === ProxyState.Connecting) return;
    if (state === previous && state !== ProxyState.Reconnecting) return;
    if (state === ProxyState.Gone) {
      this.dispose();
      return;
    }
    this.currentState = state;
    this.publish('proxyStateChange', previous, state);
    while (this.currentState === ProxyState.Connected && this.deferredCalls.length) this.deferredCalls.shift()!();
  }

  private startForwarding(): void {
    const { connection } = this;
    if (!connection) return;
    this.forwardingKeys = forwardedEvents.map((event) =>
      connection.subscribe(event, (...args: unknown[]) => {
        this.publish(event, ...(args as ProxyEvents[typeof event]));
      }),
    );
  }

  private stopForwarding(): void {
    for (const key of this.forwardingKeys.splice(0)) this.connection?.unsubscribeByKey(key);
  }

  /**
   * Returns a copy of the known state of the screen's player. Changes to the copy take effect when it is passed to
   * `setContext`.
   */
  getContext(): RemotePlayerContext {
    return new RemotePlayerContext(this.connection?.getPlayerContextData());
  }

  /**
   * Sets the known state of the screen's player. Other listeners of the connection get events for that, but this
   * proxy's own don't.
   */
  setContext(context: RemotePlayerContext): void {
    this.stopForwarding();
    this.connection?.setPlayerContextData(context.serialize());
    this.startForwarding();
  }

  /** Sends the command at once, without waiting until the screen is connected. */
  send(command: string, params?: Record<string, unknown>): void {
    this.connection?.sendMessage(command, params);
  }

  /** Runs the command now or, if the connection is interrupted, as soon as it is back. */
  whenConnected(call: () => void): void {
    if (this.currentState === ProxyState.Connected) call();
    else if (!this.isDisposed() && this.deferredCalls.length < MAX_DEFERRED_CALLS) this.deferredCalls.push(call);
  }

  private sendByCast(command: string, mediaCommand: MediaCommand, params?: Record<string, unknown>): void {
    const sendDirectly = () => this.send(command, params);
    if (!this.cast.sendCommand(command, mediaCommand, sendDirectly)) sendDirectly();
  }

  play(): void {
    this.whenConnected(() => {
      this.sendByCast('play', (media, onSuccess, onError) => media.play(onSuccess, onError));
      this.expectState(RemotePlayerState.Playing);
    });
  }

  pause(): void {
    this.whenConnected(() => {
      this.sendByCast('pause', (media, onSuccess, onError) => media.pause(onSuccess, onError));
      this.expectState(RemotePlayerState.Paused);
    });
  }

  seekTo(seconds: number): void {
    this.whenConnected(() => {
      const { playerState } = this.getContext().values;
      const resumes = playerState === RemotePlayerState.Playing || playerState === RemotePlayerState.Buffering;
      this.sendByCast('seekTo', (media, onSuccess, onError) => media.seek(seconds, resumes, onSuccess, onError), {
        newTime: seconds,
      });
      this.expectState(RemotePlayerState.Buffering, seconds);
    });
  }

  stop(): void {
    this.whenConnected(() =>
      this.sendByCast('stopVideo', (media, onSuccess, onError) => media.stop(onSuccess, onError)),
    );
    const context = this.getContext();
    context.setVideo('', -1);
    context.clearPlayback();
    this.setContext(context);
    this.publish('remotePlayerChange');
  }

  private expectState(playerState: RemotePlayerState, seconds?: number): void {
    const context = this.getContext();
    // A seek sets a new position in the video. Play and pause keep the one that an ad may cover.
    const returnTime = seconds === undefined ? context.getKeptTime() : undefined;
    context.setPlayerTime(seconds ?? context.getCurrentTime(), returnTime);
    // If the screen has refused the video, the state stays "refused", because no command makes the video play.
    if (context.values.playerState !== RemotePlayerState.Refused) context.update({ playerState });
    this.setContext(context);
    this.publish('remotePlayerChange');
  }

  /** Sets the screen's volume, from 0 to 100. */
  setVolume(volume: number, muted: boolean): void {
    this.whenConnected(() => {
      const context = this.getContext();
      if (!this.cast.setVolume(volume, muted)) {
        const known = context.values.volume;
        this.send('setVolume', { volume, muted, ...(known !== -1 && { delta: volume - known }) });
      }
      context.update({ volume, muted });
      this.setContext(context);
    });
  }

  setSubtitlesTrack(videoId: string, track: CaptionChoice | null): void {
    this.whenConnected(() => {
      if (!track) {
        this.send('setSubtitlesTrack', { videoId });
        return;
      }
      const trackData = {
        trackName: track.name,
        languageCode: track.languageCode,
        sourceLanguageCode: track.translationLanguage?.languageCode ?? '',
        languageName: track.languageName,
        format: track.format,
        kind: track.kind,
      };
      this.send('setSubtitlesTrack', { videoId, style: JSON.stringify(track.style), ...trackData });
      const context = this.getContext();
      context.update({ trackData });
      this.setContext(context);
    });
  }

  setAudioTrack(videoId: string, { languageInfo }: AudioTrack): void {
    this.whenConnected(() => {
      const audioTrackId = languageInfo.id;
      this.send('setAudioTrack', { videoId, audioTrackId });
      const context = this.getContext();
      context.update({ audioTrackId });
      this.setContext(context);
    });
  }

  previous(videoId?: string, index?: number): void {
    this.whenConnected(() => this.move('previous', videoId, index));
  }

  next(videoId?: string, index?: number): void {
    this.whenConnected(() => this.move('next', videoId, index));
  }

  private move(command: string, videoId?: string, index?: number): void {
    if (videoId && index) {
      const context = this.getContext();
      context.setVideo(videoId, index);
      this.setContext(context);
    }
    this.send(command);
  }

  dismissAutoplay(): void {
    this.whenConnected(() => this.send('dismissAutoplay'));
  }

  override dispose(): void {
    const previous = this.currentState;
    if (previous !== ProxyState.Gone) {
      this.currentState = ProxyState.Gone;
      this.publish('proxyStateChange', previous, ProxyState.Gone);
    }
    super.dispose();
  }

  protected override releaseResources(): void {
    this.stopForwarding();
    this.cast.detach();
    this.connection = null;
    this.deferredCalls = [];
    super.releaseResources();
  }
}
