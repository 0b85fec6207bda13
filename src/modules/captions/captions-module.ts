/*
 * Decides which caption track a video shows and brings its texts to the screen, either through its
 * own renderer or through the media element's text tracks. Choices by the viewer, the page or the
 * browser's menu end in `selectTrack`, which unloads, records the track and loads again. Loading
 * first gets the track list if there is none yet. Its arrival picks a track and selects it, and
 * that second load fetches the captions, which `onCaptionData` parses and hands to the renderer.
 * `choice` holds the current track and audio track, while `source` can be replaced when the audio
 * track changes.
 */
import { PlayerTypes } from '../../base/values/player-numbers';
import { type AudioTrack, CaptionTrack } from '../../media/language-tracks';
import type { PlayerModuleApi } from '../../player/api/module-api';
import type { PlayerEvent, PlayerEventMap } from '../../player/app/player-event-map';
import { startsWithCaptions } from '../../player/modules/captions-policy';
import { getMediaElement, getPlayerConfig } from '../../player/modules/player-facade';
import { PlayerListeners } from '../../player/modules/player-listeners';
import { PlayerModule } from '../../player/modules/player-module';
import { CaptionRenderer } from './caption-renderer';
import { applyModuleOption, listModuleOptions, trackToApiObject } from './module-options';
import { NativeTextTracks } from './native-text-tracks';
import { parseCaptionContent } from './parsers/choose-parser';
import { InStreamTrackSource, RAW_STREAM } from './sources/in-stream-source';
import { PlayerResponseTrackSource } from './sources/player-response-source';
import { TimedTextListSource } from './sources/timed-text-source';
import type { CaptionSegment, CaptionTrackSource } from './sources/track-source';
import { TrackChoice } from './track-choice';
import { type CaptionDisplaySettings, DisplaySettings } from './windows/display-settings';
import { makeSegmentLabel, SampleAndHint } from './windows/sample-and-hint';

/**
 * Who shows the captions: the module ("drawn"), the module while the browser's controls list the tracks ("native
 * list"), or the media element ("native tracks").
 */
type CaptionMode = 'drawn' | 'native list' | 'native tracks';

/** The texts of tracks that the host page provides. Kept outside the module, which is disposed while an ad plays. */
const pageDocuments = /* @__PURE__ */ new WeakMap<CaptionTrack, string>();

/** The captions of one video: chooses a track, fetches it, and shows its texts at their times. */
export class CaptionsModule extends PlayerModule {
  /** Lists the video's caption tracks and fetches them. Null before the module has loaded. */
  source: CaptionTrackSource | null = null;
  /**
   * The fields below are initialized from top to bottom, after the base constructor has run.
   * Several read earlier ones, such as `mode`, which needs `config`, `videoData` and `isInStream`,
   * so their order matters.
   */
  readonly config = getPlayerConfig(this.api);
  private readonly videoData = this.api.getVideoData()!;
  private readonly choice = new TrackChoice(this.config, this.videoData, this.getCurrentAudioTrack());
  private readonly isInStream = this.usesInStreamCaptions();
  private readonly mode = this.chooseMode();
  private readonly nativeTracks = this.mode === 'drawn' ? null : this.createNativeTracks();
  private readonly settings = new DisplaySettings();
  private readonly renderer = this.registerDisposable(
    new CaptionRenderer(this.api, this.settings, this.dropsEndedCues()),
  );
  readonly ownTexts = this.registerDisposable(new SampleAndHint(this.api, this.renderer));

  constructor(api: PlayerModuleApi) {
    super(api);
    this.registerDisposable(new PlayerListeners(api)).listen('onPlaybackAudioChange', () => this.onAudioTrackChange());
  }

  /**
   * Both cases need a manifest, which is why `createSource` may use `manifest!`. A live video
   * without one gets its tracks like other videos.
   */
  private usesInStreamCaptions(): boolean {
    const { isLivePlayback, manifest } = this.videoData;
    return !!manifest && (isLivePlayback || (this.config.isLiveTvClient() && !!manifest.streams[RAW_STREAM]));
  }

  /** Whether ended cues are removed, as in live streams, where they would pile up for hours. */
  private dropsEndedCues(): boolean {
    return this.isInStream && !this.config.experiments.isEnabled('disable_remove_displayed_close_caption_cue');
  }

  /**
   * The module draws unless `controlsMode` is '3' and the media element has text tracks. Then a
   * recorded video gives 'native tracks', a live one with in-stream captions 'native list', and
   * other live ones 'drawn'. The killswitch turns both live cases into 'native tracks'.
   */
  private chooseMode(): CaptionMode {
    const { controlsMode, experiments } = this.config;
    if (controlsMode !== '3' || !getMediaElement(this.api)?.hasTextTracks()) return 'drawn';
    const isListKilled = experiments.isEnabled('web_player_native_controls_live_captions_fix_killswitch');
    if (!this.videoData.isLivePlayback || isListKilled) return 'native tracks';
    return this.isInStream ? 'native list' : 'drawn';
  }

  /**
   * If set, `nativeTracks` reports no changes by the viewer, and captions are shown and hidden by
   * offering and removing the tracks.
   */
  private get isNativeApiDisabled(): boolean {
    return this.config.experiments.isEnabled('disable_native_caption_api');
  }

  /**
   * Also true for 'native list', where `nativeTracks` exists as well. A check of `nativeTracks`
   * can't replace this one.
   */
  get drawsCaptions(): boolean {
    return this.mode !== 'native tracks';
  }

  private getCurrentAudioTrack(): AudioTrack {
    return this.api.getAudioTrack() ?? this.videoData.getAudioTrack();
  }

  // Loading

  shouldLoadOnCreate(): boolean {
    // With native tracks, recorded videos load at once even if no captions are wanted, which gives
    // the browser its list of tracks.
    if (!this.drawsCaptions) return !this.videoData.isLivePlayback;
    return this.mode === 'native list' || startsWithCaptions(this.config, this.videoData, this.choice.audioTrack);
  }

  /**
   * May run twice for one request. Without a list it fetches one and returns; `onTrackListReady`
   * then selects a track, which calls this method again. The source has to be listed by then, or
   * the list would be fetched once more. A track with a page document needs a source, but no list.
   */
  override load(): void {
    super.load();
    const { choice, source } = this;
    choice.audioTrack = this.getCurrentAudioTrack();
    const isReady = source?.isListed || (source && choice.track && pageDocuments.has(choice.track));
    if (!isReady) {
      this.fetchTrackList();
      return;
    }
    if (choice.track) this.showTrack(choice.track);
    // Null for a forced track as well, so that case raises `onCaptionsTrackListChanged` instead.
    const track = this.getShownTrack();
    if (track) this.raise('captionschanged', trackToApiObject(track));
    else this.raise('onCaptionsTrackListChanged');
  }

  private fetchTrackList(): void {
    // A source whose list failed to arrive is kept, and the next load asks it again.
    this.source ??= this.createSource();
    this.source.fetchTrackList(() => this.onTrackListReady(), !this.drawsCaptions, this.choice.audioTrack);
  }

  private createSource(): CaptionTrackSource {
    const { captionTracks, captionTranslationLanguages, hasAsrCaptions, manifest, timedTextUrl, videoId } =
      this.videoData;
    if (this.isInStream) return new InStreamTrackSource(this.api, manifest!);
    if (captionTracks.length) return new PlayerResponseTrackSource(captionTranslationLanguages);
    return new TimedTextListSource(timedTextUrl, videoId ?? '', this.choice.getListLanguage(), hasAsrCaptions);
  }

  private onTrackListReady(): void {
    const { choice, source } = this;
    // A track that is already chosen goes before the first track of the list. If neither exists,
    // captions stay off, but the events below still announce the list.
    const track = choice.track ?? (source && choice.chooseFirstTrack(source));
    this.offerNativeTracks(track);
    if (!this.drawsCaptions) {
      // The tracks were offered to the browser above, so the choice is just recorded.
      choice.track = track;
      return;
    }
    if (track) this.selectTrack(track);
    this.raise('onCaptionsTrackListChanged');
    this.raise('onApiChange');
  }

  private createNativeTracks(): NativeTextTracks {
    const onChange = this.isNativeApiDisabled ? undefined : (id?: string) => this.onNativeTrackChange(id);
    return this.registerDisposable(new NativeTextTracks(getMediaElement(this.api)!, onChange));
  }

  private offerNativeTracks(first: CaptionTrack | null): void {
    const { nativeTracks, source } = this;
    if (!nativeTracks || !source) return;
    // When the module draws, the browser gets an empty address: it can list the track but has no
    // captions of its own to show.
    nativeTracks.offerTracks(source.trackList.listTracks(true), first, (track) =>
      this.drawsCaptions ? '' : source.getTrackUrl(track),
    );
  }

  private onNativeTrackChange(id: string | undefined): void {
    // An id that is undefined or not in the list gives null, which switches captions off.
    const track = this.source?.trackList.listTracks(true).find((known) => String(known) === id) ?? null;
    // A report of the track that is already chosen is ignored, as it would unload and fetch the
    // same captions again.
    if (track !== (this.loaded ? this.choice.track : null)) this.chooseTrack(track);
  }

  private showTrack(track: CaptionTrack): void {
    const document = pageDocuments.get(track);
    if (!this.drawsCaptions) {
      if (this.isNativeApiDisabled) this.offerNativeTracks(track);
      else this.nativeTracks?.setNativeTrackShowing(track, true);
    } else if (document !== undefined) {
      // Text from the page takes the same way as fetched text, but without a request. While a
      // remote player presents, nothing is fetched.
      this.onCaptionData(document, track);
    } else if (this.api.getPresentingPlayerType() !== PlayerTypes.Remote) {
      this.source?.fetchTrack(track, (content, fetched, segment) => this.onCaptionData(content, fetched, segment));
    }
  }

  private onCaptionData(content: string | Uint8Array, track: CaptionTrack, segment?: CaptionSegment): void {
    const { renderer, source } = this;
    if (!content.length || !source) return;
    // Old cues must go before the new ones are added, or both would show.
    if (source.takeResetFlag()) renderer.removeAllCues();
    const cues = parseCaptionContent(source, content, track, segment?.start, segment?.timeOffset);
    const isDebugging = this.config.experiments.isEnabled('debug_web_player_live_captions_segment_numbers');
    // A segment with number 0 gets no label, because the number is tested for being truthy.
    if (isDebugging && segment?.sequenceNumber) cues.push(...makeSegmentLabel(cues, segment.sequenceNumber));
    renderer.addCues(cues);
    // Comes after the cues have been added, so a choice whose captions don't arrive isn't
    // confirmed. The hint and the new statistics segment depend on the result.
    if (!this.choice.confirm()) return;
    const hasSettingsMenu = this.mode === 'drawn' && !this.config.isTvClient() && !this.config.isLiveTvWebClient();
    if (hasSettingsMenu) this.ownTexts.showSettingsHint(track.getCaptionDisplayName(), cues);
    this.cutWatchTimeSegment();
  }

  /**
   * Undoes what `showTrack` did in the same mode. The source and its list stay, so a later load
   * can show a track without fetching the list again.
   */
  override unload(): void {
    const { choice, nativeTracks } = this;
    if (this.drawsCaptions) {
      this.ownTexts.hideSettingsHint();
      this.renderer.removeAllCues();
      this.source?.cancel();
    } else if (this.isNativeApiDisabled) {
      nativeTracks?.removeTracks();
    } else if (choice.track) {
      nativeTracks?.setNativeTrackShowing(choice.track, false);
    }
    super.unload();
    this.cutWatchTimeSegment();
    this.raise('captionschanged', {});
  }

  unloadOnRequest(): void {
    // With native tracks, the request counts only if a track is chosen and the native interface is
    // in use. Otherwise the module stays loaded.
    if (this.drawsCaptions || (this.choice.track && !this.isNativeApiDisabled)) this.unload();
  }

  // Choosing a track

  /** Shows the track that the viewer or the page has chosen. Null switches captions off. */
  chooseTrack(track: CaptionTrack | null): void {
    // Refusing alone would leave the captions on screen. `selectTrack(null)` removes them and lets
    // a forced track take their place.
    if (!track) this.choice.refuse();
    this.selectTrack(track, track !== null);
  }

  /**
   * Shows this track. If `track` is null, shows the video's forced track, if it has one. `isChoice`: whether the viewer
   * or the page has chosen the track.
   */
  selectTrack(track: CaptionTrack | null, isChoice?: boolean): void {
    // Must come before `setTrack`: with native tracks, `unload` hides `choice.track`, which has to
    // be the former track still.
    if (this.loaded) this.unload();
    this.choice.setTrack(track, isChoice);
    this.load();
  }

  /** Shows captions whose text the host page provides. */
  showDocument(languageName: string, document: string): void {
    const track = new CaptionTrack({ languageName });
    // The text must be stored before the track is selected, because loading looks it up by this
    // very object.
    pageDocuments.set(track, document);
    this.selectTrack(track, false);
  }

  reloadTrack(): void {
    this.selectTrack(this.choice.track, true);
  }

  toggleCaptions(): void {
    const { choice, source } = this;
    if (!this.getShownTrack()) {
      // Prefers the viewer's former track, then the source's default. Without a source this
      // selects null, and the track is picked once the list has arrived.
      this.selectTrack(choice.getOptionalTrack() ?? (source && choice.chooseDefaultTrack(source, true)), true);
      return;
    }
    choice.refuse();
    this.unload();
    const { forcedCaptionTrack } = choice.audioTrack;
    // Captions for everybody return when the viewer's own are switched off.
    if (forcedCaptionTrack) this.selectTrack(forcedCaptionTrack, false);
  }

  /**
   * Also null while a forced track shows, so `toggleCaptions` then switches the viewer's captions
   * on rather than off.
   */
  getShownTrack(): CaptionTrack | null {
    return this.loaded ? this.choice.getOptionalTrack() : null;
  }

  /**
   * Shows the captions that belong to the new audio track. If only the audio format has changed, they stay the same.
   */
  private onAudioTrackChange(): void {
    const { choice } = this;
    const former = choice.audioTrack;
    // Has to be read before `unload`, after which no track counts as shown.
    const shown = this.getShownTrack();
    const current = this.getCurrentAudioTrack();
    choice.audioTrack = current;
    if (haveSameCaptions(former, current)) {
      // Hands the viewer's choice on to the new audio track, unless that one has its own.
      current.chosenCaptionTrack ??= former.chosenCaptionTrack;
      return;
    }
    if (this.loaded) this.unload();
    // Drops the list of caption tracks, which belongs to the previous audio track. If it was in use, loads the new
    // list.
    const wasListed = this.source !== null;
    this.source?.dispose();
    this.source = null;
    // Keeps the shown track even if the new list lacks it. If none was shown, this is null and the
    // new list supplies the first track.
    choice.track = shown;
    if (wasListed || this.shouldLoadOnCreate()) this.load();
  }

  // Options and reports

  applyOption(name: string, value?: unknown): unknown {
    return applyModuleOption(this, this.config.isTrustedEmbedder, name, value);
  }

  getOptionNames(): string[] {
    return listModuleOptions(this.config.isTrustedEmbedder);
  }

  getLoggingParams(): Record<string, unknown> {
    // Uses the chosen track rather than `getShownTrack`, so forced captions are reported too.
    return this.loaded && this.choice.track ? { cc: this.choice.track.vssId } : {};
  }

  getDisplaySettings(): Record<string, unknown> {
    return this.settings.getDisplaySettings();
  }

  updateDisplaySettings(update: CaptionDisplaySettings, isStored = true): void {
    this.settings.updateDisplaySettings(update, isStored);
    this.showNewLook();
  }

  resetDisplaySettings(): void {
    this.settings.applyDisplaySettings({}, true);
    this.showNewLook();
  }

  private showNewLook(): void {
    // Windows that already exist are rebuilt, so a new look also reaches captions on screen.
    this.renderer.rebuildWindows();
    this.api.application.events.raiseInternalEvent('captionssettingschanged');
  }

  private raise<E extends PlayerEvent>(event: E, ...args: PlayerEventMap[E]): void {
    this.api.application.events.raiseApiEvent(event, ...args);
  }

  /** Begins a new segment in the statistics, because each segment has one caption language. */
  private cutWatchTimeSegment(): void {
    this.api.application.players.presentingPlayer?.statsReporter?.watchTime.cutWatchTimeSegment();
  }

  protected override releaseResources(): void {
    this.ownTexts.setSampleCaptions(false);
    super.releaseResources();
    // The source may be replaced during the module's life, so it isn't registered like the
    // renderer but disposed here.
    this.source?.dispose();
  }
}

const captionFields = ['captionVisibility', 'defaultCaptionTrack', 'forcedCaptionTrack'] as const;

/**
 * The fields must hold the same values or objects, but the lists are compared by the text of their
 * tracks in order. New track objects with the same text therefore count as the same captions.
 */
function haveSameCaptions(a: AudioTrack, b: AudioTrack): boolean {
  return captionFields.every((field) => a[field] === b[field]) && String(a.captionTracks) === String(b.captionTracks);
}
