import type { AudioTrack, CaptionTrack } from '../../media/language-tracks';
import { captionsOnByPolicy, writeModuleData } from '../../player/modules/captions-policy';
import type { PlayerConfig } from '../../videodata/player-config';
import type { VideoData } from '../../videodata/video-data';
import { trackToApiObject } from './module-options';
import type { CaptionTrackSource } from './sources/track-source';

/** Videos whose viewer has switched captions off. Kept outside the module, which is disposed while an ad plays. */
const silencedVideos = /* @__PURE__ */ new WeakSet<VideoData>();

/**
 * The caption track of a video, and whether the viewer or the page has chosen it. Some videos have a forced track,
 * which shows whenever no other does.
 */
export class TrackChoice {
  /** The track to show. */
  track: CaptionTrack | null = null;
  /** Whether the viewer or the page has chosen a track whose captions haven't arrived yet. */
  isPending = false;
  private readonly prefersAutomatic: boolean;

  /** `audioTrack`: the audio track that the captions belong to. */
  constructor(
    private readonly config: PlayerConfig,
    private readonly videoData: VideoData,
    public audioTrack: AudioTrack,
  ) {
    this.prefersAutomatic = [videoData.playerArgs, config.args].some(({ cc_auto_caps }) => cc_auto_caps === '1');
  }

  /**
   * Sets the track to show. Null selects the forced track. `isChoice`: whether the viewer or the page has chosen the
   * track. If missing, `isPending` doesn't change.
   */
  setTrack(track: CaptionTrack | null, isChoice?: boolean): void {
    if (isChoice) {
      writeModuleData('module-enabled', track !== null);
      silencedVideos.delete(this.videoData);
    }
    this.isPending = isChoice ?? this.isPending;
    this.track = track ?? this.audioTrack.forcedCaptionTrack;
  }

  /** Remembers that the viewer or the page has switched captions off. */
  refuse(): void {
    writeModuleData('module-enabled', false);
    silencedVideos.add(this.videoData);
    this.isPending = false;
  }

  /**
   * Returns the track that menus and pages show as chosen. Returns null for the forced track, which they don't show.
   */
  getOptionalTrack(): CaptionTrack | null {
    return this.track === this.audioTrack.forcedCaptionTrack ? null : this.track;
  }

  /**
   * Called when captions arrive. If they are the first since a track was chosen, remembers that track and returns true.
   */
  confirm(): boolean {
    const track = this.isPending ? this.getOptionalTrack() : null;
    this.isPending = false;
    if (!track) return false;
    this.audioTrack.chosenCaptionTrack = track;
    writeModuleData('module-enabled', true);
    return true;
  }

  chooseFirstTrack(source: CaptionTrackSource): CaptionTrack | null {
    const { audioTrack, config, isPending, videoData } = this;
    const isOn = isPending || (!silencedVideos.has(videoData) && captionsOnByPolicy(config, videoData, audioTrack));
    return isOn ? this.chooseDefaultTrack(source, isPending) : audioTrack.forcedCaptionTrack;
  }

  /**
   * Returns the track to show when the viewer switches captions on. The forced track is used only if there is no other,
   * because it shows even while captions are off.
   */
  chooseDefaultTrack(source: CaptionTrackSource, includeAutomatic: boolean): CaptionTrack | null {
    this.restoreChoice(source);
    const { chosenCaptionTrack, defaultCaptionTrack, forcedCaptionTrack } = this.audioTrack;
    const candidates = source.trackList
      .listTracks(includeAutomatic || this.prefersAutomatic)
      .filter((track) => track !== forcedCaptionTrack);
    return (
      chosenCaptionTrack ??
      this.findPreferredLanguage(candidates) ??
      (defaultCaptionTrack === forcedCaptionTrack ? undefined : defaultCaptionTrack) ??
      candidates.find(({ isDefault }) => isDefault) ??
      candidates[0] ??
      forcedCaptionTrack
    );
  }

  /** After a failure, the video was loaded again: finds the track that the viewer had chosen in the new list. */
  private restoreChoice({ trackList }: CaptionTrackSource): void {
    const { audioTrack, videoData } = this;
    const former = videoData.formerCaptionTrack;
    if (former) audioTrack.chosenCaptionTrack ??= trackList.findTrack(trackToApiObject(former));
    videoData.formerCaptionTrack = null;
  }

  private findPreferredLanguage(tracks: readonly CaptionTrack[]): CaptionTrack | undefined {
    return this.getPreferredLanguages()
      .map((language) => tracks.find(({ effectiveLanguageCode }) => effectiveLanguageCode === language))
      .find(Boolean);
  }

  private getPreferredLanguages(): string[] {
    const { config, videoData } = this;
    const fromKeyword = videoData.getKeywordValue('zv:cc_default_lang');
    return [videoData.ccLangPref ?? '', config.captionLanguagePreference, fromKeyword ?? ''].filter(Boolean);
  }

  /** Returns the language in which the service names the tracks. */
  getListLanguage(): string {
    return this.getPreferredLanguages()[0] ?? this.config.interfaceLanguage;
  }
}
