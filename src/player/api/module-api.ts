import type { TopicCallback } from '../../base/events/pub-sub';
import { PlayerTypes } from '../../base/values/player-numbers';
import type { Playlist } from '../../videodata/playlist';
import type { VideoData } from '../../videodata/video-data';
import type { PlayerEvent, PlayerEventMap } from '../app/player-event-map';
import type { PlayerType } from '../video/player-context';
import { PlayerApi } from './player-api';

/**
 * The player's API for modules and controls. Its getters return the player's own objects, and its listeners get
 * internal events. Settings that are made here count as the viewer's choice, and are stored.
 */
export class PlayerModuleApi extends PlayerApi {
  /**
   * Returns the type of the player that this API object stands for. Undefined if it stands for whichever player is
   * shown at the moment.
   */
  getPlayerType(): PlayerType | undefined {
    return this.playerType;
  }

  getRootNode(): HTMLElement {
    return this.application.rootView.element;
  }

  override getPlaylist(): Playlist | null {
    return this.application.playlists.playlist;
  }

  override getVideoData(type = this.playerType): VideoData | null {
    return this.getPlayer(type)?.videoData ?? null;
  }

  isWidescreen(): boolean {
    return this.application.widescreen;
  }

  override addEventListener<E extends PlayerEvent>(event: E, listener: TopicCallback<PlayerEventMap[E]>): void {
    this.application.events.internalChannel.subscribe(event, listener);
  }

  override removeEventListener<E extends PlayerEvent>(event: E, listener: TopicCallback<PlayerEventMap[E]>): void {
    this.application.events.internalChannel.unsubscribe(event, listener);
  }

  // Playback

  /**
   * Plays the player of this type or, without a type, the one that is shown. If this is an ad's player, the ad module
   * gets the command instead, because the player may have no file yet.
   */
  override playVideo(type?: PlayerType): void {
    const isForPresenting = !type || this.isOnSecondScreen();
    if (isForPresenting && this.sendToPresentingModule('control_play')) return;
    this.application.commands.startPlayback(type);
  }

  /** Stops playback and all requests for media. The video stays loaded. */
  override stopVideo(type?: PlayerType): void {
    this.application.commands.stopLoading(type);
  }

  isSeekAllowed(): boolean {
    const { config, players } = this.application;
    const { loading, videoData } = players.mainPlayer;
    if (config.playbackUiDisabled || !videoData.hasPlayableContent() || videoData.isLiveWithoutDvr()) return false;
    const presentingType = players.computePresentingPlayerType();
    if (presentingType === PlayerTypes.Ad) return false;
    return presentingType === PlayerTypes.Remote || !loading.hasPlaybackHold();
  }

  override setPlaybackQuality(quality: string): void {
    this.setPlaybackQualityRange(quality, quality);
  }

  override setPlaybackRate(rate: number, store?: boolean): void {
    this.application.commands.applyPlaybackRate(rate, store);
  }

  // Volume. Unlike the host page's API, this one doesn't round the volume: the controls change it in steps below 1.

  override setVolume(volume: number): void {
    const level = Math.max(0, Math.min(100, volume));
    this.application.volume.setVolumeState({ volume: level, muted: this.isMuted() }, true);
  }

  override mute(): void {
    this.mutePlayer(true);
  }

  override unMute(): void {
    this.unmutePlayer(true);
  }

  // Addresses, cards and pings

  /**
   * Returns the address of the current video. While an ad plays, this is the ad's own address or, with `mainWhileAd`,
   * that of the interrupted video.
   */
  override getVideoUrl(withoutTime = false, shortLink = false, continued = false, mainWhileAd = false): string {
    const { config, players } = this.application;
    const presentingType = players.computePresentingPlayerType();
    const isAd = presentingType === PlayerTypes.Ad;
    const usesMain = presentingType === PlayerTypes.Remote || (isAd && mainWhileAd);
    const type = usesMain ? PlayerTypes.Main : presentingType;
    const videoData = this.getVideoData(type);
    if (!videoData) return '';
    const listId = isAd && !usesMain ? null : this.getPlaylistId();
    const time = withoutTime || videoData.isLivePlayback ? undefined : Math.floor(this.getCurrentTime(type));
    return config.getVideoUrl(videoData.videoId ?? '', listId, time, shortLink, continued);
  }

  override setCardsVisible(visible: boolean, flag?: boolean, reason?: string): void {
    this.application.modules.slots.annotations_module?.setDrawerOpen(visible, flag, reason);
  }

  /**
   * Sends a ping about something that the viewer did. Calls `onDone` when the ping has been sent, or at once if this
   * player doesn't send pings with this code.
   */
  override sendVideoStatsEngageEvent(code: number | string, onDone?: () => void, type = this.playerType): void {
    if (!this.sendEngagePing(code, this.getPlayer(type), onDone)) onDone?.();
  }
}
