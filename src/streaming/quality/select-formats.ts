import {
  dravonVersion,
  isEdge,
  isFirefox,
  isPlayStation3,
  isPlayStation4,
  userAgentContains,
} from '../../base/page/user-agent';
import { getPresetQuality } from '../../base/storage/player-settings';
import { makeRejectedSyncPromise, makeResolvedSyncPromise, type SyncPromise } from '../../base/timing/sync-promise';
import { PLACEHOLDER_FAMILY } from '../../media/codec-families';
import type { DecoderCapabilities } from '../../media/decoder-capabilities';
import { FormatSet } from '../../media/format-set';
import type { StreamManifest } from '../../media/manifest/stream-manifest';
import { getItag, isSphericalVideo, type MediaFormat } from '../../media/media-format';
import { isQualityName } from '../../media/quality-names';
import { findClosestFamily, isOversized, rankBySize } from './first-format';

// Codec families, best first. The letters are those of `MediaFormat.codecFamily`. `embed/early/first-media.ts` must have
// the same order: if it differs, videos begin in one codec, and are fetched again in another.
const VIDEO_FAMILIES = ['1', '9h', '9', 'h', '8', '(h', '(', 'H', '*'];
const VIDEO_FAMILIES_H264_FIRST = ['h', '1', '9', '8', 'H', '(', '*'];
const AUDIO_FAMILIES = ['o', 'M', 'a', 'v', 'A', 'V'];
const AUDIO_FAMILIES_AAC_FIRST = ['a', 'o', 'M', 'v', 'A', 'V'];
const AUDIO_FAMILIES_SURROUND_FIRST = ['m', ...AUDIO_FAMILIES];

const MAX_STANDARD_FPS = 32;

/** The formats of each codec family. The key is the family's letter, as in `MediaFormat.codecFamily`. */
type FormatGroups = Map<string, MediaFormat[]>;

export interface FormatPreferences {
  preferH264?: boolean;
  spatialAudio?: boolean;
  /** Plays only audio, together with a placeholder video stream. */
  audioOnly?: boolean;
  highAac?: boolean;
}

/** Chooses one video and one audio codec family for the device. Rejects if it can't play any video, or any audio. */
export function selectFormats(
  capabilities: DecoderCapabilities,
  manifest: StreamManifest,
  preferences: FormatPreferences = {},
): SyncPromise<FormatSet> {
  const groups = groupFormatsByFamily(capabilities, manifest);
  const isPlayable = (family: string) => groups.has(family);
  const videoFamilies = rankBySize(getVideoFamilies(manifest, preferences).filter(isPlayable), groups);
  const audioFamily = getAudioFamilies(capabilities, manifest, preferences).find(isPlayable);
  if (!videoFamilies.length || !audioFamily) return makeRejectedSyncPromise();

  if (videoFamilies[0] === '9' && groups.has('h') && isVp9Refused(capabilities, manifest)) videoFamilies.unshift('h');
  const preset = getPresetQuality();
  const videoFamily = findClosestFamily(videoFamilies, groups, isQualityName(preset) ? preset : 'auto');
  const video = groups.get(videoFamily)!;
  const audio = groups.get(audioFamily)!;
  const fallbackVideo = groups.get(videoFamily === PLACEHOLDER_FAMILY ? videoFamily : 'h');
  const fallbackAudio = groups.get(audioFamily === PLACEHOLDER_FAMILY ? audioFamily : 'a');
  const hasFallback = fallbackVideo && fallbackAudio && (fallbackVideo !== video || fallbackAudio !== audio);
  const fallback = hasFallback ? makeFormatSet(fallbackVideo, fallbackAudio) : null;
  return makeResolvedSyncPromise(makeFormatSet(video, audio, fallback));
}

function makeFormatSet(video: MediaFormat[], audio: MediaFormat[], fallback: FormatSet | null = null): FormatSet {
  sortFormatsByQuality(video, audio);
  return new FormatSet(video, audio, fallback);
}

/** Returns the playable formats of each codec family. */
function groupFormatsByFamily(capabilities: DecoderCapabilities, manifest: StreamManifest): FormatGroups {
  const allowsOversized = manifest.isLive || isSpherical(manifest);
  const groups: FormatGroups = new Map();
  manifest.getStreamList().forEach(({ info }) => {
    if (!allowsOversized && isOversized(getItag(info))) return;
    // The codec family is derived from the format's id (itag). If the format's type says otherwise, the format is left
    // out.
    const { codecFamily: family } = info;
    if (family !== PLACEHOLDER_FAMILY && !(VIDEO_FAMILIES.includes(family) ? info.video : info.audio)) return;
    if (!capabilities.isFormatSupported(info)) return;
    const group = groups.get(family);
    if (group) group.push(info);
    else groups.set(family, [info]);
  });
  for (const [family, formats] of groups) groups.set(family, filterHighFrameRateFormats(capabilities, formats));
  return groups;
}

/** Whether VP9 must not be used: an experiment can disable it for live streams in Edge. */
function isVp9Refused({ experiments }: DecoderCapabilities, manifest: StreamManifest): boolean {
  return manifest.isLive && experiments.isEnabled('html5_vp9_live_blacklist_edge') && isEdge();
}

function isSpherical(manifest: StreamManifest): boolean {
  return manifest.getStreamList().some(({ info }) => info.video && isSphericalVideo(info.video));
}

function getVideoFamilies(manifest: StreamManifest, { audioOnly, preferH264 }: FormatPreferences): string[] {
  if (audioOnly) return [PLACEHOLDER_FAMILY];
  const isOldWindows = userAgentContains('windows nt 5.1') && !isFirefox();
  const isSlowWithSpherical = dravonVersion() <= 6 && isSpherical(manifest);
  return preferH264 || isOldWindows || isSlowWithSpherical ? VIDEO_FAMILIES_H264_FIRST : VIDEO_FAMILIES;
}

function getAudioFamilies(
  capabilities: DecoderCapabilities,
  manifest: StreamManifest,
  { audioOnly, preferH264, spatialAudio, highAac }: FormatPreferences,
): string[] {
  let families = preferH264 ? AUDIO_FAMILIES_AAC_FIRST : AUDIO_FAMILIES;
  if (isPlayStation3() || isPlayStation4() || capabilities.isCodecAttributeHonoured('channels')) {
    families = AUDIO_FAMILIES_SURROUND_FIRST;
  }
  if (spatialAudio && isSpherical(manifest)) families = ['so', 'sa', ...families];
  if (highAac) families = ['ah', ...families];
  return audioOnly ? families : [...families, PLACEHOLDER_FAMILY];
}

/**
 * Keeps either the high or the standard frame rates of each quality above 480p: the high ones if the device plays them.
 */
export function filterHighFrameRateFormats(
  capabilities: DecoderCapabilities,
  formats: readonly MediaFormat[],
): MediaFormat[] {
  if (!formats.some(hasHighFrameRate)) return formats.slice();
  const playsHighFrameRates = capabilities.allowHighFrameRate || capabilities.isCodecAttributeHonoured('framerate');
  const fastQualities = formats.filter(hasHighFrameRate).map(({ video }) => video!.quality);
  const kept = formats.filter((format) => {
    if (getItag(format) === '299' && isPlayStation3()) return false;
    if (!playsHighFrameRates) return !hasHighFrameRate(format);
    const { width, height, quality } = format.video!;
    return hasHighFrameRate(format) || (width <= 854 && height <= 480) || !fastQualities.includes(quality);
  });
  // If nothing is left, all formats stay: a picture that stutters is better than none.
  return kept.length ? kept : formats.slice();
}

export function hasHighFrameRate({ video }: MediaFormat): boolean {
  return !!video && video.fps > MAX_STANDARD_FPS;
}

/** Sorts both lists in place, best first. */
export function sortFormatsByQuality(video: MediaFormat[], audio: MediaFormat[]): void {
  const area = (format: MediaFormat) => format.video!.width * format.video!.height;
  video.sort((a, b) => area(b) - area(a) || b.byteRate - a.byteRate);
  audio.sort((a, b) => b.byteRate - a.byteRate);
}
