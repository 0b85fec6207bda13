/*
 * Adds to the host-page API the commands and getters that need the player's internals, and hands
 * nearly all the work to the parts that hang on `application`. The class keeps no state of its
 * own: flags such as blackout, inline view and widescreen are written to the shared application
 * objects, often followed by an update call or an internal event that makes the change visible.
 * Without an explicit type, many methods act on the player that this object stands for, and
 * getters fall back to an empty value while there is no such player. Several overrides widen an
 * inherited method and still rely on the superclass for the captions module.
 */
import { recordUserActivity } from '../../base/dom/user-activity';
import type { Size } from '../../base/values/geometry';
import { PlayerTypes } from '../../base/values/player-numbers';
import type { AudioTrack } from '../../media/language-tracks';
import type { PlayerTime } from '../../media/time-lines';
import { parseAspectRatio } from '../../videodata/argument-parsers';
import type { StoryboardFrame, StoryboardLevel } from '../../videodata/storyboard-level';
import type { PlayerResponse } from '../../videodata/video-record-types';
import type { PlayerVars, PlaylistUpdate, Rect } from '../app/application-context';
import { buildDebugText } from '../app/debug-text';
import type { ModuleOptions, PlayerChromeApi, WebglModule } from '../modules/module-types';
import { FullscreenMode, VisibilityState } from '../state/player-visibility';
import type { PlayerType } from '../video/player-context';
import type { VideoPlayer } from '../video/video-player';
import { fullApiNames } from './api-method-names';
import { chooseQualityRange, getChosenQuality, getHighestAllowedQuality } from './chosen-quality';
import { findOptionModule, listModuleOptions, listOptionModules } from './player-api-options';
import { describeProgress, type ProgressState } from './progress-state';
import { PublicPlayerApi } from './public-player-api';
import { describeVideoInFull } from './video-summary';

/** The whole API, for pages of the service and for the player's own parts. */
export class PlayerApi extends PublicPlayerApi {
  /**
   * The inherited commands for playing and seeking pass this value to `markScriptedPlayback`. With
   * false, a playback that is started through this object doesn't count as started by a script.
   */
  protected override readonly marksPlayback: boolean = false;

  protected override registerMethods(): void {
    super.registerMethods();
    // `this[name]` is looked up on the instance, so if a subclass overrides a method, its version
    // is the one that gets registered.
    for (const name of fullApiNames) this.registerInternalMethod(name, this[name]);
  }

  // Loading and lists

  getPresentingPlayerType(): PlayerType {
    return this.application.players.computePresentingPlayerType();
  }

  cueVideoByPlayerVars(vars: PlayerVars, type?: PlayerType): void {
    this.application.loading.cueVideoFromVars(vars, type);
  }

  loadVideoByPlayerVars(vars: PlayerVars, keepPlaylist?: boolean, type?: PlayerType, mayFetchInfo?: boolean): void {
    // The order of the arguments changes here: the loader takes the type before `keepPlaylist`.
    // Swapping the two would pass a flag as a player type.
    this.application.loading.loadVideoFromVars(vars, type, keepPlaylist, mayFetchInfo);
  }

  /** Loads a video ahead of time, and keeps it for `lifetime` seconds. */
  preloadVideoByPlayerVars(vars: PlayerVars, type = this.playerType || PlayerTypes.Main, lifetime?: number): void {
    // Because of the `||`, an object without a player type preloads for the main player, not for
    // whichever player is shown.
    this.application.preloaded.preloadVideo(vars, type, lifetime);
  }

  enqueueVideoByPlayerVars(vars: PlayerVars, type?: PlayerType, startMs?: number): void {
    this.application.queue.enqueueVideo(vars, type, startMs);
  }

  isQueueEmpty(): boolean {
    return this.application.queue.isQueueEmpty();
  }

  updatePlaylist(update?: PlaylistUpdate): void {
    this.application.playlists.updatePlaylist(update);
  }

  /**
   * Unlike the version for host pages, this one leaves the mark for scripted playbacks as it is,
   * and passes on both flags.
   */
  override nextVideo(force?: boolean, autonav?: boolean): void {
    this.application.playlists.playNextVideo(force, autonav);
  }

  override previousVideo(force?: boolean): void {
    this.application.playlists.playPreviousVideo(force);
  }

  /** Returns the number of the media segment that plays, and how many milliseconds of the segment have been played. */
  getCurrentPlaylistSequence(): { sequence: number; elapsed: number } | null {
    const { players } = this.application;
    const { seeking, videoData } = players.getPlayerByType() ?? players.mainPlayer;
    const { manifest, videoFormat } = videoData;
    // This is undefined until a format has been chosen, and also if the manifest has no stream for
    // that format. Both cases end in null below.
    const index = videoFormat && manifest?.streams[videoFormat.id]?.index;
    if (!index?.hasSegments()) return null;
    // The segment index works with media time, so the player's time has to be converted before it
    // is looked up or subtracted.
    const time = seeking.toMediaTime(seeking.getCurrentTime());
    const sequence = index.getSegmentNumberAt(time);
    // For example, at media time 12.5 in a segment that starts at 10, `elapsed` is 2500. Fractions
    // of a millisecond are dropped.
    return { sequence, elapsed: Math.floor((time - index.getSegmentStartTime(sequence)) * 1000) };
  }

  // Playback

  override stopVideo(): void {
    const { config } = this.application;
    // Only on the watch page, and not in this one player style, does stopping mean a mere cancel
    // that keeps the video loaded. In all other cases, or with the experiment on, the inherited
    // stop runs.
    const mayCancel = config.isWatchPagePlayer() && config.playerStyle !== 'torvik';
    if (mayCancel && !config.experiments.isEnabled('disable_new_pause_state3')) this.cancelPlayback();
    else super.stopVideo();
  }

  /** Stops the playback, the ads and the countdown to the next video. The video stays loaded. */
  cancelPlayback(): void {
    const { commands, modules } = this.application;
    // The ad module is destroyed before loading stops, and only if it has been created.
    if (modules.slots.ad?.created) modules.destroyAdModule();
    commands.stopLoading();
    // The check keeps the cancel event from being raised when no countdown is running.
    if (modules.slots.endscreen?.isCountdownRunning()) cancelAutoplay(this, true);
  }

  seekBy(seconds: number, allowSeekAhead?: boolean | number, delayMs?: number): void {
    const { commands, players } = this.application;
    // The target isn't limited here: at 4 seconds, a step of -10 asks for -6. Unlike `seekTo`,
    // this neither marks the playback nor sets `isHostSeek`.
    commands.seekFromApi(players.getCurrentTime() + seconds, allowSeekAhead, delayMs, this.playingType);
  }

  override getPlayerState(type = this.playerType): number {
    return this.application.states.getApiPlayerState(type);
  }

  /**
   * An undefined `type` also selects the default, so `getProgressState` can hand on its own
   * optional argument unchanged.
   */
  override getCurrentTime(type = this.playingType): PlayerTime {
    return this.application.players.getCurrentTime(type);
  }

  override getDuration(type = this.playingType): number {
    return this.application.players.getDuration(type);
  }

  override getVideoLoadedFraction(type?: PlayerType): number {
    return this.application.players.getPlayerLoadedFraction(type);
  }

  isPeggedToLive(force = true): boolean {
    return this.application.players.isPeggedToLive(force);
  }

  /** Returns the values that a progress bar shows. */
  getProgressState(type?: PlayerType): ProgressState {
    const { remote } = this.application.modules.slots;
    // The second screen's values replace the local ones as a whole. If the remote module is
    // missing, the local player is described instead.
    if (this.isOnSecondScreen() && remote) return remote.getProgressState();
    const times = { current: this.getCurrentTime(type), duration: this.getDuration(type) };
    // `describeProgress` leaves out the position and the duration, so the two objects complete
    // each other and neither overwrites the other's values.
    return { ...times, ...describeProgress(this.application, type) };
  }

  // Quality and audio

  /**
   * Limits the video to this range of qualities. Usually also stores the choice as the viewer's preference for later
   * videos.
   */
  setPlaybackQualityRange(minimum: string, maximum = minimum): void {
    console.log('setPlaybackQualityRange', minimum, maximum);
    const player = this.getPlayer();
    // With only a minimum given, both ends are equal, which pins the video to a single quality.
    // Without a player, the choice is dropped.
    if (player) chooseQualityRange(player, minimum, maximum);
  }

  getMaxPlaybackQuality(): string {
    const player = this.getPlayer();
    // Until a format has been chosen there is nothing to base an answer on, so the result is
    // "unknown".
    return player?.videoData.videoFormat ? getHighestAllowedQuality(player) : 'unknown';
  }

  getUserPlaybackQualityPreference(): string {
    const player = this.getPlayer();
    return player ? getChosenQuality(player) : 'auto';
  }

  getAudioTrack(): AudioTrack | null {
    const player = this.getPlayer();
    return player ? player.quality.getAudioTrack() : this.application.players.getVideoData().getAudioTrack();
  }

  setAudioTrack(track: AudioTrack): void {
    // Lets the captions module load, because another audio track may need captions.
    this.noteInterest('captions');
    // There is no early return after the command to the second screen: the local player gets the
    // same track below.
    if (this.isOnSecondScreen()) {
      this.application.modules.slots.remote?.sendControlCommand('control_set_audio_track', track);
    }
    this.getPlayer()?.quality.setAudioTrack(track);
  }

  getAvailableAudioTracks(): AudioTrack[] {
    return this.getPlayer()?.quality.getAvailableAudioTracks() ?? [];
  }

  canPlayType(type: string): boolean {
    return this.application.commands.canPlayMimeType(type);
  }

  /** Whether the device decodes the current format in hardware, and the controls should show this to the viewer. */
  isFastLoad(): boolean {
    const videoData = this.getPlayer()?.videoData;
    // Without playable content the format isn't looked at, and the result is false.
    const video = videoData?.hasPlayableContent() ? videoData.videoFormat?.video : null;
    return Boolean(video?.isAccelerated && video.isAcceleratedUiEnabled);
  }

  // The video

  protected override describeVideo(player: VideoPlayer): Record<string, unknown> {
    // The inherited `getVideoData` calls this method to build its result, so overriding it is
    // enough to give callers the fuller description.
    return describeVideoInFull(player);
  }

  updateVideoData(args: PlayerVars, reload = false): void {
    // Without a type of its own, this object updates the main player's video, even while an ad is
    // shown.
    this.getPlayer(this.playerType || PlayerTypes.Main)?.videoData.updateData(args, reload);
  }

  getPlayerResponse(): PlayerResponse | null {
    return this.getPlayer()?.videoData.getPlayerResponse() ?? null;
  }

  getVideoStats(): Record<string, unknown> {
    return this.getPlayer()?.diagnostics.getPlayerDebugInfo(true) ?? {};
  }

  override getDebugText(detailed?: boolean): string {
    return buildDebugText(this.application, detailed);
  }

  sendVideoStatsEngageEvent(code: number | string): void {
    // The result is ignored, because there is no callback here that would have to run when no ping
    // is sent.
    this.sendEngagePing(code, this.getPlayer());
  }

  /**
   * Sends a ping about something that the viewer did. Returns false if no ping was sent, because this player doesn't
   * send pings with this code or has no statistics.
   */
  protected sendEngagePing(code: number | string, player: VideoPlayer | null, onDone?: () => void): boolean {
    // The set is searched by text, so the number 12 and the string "12" count as the same code.
    // The ping itself carries the code as it was given.
    const isWanted = this.application.config.engageTypes.has(String(code));
    if (!isWanted || !player?.statsReporter) return false;
    const ping = player.statsReporter.createPlaybackPing('engage');
    ping.engageType = code;
    // `onDone` is only handed over on this path. A caller that gets false has to call it itself,
    // as the API for modules does.
    ping.send(onDone);
    return true;
  }

  addInfoCardXml(videoId: string, xml?: string, tracking?: string): void {
    this.application.config.vastInfoCards.add(videoId, { xml, tracking });
  }

  override addCueRange(id: string, start: number, end: number, color?: number, kind?: string): boolean {
    return this.application.cueEvents.addApiCueRange(id, start, end, color, kind);
  }

  // Preview images

  getStoryboardFormat(): string | null {
    return this.application.players.getVideoData().getStoryboardFormat();
  }

  getNumberOfStoryboardLevels(): number {
    return this.application.players.getVideoData().getStoryboard()?.levels.length ?? 0;
  }

  /**
   * Shared by the methods below. The result is undefined if the video has no storyboard or the
   * position is out of range, and each caller turns that into its own empty value.
   */
  private findStoryboardLevel(position: number): StoryboardLevel | undefined {
    return this.application.players.getVideoData().getStoryboard()?.levels[position];
  }

  getStoryboardLevel(position: number): Record<string, number> | null {
    const level = this.findStoryboardLevel(position);
    if (!level) return null;
    return {
      index: position,
      intervalMs: level.intervalMs,
      maxFrameIndex: level.getMaxFrameIndex(),
      minFrameIndex: level.getMinFrameIndex(),
    };
  }

  getStoryboardFrameIndex(seconds: number, level: number): number {
    // -1 means that the level doesn't exist, since 0 can be a real frame.
    return this.findStoryboardLevel(level)?.getFrameIndexForTime(seconds) ?? -1;
  }

  getStoryboardFrame(frame: number, position: number): StoryboardFrame | null {
    const level = this.findStoryboardLevel(position);
    // Both limits are included: in a level with frames 0 to 99, frame 99 is located and frame 100
    // gives null.
    const exists = level && frame >= level.getMinFrameIndex() && frame <= level.getMaxFrameIndex();
    return exists ? level.locateStoryboardFrame(frame) : null;
  }

  // Sound

  override setVolume(volume: number, store?: boolean): void {
    // The inherited helper limits the value to 0 to 100, rounds it down and ignores NaN: 55.9
    // becomes 55, and 130 becomes 100.
    this.setPlayerVolume(volume, store);
  }

  override mute(store?: boolean): void {
    this.mutePlayer(store);
  }

  override unMute(store?: boolean): void {
    // A volume below 5 is raised on the way: unmuting at 2 sets 5, while 40 stays 40.
    this.unmutePlayer(store);
  }

  isMutedByMutedAutoplay(): boolean {
    return this.application.volume.mutedAutoplay;
  }

  /** Hides the picture and mutes the sound. Calling this method with false ends both. */
  setBlackout(on: boolean): void {
    const { config, players, volume } = this.application;
    config.blackout = on;
    // Without a presenting player only the flag is stored. There are no statistics to split, and
    // the mute override isn't applied.
    if (!players.presentingPlayer) return;
    // Ends the watch time segment at the switch, so that no segment covers time both with and
    // without the blackout.
    players.presentingPlayer.statsReporter?.watchTime.cutWatchTimeSegment();
    if (config.supportsMute) volume.applyMuteOverride();
  }

  // What is visible

  isFullscreen(): boolean {
    return this.application.fullscreen.isFullscreen();
  }

  /** Whether the video plays on a wireless device, such as a TV set. */
  isAirPlayActive(): boolean {
    return this.getPlayer()?.background.isAirPlayActive() ?? false;
  }

  getVisibilityState(): VisibilityState {
    const { config, visibility } = this.application;
    // The order of these checks is a ranking, and the first match wins. A fullscreen player in the
    // background, for instance, reports `Background`.
    if (this.isAirPlayActive()) return VisibilityState.Wireless;
    if (visibility.isBackground()) return VisibilityState.Background;
    if (this.isFullscreen() || config.isFullscreenOnlyDevice()) return VisibilityState.Fullscreen;
    // With this experiment on, a minimized player falls through and is reported as inline or
    // normal.
    const tellsMinimized = !config.experiments.isEnabled('vantor_miniplayer_disable_vis');
    if (visibility.minimizedView && tellsMinimized) return VisibilityState.Minimized;
    return this.isInline() ? VisibilityState.Inline : VisibilityState.Normal;
  }

  shouldSendVisibilityState(): boolean {
    return true;
  }

  isInline(): boolean {
    return this.application.visibility.inlineView;
  }

  setInline(on: boolean): void {
    const { visibility } = this.application;
    // `getVisibilityState` reads this flag, so it has to be set before the update.
    visibility.inlineView = on;
    visibility.updateVisibilityState();
  }

  setMinimized(on: boolean): void {
    const { config, events, modules, visibility } = this.application;
    visibility.minimizedView = on;
    visibility.updateVisibilityState();
    const { miniplayer } = modules.slots;
    // Compares with the module's real state, so that repeated calls don't load or unload it twice.
    if (config.useMiniplayerUi && miniplayer && miniplayer.loaded !== on) {
      if (on) miniplayer.load();
      else miniplayer.unload();
    }
    // Raised on every call, even if nothing changed, and only after the module has been loaded or
    // unloaded, so listeners find the new state in place.
    events.raiseInternalEvent('minimized');
  }

  setFauxFullscreen(on: boolean): void {
    // Turning it off applies `None`; it doesn't return to a mode that was active before.
    this.application.fullscreen.applyFullscreenMode(on ? FullscreenMode.Faux : FullscreenMode.None);
  }

  // Size and place

  getPlayerSize(): Size {
    // Returns a copy, so that a caller who changes the result doesn't change the root view's own
    // object. `getVideoContentRect` does the same.
    return { ...this.application.rootView.computePlayerSize() };
  }

  getVideoContentRect(visibleOnly?: boolean): Rect {
    return { ...this.application.rootView.computeVideoContentRect(visibleOnly) };
  }

  getVideoAspectRatio(): number {
    return this.application.rootView.getVideoAspectRatio();
  }

  /**
   * Chooses which part of the picture has to be visible: "fullwidth", "fullheight", or a part with a ratio such as
   * "16:9".
   */
  setGlobalCrop(text: string): void {
    const { rootView } = this.application;
    rootView.crop = parseAspectRatio(text, true);
    rootView.updatePlayerSize();
  }

  setInternalSize(width: number, height: number): void {
    const { rootView } = this.application;
    const { internalSize } = rootView;
    if (internalSize.width === width && internalSize.height === height) return;
    // Changes the existing object in place, so code that holds a reference to it sees the new
    // size.
    Object.assign(internalSize, { width, height });
    rootView.updatePlayerSize();
  }

  setUseFastSizingOnWatch(on: boolean): void {
    const { rootView } = this.application;
    if (rootView.useFastSizing === on) return;
    rootView.useFastSizing = on;
    rootView.updatePlayerSize();
  }

  setSizeStyle(hasSizeButton: boolean, isWide: boolean): void {
    const { application } = this;
    application.sizeButtonEnabled = hasSizeButton;
    application.widescreen = isWide;
    // Both fields are set before the event, so a listener that asks for the widescreen state gets
    // the new value.
    application.events.raiseInternalEvent('sizestylechange', hasSizeButton, isWide);
    application.rootView.updatePlayerSize();
  }

  // Controls and modules

  showControls(): void {
    this.setControlsHidden(false);
  }

  hideControls(): void {
    this.setControlsHidden(true);
  }

  /** Hides or shows the controls. This also applies to controls that load later. */
  private setControlsHidden(hidden: boolean): void {
    this.application.modules.controlsHidden = hidden;
    // `setControlsAllowed` has the opposite sense, hence the negation.
    getPlayerChrome(this)?.setControlsAllowed(!hidden);
  }

  wakeUpControls(): void {
    getPlayerChrome(this)?.wakeUpControls();
  }

  handleGlobalKeyDown(keyCode: number, shift: boolean): boolean | undefined {
    // Undefined means that there are no controls to handle the key, as distinct from the controls'
    // own answer.
    return getPlayerChrome(this)?.handleGlobalKeyDown(keyCode, shift);
  }

  setCardsVisible(visible: boolean, flag?: boolean, reason?: string): void {
    const annotations = this.application.modules.slots.annotations_module;
    // Without cards the call is ignored, so the drawer never opens empty from here.
    if (annotations?.hasCards()) annotations.setDrawerOpen(visible, flag, reason);
  }

  override loadModule(name: string): void {
    const annotations = this.application.modules.slots.annotations_module;
    // Loads the annotations module only if its object already exists and isn't loaded. The
    // superclass then deals with captions.
    if (name === 'annotations_module' && annotations && !annotations.loaded) annotations.load();
    super.loadModule(name);
  }

  override unloadModule(name: string): void {
    const annotations = this.application.modules.slots.annotations_module;
    if (name === 'annotations_module' && annotations?.loaded) annotations.unload();
    super.unloadModule(name);
  }

  protected override getOptionModule(name: string): Pick<ModuleOptions, 'applyOption'> | null {
    // The inherited method runs first even if its result isn't used, because it also reports the
    // host page's interest in the module.
    const module = super.getOptionModule(name);
    return findOptionModule(this.application.modules.slots, name) ?? module;
  }

  override getOptions(moduleName?: string): string[] | null {
    const { slots } = this.application.modules;
    if (moduleName) {
      // The first operand is a gate: a module that doesn't exist gives null. Captions aren't in
      // the table of option modules, so their names come from the superclass. A module that has
      // options but doesn't list them also ends in null.
      return this.getOptionModule(moduleName) && (listModuleOptions(slots, moduleName) ?? super.getOptions(moduleName));
    }
    // With captions and ads present, this gives "captions" followed by "ad".
    return [...(super.getOptions() ?? []), ...listOptionModules(slots)];
  }

  updateSubtitlesUserSettings(settings: Record<string, unknown>): void {
    const names = Object.keys(settings ?? {});
    // The names are joined with commas, so settings for `color` and `font` make the request "look
    // color,font". The inherited `setOption` names its requests by option in a similar way.
    this.application.modules.captions.ask(`look ${names}`, (captions) => captions.updateDisplaySettings(settings));
  }

  getSubtitlesUserSettings(): Record<string, unknown> | null {
    // Reporting the interest may make the player load the captions. Until the module exists, the
    // result is null.
    this.noteInterest('captions');
    return this.application.modules.slots.captions?.getDisplaySettings() ?? null;
  }

  resetSubtitlesUserSettings(): void {
    this.application.modules.captions.ask('reset', (captions) => captions.resetDisplaySettings());
  }

  forceVeskoUpdate(): void {
    this.application.modules.slots.vesko?.forceUpdate?.();
  }

  protected override getSphericalModule(): WebglModule | null {
    // Drops the inherited exception for ads: this API returns the module whatever player it stands
    // for. The methods for spherical properties and configuration all go through here.
    return this.application.modules.slots.webgl;
  }

  getSphericalConfig(): Record<string, unknown> {
    return this.getSphericalProperties();
  }

  setSphericalConfig(properties?: Record<string, unknown>): void {
    this.setSphericalProperties(properties);
  }

  // The viewer and the page

  updateLastActiveTime(): void {
    recordUserActivity();
  }

  setUserEngagement(isLow: boolean): void {
    const { config } = this.application;
    // An unchanged value returns early, so the quality constraint isn't applied again.
    if (config.hasLowEngagement === isLow) return;
    config.hasLowEngagement = isLow;
    // Applies to the current player only. Without one, just the flag in the configuration is kept.
    this.getPlayer()?.quality.applyQualityConstraint(isLow ? 'e' : 'a');
  }

  setSafetyMode(on: boolean): void {
    this.application.config.enableSafetyMode = on;
  }

  getHousebrandProperties(): { isHouseBrandPlayer: boolean; isTrustedEmbedder: boolean } {
    const { isHouseBrandPlayer, isTrustedEmbedder } = this.application.config;
    return { isHouseBrandPlayer, isTrustedEmbedder };
  }

  /** Does nothing, but host pages may call it. */
  onAdUxClicked(): void {}
}

/** Returns the controls, or null while the player has none. */
export function getPlayerChrome({ application }: PlayerApi): PlayerChromeApi | null {
  // The result is null until the `ux` module exists and has a layout, which is why callers use
  // optional calls.
  return application.modules.slots.ux?.layout ?? null;
}

/** Stops the countdown to the next video. */
export function cancelAutoplay({ application }: PlayerApi, flag?: boolean): void {
  const { events, players } = application;
  // While a second screen presents the video, a different event is raised, and it doesn't carry
  // the flag.
  if (players.computePresentingPlayerType() === PlayerTypes.Remote) events.raiseInternalEvent('qrxautoplaycancel');
  else events.raiseInternalEvent('autonavcancel', flag);
}
