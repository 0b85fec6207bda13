import { logWarning } from '../base/logging/error-log';
import { addUrlParams } from '../base/net/query-strings';
import { mainWebHost } from '../base/page/service-settings';
import { isIos, isStellinAppleTv, isWebKit600OrLater } from '../base/page/user-agent';
import { makeRejectedSyncPromise } from '../base/timing/sync-promise';
import { probeSmoothDecoding } from '../media/decoder-capabilities';
import { getFormatId } from '../media/format-id';
import {
  createPlainUrlFormatSources,
  createProgressiveFormatSources,
  selectPlayableFormatSources,
} from '../media/format-sources';
import { buildHlsFormatSources, parseHlsVariants } from '../media/hls-playlist';
import { AudioTrack } from '../media/language-tracks';
import { createManifestFromFormats } from '../media/manifest/adaptive-formats';
import type { StreamManifest } from '../media/manifest/stream-manifest';
import { makeStreamUrl } from '../media/manifest/stream-url';
import { AudioInfo, MediaFormat, VideoInfo } from '../media/media-format';
import { MediaUrl } from '../media/media-url';
import { ManifestlessRepresentation } from '../media/representations/manifestless';
import type { Representation } from '../media/representations/representation';
import { SegmentListRepresentation } from '../media/representations/segment-list';
import { SegmentBaseRepresentation } from '../media/representations/single-file';
import { ByteRange } from '../media/segments/byte-range';
import { type FormatPreferences, selectFormats } from '../streaming/quality/select-formats';
import {
  capToAcceleratedQuality,
  type FormatEntry,
  parseAdaptiveFormats,
  parseFormatList,
  rewriteManifest,
  setFormatSet,
  setFormatSources,
  setVideoManifest,
} from './loaded-formats';
import type { PlayerConfig } from './player-config';
import type { VideoDataQuestions } from './video-data-questions';

type Loading = PromiseLike<unknown>;

/** The bits per second with which a live HLS playlist starts, if the page names no rate. */
const DEFAULT_HLS_BITRATE = '1369843';
/**
 * Id of an empty stream. It stands in for the picture or the sound if a video has only one of them: the loader always
 * needs two streams.
 */
const FAKE_STREAM_ID = '0';

/** Returns the parameters that are added to media addresses if the media element requests them by itself. */
export function getFormatUrlParams(record: VideoDataQuestions, { clientInfo }: PlayerConfig): Record<string, string> {
  const params: Record<string, string> = { cpn: record.clientPlaybackNonce, c: clientInfo.c, cver: clientInfo.cver };
  if (record.partnerTrackingToken) {
    params.ptk = record.partnerTrackingToken;
    params.oid = record.partnerTrackingOid ?? '';
    params.ptchn = record.partnerTrackingChannel ?? '';
    params.pltype = record.partnerTrackingPlayerType ?? '';
  }
  return params;
}

/**
 * Gives the loaded streams new addresses of the same files. Returns false and changes nothing if a stream is missing in
 * `adaptiveFormats`, or if its file is another one.
 */
export function renewStreamUrls(record: VideoDataQuestions, adaptiveFormats: string): boolean {
  const entries = parseAdaptiveFormats(adaptiveFormats);
  const found = getRealStreams(record).map((stream) => ({
    stream,
    entry: entries.find((entry) => isSameFile(stream, entry)),
  }));
  if (!found.every(({ entry }) => entry)) return false;
  for (const { stream, entry } of found) stream.urlFallback.replace(makeStreamUrl(entry!.url));
  return true;
}

/**
 * Gives the loaded streams the addresses in a newer manifest. Returns false and changes nothing if a stream is missing
 * there, or has other segments.
 */
export function renewManifest(record: VideoDataQuestions, { streams }: StreamManifest): boolean {
  const loaded = getRealStreams(record);
  if (!loaded.every((stream) => describePlace(streams[stream.info.id]) === describePlace(stream))) return false;
  for (const stream of loaded) {
    const newer = streams[stream.info.id];
    stream.urlFallback.replace(newer.urlFallback.primary);
    // In a manifest that lists segments, each segment may have an address of its own. So the whole list is replaced.
    if (stream instanceof SegmentListRepresentation) {
      const { index, initSourceUrl } = newer as SegmentListRepresentation;
      stream.index.segments = index.segments;
      stream.initSourceUrl = initSourceUrl;
    }
  }
  return true;
}

function getRealStreams({ manifest }: VideoDataQuestions): Representation[] {
  return (manifest?.getStreamList() ?? []).filter(({ info }) => info.id !== FAKE_STREAM_ID);
}

function isSameFile(stream: Representation, entry: FormatEntry): boolean {
  if (stream.info.id !== getFormatId(entry)) return false;
  const lastModified = Number.parseInt(entry.lmt, 10);
  return !(stream instanceof SegmentBaseRepresentation) || Object.is(stream.lastModified, lastModified);
}

/** Returns a text that tells where a stream's segments are. Two streams with equal texts have the same segments. */
function describePlace(stream?: Representation): string {
  return stream instanceof SegmentBaseRepresentation
    ? `${stream.indexRange}/${stream.contentLength}`
    : String(stream?.index.getEndTime());
}

/** Turns a video's format descriptions into formats that this device can play. */
export class FormatLoader {
  constructor(
    private readonly record: VideoDataQuestions,
    private readonly config: PlayerConfig,
    private readonly isAirPlayActive: boolean,
  ) {}

  /** Tries the possible sources of formats one after the other, until one has formats that this device can play. */
  load(): Loading {
    const { record } = this;
    record.formatSet = record.currentFormatSource = record.formatSources = null;
    this.chooseLogging();

    const sources = [
      this.loadAdaptiveFormatsFromModule,
      this.loadZenicastFormats,
      this.loadFormatsFromManifest,
      this.loadHlsFormats,
      this.loadExternalMediaFormats,
      this.loadProgressiveFormats,
      this.loadPictureOrSoundAlone,
    ];
    let loading: Loading = makeRejectedSyncPromise();
    for (const source of sources) loading = loading.then(undefined, () => this.tryOut(source));
    return loading.then(() => this.probeFormats());
  }

  /**
   * Loads formats from a source. If their description is damaged, logs the error and rejects, so that the next source
   * is tried.
   */
  private tryOut(source: () => Loading): Loading {
    try {
      return source.call(this);
    } catch (error) {
      logWarning(error);
      return makeRejectedSyncPromise(error);
    }
  }

  private chooseLogging(): void {
    const { experiments, clientInfo } = this.config;
    if (experiments.isEnabled('disable_rqs')) return;
    const nonce = this.record.clientPlaybackNonce;
    this.record.highResLogging =
      nonce.startsWith('rq') ||
      (nonce.startsWith('r') && clientInfo.c.includes('NUBREL')) ||
      experiments.isEnabled('html5_high_res_logging');
  }

  private probeFormats(): Loading | undefined {
    const { formatSet } = this.record;
    if (!formatSet || !this.config.experiments.isEnabled('html5_probe_media_capabilities')) return undefined;
    return probeSmoothDecoding(formatSet).then((probed) => setFormatSet(this.record, probed));
  }

  private usesMediaSource(): boolean {
    return !this.isAirPlayActive && !this.record.isMediaSourceDisabled();
  }

  private isAudioOnly(): boolean {
    return !this.config.deviceHasDisplay || (this.record.audioOnly && this.config.isTrustedEmbedder);
  }

  private selectFormats(manifest: StreamManifest, preferences: FormatPreferences): Loading {
    const { record, config } = this;
    return selectFormats(config.decoderCapabilities, manifest, {
      audioOnly: this.isAudioOnly(),
      ...preferences,
      highAac: record.aacHigh && config.isTrustedEmbedder,
    }).then((formatSet) => setFormatSet(record, formatSet));
  }

  private loadAdaptiveFormatsFromModule(): Loading {
    const manifest = this.usesMediaSource() && this.buildModuleManifest();
    if (!manifest) return makeRejectedSyncPromise();
    setVideoManifest(this.record, manifest, true);
    return this.selectFormats(manifest, { preferH264: true }).then(() => capToAcceleratedQuality(this.record));
  }

  private buildModuleManifest(): StreamManifest | null {
    const { zenicastAdaptiveFormats, manifest, lengthSeconds } = this.record;
    if (zenicastAdaptiveFormats) {
      return createManifestFromFormats(parseFormatList(zenicastAdaptiveFormats), lengthSeconds);
    }
    return manifest ? rewriteManifest(this.record, manifest) : null;
  }

  private loadZenicastFormats(): Loading {
    const { zenicastFormatMap } = this.record;
    if (!zenicastFormatMap) return makeRejectedSyncPromise();
    return this.loadProgressive(parseFormatList(zenicastFormatMap)).then(() => capToAcceleratedQuality(this.record));
  }

  private loadFormatsFromManifest(): Loading {
    const { manifest } = this.record;
    if (!manifest || !this.usesMediaSource()) return makeRejectedSyncPromise();
    if (this.isAudioOnly()) addFakeStream(manifest, 'video');
    else if (!hasStreams(manifest, 'audio')) addFakeStream(manifest, 'audio');
    return this.selectFormats(manifest, { spatialAudio: this.config.isSpatialAudioSupported() });
  }

  /** Loads only the picture or only the sound. This is the last attempt, for devices that can't play both. */
  private loadPictureOrSoundAlone(): Loading {
    const { manifest } = this.record;
    if (!manifest || !this.usesMediaSource() || this.isAudioOnly()) return makeRejectedSyncPromise();
    const audioOnly = !hasStreams(manifest, 'video');
    addFakeStream(manifest, audioOnly ? 'video' : 'audio');
    return this.selectFormats(manifest, { audioOnly });
  }

  private loadHlsFormats(): Loading {
    const { record, config } = this;
    if (!record.hlsFormats) return makeRejectedSyncPromise();
    const entries = parseFormatList(record.hlsFormats);
    if (!config.experiments.isEnabled('html5_hls_select_audio_killswitch')) {
      record.hlsAudioTracks = findHlsAudioTracks(entries);
    }
    const nonce = config.experiments.isEnabled('html5_hls_cpn_killswitch') ? '' : record.clientPlaybackNonce;
    return buildHlsFormatSources(config, record.isAd(), entries, record.initialMaxBitrate, nonce).then((sources) =>
      setFormatSources(record, sources),
    );
  }

  private loadExternalMediaFormats(): Loading {
    const { record, config } = this;
    if (!record.externalMedia || !record.allowExternalMedia) return makeRejectedSyncPromise();
    const sources = createPlainUrlFormatSources(record.externalMedia as FormatEntry[]);
    return selectPlayableFormatSources(sources, config.rejectsUrlFormatSources(record.isAd())).then((playable) =>
      setFormatSources(record, playable),
    );
  }

  private loadProgressiveFormats(): Loading {
    const { progressiveFormatMap, fmtList, hlsvp } = this.record;
    const entries = parseFormatList(progressiveFormatMap, fmtList);
    if (hlsvp) entries.push(this.describeLivePlaylist(hlsvp));
    return this.loadProgressive(entries);
  }

  private describeLivePlaylist(hlsvp: string): FormatEntry {
    const { clientPlaybackNonce: cpn, initialMaxBitrate } = this.record;
    const ibw = String(initialMaxBitrate || DEFAULT_HLS_BITRATE);
    const url = addUrlParams(hlsvp, hlsvp.includes('/ibw/') ? { cpn } : { cpn, ibw });
    return { url, type: 'application/x-mpegURL', quality: 'auto', itag: '93' };
  }

  private loadProgressive(entries: FormatEntry[]): Loading {
    const { record, config } = this;
    const params = getFormatUrlParams(record, config);
    return createProgressiveFormatSources(config, record.isAd(), entries, params).then((sources) =>
      setFormatSources(record, sources),
    );
  }
}

type StreamKind = 'audio' | 'video';

const hasStreams = (manifest: StreamManifest, kind: StreamKind) =>
  manifest.getStreamList().some(({ info }) => info.mimeType.startsWith(kind));

function addFakeStream(manifest: StreamManifest, kind: StreamKind): void {
  if (manifest.streams[FAKE_STREAM_ID]) return;
  const audio = kind === 'audio' ? new AudioInfo() : null;
  const video = audio ? null : new VideoInfo(0, 0, { quality: 'auto' });
  const format = new MediaFormat(FAKE_STREAM_ID, 'fakesb', { audio, video, byteRate: 1 });
  const url = new MediaUrl(`//${mainWebHost}/videoplayback`);
  if (manifest.isManifestless) {
    manifest.addStream(new ManifestlessRepresentation(url, format, 0));
    return;
  }
  const emptyRange = new ByteRange(0, 0);
  const stream = new SegmentBaseRepresentation(url, format, emptyRange, emptyRange, 0, 0);
  // Gives the empty stream no length, so that only the length of the other stream counts.
  stream.index.cap(0, 0);
  manifest.addStream(stream);
}

/**
 * Returns the audio tracks in an HLS playlist. Null if there are none, or if this browser doesn't play HLS by itself.
 */
function findHlsAudioTracks(entries: FormatEntry[]): AudioTrack[] | null {
  if (!isIos() && !isWebKit600OrLater() && !isStellinAppleTv()) return null;
  const tracks = new Map<string, AudioTrack>();
  for (const variants of parseHlsVariants(entries).values()) {
    for (const { languageInfo } of variants) {
      if (languageInfo && !tracks.has(languageInfo.id)) {
        tracks.set(languageInfo.id, new AudioTrack(languageInfo.id, languageInfo));
      }
    }
  }
  return tracks.size ? [...tracks.values()] : null;
}
