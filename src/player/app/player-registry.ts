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

/**
 * Holds the video players, one per type. Only one of them is shown: the "presenting" player, which has the media
 * element.
 */
export class PlayerRegistry {
  /** Set by `createMainPlayer` while the application is built. */
  mainPlayer!: VideoPlayer;
  /** Null only for the moment in which another player takes over. */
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

  /** Creates a player, but doesn't add it to this registry. */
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

  /** Without a type (or with 0), returns the player that is shown at the moment. */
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

  /** Disposes the player of this type. Must not be called for the main player, nor for the one that is shown. */
  removePlayer(type: PlayerType): void {
    this.extraPlayers.get(type)?.dispose();
    this.extraPlayers.delete(type);
  }

  /** Puts `player` in the place of the current player with the same type, and disposes the current one. */
  replacePlayer(player: VideoPlayer): void {
    const old = this.getPlayerByType(player.playerType);
    if (player.playerType === PlayerTypes.Main) this.replaceMainPlayer(player);
    // The old player is disposed last, because its cue ranges must still exist when they are reported as removed.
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

  /**
   * Gives the media element to `player`. From now on the view, the modules and the host page get this player's events.
   */
  presentPlayer(player: VideoPlayer): void {
    const previous = this.presentingPlayer;
    if (player === previous) return;
    const { elements, reactions } = this.application;
    // Reads the state before the element is taken away, because this changes the previous player's state to
    // "suspended".
    const previousState = previous?.states.state;
    if (previous) this.withdrawPlayer(previous);
    this.registerPlayer(player);
    this.presentingPlayer = player;
    elements.attachMediaElementToPlayer(player);
    subscribePlayerEvents(player, reactions.presentingPlayerHandlers);

    // Reports the new data, then the state, then the media. Listeners rely on this order.
    this.announceVideoData(player, 'newdata');
    const { videoData } = player;
    if (previousState) this.announceState(player, previousState, previous.playerType);
    // A listener of the state may have opened another video. That video has been reported already, so nothing is left
    // to do.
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

  /** Reports the player's state if it differs from the previous player's, which was reported last. */
  private announceState(player: VideoPlayer, previousState: PlayerState, previousType: PlayerType): void {
    const { events, reactions, states } = this.application;
    const { state } = player.states;
    if (!state.isSameState(previousState)) {
      reactions.publishUnlessRemote('presentingplayerstatechange', new PlayerStateChange(state, previousState));
    }
    if (previousType !== PlayerTypes.Ad) return;
    // The host page got no states of the video during the ad, so the current one is reported now.
    events.tellAmongStates(() => {
      if (player === this.presentingPlayer) states.reportPlayerState(player.states.state);
    });
    reactions.onReturnFromAd();
  }

  /** Reports the data, the quality and the cue ranges that this player got while another one was shown. */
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

  /** Returns the type of the player that is shown, or `PlayerTypes.Remote` while playback runs on a second screen. */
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
