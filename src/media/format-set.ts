import { AudioTrack } from './language-tracks';
import type { MediaFormat } from './media-format';

/** The formats chosen for one video on this device, best first. */
export class FormatSet {
  /** One for each audio format that names its track. */
  readonly audioTracks: AudioTrack[] = [];
  /** Whether this set is the `fallback` of another one. */
  isLastResort = false;

  /** `fallback` holds the formats to use if the chosen ones turn out to be unavailable. */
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

  /** Whether audio and video are streamed apart. */
  isAdaptive(): boolean {
    return this.audioInfos.length > 0;
  }
}
