import { parseQueryStringList } from '../base/net/query-strings';
import { isTrustedCaptionsUrl } from '../base/net/trusted-urls';
import { type AudioTrack, CaptionTrack, type CaptionTrackArgs, TranslationLanguage } from '../media/language-tracks';
import { isHlsFormat } from '../media/media-format';
import { isAbsent, type PlayerArgs } from './argument-parsers';
import { flag, isOne } from './argument-table';
import { formattedTextToPlainText } from './formatted-text';
import type { VideoRecord } from './video-record';
import type { AudioTrackCaptionMapping, CaptionTracklistRenderer, CaptionVisibility } from './video-record-types';

const visibilities: readonly CaptionVisibility[] = ['UNKNOWN', 'OFF', 'ON', 'FORCED_ON'];

type Entry = Record<string, string | undefined>;

function parseEntries(text: unknown): Entry[] {
  return parseQueryStringList(String(text)) as Entry[];
}

function parseInteger(text: string | undefined): number | undefined {
  const value = Number.parseInt(text ?? '', 10);
  return Number.isNaN(value) ? undefined : value;
}

/**
 * Adds the tracks that have a trusted address. Returns the new index of each given track, because audio tracks refer to
 * captions by their old index.
 */
function addCaptionTracks(record: VideoRecord, tracks: CaptionTrackArgs[], report: boolean): (number | undefined)[] {
  return tracks.map((track) => {
    if (!track.url || !isTrustedCaptionsUrl(track.url, report)) return undefined;
    return record.captionTracks.push(new CaptionTrack({ ...track, format: 3 })) - 1;
  });
}

function resolveMapping(
  mapping: AudioTrackCaptionMapping,
  places: readonly (number | undefined)[],
): AudioTrackCaptionMapping {
  const placeOf = (index: number | undefined) => (index === undefined ? undefined : places[index]);
  return {
    ...mapping,
    captionTrackIndices: mapping.captionTrackIndices?.map(placeOf).filter((place) => place !== undefined),
    defaultCaptionTrackIndex: placeOf(mapping.defaultCaptionTrackIndex),
    forcedCaptionTrackIndex: placeOf(mapping.forcedCaptionTrackIndex),
  };
}

export function applyCaptionTracklistRenderer(record: VideoRecord, renderer: CaptionTracklistRenderer): void {
  record.hasCaptionTrackList = true;
  record.captionTracks = [];
  const tracks = (renderer.captionTracks ?? []).map((track) => ({
    is_translateable: Boolean(track.isTranslatable),
    languageCode: track.languageCode,
    languageName: formattedTextToPlainText(track.name),
    url: track.baseUrl,
    vss_id: track.vssId,
    kind: track.kind,
  }));
  const places = addCaptionTracks(record, tracks, true);
  record.audioTrackCaptionMappings = (renderer.audioTracks ?? []).map((mapping) => resolveMapping(mapping, places));
  record.defaultAudioTrackIndex = renderer.defaultAudioTrackIndex ?? 0;
  record.captionTranslationLanguages = (renderer.translationLanguages ?? []).map(
    ({ languageCode, languageName }) =>
      new TranslationLanguage({ languageCode, languageName: formattedTextToPlainText(languageName) }),
  );
  record.canContributeCaptions = Boolean(renderer.contribute?.captionsMetadataRenderer);
}

/** Reads the caption tracks from plain arguments, for videos without a player response. */
export function readCaptionArguments(record: VideoRecord, args: PlayerArgs): void {
  record.hasCaptionTrackList = !isAbsent(args.caption_tracks);
  record.canContributeCaptions = flag(args.cc_contribute, record.canContributeCaptions);
  if (isAbsent(args.caption_tracks) || isAbsent(args.caption_audio_tracks)) return;

  const places = parseCaptionTracksArg(record, args.caption_tracks);
  record.audioTrackCaptionMappings = parseCaptionAudioTracksArg(args.caption_audio_tracks).map((mapping) =>
    resolveMapping(mapping, places),
  );
  if (args.default_audio_track_index) {
    record.defaultAudioTrackIndex = parseInteger(String(args.default_audio_track_index)) ?? 0;
  }
  if (args.caption_translation_languages) {
    record.captionTranslationLanguages.push(...parseTranslationLanguagesArg(args.caption_translation_languages));
  }
}

function parseCaptionTracksArg(record: VideoRecord, text: unknown): (number | undefined)[] {
  const tracks = parseEntries(text).map((entry) => ({
    is_translateable: isOne(entry.t),
    languageCode: entry.lc,
    languageName: entry.n,
    url: entry.u,
    vss_id: entry.v,
    kind: entry.k,
  }));
  return addCaptionTracks(record, tracks, false);
}

function parseCaptionAudioTracksArg(text: unknown): AudioTrackCaptionMapping[] {
  return parseEntries(text).map((entry) => ({
    audioTrackId: entry.aid,
    captionTrackIndices: entry.i ? entry.i.split(',').map((index) => Number.parseInt(index, 10)) : [],
    hasDefaultTrack: !isAbsent(entry.d),
    defaultCaptionTrackIndex: parseInteger(entry.d),
    hasForcedTrack: !isAbsent(entry.f),
    forcedCaptionTrackIndex: parseInteger(entry.f),
    visibility: visibilities[parseInteger(entry.v) ?? 0] ?? 'UNKNOWN',
  }));
}

function parseTranslationLanguagesArg(text: unknown): TranslationLanguage[] {
  return parseEntries(text).map((entry) => new TranslationLanguage({ languageCode: entry.lc, languageName: entry.n }));
}

export function getAvailableAudioTracks(record: VideoRecord): AudioTrack[] {
  if (!record.formatSet) return [];
  const { audioTracks } = record.formatSet;
  return audioTracks.length ? audioTracks : (record.hlsAudioTracks ?? []);
}

/** Returns the audio track that is playing. Before the start, and after a change of the formats, returns the chosen one. */
export function getAudioTrack(record: VideoRecord): AudioTrack {
  const { audioFormat, audioTrackId, hlsAudioTracks, defaultAudioTrack } = record;
  const tracks = getAvailableAudioTracks(record);
  // Tracks may have no id, so nothing is searched for before one is chosen.
  const chosenTrack =
    (audioTrackId && tracks.find(({ languageInfo }) => languageInfo.id === audioTrackId)) || defaultAudioTrack;
  if (audioFormat && !isHlsFormat(audioFormat)) {
    return tracks.find((track) => track.id === audioFormat.id) ?? chosenTrack;
  }
  if (!hlsAudioTracks) return chosenTrack;
  record.hlsAudioTrack ??= hlsAudioTracks.find((track) => track.languageInfo.isDefault) ?? hlsAudioTracks[0];
  return record.hlsAudioTrack;
}

/** Gives each audio track of the loaded formats the caption tracks that belong to it. */
export function attachCaptionTracks(record: VideoRecord): void {
  const tracks = [...getAvailableAudioTracks(record), record.defaultAudioTrack];
  record.audioTrackCaptionMappings.forEach((mapping, position) => {
    const isDefaultMapping = position === record.defaultAudioTrackIndex;
    for (const track of tracks) {
      const { id, isDefault } = track.languageInfo;
      if ((isDefault && isDefaultMapping) || id === mapping.audioTrackId) attachCaptions(record, track, mapping);
    }
  });
}

function attachCaptions(record: VideoRecord, track: AudioTrack, mapping: AudioTrackCaptionMapping): void {
  const captionTrackAt = (index: number | undefined) => (index === undefined ? undefined : record.captionTracks[index]);
  mapping.captionTrackIndices?.forEach((index, position) => {
    track.captionTracks[position] = record.captionTracks[index];
  });
  track.defaultCaptionTrack = captionTrackAt(mapping.defaultCaptionTrackIndex) ?? track.defaultCaptionTrack;
  track.forcedCaptionTrack = captionTrackAt(mapping.forcedCaptionTrackIndex) ?? track.forcedCaptionTrack;
  track.captionVisibility = mapping.visibility ?? 'UNKNOWN';
}
