/*
 * Lists the caption tracks of an audio track at once, without a request, and builds the addresses
 * of their files. `fetchTrackList` must run before `getTrackUrl`, as it stores whether the files
 * are for the browser, which decides their format.
 */
import { addUrlParams } from '../../../base/net/query-strings';
import type { AudioTrack, CaptionTrack, TranslationLanguage } from '../../../media/language-tracks';
import { CaptionFileSource } from './track-source';

/** The caption tracks that are listed in the video's information. */
export class PlayerResponseTrackSource extends CaptionFileSource {
  private forBrowser = false;

  constructor(override readonly translationLanguages: readonly TranslationLanguage[]) {
    super();
  }

  fetchTrackList(onListed: () => void, forBrowser: boolean, audioTrack: AudioTrack | null): void {
    this.forBrowser = forBrowser;
    for (const track of audioTrack?.captionTracks ?? []) this.trackList.addTrack(track);
    this.isListed = true;
    onListed();
  }

  override getTrackUrl(track: CaptionTrack): string {
    // Otherwise, a track with format 3 gives "srv3".
    const fmt = this.forBrowser ? 'vtt' : `srv${track.format}`;
    return addUrlParams(track.getUrl() ?? '', { fmt, tlang: track.translationLanguage?.languageCode });
  }
}
