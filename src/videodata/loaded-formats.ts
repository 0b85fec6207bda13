import { parseQueryStringList } from '../base/net/query-strings';
import { isTrustedStreamUrl } from '../base/net/trusted-urls';
import { isStellinAppleTv } from '../base/page/user-agent';
import { FormatSet } from '../media/format-set';
import type { FormatSource } from '../media/format-sources';
import { createManifestFromFormats } from '../media/manifest/adaptive-formats';
import type { StreamManifest } from '../media/manifest/stream-manifest';
import type { VideoInfo } from '../media/media-format';
import { createQualityConstraint } from '../media/quality-constraint';
import type { PlayerArgs } from './argument-parsers';
import { ExperimentFlags } from './experiment-flags';
import { attachCaptionTracks } from './tracks';
import type { VideoDataQuestions } from './video-data-questions';

export type FormatEntry = Record<string, string>;

/** An entry of the size list, such as "18/640x360/9/0/115": first the itag, then width and height. */
const SIZE_PATTERN = /^(\d+)\/(\d+)x(\d+)(\/|$)/;

export function parseFormatList(formatText: string, sizeText = ''): FormatEntry[] {
  const entries = (formatText ? parseQueryStringList(formatText) : []) as FormatEntry[];
  for (const piece of sizeText ? sizeText.split(',') : []) {
    const [, itag, width, height] = SIZE_PATTERN.exec(piece) ?? [];
    for (const entry of entries) if (itag && entry.itag === itag) Object.assign(entry, { width, height });
  }
  return entries;
}

/** Reads the formats. Leaves out those without a trusted address, because they would fail during playback. */
export function parseAdaptiveFormats(formatText: string): FormatEntry[] {
  return parseFormatList(formatText).filter(({ url }) => url && isTrustedStreamUrl(url, true));
}

/**
 * Makes a manifest from the formats in the arguments. If they name only a manifest's address, notes that it must be
 * fetched.
 */
export function readFormats(record: VideoDataQuestions, args: PlayerArgs): void {
  if (record.isMediaSourceDisabled()) {
    if (isStellinAppleTv() && record.isLivePlayback && record.dashManifestUrl) record.needsManifestFetch = true;
  } else if (record.adaptiveFormats && !record.isLivePlayback) {
    const entries = parseAdaptiveFormats(record.adaptiveFormats);
    const experiments = new ExperimentFlags('', args.fflags);
    setVideoManifest(record, createManifestFromFormats(entries, record.lengthSeconds, false, experiments));
  } else if (record.dashManifestUrl) {
    record.needsManifestFetch = true;
  }
}

export function setVideoManifest(record: VideoDataQuestions, manifest: StreamManifest, disposeOld = false): void {
  if (disposeOld) record.manifest?.dispose();
  record.manifest = record.registerDisposable(manifest);
  if (record.hasProjectedStream()) record.requiredModules.push('webgl');
  if (!manifest.isLive) record.isLivePlayback = false;
}

/** Returns a copy of the manifest in which the Zenicast module has replaced streams. Null if it replaces none. */
export function rewriteManifest(record: VideoDataQuestions, manifest: StreamManifest): StreamManifest | null {
  return record.zenicastStreamRewrite ? manifest.mapStreams(record.zenicastStreamRewrite) : null;
}

export function setFormatSet(record: VideoDataQuestions, formatSet: FormatSet): void {
  record.formatSet = formatSet;
  attachCaptionTracks(record);
}

export function setFormatSources(record: VideoDataQuestions, sources: FormatSource[]): void {
  record.formatSources = sources;
  setFormatSet(record, new FormatSet(sources.map((source) => source.format)));
}

/** Limits playback to the largest format that the device decodes in hardware. */
export function capToAcceleratedQuality(record: VideoDataQuestions): void {
  let best: VideoInfo | undefined;
  for (const { video } of record.formatSet?.videoInfos ?? []) {
    if (video?.isAccelerated && (!best || video.height > best.height)) best = video;
  }
  if (best) record.acceleratedQualityCap = createQualityConstraint(best.quality, best.quality, true, 'c');
}
