import { Disposable } from '../../base/events/disposable';
import { sendAjaxRequest } from '../../base/net/requests';
import { translateMessage } from '../../base/page/message-table';
import { Throttle } from '../../base/timing/call-limits';
import { OneShotTimer } from '../../base/timing/timers';
import { AppStates, PlayerTypes } from '../../base/values/player-numbers';
import type { AudioTrack } from '../../media/language-tracks';
import type { PlayerModuleApi } from '../../player/api/module-api';
import { endPlayerPlayback } from '../../player/modules/player-facade';
import { PlayerListeners } from '../../player/modules/player-listeners';
import { PlayerState, PlayerStateChange, StateFlag } from '../../player/state/player-state';
import { getVideoIdFromArgs } from '../../videodata/argument-parsers';
import { VideoData } from '../../videodata/video-data';
import { ProxyState } from './connection/divanix-connection';
import { type RemotePlayerContext, RemotePlayerState } from './connection/remote-player-context';
import type { RemotePlayerProxy } from './connection/remote-player-proxy';
import { makeLaunchParams } from './launch-params';
import { RemoteCaptions } from './remote-captions';

/** The screen's playback as the player shows it. The module holds these values, because the player asks it for them. */
export interface RemotePresentation {
  presentingState: PlayerState;
  currentTime: number;
  /** Returns an error text that names the screen. */
  describeError(): string;
}

const PROGRESS_MS = 500;
const SEEK_MS = 1000;
/** After a change of the volume here, the screen may still report the old volume for this many milliseconds. */
const VOLUME_MS = 1000;
/** In seconds. A screen that repeats less than this of what was watched here isn't worth a seek. */
const MAX_REPEATED_TIME = 5;

/**
 * The player's state for each state of the screen. Other states of the screen, except `Refused`, don't change the
 * player's.
 */
const presentedFlags: ReadonlyMap<number, number> = /* @__PURE__ */ new Map([
  [RemotePlayerState.Unstarted, StateFlag.Unstarted],
  [RemotePlayerState.Ended, StateFlag.Ended],
  [RemotePlayerState.Playing, StateFlag.Playing],
  [RemotePlayerState.Paused, StateFlag.Paused],
  [RemotePlayerState.Buffering, StateFlag.Playing | StateFlag.Buffering],
  [RemotePlayerState.AdPlaying, StateFlag.Playing],
  // Usually the video follows, which has to load first.
  [RemotePlayerState.AdEnded, StateFlag.Playing | StateFlag.Buffering],
  [RemotePlayerState.AdPaused, StateFlag.Paused],
  [RemotePlayerState.AdOther, StateFlag.Playing | StateFlag.Buffering],
]);

interface QueueItem {
  videoId: string;
  title: string;
  author: string;
  url: string;
}

/** While a screen plays, shows its playback as the player's own, and sends it the viewer's commands. */
export class RemotePlayerController extends Disposable {
  /** The video that the screen plays next. */
  suggestion: VideoData | null = null;
  /** Second at which the page's video continues when the screen has gone on to another one. Null before that. */
  stoppedAt: number | null = null;
  /** The second that the viewer has reached here while the screen was starting. 0 once the screen plays. */
  watchedUntil = 0;
  /** Whether the screen has the page's video or was just sent it. */
  private isVideoOnScreen = false;
  /** Whether the screen still has the video that the page has just replaced. */
  private isReplacedVideoOnScreen = false;
  /** Whether a video that has to play can't be sent yet, because the connection is interrupted. */
  private isVideoUnsent = false;
  /** Whether the unsent video was paused meanwhile. */
  private isUnsentVideoPaused = false;
  /** Where the page's video continues: 0 after its end. Differs from the shown time during an ad. */
  private videoTime = 0;
  private suggestionRequest: XMLHttpRequest | undefined;
  /** Id of the next video. It is known before `suggestion` has loaded. */
  private upNextId: string | undefined;
  /** Whether the screen had reported the video's end before the ads that it plays now. */
  private isVideoOver = false;

  private readonly refusedState = new PlayerState(StateFlag.Error, {
    errorCode: 'qrx.remoteerror',
    message: translateMessage('This video is not available for remote playback.'),
    subreason: this.presentation.describeError(),
  });
  private readonly progressTimer = this.registerDisposable(new OneShotTimer(this.followProgress, PROGRESS_MS, this));
  private readonly volumeTimer = this.registerDisposable(new OneShotTimer(this.followVolume, VOLUME_MS, this));
  /** Runs when the video has ended, but only after all events that report the end. */
  private readonly endTimer = this.registerDisposable(new OneShotTimer(this.onVideoEnd, 0, this));
  private readonly seeks = this.registerDisposable(new Throttle(this.seek, SEEK_MS, this));
  private readonly captions: RemoteCaptions;

  constructor(
    private readonly presentation: RemotePresentation,
    private readonly api: PlayerModuleApi,
    private readonly proxy: RemotePlayerProxy,
  ) {
    super();
    this.captions = this.registerDisposable(new RemoteCaptions(api, proxy, () => this.isRemotePlayingMainVideo()));
    this.listenToPlayer();
    this.listenToScreen();
    this.followPlayer();
  }

  private listenToPlayer(): void {
    const playerEvents = this.registerDisposable(new PlayerListeners(this.api));
    playerEvents.listen('videoplayerreset', () => {
      // The page has loaded another video. So nothing must follow the end of the last one any more.
      this.endTimer.stop();
      this.isVideoOver = false;
      const wasOnScreen = this.isVideoOnScreen;
      this.followQueue();
      this.isReplacedVideoOnScreen = wasOnScreen && !this.isVideoOnScreen;
      // The new video continues at its own start, not where the last one has stopped.
      this.stoppedAt = this.getMainVideo()?.startSeconds ?? null;
      this.watchedUntil = 0;
      this.isVideoUnsent = false;
    });
    // `Started`: a video starts, either a new one or a cued one. The screen has to play it.
    playerEvents.listen('appstatechange', (state) => {
      if (state === AppStates.Started) this.startMainVideo();
      // The page has cued another video. Its later commands wouldn't stop the one that is still on the screen.
      if (state === AppStates.Cued && this.isReplacedVideoOnScreen) this.proxy.stop();
    });
    // The browser can play the element by itself, as from a picture-in-picture window. The screen plays instead.
    playerEvents.listen('applicationplayerstatechange', ({ state }) => {
      if (!state.isPlaying()) return;
      this.api.application.players.mainPlayer.playback.pauseVideo();
      this.dispatchControlCommand('control_play');
    });
    playerEvents.listen('qrxautoplaycancel', () => this.proxy.dismissAutoplay());
    playerEvents.listen('onVolumeChange', ({ volume, muted }) => this.sendVolume(Math.round(volume), muted));
  }

  private listenToScreen(): void {
    const { proxy } = this;
    const { events } = this.api.application;
    const keys = [
      proxy.subscribe('proxyStateChange', (_previous, state) => this.onProxyState(state)),
      proxy.subscribe('remotePlayerChange', () => this.followPlayer()),
      proxy.subscribe('remoteQueueChange', () => {
        if (this.hasScreenMovedOn()) this.endTimer.start();
        this.followQueue();
        this.followList();
      }),
      proxy.subscribe('autoplayUpNext', (videoId) => this.fetchSuggestion(videoId)),
      proxy.subscribe('previousNextChange', () => events.raiseInternalEvent('qrxpreviousnextchange')),
      proxy.subscribe('nowAutoplaying', (countdown) => {
        if (!Number.isNaN(countdown)) events.raiseInternalEvent('qrxnowautoplaying', countdown);
      }),
      proxy.subscribe('autoplayDismissed', () => events.raiseInternalEvent('qrxautoplaycanceled')),
    ];
    this.addDisposeCallback(() => {
      for (const key of keys) proxy.unsubscribeByKey(key);
    });
  }

  private getMainVideo(): VideoData | null {
    return this.api.getVideoData(PlayerTypes.Main);
  }

  private isRemotePlayingMainVideo(): boolean {
    return this.proxy.getContext().values.videoId === this.getMainVideo()?.videoId;
  }

  // From the player to the screen

  /** Whether the page's video has to play here if the screen doesn't come back. */
  isStartUnsent(): boolean {
    return this.isVideoUnsent && !this.isUnsentVideoPaused;
  }

  /**
   * Sends the viewer's command to the screen. Ignores it while the connection is interrupted, because nobody expects a
   * command to take effect later. Only a stop does, because the screen would play on for ever.
   */
  dispatchControlCommand(command: string, ...args: unknown[]): void {
    if (this.proxy.state === ProxyState.Reconnecting && command !== 'control_stop') {
      if (/^control_(pause|play)$/.test(command)) this.isUnsentVideoPaused = command === 'control_pause';
      return;
    }
    if (this.isRemotePlayingMainVideo()) this.controlMainVideo(command, args);
    else if (command === 'control_seek') this.sendVideoToReceiver(args[0] as number);
    else if (/^control_(toggle_play_pause|play)$/.test(command)) this.sendVideoToReceiver(this.getStartTime());
  }

  private controlMainVideo(command: string, args: unknown[]): void {
    const { proxy } = this;
    const context = proxy.getContext();
    if (command === 'control_play' || (command === 'control_toggle_play_pause' && !context.isPlaying())) {
      proxy.play();
    } else if (command === 'control_pause' || command === 'control_toggle_play_pause') {
      proxy.pause();
    } else if (command === 'control_stop') {
      proxy.stop();
    } else if (command === 'control_seek') {
      if (!context.isAdPlaying()) this.seeks.fire(args[0] as number, Boolean(args[1]));
    } else if (command === 'control_set_audio_track') {
      proxy.setAudioTrack(context.values.videoId, args[0] as AudioTrack);
    }
  }

  /**
   * Seeks on the screen. While the viewer drags the progress bar, nothing happens there: only the end of the drag
   * seeks.
   */
  private seek(time: number, allowSeekAhead: boolean): void {
    this.watchedUntil = 0;
    const context = this.proxy.getContext();
    // A seek to the newest moment of a live stream has an infinite time. The screen gets the end of the seekable range
    // instead.
    const target = context.isLive() ? Math.min(time, context.getSeekableEnd()) : time;
    if (context.values.playerState === RemotePlayerState.Unstarted) this.sendVideoToReceiver(target);
    else if (allowSeekAhead) this.proxy.seekTo(target);
  }

  /** Sends the page's video to the screen, even if that plays it already: the start may be different. */
  startMainVideo(): void {
    this.sendVideoToReceiver(this.getMainVideo()?.startSeconds ?? 0);
  }

  private getStartTime(): number {
    return this.api.getCurrentTime() || (this.stoppedAt ?? this.getMainVideo()?.startSeconds ?? 0);
  }

  private sendVideoToReceiver(time: number): void {
    const { proxy } = this;
    this.watchedUntil = 0;
    const { videoId, index, listId, currentTime, ...others } = makeLaunchParams(this.api, time);
    const context = proxy.getContext();
    context.setVideo(videoId, index);
    context.setPlayerTime(time);
    // The same video may start again after its end.
    if (context.values.playerState === RemotePlayerState.Ended) {
      context.update({ playerState: RemotePlayerState.Unstarted });
    }
    const params = {
      videoId,
      currentIndex: index,
      ...(currentTime && { currentTime }),
      ...(listId && { listId }),
      ...(others.playerParams && { playerParams: others.playerParams }),
      ...(others.clickTrackingParams && { clickTrackingParams: others.clickTrackingParams }),
      ...(others.locationInfo && { locationInfo: JSON.stringify(others.locationInfo) }),
    };
    this.isVideoOnScreen = true;
    this.isReplacedVideoOnScreen = false;
    this.isVideoUnsent = true;
    this.isUnsentVideoPaused = false;
    proxy.whenConnected(() => {
      this.isVideoUnsent = false;
      proxy.send('setPlaylist', params);
    });
    // If the video is part of a list, the screen reports its position there. If not, the expected video is set here.
    if (!listId) proxy.setContext(context);
    this.present(new PlayerState(StateFlag.Buffering));
  }

  private sendVolume(volume: number, muted: boolean): void {
    const { values } = this.proxy.getContext();
    if (!this.isRemotePlayingMainVideo() || (volume === values.volume && muted === values.muted)) return;
    this.volumeTimer.start();
    this.proxy.setVolume(volume, muted);
  }

  // From the screen to the player

  private onProxyState(state: ProxyState): void {
    if (state === ProxyState.Reconnecting) this.progressTimer.stop();
    else if (state === ProxyState.Connected) this.followPlayer();
  }

  private followQueue(): void {
    this.isVideoOnScreen = this.isRemotePlayingMainVideo();
    if (!this.isVideoOnScreen) this.resetPresentation();
  }

  /**
   * If the screen moves to another video of the page's list, the player here shows that one, too. A list without an id
   * is only known here. After a reload, the screen still plays the video that the earlier page has sent from it.
   */
  private followList(): void {
    const { api } = this;
    const { index = -1, listId, videoId } = this.proxy.getContext().values;
    const playlist = api.getPlaylist();
    const item = playlist?.items[index];
    if (!playlist || !item || this.isRemotePlayingMainVideo()) return;
    const isSameList = listId === api.getPlaylistId() || (!listId && this.stoppedAt === null);
    if (!isSameList || getVideoIdFromArgs(item) !== videoId) return;
    playlist.setPlaylistIndex(playlist.order.indexOf(index));
    const videoData = playlist.getVideoDataAt();
    if (videoData) api.application.loading.cueVideoData(videoData, PlayerTypes.Main);
  }

  private followPlayer(): void {
    this.followQueue();
    if (!this.isVideoOnScreen) return;
    const context = this.proxy.getContext();
    this.progressTimer.stop();
    this.followState(context);
    this.captions.follow(context.values.trackData);
    if (!this.volumeTimer.isActive()) this.followVolume();
  }

  private followState(context: RemotePlayerContext): void {
    const { playerState } = context.values;
    // A screen that refuses or drops the video has no time for it. Then the last one counts.
    if (playerState >= RemotePlayerState.Ended || context.getReturnTime()) this.videoTime = context.getReturnTime();
    if (playerState < RemotePlayerState.AdPlaying) this.isVideoOver = playerState === RemotePlayerState.Ended;
    const isEndOfAll = this.isVideoOver && playerState === RemotePlayerState.AdEnded;
    const flags = isEndOfAll ? StateFlag.Ended : presentedFlags.get(playerState);
    if (playerState === RemotePlayerState.Refused) this.present(this.refusedState);
    else if (flags) this.present(new PlayerState(flags));

    if (context.isPlaying() || context.isAdPlaying()) {
      this.followProgress();
      if (context.isPlaying()) this.skipWatchedPart();
    } else if (flags === StateFlag.Ended) {
      this.seeks.stop();
      this.syncProgress(this.getMainVideo()?.lengthSeconds ?? 0);
      if (playerState === RemotePlayerState.Ended) this.endTimer.start();
    } else if (playerState === RemotePlayerState.Paused || playerState === RemotePlayerState.Buffering) {
      this.syncProgress(context.getCurrentTime());
    }
  }

  /** Called when the screen plays. If it has started late, it would repeat what the viewer has just watched here. */
  private skipWatchedPart(): void {
    const { watchedUntil } = this;
    this.watchedUntil = 0;
    if (watchedUntil > this.presentation.currentTime + MAX_REPEATED_TIME) this.proxy.seekTo(watchedUntil);
  }

  /**
   * Whether the screen has gone on from the page's video to the next one that it had announced, for instance because
   * somebody has pressed "Next" there.
   */
  private hasScreenMovedOn(): boolean {
    const wasPlaying = !this.presentation.presentingState.hasStateFlag(StateFlag.Unstarted);
    return wasPlaying && !this.isRemotePlayingMainVideo() && this.proxy.getContext().values.videoId === this.upNextId;
  }

  /** Starts the next video of a list that only the page knows. Through all other lists the screen moves by itself. */
  private onVideoEnd(): void {
    const { playlists, reactions } = this.api.application;
    // Some screens report right after the end that the video is unstarted.
    const hasEnded = this.presentation.presentingState.hasStateFlag(StateFlag.Ended | StateFlag.Unstarted);
    const isOver = hasEnded || !this.isRemotePlayingMainVideo();
    if (isOver && !playlists.isQueueOnScreen() && playlists.playlist?.hasNext()) reactions.moveOn();
  }

  /** Updates the shown time now and then, because the screen reports its time less often. */
  private followProgress(): void {
    const context = this.proxy.getContext();
    this.videoTime = context.getReturnTime();
    this.syncProgress(context.getCurrentTime());
    this.progressTimer.start();
  }

  private syncProgress(time: number): void {
    const { events } = this.api.application;
    this.presentation.currentTime = time;
    events.raiseInternalEvent('progresssync');
    events.raiseApiEvent('onVideoProgress', time);
  }

  private resetPresentation(): void {
    this.progressTimer.stop();
    // Remembers where the page's video has stopped.
    if (this.presentation.currentTime) this.stoppedAt = this.videoTime;
    this.syncProgress(0);
    this.present(new PlayerState());
  }

  private present(state: PlayerState): void {
    const { api, presentation } = this;
    const change = new PlayerStateChange(state, presentation.presentingState);
    if (state.isSameState(change.previous)) return;
    if (!state.hasStateFlag(StateFlag.Unstarted)) api.application.loading.forgetStop();
    const endChange = change.getStateFlagChange(StateFlag.Ended);
    if (endChange) endPlayerPlayback(api, endChange > 0);
    presentation.presentingState = state;
    api.application.events.raiseInternalEvent('presentingplayerstatechange', change);
    if (state.errorInfo) api.application.reactions.tellHostOfError(state.errorInfo);
  }

  private followVolume(): void {
    const { volume, muted } = this.proxy.getContext().values;
    const { state } = this.api.application.volume;
    if (volume === -1 || !this.isRemotePlayingMainVideo()) return;
    if (volume !== Math.round(state.volume) || muted !== state.muted) {
      this.api.application.volume.setVolumeState({ volume, muted });
    }
  }

  private fetchSuggestion(videoId: string | undefined): void {
    this.suggestionRequest?.abort();
    this.suggestion = null;
    this.upNextId = videoId;
    if (!videoId) return;
    this.suggestionRequest = sendAjaxRequest('/watch_queue_ajax', {
      queryParams: { action_get_watch_queue_item: 1, video_id: videoId },
      onSuccess: (_request, item: QueueItem) => {
        if (this.isDisposed()) return;
        const { title, author, url } = item;
        this.suggestion = new VideoData({ videoId: item.videoId, title, author, murlmq_webp: url });
        this.api.application.events.raiseInternalEvent('qrxautoplayupnext', this.suggestion);
      },
    });
  }

  protected override releaseResources(): void {
    super.releaseResources();
    this.suggestionRequest?.abort();
  }
}
