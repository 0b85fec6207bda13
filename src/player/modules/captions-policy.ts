import { getLocalStorageMechanism, KeyValueStorage } from '../../base/storage/storage-classes';
import type { AudioTrack } from '../../media/language-tracks';
import type { PlayerConfig } from '../../videodata/player-config';
import type { VideoData } from '../../videodata/video-data';

/** What the captions module stores for later videos and visits. */
export interface StoredCaptionData {
  'display-settings': Record<string, unknown>;
  /** Whether captions were on when the viewer last changed this. */
  'module-enabled': boolean;
}

function openStorage(): KeyValueStorage | null {
  const mechanism = getLocalStorageMechanism('zv-html5-player-modules::subtitlesModuleData');
  return mechanism ? new KeyValueStorage(mechanism) : null;
}

/** Values that couldn't be stored. They are kept until the page closes, so that captions are on again after an ad. */
const unstored: Partial<StoredCaptionData> = {};

/** Returns the stored value. If it can't be read, removes it and returns undefined. */
export function readModuleData<K extends keyof StoredCaptionData>(key: K): StoredCaptionData[K] | undefined {
  if (key in unstored) return unstored[key];
  const storage = openStorage();
  try {
    return storage?.get(key) as StoredCaptionData[K] | undefined;
  } catch {
    storage?.remove(key);
    return undefined;
  }
}

export function writeModuleData<K extends keyof StoredCaptionData>(key: K, value: StoredCaptionData[K]): void {
  delete unstored[key];
  try {
    openStorage()!.set(key, value);
  } catch {
    // There is no storage, or it is full: keeps the value in memory.
    unstored[key] = value;
  }
}

/** Whether the video starts with captions on, which the viewer can then switch off. */
export function captionsOnByPolicy(
  { captionsLoadPolicy }: PlayerConfig,
  videoData: VideoData,
  { captionVisibility }: AudioTrack,
): boolean {
  const keyword = videoData.getKeywordValue('zv:cc');
  if (captionsLoadPolicy === 1 || videoData.ccLoadPolicy === 1 || keyword === 'alwayson') return true;
  const stored = captionsLoadPolicy === 2 ? readModuleData('module-enabled') : undefined;
  return stored ?? ((videoData.captionTracks.length > 0 && captionVisibility === 'ON') || keyword === 'on');
}

export function startsWithCaptions(config: PlayerConfig, videoData: VideoData, audioTrack: AudioTrack): boolean {
  return captionsOnByPolicy(config, videoData, audioTrack) || forcesCaptions(videoData, audioTrack);
}

/** Whether the video's sound needs captions, for example because of a dialogue in another language. */
function forcesCaptions({ captionTracks }: VideoData, audioTrack: AudioTrack): boolean {
  return captionTracks.length > 0 && (!!audioTrack.forcedCaptionTrack || audioTrack.captionVisibility === 'FORCED_ON');
}
