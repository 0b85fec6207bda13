import { getStoredValue } from '../../base/storage/stored-values';
import { AppStates, PlayerTypes } from '../../base/values/player-numbers';
import type { PlayerTime } from '../../media/time-lines';
import type { VideoData } from '../../videodata/video-data';
import { type PlayerState, PlayerStateChange } from '../state/player-state';
import { PlayerCsiTimer } from '../stats/latency-timer';
import type { PlayerHost, PlayerType, VideoPlayerEvents } from '../video/player-context';
import { VideoPlayer } from '../video/video-player';
import type { ApplicationContext, PlayerEventHandlers } from './application-context';

type AnyHandler = (...args: unknown[]) => void;

/** Holds one video player per type. The one that has the media element is the presenting player. */
export class PlayerRegistry {
  /** Set by `createMainPlayer` while the application is built. */
  mainPlayer!: VideoPlayer;
  /** Null only while another player takes over. */
  presentingPlayer: VideoPlayer | null = null;
  /** All players except the main one. */
  private readonly extraPlayers = new Map<PlayerType, VideoPlayer>();

  constructor(private readonly application: ApplicationContext) {}

  createMainPlayer(): void {
    const { commands, config, reactions } = this.application;
    this.mainPlayer = this.createVideoPlayer(PlayerTypes.Main);
    if (!config.isEmbed) {
      const storedRate = getStoredValue<number>('zv-player-playback-rate');
      this.mainPlayer.setRate(commands.snapPlaybackRate(Number(storedRate) || 1));
    }
    subscribePlayerEvents(this.mainPlayer, reactions.mainPlayerHandlers);
  }

  /** Creates a player without registering it. */
  createVideoPlayer(type: PlayerType): VideoPlayer {
    const { application } = this;
    const host: PlayerHost = {
      config: application.config,
      csiTimer: type === PlayerTypes.Ad ? new PlayerCsiTimer(application.config) : application.csiTimer,
      visibility: application.visibility,
      sizeSource: {
        getPlayerSize: () => application.rootView.computePlayerSize(),
        isFullscreen: () => application.visibility.isFullscreen(),
        isWidescreen: () => application.widescreen,
      },
      getVisibilityNumber: () => application.getVisibilityState(),
      raiseCueRangeEvent: (name, range) => application.events.raiseInternalEvent(name as `crn_${string}`, range),
    };
    return new VideoPlayer(type, host);
  }

  registerPlayer(player: VideoPlayer): void {
    if (player !== this.mainPlayer) this.extraPlayers.set(player.playerType, player);
  }

  /** Without a type (or with 0), returns the presenting player. */
  getPlayerByType(type?: PlayerType): VideoPlayer | null {
    if (!type) return this.presentingPlayer;
    return type === PlayerTypes.Main ? this.mainPlayer : (this.extraPlayers.get(type) ?? null);
  }

  getOrCreatePlayer(type: PlayerType): VideoPlayer {
    const existing = this.getPlayerByType(type);
    if (existing) return existing;
    const player = this.createVideoPlayer(type);
    this.registerPlayer(player);
    return player;
  }

  /** Disposes the player of this type. It must be neither the main player nor the presenting one. */
  removePlayer(type: PlayerType): void {
    this.extraPlayers.get(type)?.dispose();
    this.extraPlayers.delete(type);
  }

  /** Puts `player` in the place of the player with the same type, which is disposed. */
  replacePlayer(player: VideoPlayer): void {
    const old = this.getPlayerByType(player.playerType);
    if (player.playerType === PlayerTypes.Main) this.replaceMainPlayer(player);
    // The old player is disposed last: its cue ranges must still exist to be reported as removed.
    if (this.presentingPlayer?.playerType === player.playerType) this.presentPlayer(player);
    else this.registerPlayer(player);
    old?.dispose();
  }

  private replaceMainPlayer(player: VideoPlayer): void {
    const { loading, reactions } = this.application;
    const old = this.mainPlayer;
    player.videoData.autonavState = old.videoData.autonavState;
    unsubscribePlayerEvents(old, reactions.mainPlayerHandlers);
    this.mainPlayer = player;
    player.setRate(old.playbackRate);
    subscribePlayerEvents(player, reactions.mainPlayerHandlers);
    loading.resetPerVideoState();
  }

  // The presenting player

  setPresentingPlayer(type: PlayerType): void {
    this.presentPlayer(this.getOrCreatePlayer(type));
  }

  stopPresentingPlayer(type: PlayerType): void {
    const player = this.getPlayerByType(type);
    if (!player) return;
    if (player === this.mainPlayer) this.clearPresentingPlayer();
    else this.presentPlayer(this.mainPlayer);
  }

  /** Gives the media element to `player`. View, modules and host get this player's events from now on. */
  presentPlayer(player: VideoPlayer): void {
    const previous = this.presentingPlayer;
    if (player === previous) return;
    const { elements, reactions } = this.application;
    // The state is read before the element moves: without its element, the previous player changes to "suspended".
    const previousState = previous?.states.state;
    if (previous) this.withdrawPlayer(previous);
    this.registerPlayer(player);
    this.presentingPlayer = player;
    elements.attachMediaElementToPlayer(player);
    subscribePlayerEvents(player, reactions.presentingPlayerHandlers);

    // The order is the same as when a video loads. Listeners rely on it.
    this.announceVideoData(player, 'newdata');
    const { videoData } = player;
    if (previousState) this.announceState(player, previousState, previous.playerType);
    // A listener of the state may have opened another video, which has been announced already.
    if (player !== this.presentingPlayer || player.videoData !== videoData) return;
    this.announceMedia(player);
    if (player.states.state.isEffectivelyPlaying()) player.playback.playVideo();
  }

  private withdrawPlayer(player: VideoPlayer): void {
    const { cueEvents, modules } = this.application;
    modules.unloadModules();
    cueEvents.publishCueRangeEvent('cuerangesremoved', player.cueRanges.getCueRanges());
    this.clearPresentingPlayer();
  }

  /** Reports how the state differs from that of the previous player, which was reported last. */
  private announceState(player: VideoPlayer, previousState: PlayerState, previousType: PlayerType): void {
    const { events, reactions, states } = this.application;
    const { state } = player.states;
    if (!state.isSameState(previousState)) {
      reactions.publishUnlessRemote('presentingplayerstatechange', new PlayerStateChange(state, previousState));
    }
    if (previousType !== PlayerTypes.Ad) return;
    // During an ad the host gets no states of the video, so the current one is reported afterwards.
    events.tellAmongStates(() => {
      if (player === this.presentingPlayer) states.reportPlayerState(player.states.state);
    });
    reactions.onReturnFromAd();
  }

  /** Reports the data, the quality and the cue ranges that came while another player presented. */
  private announceMedia(player: VideoPlayer): void {
    const { cueEvents, reactions } = this.application;
    if (player.loading.capabilitiesKnown) this.announceVideoData(player, 'dataloaded');
    if (player.quality.shown.get()?.video) reactions.tellQuality();
    cueEvents.publishCueRangeEvent('cuerangesadded', player.cueRanges.getCueRanges());
  }

  private announceVideoData(player: VideoPlayer, kind: 'newdata' | 'dataloaded'): void {
    this.application.videoDataReactions.handleVideoDataChange(kind, player, player.videoData);
  }

  private clearPresentingPlayer(): void {
    const player = this.presentingPlayer;
    if (!player) return;
    const { elements, modules, reactions } = this.application;
    if (elements.mediaElement && modules.slots.webgl?.needsNewElement()) {
      elements.releaseMediaElement();
      elements.createMainMediaElement();
    }
    player.detachMediaElement();
    unsubscribePlayerEvents(player, reactions.presentingPlayerHandlers);
    this.presentingPlayer = null;
  }

  /** Returns `PlayerTypes.Remote` while playback runs on a second screen. */
  computePresentingPlayerType(): PlayerType {
    const { states } = this.application;
    if (states.appState === AppStates.Loading) return PlayerTypes.Main;
    if (states.isRemotePlaybackLoaded()) return PlayerTypes.Remote;
    return this.presentingPlayer ? this.presentingPlayer.playerType : PlayerTypes.Main;
  }

  // Values of the players

  getMainVideoData(): VideoData {
    return this.mainPlayer.videoData;
  }

  getVideoData(): VideoData {
    return (this.presentingPlayer ?? this.mainPlayer).videoData;
  }

  getCurrentTime(type?: PlayerType): PlayerTime {
    if (this.computePresentingPlayerType() === PlayerTypes.Remote)
      return this.application.modules.slots.remote!.getCurrentTime();
    return this.getPlayerByType(type)?.seeking.getCurrentTime() ?? 0;
  }

  getDuration(type?: PlayerType): number {
    return this.getPlayerByType(type)?.seeking.getDuration() ?? 0;
  }

  getPlayerLoadedFraction(type?: PlayerType): number {
    return this.getPlayerByType(type)?.mediaElement?.getMediaLoadedFraction() ?? 0;
  }

  isPeggedToLive(force = false): boolean {
    const { live, seeking } = this.mainPlayer;
    return live.isAtLiveHead(seeking.getCurrentTime(), force);
  }

  disposeExtraPlayers(): void {
    this.extraPlayers.forEach((player) => {
      player.dispose();
    });
    this.extraPlayers.clear();
  }
}

function subscribePlayerEvents(player: VideoPlayer, handlers: PlayerEventHandlers): void {
  forEachHandler(handlers, (topic, handler) => player.subscribe(topic, handler));
}

function unsubscribePlayerEvents(player: VideoPlayer, handlers: PlayerEventHandlers): void {
  forEachHandler(handlers, (topic, handler) => player.unsubscribe(topic, handler));
}

function forEachHandler(
  handlers: PlayerEventHandlers,
  action: (topic: keyof VideoPlayerEvents, handler: AnyHandler) => void,
): void {
  for (const [topic, handler] of Object.entries(handlers)) {
    action(topic as keyof VideoPlayerEvents, handler as AnyHandler);
  }
}
