import { hasTimingTick, recordCsiTick, setCsiInfo } from '../../base/logging/latency-timing';
import { setGuardedTimeout } from '../../base/timing/timers';
import { AppStates, PlayerTypes } from '../../base/values/player-numbers';
import type { VideoData } from '../../videodata/video-data';
import type { PlayerErrorInfo } from '../state/playback-error';
import { type PlayerState, type PlayerStateChange, StateFlag } from '../state/player-state';
import type { PlayerContext } from '../video/player-context';
import type { ApplicationContext, PlayerEventHandlers } from './application-context';
import { API_BUFFERING } from './application-state';
import { getPlaybackQuality } from './playback-quality';
import type { PlayerEvent, PlayerEventMap } from './player-event-map';

/** The error numbers that hosts get. */
const publicErrorNumbers: Readonly<Record<string, number>> = { 'api.invalidparam': 2, auth: 150 };
const OTHER_ERROR = 5;

function getPublicErrorNumber(errorCode: string): number {
  return publicErrorNumbers[errorCode] ?? OTHER_ERROR;
}

/**
 * Milliseconds (a week). If an error occurs in a page that was loaded longer ago, the page is asked to reload, to get a
 * newer player.
 */
const MAX_PAGE_AGE = 604_800_000;

const AD_TO_VIDEO = 'ad_to_video';

/** Turns what the video players report into events for the host, the view and the modules. */
export class PlayerReactions {
  /** Handlers for events of the main player. They also run while another player is shown, such as an ad's. */
  readonly mainPlayerHandlers: PlayerEventHandlers = {
    internalvideodatachange: (reason) => {
      if (reason === 'newdata') this.application.loading.resetPerVideoState();
    },
    playbackready: () => {
      const { states } = this.application;
      if (!states.isRemotePlaybackLoaded()) states.setAppState(AppStates.Ready);
    },
    playbackstarted: () => this.application.startUp.onPlaybackStarted(),
    statechange: (change) => this.handleMainPlayerStateChange(change),
  };

  /** Handlers for events of the player that is shown at the moment. */
  readonly presentingPlayerHandlers: PlayerEventHandlers = {
    airplayactivechange: () => this.publish('airplayactivechange'),
    airplayavailabilitychange: () => this.publish('airplayavailabilitychange'),
    beginseeking: () => this.publish('beginseeking'),
    endseeking: () => this.publish('endseeking'),
    internalAbandon: () => this.publish('internalAbandon'),
    internalaudioformatchange: () => this.onAudioFormatChange(),
    internalvideodatachange: (reason, player, videoData) =>
      this.application.videoDataReactions.handleVideoDataChange(reason, player, videoData),
    internalvideoformatchange: (videoData) => this.onVideoFormatChange(videoData),
    liveviewshift: (data) => this.publishUnlessRemote('liveviewshift', data),
    playbackstalledatstart: () => this.publish('playbackstalledatstart'),
    progresssync: () => this.publish('progresssync'),
    seekto: (player, seconds) => this.onSeek(player, seconds),
    onLoadProgress: (_player, fraction) => this.raise('onLoadProgress', fraction),
    onVideoProgress: (_player, time) => this.raise('onVideoProgress', time),
    onLoadedMetadata: () => this.raise('onLoadedMetadata'),
    onDompaused: () => this.raise('onDompaused'),
    playbackready: (player) => this.onPlaybackReady(player),
    statechange: (change) => {
      this.followEnd(change);
      this.publishUnlessRemote('presentingplayerstatechange', change);
    },
    connectionissue: () => this.raise('CONNECTION_ISSUE'),
    signatureexpired: () => this.reloadVideo('signature'),
    reloadrequired: () => this.reloadVideo('network'),
    newelementrequired: () => {
      this.application.elements.releaseMediaElement();
      this.application.elements.createMainMediaElement();
    },
    videoelementevent: (event) => this.application.startUp.onMediaElementEvent(event),
    requestmediasource: (player) => {
      const { mediaElement } = this.application.elements;
      if (mediaElement) player.resources.attachMediaSource(mediaElement.takeMediaSource());
    },
  };

  /** The quality that was last reported to the host, and its video. */
  private toldQuality: string | undefined;
  private toldVideo: VideoData | undefined;

  constructor(private readonly application: ApplicationContext) {}

  private publish<E extends PlayerEvent>(name: E, ...args: PlayerEventMap[E]): void {
    this.application.events.raiseInternalEvent(name, ...args);
  }

  private raise<E extends PlayerEvent>(name: E, ...args: PlayerEventMap[E]): void {
    this.application.events.raiseApiEvent(name, ...args);
  }

  /** Raises the event. Does nothing while a second screen plays, because only that screen's state counts then. */
  publishUnlessRemote<E extends PlayerEvent>(name: E, ...args: PlayerEventMap[E]): void {
    if (this.application.players.computePresentingPlayerType() !== PlayerTypes.Remote) this.publish(name, ...args);
  }

  /**
   * Loads the main video or the other camera again. Does nothing for an ad, because the video follows a failed ad, too,
   * nor while a second screen plays: it would start the video anew.
   */
  private reloadVideo(reason: string): void {
    const { cameras, loading, players, states } = this.application;
    const isShown = players.presentingPlayer?.playerType === cameras.playerType;
    if (isShown && !states.isRemotePlaybackLoaded()) loading.reloadVideo(reason);
  }

  private onPlaybackReady(player: PlayerContext): void {
    const { commands, states, volume } = this.application;
    const { state } = player.states;
    if (states.isRemotePlaybackLoaded()) {
      // The video plays only on the second screen. If this player still wanted to play, it would do so as soon as it has
      // recovered from a failure of its media.
      player.states.setPlayerState(state.removeStateFlags(StateFlag.Playing | StateFlag.Buffering));
      return;
    }
    volume.applyVolumeToElement();
    if (state.isEffectivelyPlaying()) commands.startPlayback();
    // A video that was paused while it loaded still gets its media, so that the picture at its start is shown.
    else if (state.isPausedByViewer()) player.resources.ensureElementSource();
  }

  private onSeek(player: PlayerContext, seconds: number): void {
    const { loading, states } = this.application;
    const isCued = states.appState === AppStates.Cued;
    if (isCued || states.appState === AppStates.Loading) player.videoData.startSeconds = seconds;
    if (isCued) loading.startInitialPlayback();
    else this.publish('seekto', seconds);
  }

  private onAudioFormatChange(): void {
    const track = this.application.players.presentingPlayer?.quality.getAudioTrack();
    this.raise('onPlaybackAudioChange', track?.languageInfo.name);
  }

  private onVideoFormatChange(videoData: VideoData): void {
    const { players } = this.application;
    // The app's developers follow quality changes in the page's console.
    const line = `onVideoFormatChange onPlaybackQualityChange: ${getPlaybackQuality(players.presentingPlayer)}`;
    // Describes the player instead of passing it: the console would keep it in memory.
    console.log(line, { playback: videoData.clientPlaybackNonce });
    if (videoData === players.getVideoData()) this.tellQuality();
  }

  /**
   * Reports the quality to the host page if it is new for this video. The controls always get the event, because other
   * properties of the format may have changed.
   */
  tellQuality(): void {
    const { players } = this.application;
    const quality = getPlaybackQuality(players.presentingPlayer);
    const videoData = players.getVideoData();
    const isKnown = quality === this.toldQuality && videoData === this.toldVideo;
    this.toldQuality = quality;
    this.toldVideo = videoData;
    if (isKnown) this.publish('onPlaybackQualityChange', quality);
    else this.raise('onPlaybackQualityChange', quality);
  }

  // The main player's states

  private handleMainPlayerStateChange(change: PlayerStateChange): void {
    const { state } = change;
    const { players, states } = this.application;
    if (this.isLiveRateTooHigh(change)) this.application.commands.applyPlaybackRate(1, true);
    if (state.errorInfo) this.reportError(state.errorInfo);
    else if (change.previous.isError() && state.isEffectivelyPlaying() && !states.isRemotePlaybackLoaded()) {
      // Playback goes on after a network error. Reports this to the host page as buffering.
      players.mainPlayer.states.whenTold(() => states.reportApiState(API_BUFFERING));
    }
    if (isReallyPlaying(state)) this.recordReturnFromAd();
    this.publish('applicationplayerstatechange', change);
  }

  /** Whether a live video has played all media that exists so far, because it plays faster than new media comes. */
  private isLiveRateTooHigh(change: PlayerStateChange): boolean {
    const { mainPlayer } = this.application.players;
    return (
      change.getStateFlagChange(StateFlag.Buffering) > 0 &&
      !change.state.hasStateFlag(StateFlag.Unstarted) &&
      mainPlayer.playbackRate > 1 &&
      mainPlayer.videoData.isLivePlayback &&
      mainPlayer.live.isAtLiveHead(mainPlayer.seeking.getCurrentTime())
    );
  }

  /** When the watched video ends, schedules what follows. Ignores the end of an ad. */
  private followEnd(change: PlayerStateChange): void {
    const player = this.application.players.presentingPlayer;
    if (player?.playerType === PlayerTypes.Ad || change.getStateFlagChange(StateFlag.Ended) <= 0) return;
    player?.states.whenTold(() => this.scheduleVideoEnd());
  }

  /**
   * Called when an ad has ended. If the video had ended before the ad, reports this end only now, and the next video
   * may follow.
   */
  onReturnFromAd(): void {
    // Waits until the code that ends the ad has finished.
    setGuardedTimeout(() => {
      const { players, states } = this.application;
      if (this.isOver()) states.reportPlayerState(players.mainPlayer.states.state);
      this.scheduleVideoEnd();
    }, 0);
  }

  /**
   * Decides in a later task what follows the video's end. Host pages in other windows then hear of the end first, and
   * may open another video themselves.
   */
  private scheduleVideoEnd(): void {
    setGuardedTimeout(() => this.application.players.mainPlayer.states.tellAfter(() => this.onVideoEnd()), 0);
  }

  private onVideoEnd(): void {
    if (this.isOver()) this.moveOn();
  }

  /**
   * Whether the video and the ads after it are over. Returns false while a second screen plays, because that screen
   * plays the next video itself.
   */
  private isOver(): boolean {
    const { modules, players, states } = this.application;
    const player = players.presentingPlayer ?? players.mainPlayer;
    if (player.isDisposed() || !player.states.state.hasStateFlag(StateFlag.Ended)) return false;
    if (player.playerType === PlayerTypes.Ad || modules.slots.ad?.isEndPending?.()) return false;
    return !states.isRemotePlaybackLoaded();
  }

  /** Plays the next video of the list. If there is none, or the host page opens it itself, leaves fullscreen. */
  moveOn(): void {
    const { config, elements, playlists } = this.application;
    const movesOn = config.isEmbeddedPage() || playlists.isFullscreenApart();
    if (playlists.playlist && movesOn && playlists.hasNextVideo()) {
      playlists.playNextVideo(false, config.experiments.isEnabled('html5_player_autonav_logging'));
    } else {
      elements.mediaElement?.exitElementFullscreen();
    }
  }

  /**
   * Stops the playback, including an ad that shows at the moment, and reports the error. While a second screen plays,
   * only an invalid call is reported, because it never reaches that screen.
   */
  private reportError(error: PlayerErrorInfo): void {
    const { loading, states } = this.application;
    loading.abortPlayback(PlayerTypes.Main);
    const isInvalidCall = error.errorCode === 'api.invalidparam';
    if (isInvalidCall || !states.isRemotePlaybackLoaded()) this.tellHostOfError(error);
  }

  tellHostOfError(error: PlayerErrorInfo): void {
    this.raise('onError', getPublicErrorNumber(error.errorCode));
    this.raise('onDetailedError', error);
    if (Date.now() - this.application.config.createdAt > MAX_PAGE_AGE) this.raise('onReloadRequired');
  }

  private recordReturnFromAd(): void {
    if (!hasTimingTick('_start', AD_TO_VIDEO) || hasTimingTick('pbresume', AD_TO_VIDEO)) return;
    const { clientPlaybackNonce, playbackId, videoId } = this.application.players.getVideoData();
    setCsiInfo('cpn', clientPlaybackNonce, AD_TO_VIDEO);
    if (videoId) setCsiInfo('docid', videoId, AD_TO_VIDEO);
    if (playbackId) setCsiInfo('plid', playbackId, AD_TO_VIDEO);
    recordCsiTick('pbresume', undefined, AD_TO_VIDEO);
  }
}

function isReallyPlaying(state: PlayerState): boolean {
  return state.isPlaying() && !state.isBuffering();
}
