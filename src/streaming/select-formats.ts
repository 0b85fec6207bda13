/*
 * Picks the formats that a playback may use. The manifest's playable formats are grouped by codec
 * family, and the first family in a preference list that has a group wins, separately for video
 * and audio. The preferences, the platform and spherical video change those lists. The winners are
 * filtered by frame rate, sorted best first and joined in a format set, with an H.264 and AAC set
 * as fallback where that differs.
 */
import {
  dravonVersion,
  isEdge,
  isFirefox,
  isPlayStation3,
  isPlayStation4,
  userAgentContains,
} from '../base/page/platform-tests';
import { makeRejectedSyncPromise, makeResolvedSyncPromise, type SyncPromise } from '../base/timing/sync-promise';
import type { DecoderCapabilities } from '../media/decoder-capabilities';
import { FormatSet } from '../media/format-set';
import type { StreamManifest } from '../media/manifest/stream-manifest';
import { getItag, isSphericalVideo, type MediaFormat } from '../media/media-format';

// Codec families, best first. The letters are those of the media formats.
const VIDEO_FAMILIES = ['1', '9h', '9', 'h', '8', '(h', '(', 'H', '*'];
/**
 * Lacks '9h' and '(h', so a manifest whose video has only those families is rejected when this
 * order applies.
 */
const VIDEO_FAMILIES_H264_FIRST = ['h', '1', '9', '8', 'H', '(', '*'];
const AUDIO_ONLY_FAMILIES = ['f'];
const AUDIO_FAMILIES = ['o', 'M', 'a', 'v', 'A', 'V'];
const AUDIO_FAMILIES_AAC_FIRST = ['a', 'o', 'M', 'v', 'A', 'V'];
const AUDIO_FAMILIES_SURROUND_FIRST = ['m', ...AUDIO_FAMILIES];

/** Oversized formats that only spherical and live videos need. */
const OVERSIZED_ITAGS = ['304', '266'];
/**
 * Leaves room above 30: a format at 30 is standard, one at 60 is high.
 */
const MAX_STANDARD_FPS = 32;

export interface FormatPreferences {
  preferH264?: boolean;
  spatialAudio?: boolean;
  /** Plays sound alone, beside a placeholder video stream. */
  audioOnly?: boolean;
  highAac?: boolean;
}

/** Chooses one video and one audio codec family for the device. Rejected when either has nothing that it can play. */
export function selectFormats(
  capabilities: DecoderCapabilities,
  manifest: StreamManifest,
  preferences: FormatPreferences = {},
): SyncPromise<FormatSet> {
  const groups = groupFormatsByFamily(capabilities, manifest);
  const isPlayable = (family: string) => groups.has(family);
  let videoFamily = getVideoFamilies(manifest, preferences).find(isPlayable);
  const audioFamily = getAudioFamilies(capabilities, manifest, preferences).find(isPlayable);
  if (!videoFamily || !audioFamily) return makeRejectedSyncPromise();

  // Only plain '9' can lose to H.264; '9h' is kept even where H.264 is larger.
  if (videoFamily === '9' && isH264Better(capabilities, manifest, groups)) videoFamily = 'h';
  const video = groups.get(videoFamily)!;
  const audio = groups.get(audioFamily)!;
  const fallbackVideo = groups.get(videoFamily === 'f' ? 'f' : 'h');
  const fallbackAudio = groups.get('a');
  // Comparing the arrays themselves works because each family has a single array in the map. With
  // '9' and 'o' chosen, 'h' and 'a' become the fallback; with 'h' and 'a' chosen there is none.
  // One differing part is enough.
  const hasFallback = fallbackVideo && fallbackAudio && (fallbackVideo !== video || fallbackAudio !== audio);
  const fallback = hasFallback ? makeFormatSet(capabilities, fallbackVideo, fallbackAudio) : null;
  return makeResolvedSyncPromise(makeFormatSet(capabilities, video, audio, fallback));
}

function makeFormatSet(
  capabilities: DecoderCapabilities,
  video: MediaFormat[],
  audio: MediaFormat[],
  fallback: FormatSet | null = null,
): FormatSet {
  // The filter returns a new array, so sorting leaves the video group as it was. The audio group
  // is sorted in place, and the main set and the fallback may share it.
  const videoFormats = filterHighFrameRateFormats(capabilities, video);
  sortFormatsByQuality(videoFormats, audio);
  return new FormatSet(videoFormats, audio, fallback);
}

/** The playable formats of each family, in the manifest's order. */
export function groupFormatsByFamily(
  capabilities: DecoderCapabilities,
  manifest: StreamManifest,
): Map<string, MediaFormat[]> {
  const allowsOversized = manifest.isLive || isSpherical(manifest);
  const groups = new Map<string, MediaFormat[]>();
  manifest.getStreamList().forEach(({ info }) => {
    if (!allowsOversized && OVERSIZED_ITAGS.includes(getItag(info))) return;
    if (!capabilities.isFormatSupported(info)) return;
    // A group is made with its first format, so no group is empty and having a family means having
    // something to play.
    const group = groups.get(info.codecFamily);
    if (group) group.push(info);
    else groups.set(info.codecFamily, [info]);
  });
  return groups;
}

function isSpherical(manifest: StreamManifest): boolean {
  return manifest.getStreamList().some(({ info }) => info.video && isSphericalVideo(info.video));
}

function getVideoFamilies(manifest: StreamManifest, { audioOnly, preferH264 }: FormatPreferences): string[] {
  if (audioOnly) return AUDIO_ONLY_FAMILIES;
  const isOldWindows = userAgentContains('windows nt 5.1') && !isFirefox();
  const isSlowWithSpherical = dravonVersion() <= 6 && isSpherical(manifest);
  return preferH264 || isOldWindows || isSlowWithSpherical ? VIDEO_FAMILIES_H264_FIRST : VIDEO_FAMILIES;
}

function getAudioFamilies(
  capabilities: DecoderCapabilities,
  manifest: StreamManifest,
  { preferH264, spatialAudio, highAac }: FormatPreferences,
): string[] {
  let families = preferH264 ? AUDIO_FAMILIES_AAC_FIRST : AUDIO_FAMILIES;
  // Replaces the AAC-first order as well, so here `preferH264` no longer puts 'a' before 'o'.
  if (isPlayStation3() || isPlayStation4() || capabilities.isCodecAttributeHonoured('channels')) {
    families = AUDIO_FAMILIES_SURROUND_FIRST;
  }
  // Families put in front cost nothing when absent, since the search skips those without a group.
  // 'ah' goes before the spatial ones if both are wanted.
  if (spatialAudio && isSpherical(manifest)) families = ['so', 'sa', ...families];
  return highAac ? ['ah', ...families] : families;
}

/** H.264 wins over VP9 when it offers much larger pictures. */
function isH264Better(
  { experiments }: DecoderCapabilities,
  manifest: StreamManifest,
  groups: Map<string, MediaFormat[]>,
): boolean {
  const h264 = groups.get('h');
  if (!h264) return false;
  // 1080 against 480 passes, as 1080 > 720. 1080 against 720 doesn't, as 1.5 × 720 is exactly
  // 1080. The group '9' must exist, which the caller has made sure of by choosing it.
  if (getTallest(h264) > 1.5 * getTallest(groups.get('9')!)) return true;
  return manifest.isLive && experiments.isEnabled('html5_vp9_live_blacklist_edge') && isEdge();
}

function getTallest(formats: MediaFormat[]): number {
  return Math.max(...formats.map((format) => format.video?.height ?? 0));
}

/** Above 480p keeps either the high or the standard frame rates, as the device can play them. */
export function filterHighFrameRateFormats(
  capabilities: DecoderCapabilities,
  formats: readonly MediaFormat[],
): MediaFormat[] {
  // Without any high frame rate there is nothing to choose between, so standard formats of all
  // sizes stay. A copy is returned on every path, because callers sort the result in place.
  if (!formats.some(hasHighFrameRate)) return formats.slice();
  const playsHighFrameRates = capabilities.allowHighFrameRate || capabilities.isCodecAttributeHonoured('framerate');
  const kept = formats.filter((format) => {
    if (getItag(format) === '299' && isPlayStation3()) return false;
    if (!playsHighFrameRates) return !hasHighFrameRate(format);
    const { width, height } = format.video!;
    // Both sides must fit: 1280×720 at 30 goes once a high frame rate is on offer, 853×480 at 30
    // stays.
    return hasHighFrameRate(format) || (width <= 854 && height <= 480);
  });
  // A picture that stutters is better than none.
  return kept.length ? kept : formats.slice();
}

export function hasHighFrameRate({ video }: MediaFormat): boolean {
  return !!video && video.fps > MAX_STANDARD_FPS;
}

/** Sorts both lists in place, best first. */
export function sortFormatsByQuality(video: MediaFormat[], audio: MediaFormat[]): void {
  const area = (format: MediaFormat) => format.video!.width * format.video!.height;
  // 1920×1080 comes before 1280×720 whatever their byte rates; these count only between equal
  // areas. Each video format must have its `video` info.
  video.sort((a, b) => area(b) - area(a) || b.byteRate - a.byteRate);
  audio.sort((a, b) => b.byteRate - a.byteRate);
}
