/*
 * Turns the stream descriptions in the player's arguments, whose values are text, into a
 * `StreamManifest`. `createManifestFromFormats` picks one of three builders, depending on whether
 * the video is manifestless, has streams made on request, or consists of files with known header
 * ranges. Each builder fills a new manifest with one representation per accepted entry, combining
 * an address from `makeStreamUrl` with a format from `formatFromAdaptiveEntry`. No state is kept
 * between calls.
 */
import { getFormatId } from '../format-id';
import { CaptionStreamInfo, LanguageInfo } from '../language-tracks';
import {
  AudioInfo,
  isAudioMimeType,
  isMp4Format,
  isVideoMimeType,
  MediaFormat,
  OTF_STREAM_TYPE,
  VideoInfo,
} from '../media-format';
import { qualityHeights, qualityOrder } from '../quality-names';
import { DEFAULT_DVR_DURATION, ManifestlessRepresentation } from '../representations/manifestless';
import { OtfRepresentation } from '../representations/on-the-fly';
import { SegmentBaseRepresentation } from '../representations/single-file';
import { parseByteRange } from '../segments/byte-range';
import { type ManifestExperiments, StreamManifest } from './stream-manifest';
import { makeStreamUrl } from './stream-url';
import { rewriteVp9MimeType } from './vp9-mime-type';

/** The description of one stream in the player's arguments. */
export type AdaptiveEntry = Readonly<Record<string, string | undefined>>;

/**
 * Itags are compared as text, as they stand in the entries. The element type includes `undefined`
 * so that `includes` accepts an entry without an itag.
 */
const SIX_CHANNEL_ITAGS: readonly (string | undefined)[] = ['258', '261'];

/**
 * Missing or unreadable text becomes 0, which lets callers add a fallback with `||`. Use
 * `readKnownInteger` where an unknown value must stay distinct from 0.
 */
const readInteger = (text: string | undefined) => Number.parseInt(text ?? '', 10) || 0;
/** Returns the number, or NaN if the text is none. */
const readKnownInteger = (text: string | undefined) => Number.parseInt(text ?? '', 10);

/** Creates the manifest of a video whose arguments list its streams. `duration` is in seconds. */
export function createManifestFromFormats(
  entries: readonly AdaptiveEntry[],
  duration = 0,
  isManifestless = false,
  experiments: ManifestExperiments | null = null,
): StreamManifest {
  // This check comes first, so a manifestless video never reaches the stream type check, and its
  // `duration` is ignored.
  if (isManifestless) return createManifestlessManifest(entries, experiments);
  // Without `experiments`, or with the experiment off, even a list with on-request streams goes to
  // `createSegmentBaseManifest`, which keeps just the entries that have both header ranges.
  const isOtf = getManifestStreamType(entries) === OTF_STREAM_TYPE && experiments?.isEnabled('html5_manifestless_otf');
  return (isOtf ? createOtfManifest : createSegmentBaseManifest)(entries, duration, experiments);
}

export function createSegmentBaseManifest(
  entries: readonly AdaptiveEntry[],
  duration: number,
  experiments: ManifestExperiments | null,
): StreamManifest {
  const manifest = new StreamManifest('', experiments);
  // A duration of NaN also becomes 0 here.
  manifest.duration = duration || 0;
  for (const entry of entries) {
    const initRange = parseByteRange(entry.init);
    const indexRange = parseByteRange(entry.index);
    // Skips a file if the position of its headers is unknown: it can't be requested in parts.
    if (!initRange || !indexRange) continue;
    manifest.addStream(
      new SegmentBaseRepresentation(
        makeStreamUrl(entry.url ?? ''),
        formatFromAdaptiveEntry(entry, duration),
        initRange,
        indexRange,
        readKnownInteger(entry.clen),
        readKnownInteger(entry.lmt),
      ),
    );
  }
  return manifest;
}

/** Creates the manifest of a video whose segments the server makes on request. Only MP4 streams are supported. */
export function createOtfManifest(
  entries: readonly AdaptiveEntry[],
  duration: number,
  experiments: ManifestExperiments | null,
): StreamManifest {
  const manifest = new StreamManifest('', experiments);
  manifest.duration = duration || 0;
  for (const entry of entries) {
    // The format is read before the address because it decides both whether the entry is skipped
    // and which kind of representation it gets.
    const format = formatFromAdaptiveEntry(entry, duration);
    if (!isMp4Format(format)) continue;
    const url = makeStreamUrl(entry.url ?? '');
    // One on-request stream is enough to select this builder, so the list can also hold streams of
    // another type. Those get their header ranges from `init` and `index` instead of the path
    // "sq/0".
    manifest.addStream(
      format.video?.streamType === OTF_STREAM_TYPE
        ? new OtfRepresentation(url, format, 'sq/0')
        : new OtfRepresentation(url, format, '', parseByteRange(entry.init), parseByteRange(entry.index)),
    );
  }
  return manifest;
}

export function createManifestlessManifest(
  entries: readonly AdaptiveEntry[],
  experiments: ManifestExperiments | null,
): StreamManifest {
  const manifest = new StreamManifest('', experiments, true);
  const interpolate = !!experiments?.isEnabled('html5_manifestless_interpolate');
  for (const entry of entries) {
    // No duration is passed to `formatFromAdaptiveEntry`, so the average byte rate of these
    // formats is 0. A missing or zero `max_dvr_duration_sec` falls back to `DEFAULT_DVR_DURATION`,
    // while a missing target duration stays 0.
    manifest.addStream(
      new ManifestlessRepresentation(
        makeStreamUrl(entry.url ?? ''),
        formatFromAdaptiveEntry(entry),
        readInteger(entry.target_duration_sec),
        interpolate,
        readInteger(entry.max_dvr_duration_sec) || DEFAULT_DVR_DURATION,
      ),
    );
  }
  manifest.isDynamic = true;
  manifest.isManifestless = true;
  manifest.isLive = true;
  return manifest;
}

/**
 * A single matching entry decides for the whole list. Any other stream type is reported as 0.
 */
export function getManifestStreamType(entries: readonly AdaptiveEntry[]): number {
  return entries.some((entry) => readInteger(entry.stream_type) === OTF_STREAM_TYPE) ? OTF_STREAM_TYPE : 0;
}

export function formatFromAdaptiveEntry(entry: AdaptiveEntry, duration = 0): MediaFormat {
  const type = entry.type ?? '';
  const isAudio = isAudioMimeType(type);
  // The video details are read before the format is created, because `rewriteVp9MimeType` needs
  // them along with the type. For other streams the type stays as given.
  const video = isVideoMimeType(type) ? readVideoInfo(entry) : null;
  const contentLength = readInteger(entry.clen);
  // Rates are in bytes per second: a `bitrate` of "200000" gives 25000. The average needs both
  // length and duration, so 3000000 bytes over 120 seconds also give 25000, and 0 means unknown.
  // Language details require an audio stream with a name, but a missing track id just becomes
  // empty.
  return new MediaFormat(getFormatId(entry), video ? rewriteVp9MimeType(type, video) : type, {
    audio: isAudio
      ? new AudioInfo(0, SIX_CHANNEL_ITAGS.includes(entry.itag) ? 6 : 0, readInteger(entry.spatial_audio_type))
      : null,
    video,
    languageInfo:
      isAudio && entry.name ? new LanguageInfo(entry.name, entry.audio_track_id ?? '', entry.isDefault === '1') : null,
    byteRate: readInteger(entry.bitrate) / 8,
    averageByteRate: contentLength && duration ? contentLength / duration : 0,
    captionTrack: readCaptionStream(entry),
  });
}

function readVideoInfo(entry: AdaptiveEntry): VideoInfo {
  // A size of "1280x720" splits into 1280 and 720. Without a size, the dimensions are 640 by 360,
  // whatever the quality label says.
  const [width, height] = (entry.size || '640x360').split('x');
  // Parsing stops at the first character that isn't a digit, so "1080p60" gives 1080. A missing
  // label gives 0.
  const labelledHeight = readInteger(entry.quality_label);
  return new VideoInfo(readInteger(width), readInteger(height), {
    // If the entry has no size, reads the quality from a label such as "1080p60".
    quality: entry.size ? null : qualityOrder.find((name) => qualityHeights[name] === labelledHeight),
    fps: readInteger(entry.fps),
    projectionType: readInteger(entry.projection_type),
    stereoLayout: readInteger(entry.stereo_layout),
    isAccelerated: !!entry.isAccelerated,
    qualityLabel: entry.quality_label,
    eotf: entry.eotf,
    primaries: entry.primaries,
    isAcceleratedUiEnabled: !!entry.isAcceleratedUiEnabled,
    streamType: readInteger(entry.stream_type),
  });
}

function readCaptionStream(entry: AdaptiveEntry): CaptionStreamInfo | null {
  const { caption_display_name: name, caption_vss_id: vssId, caption_language_code: language } = entry;
  // Name, id and language must all be present and not empty. The kind is optional:
  // `CaptionStreamInfo` replaces an undefined one with empty text.
  return name && vssId && language ? new CaptionStreamInfo(name, vssId, language, entry.caption_kind) : null;
}
