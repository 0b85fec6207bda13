import type { AudioTrack, CaptionTrack } from '../../media/language-tracks';
import { captionsOnByPolicy, writeModuleData } from '../../player/modules/captions-policy';
import type { PlayerConfig } from '../../videodata/player-config';
import type { VideoData } from '../../videodata/video-data';
import type { CaptionTrackSource } from './sources/track-source';

/** Videos whose viewer has switched captions off. They outlive the module, which goes while an ad plays. */
const silencedVideos = /* @__PURE__ */ new WeakSet<VideoData>();

/**
 * Which captions a video has, and whose choice they are: the viewer's or the page's, the video's, or nobody's. The last
 * are the forced ones, which everybody gets who has no others.
 */
export class TrackChoice {
  /** The one to show. */
  track: CaptionTrack | null = null;
  /** The viewer or the page has chosen, and no caption has come since. */
  isPending = false;
  private readonly prefersAutomatic: boolean;

  /** `audioTrack`: the sound that the captions belong to. */
  constructor(
    private readonly config: PlayerConfig,
    private readonly videoData: VideoData,
    public audioTrack: AudioTrack,
  ) {
    this.prefersAutomatic = [videoData.playerArgs, config.args].some(({ cc_auto_caps }) => cc_auto_caps === '1');
  }

  /** Without `isChoice` it stays open whose choice the last one was: the viewer's or the page's, or not. */
  setTrack(track: CaptionTrack | null, isChoice?: boolean): void {
    if (isChoice) {
      writeModuleData('module-enabled', track !== null);
      silencedVideos.delete(this.videoData);
    }
    this.isPending = isChoice ?? this.isPending;
    this.track = track ?? this.audioTrack.forcedCaptionTrack;
  }

  /** The viewer or the page wants no captions, whatever was chosen before. */
  refuse(): void {
    writeModuleData('module-enabled', false);
    silencedVideos.add(this.videoData);
    this.isPending = false;
  }

  /** Null for forced captions: menus and pages don't tell of them. */
  getOptionalTrack(): CaptionTrack | null {
    return this.track === this.audioTrack.forcedCaptionTrack ? null : this.track;
  }

  /** Captions have come. Answers whether they are the first after a choice: then it holds, also for later videos. */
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

  /** For who wants captions: forced ones are there without that, and count only if there are no others. */
  chooseDefaultTrack(source: CaptionTrackSource, includeAutomatic: boolean): CaptionTrack | null {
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

  /** In which the service tells the names of tracks. */
  getListLanguage(): string {
    return this.getPreferredLanguages()[0] ?? this.config.interfaceLanguage;
  }
}
