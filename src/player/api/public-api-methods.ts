import { Disposable } from '../../base/events/disposable';
import { addUrlParams } from '../../base/net/query-strings';
import { exitFullscreen } from '../../base/page/fullscreen-interface';
import { normalizeVideoLoadArgs, parseVideoUrlArgs, type VideoLoadArgs } from '../../base/page/load-arguments';
import { serviceProtocol } from '../../base/page/service-settings';
import { AutonavStates, PlayerTypes } from '../../base/values/player-numbers';
import type { PlayerLaunchConfig } from '../../videodata/launch-config';
import type { Playlist } from '../../videodata/playlist';
import type { ApplicationContext } from '../app/application-context';
import { buildDebugText } from '../app/debug-text';
import { getPlaybackQuality } from '../app/playback-quality';
import type { ModuleOptions, WebglModule } from '../modules/module-types';
import type { PlayerType } from '../video/player-context';
import type { VideoPlayer } from '../video/video-player';
import { buildEmbedCode, buildResponsiveEmbedCode } from './embed-code';
import { describeVideo } from './video-summary';

/** Unmuting raises the volume to this value if it was lower, so that the viewer hears something. */
const MIN_UNMUTED_VOLUME = 5;
/** Errors after which the page may try another player. All other errors are temporary, or would occur in any player. */
const UNPLAYABLE_HERE: readonly string[] = [
  'fmt.decode',
  'fmt.noneavailable',
  'fmt.unplayable',
  'html5.missingapi',
  'html5.unsupportedads',
  'html5.unsupportedlive',
];

/** The API's methods for host pages. All of them can be called before a video is loaded. */
export class PublicApiMethods extends Disposable {
  /** Whether a playback that is started through this object counts as started by a script in the statistics. */
  protected readonly marksPlayback: boolean = true;

  /** Without `playerType`, the methods act on the player that is shown at the moment. */
  constructor(
    readonly application: ApplicationContext,
    protected readonly playerType?: PlayerType,
  ) {
    super();
  }

  protected getPlayer(type = this.playerType): VideoPlayer | null {
    return this.application.players.getPlayerByType(type);
  }

  /**
   * Type of the player that plays, pauses and seeks. While the viewer watches another camera, the host page's commands
   * go to that camera's player.
   */
  protected get playingType(): PlayerType | undefined {
    return this.isHostApi() ? this.application.cameras.playerType : this.playerType;
  }

  protected isOnSecondScreen(): boolean {
    return this.application.players.computePresentingPlayerType() === PlayerTypes.Remote;
  }

  private markPlayback(): void {
    this.application.commands.markScriptedPlayback(this.marksPlayback, this.playerType);
  }

  // Loading

  cueVideoById(video: string | VideoLoadArgs, startSeconds?: number, suggestedQuality?: string): void {
    this.cueVideo(normalizeVideoLoadArgs(video, startSeconds, suggestedQuality));
  }

  loadVideoById(video: string | VideoLoadArgs, startSeconds?: number, suggestedQuality?: string): void {
    this.loadVideo(normalizeVideoLoadArgs(video, startSeconds, suggestedQuality));
  }

  cueVideoByUrl(address: string | VideoLoadArgs, startSeconds?: number, suggestedQuality?: string): void {
    this.cueVideo(parseVideoUrlArgs(address, startSeconds, suggestedQuality));
  }

  loadVideoByUrl(address: string | VideoLoadArgs, startSeconds?: number, suggestedQuality?: string): void {
    this.loadVideo(parseVideoUrlArgs(address, startSeconds, suggestedQuality));
  }

  private cueVideo(args: VideoLoadArgs): void {
    this.application.loading.cueVideoFromVars({ ...args }, this.playerType);
  }

  private loadVideo(args: VideoLoadArgs): void {
    if (this.application.loading.loadVideoFromVars({ ...args }, this.playerType)) this.markPlayback();
  }

  /** Does nothing, but host pages may call it. */
  clearVideo(): void {}

  // Playback

  playVideo(): void {
    this.markPlayback();
    if (this.sendToPresentingModule('control_play')) return;
    this.application.playlists.renewStart();
    const isInterstitial = this.application.players.computePresentingPlayerType() === PlayerTypes.Interstitial;
    this.application.commands.startPlayback(isInterstitial ? PlayerTypes.Interstitial : this.playingType);
  }

  pauseVideo(): void {
    if (this.sendToPresentingModule('control_pause')) return;
    const { commands, events, modules, playlists } = this.application;
    // A pause by the viewer is only about the current video. Each drag on the progress bar also begins with a pause.
    if (this.isHostApi()) playlists.dropStart();
    commands.pausePlayback(this.playingType);
    // A pause by the host page also stops the countdown to the next video.
    if (modules.slots.endscreen?.isCountdownRunning()) events.raiseInternalEvent('autonavchange', AutonavStates.Paused);
  }

  /** While an ad or a second screen plays, sends the command there. Returns false if neither of them plays. */
  protected sendToPresentingModule(command: string): boolean {
    const { modules, players } = this.application;
    const type = players.computePresentingPlayerType();
    if (type === PlayerTypes.Ad) modules.slots.ad?.publish(command);
    else if (type === PlayerTypes.Remote) modules.slots.remote?.sendControlCommand(command);
    else return false;
    return true;
  }

  stopVideo(): void {
    const { config, events, fullscreen, loading, modules, playlists, rootView } = this.application;
    if (config.isOnServiceSite) {
      const keepsFullscreen = config.experiments.isEnabled('player_external_control_on_classic_desktop');
      if (fullscreen.isFullscreen() && !keepsFullscreen) exitFullscreen(rootView.element);
      events.raiseInternalEvent('pageTransition');
    }
    modules.slots.remote?.sendControlCommand('control_stop');
    playlists.dropStart();
    loading.stopPlayback();
  }

  seekTo(seconds: number, allowSeekAhead?: boolean | number, delayMs?: number): void {
    const { commands } = this.application;
    this.markPlayback();
    commands.isHostSeek = this.isHostApi();
    commands.seekFromApi(seconds, allowSeekAhead, delayMs, this.playingType);
  }

  getPlayerState(): number {
    return this.application.states.getApiPlayerState(this.playerType);
  }

  // Playlist

  cuePlaylist(list: unknown, index?: number, startSeconds?: number, suggestedQuality?: string): void {
    const { playlists } = this.application;
    playlists.cueOnly = true;
    playlists.openPlaylist(list, index, startSeconds, suggestedQuality);
  }

  loadPlaylist(list: unknown, index?: number, startSeconds?: number, suggestedQuality?: string): void {
    const { playlists } = this.application;
    playlists.cueOnly = false;
    playlists.openPlaylist(list, index, startSeconds, suggestedQuality);
    this.markPlayback();
  }

  nextVideo(): void {
    this.application.playlists.playNextVideo();
    this.markPlayback();
  }

  previousVideo(): void {
    this.application.playlists.playPreviousVideo();
    this.markPlayback();
  }

  playVideoAt(index: number): void {
    this.application.playlists.playVideoAt(index);
    this.markPlayback();
  }

  setShuffle(on: boolean): void {
    const { events, playlists } = this.application;
    const { playlist } = playlists;
    const isNewOrder = playlist?.loaded && playlist.shuffle !== Boolean(on);
    playlist?.setShuffle(on);
    // Tells the host page about the new order, because it chooses videos by their index. An unchanged order raises no
    // event: pages may call `setShuffle` in each such event, which would never end.
    if (isNewOrder) events.raiseApiEvent('onPlaylistUpdate');
  }

  setLoop(on: boolean): void {
    const { playlist } = this.application.playlists;
    if (playlist) playlist.loop = on;
  }

  getPlaylist(): string[] | Playlist | null {
    const { playlist } = this.application.playlists;
    if (!playlist) return null;
    const ids = Array.from({ length: playlist.getLength() }, (_, position) => playlist.getVideoIdAt(position));
    return ids.filter((id): id is string => Boolean(id));
  }

  getPlaylistIndex(): number {
    return this.application.playlists.playlist?.index ?? -1;
  }

  getPlaylistId(): string | null {
    return this.application.playlists.playlist?.getPlaylistId() ?? null;
  }

  // Modules and their options

  loadModule(name: string): void {
    if (name !== 'captions') return;
    this.application.modules.captions.ask('load', (captions) => {
      if (!captions.loaded) captions.load();
    });
  }

  unloadModule(name: string): void {
    if (name !== 'captions') return;
    const { captions, slots } = this.application.modules;
    captions.withdrawAll();
    if (slots.captions?.loaded) slots.captions.unloadOnRequest();
  }

  /** Sets the option. Without a value, returns the option's current one. */
  setOption(moduleName: string, option: string, value?: unknown): unknown {
    if (moduleName !== 'captions' || !option || value === undefined) return this.getOption(moduleName, option, value);
    const { captions } = this.application.modules;
    return captions.ask(`set ${option}`, (module) => module.applyOption(option, value)) ?? null;
  }

  getOption(moduleName: string, option: string, value?: unknown): unknown {
    return option ? (this.getOptionModule(moduleName)?.applyOption(option, value) ?? null) : null;
  }

  /** Returns the names of the module's options or, without `moduleName`, the names of the modules that have options. */
  getOptions(moduleName?: string): string[] | null {
    this.noteInterest(moduleName || 'onApiChange');
    const { captions } = this.application.modules.slots;
    if (!moduleName) return captions ? ['captions'] : [];
    return moduleName === 'captions' && captions ? captions.getOptionNames() : null;
  }

  private isHostApi(): boolean {
    return this.application.hostApi === (this as unknown);
  }

  /**
   * Reports that the host page uses this module, which may make the player load it. Ignores calls by the player's own
   * parts, because they call these methods all the time.
   */
  protected noteInterest(name: string): void {
    if (this.isHostApi()) this.application.events.raiseInternalEvent('hostinterest', name);
  }

  protected getOptionModule(name: string): Pick<ModuleOptions, 'applyOption'> | null {
    this.noteInterest(name);
    return name === 'captions' ? this.application.modules.slots.captions : null;
  }

  // Volume

  setVolume(volume: number): void {
    this.setPlayerVolume(volume);
  }

  getVolume(): number {
    return this.application.volume.state.volume;
  }

  mute(): void {
    this.mutePlayer();
  }

  unMute(): void {
    this.unmutePlayer();
  }

  isMuted(): boolean {
    return this.application.volume.state.muted;
  }

  /** Sets the volume, unless it isn't a number. NaN from another window arrives as null. */
  protected setPlayerVolume(volume: number | null, store?: boolean): void {
    const level = Math.max(0, Math.min(100, Math.floor(volume ?? Number.NaN)));
    if (Number.isNaN(level)) return;
    this.application.volume.setVolumeState({ volume: level, muted: this.isMuted() }, store);
  }

  protected mutePlayer(store?: boolean): void {
    this.application.volume.setVolumeState({ volume: this.getVolume(), muted: true }, store);
  }

  protected unmutePlayer(store?: boolean): void {
    const volume = Math.max(MIN_UNMUTED_VOLUME, this.getVolume());
    this.application.volume.setVolumeState({ volume, muted: false }, store);
  }

  // Rate and quality

  getPlaybackRate(): number {
    return this.application.players.mainPlayer.playbackRate;
  }

  setPlaybackRate(rate: number): void {
    this.application.commands.applyPlaybackRate(rate);
  }

  getAvailablePlaybackRates(): number[] {
    return this.application.commands.getAvailablePlaybackRates().slice();
  }

  getPlaybackQuality(): string {
    return getPlaybackQuality(this.getPlayer(this.playingType));
  }

  /** Does nothing: the quality is preset, so host pages can't choose it. They may still call this method. */
  setPlaybackQuality(_quality: string): void {}

  /** Returns the names of the qualities, highest first, with "auto" at the end. */
  getAvailableQualityLevels(): string[] {
    const infos = this.getPlayer()?.quality.getAvailableQualities() ?? [];
    const names: string[] = infos.map(({ quality }) => quality);
    if (!names.length) return names;
    if (names[0] === 'auto') names.shift();
    return [...names, 'auto'];
  }

  // Time and progress

  getCurrentTime(): number {
    return this.application.players.getCurrentTime(this.playingType);
  }

  getDuration(): number {
    return this.application.players.getDuration(this.playingType);
  }

  getVideoLoadedFraction(): number {
    return this.application.players.getPlayerLoadedFraction();
  }

  getVideoBytesLoaded(): number {
    return this.getVideoLoadedFraction();
  }

  /** Returns 1: in this API, "bytes" are fractions of the video from 0 to 1. */
  getVideoBytesTotal(): number {
    return 1;
  }

  getVideoStartBytes(): number {
    return 0;
  }

  /**
   * Returns when the shown picture of a live video was recorded, in seconds since 1970. For other videos, returns the
   * position.
   */
  getMediaReferenceTime(): number {
    const player = this.getPlayer();
    if (!player) return 0;
    const time = player.live.getLiveIngestionTime();
    return Number.isNaN(time) ? this.getCurrentTime() : time;
  }

  // The video

  getVideoUrl(): string {
    const { config, players } = this.application;
    if (config.isHouseBrandPlayer) return '';
    const videoData = players.getMainVideoData();
    const time = videoData.isLivePlayback ? undefined : Math.floor(this.getCurrentTime());
    return config.getVideoUrl(videoData.videoId ?? '', this.getPlaylistId(), time);
  }

  getVideoEmbedCode(): string {
    const { config, players, rootView } = this.application;
    if (config.isHouseBrandPlayer) return '';
    const isResponsive = config.experiments.isEnabled('enable_responsive_embed_snippet');
    const hasVersion = config.experiments.isEnabled('embed_snippet_includes_version');
    // The id may come from the host page. It is encoded, so that it can't make the address lead to another page of the
    // service.
    const videoId = encodeURIComponent(players.getMainVideoData().videoId ?? '');
    const address = addUrlParams(`${serviceProtocol}://${config.getSiteHost()}/embed/${videoId}`, {
      list: this.getPlaylistId() ?? undefined,
      ecver: hasVersion ? (isResponsive ? '2' : '1') : undefined,
    });
    const size = rootView.computePlayerSize();
    return isResponsive ? buildResponsiveEmbedCode(address, size) : buildEmbedCode(address, size);
  }

  getVideoData(): object | null {
    const player = this.getPlayer();
    const list = this.getPlaylistId();
    return { ...(player && this.describeVideo(player)), ...(list && { list }) };
  }

  protected describeVideo(player: VideoPlayer): Record<string, unknown> {
    return describeVideo(player);
  }

  getDebugText(): string {
    return buildDebugText(this.application);
  }

  // Cue ranges

  addCueRange(id: string, startSeconds: number, endSeconds: number): boolean {
    return this.application.cueEvents.addApiCueRange(id, startSeconds, endSeconds);
  }

  /** Removes the cue range with this id. Returns false if there is none. */
  removeCueRange(id: string): boolean {
    const { cueEvents, players } = this.application;
    const { cueRanges } = players.mainPlayer;
    const range = cueRanges.getCueRanges().find((candidate) => candidate.id === id);
    if (!range) return false;
    cueRanges.removeCueRanges(range);
    cueEvents.publishCueRangeEvent('cuerangesremoved', [range]);
    return true;
  }

  // View and lifetime

  /** Reads the player's size from the page again. Arguments are ignored, because the page's layout decides the size. */
  setSize(): void {
    this.application.rootView.updatePlayerSize();
  }

  showVideoInfo(): void {
    this.application.commands.setVideoInfoVisible(true);
  }

  hideVideoInfo(): void {
    this.application.commands.setVideoInfoVisible(false);
  }

  getSphericalProperties(): Record<string, unknown> {
    return this.getSphericalModule()?.getProperties() ?? {};
  }

  setSphericalProperties(properties?: Record<string, unknown>): void {
    if (properties) this.getSphericalModule()?.setProperties(properties);
  }

  /**
   * Returns the module that draws spherical videos, or null if it isn't loaded. Always null for ads, which are never
   * spherical.
   */
  protected getSphericalModule(): WebglModule | null {
    return this.playerType === PlayerTypes.Ad ? null : this.application.modules.slots.webgl;
  }

  destroy(): void {
    this.application.dispose();
  }

  // For pages of the service

  getAdState(): number {
    return this.application.modules.slots.ad?.getAdState() ?? -1;
  }

  /** Whether the page's own video failed with an error that another player may not have. */
  isNotServable(videoId: string): boolean {
    const { launchConfig, players } = this.application;
    const { errorInfo } = players.mainPlayer.states.state;
    return videoId === launchConfig.args.video_id && UNPLAYABLE_HERE.includes(errorInfo?.errorCode ?? '');
  }

  /** Returns a configuration with which another player can continue the video at the current position. */
  getUpdatedConfigurationData(): PlayerLaunchConfig {
    const { launchConfig, players } = this.application;
    const config = launchConfig.clone();
    Object.assign(config.args, players.getMainVideoData().getResumePlayerArgs());
    return config;
  }

  /** Sends the last statistics when the viewer leaves the page. */
  sendAbandonmentPing(): void {
    const { players, visibility } = this.application;
    visibility.isPageLeft = true;
    const player = players.presentingPlayer;
    if (player && !player.states.state.isError()) {
      player.publish('internalAbandon');
      player.finishStatsReporter();
      player.progress.cancelProgressCheck();
    }
    // Resets the flag at once, because a page may call `sendAbandonmentPing` although the viewer stays.
    visibility.isPageLeft = false;
  }

  setAutonav(on: boolean): void {
    this.setAutonavState(on ? AutonavStates.On : AutonavStates.Off);
  }

  setAutonavState(state: number): void {
    this.application.commands.storeAutonavState(state);
  }

  startInteractionLogging(): void {
    const { config, visualElements } = this.application;
    if (config.interactionLoggingEnabled) visualElements.resume();
  }

  channelSubscribed(): void {
    this.application.events.raiseApiEvent('SUBSCRIBE');
  }

  channelUnsubscribed(): void {
    this.application.events.raiseApiEvent('UNSUBSCRIBE');
  }
}
