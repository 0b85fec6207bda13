import type { AudioTrack, CaptionTrack } from '../../media/language-tracks';
import { readModuleData } from '../../player/modules/captions-policy';
import type { PlayerConfig } from '../../videodata/player-config';
import type { VideoData } from '../../videodata/video-data';
import type { CaptionTrackSource } from './sources/track-source';

/** Decides with which captions a video starts. */
export class TrackChoice {
  private readonly prefersAutomatic: boolean;

  constructor(
    private readonly config: PlayerConfig,
    private readonly videoData: VideoData,
  ) {
    this.prefersAutomatic = [videoData.playerArgs, config.args].some(({ cc_auto_caps }) => cc_auto_caps === '1');
  }

  chooseDefaultTrack(
    source: CaptionTrackSource | null,
    audioTrack: AudioTrack,
    includeAutomatic = false,
  ): CaptionTrack | null {
    if (!source) return null;
    const candidates = source.trackList.listTracks(includeAutomatic || this.prefersAutomatic);
    return (
      audioTrack.chosenCaptionTrack ??
      findLastChoice(source) ??
      this.findPreferredLanguage(candidates) ??
      audioTrack.defaultCaptionTrack ??
      candidates.find(({ isDefault }) => isDefault) ??
      candidates[0] ??
      audioTrack.forcedCaptionTrack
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

/** What the viewer chose for an earlier video; the original where nothing is translated, as in live streams. */
function findLastChoice({ trackList, translationLanguages }: CaptionTrackSource): CaptionTrack | null {
  const record = readModuleData('chosen-track');
  const track = trackList.findTrack(record);
  const isTranslated = track?.isTranslateable !== false || translationLanguages.length > 0;
  return isTranslated ? track : trackList.findTrack({ ...record, translationLanguage: null });
}
