import { AudioTrack } from './language-tracks';
import type { MediaFormat } from './media-format';

/** The formats that were chosen for one video on this device, best first. */
export class FormatSet {
  /** The audio tracks that the viewer can choose. Each audio format that names its track has one. */
  readonly audioTracks: AudioTrack[] = [];
  /** Whether this set is used instead of another one whose formats weren't available. */
  isLastResort = false;

  /** `fallback` has the formats that are used if the chosen ones turn out to be unavailable. */
  constructor(
    readonly videoInfos: MediaFormat[],
    readonly audioInfos: MediaFormat[] = [],
    readonly fallback: FormatSet | null = null,
  ) {
    if (fallback) fallback.isLastResort = true;
    const ids = new Set<string>();
    for (const { id, languageInfo } of audioInfos) {
      if (!languageInfo || ids.has(id)) continue;
      ids.add(id);
      this.audioTracks.push(new AudioTrack(id, languageInfo));
    }
  }

  /** Whether picture and sound are separate streams. */
  isAdaptive(): boolean {
    return this.audioInfos.length > 0;
  }
}
