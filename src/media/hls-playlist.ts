import { addUrlParams } from '../base/net/query-strings';
import { isIos, isStellinAppleTv, isWebKit600OrLater } from '../base/page/user-agent';
import { makeRejectedSyncPromise, type SyncPromise } from '../base/timing/sync-promise';
import {
  type FormatSource,
  type FormatSourceConfig,
  HlsFormatSource,
  type PlaylistBuilder,
  readEntryText,
  type StreamEntry,
  selectPlayableFormatSources,
} from './format-sources';
import { LanguageInfo } from './language-tracks';
import { AudioInfo, MediaFormat, VideoInfo } from './media-format';
import type { QualityName } from './quality-names';

const DEFAULT_INITIAL_BITRATE = 1369843;
const AUTO_ITAG = '93';

/** One audio or video stream of the video's HLS list. */
export interface HlsVariant {
  readonly itag: string;
  readonly url: string;
  readonly codecs: string;
  /** In pixels. Audio variants have no width. Each number here is NaN if the service's list doesn't contain it. */
  readonly width: number;
  readonly height: number;
  readonly fps: number;
  /** Bits per second. */
  readonly bitrate: number;
  /** Itag of the audio variant that belongs to this video variant. */
  readonly audioItag: string | null;
  readonly languageInfo: LanguageInfo | null;
}

/** The members of the player's configuration that this file uses. */
export interface HlsConfig extends FormatSourceConfig {
  readonly experiments: { isEnabled(name: string): boolean; getNumber(name: string): number };
}

/** Reads the variants, and groups them by itag. */
export function parseHlsVariants(entries: readonly StreamEntry[]): Map<string, HlsVariant[]> {
  const variants = new Map<string, HlsVariant[]>();
  for (const entry of entries) {
    const variant = parseHlsVariant(entry);
    // Skips an address with a line break: it could add lines of its own to the playlist.
    if (/[\r\n]/.test(variant.url)) continue;
    const known = variants.get(variant.itag);
    if (known) known.push(variant);
    else variants.set(variant.itag, [variant]);
  }
  return variants;
}

function parseHlsVariant(entry: StreamEntry): HlsVariant {
  const text = (key: string) => readEntryText(entry, key);
  const number = (key: string) => Number.parseFloat(text(key));
  const trackId = text('audio_track_id');
  return {
    itag: text('itag'),
    url: text('url'),
    codecs: /codecs="([^"]*)"/.exec(text('type'))?.[1] ?? '',
    width: number('width'),
    height: number('height'),
    fps: number('fps'),
    bitrate: number('bitrate'),
    audioItag: text('audio_itag') || null,
    languageInfo: trackId ? new LanguageInfo(text('name'), trackId, Boolean(entry.is_default)) : null,
  };
}

/** Writes an HLS master playlist. The service doesn't provide one: it only lists the variants. */
export class HlsPlaylistBuilder implements PlaylistBuilder {
  /** Id of the track that the viewer has chosen. If this is empty, the default track plays. */
  selectedAudioTrackId = '';
  private readonly initialBitrate: number;
  private readonly hasDefaultTrack: boolean;

  constructor(
    private readonly audioVariants: readonly HlsVariant[],
    private videoVariants: readonly HlsVariant[],
    private readonly playbackNonce: string,
    private readonly pairAllAudio: boolean,
    initialBitrate?: number,
  ) {
    this.initialBitrate = initialBitrate || DEFAULT_INITIAL_BITRATE;
    this.hasDefaultTrack = audioVariants.some(({ languageInfo }) => languageInfo?.isDefault);
  }

  /** Returns the playlist as a "data:" address. */
  buildMasterPlaylist(): string {
    this.sortVariantsAroundBitrate();
    const audioGroups = this.getAudioGroups();
    const lines = ['#EXTM3U', '#EXT-X-INDEPENDENT-SEGMENTS'];
    for (const audio of audioGroups) lines.push(this.formatAudioMediaLine(audio));
    for (const video of this.videoVariants) {
      for (const audio of this.getAudioFor(video, audioGroups)) lines.push(...this.formatStreamLines(video, audio));
    }
    return `data:application/x-mpegurl;charset=utf-8,${encodeURIComponent(lines.join('\n'))}`;
  }

  /**
   * Sorts the variants for browsers, which start with the first one. The best one within the initial bitrate comes
   * first, then the lower ones, then the higher ones.
   */
  private sortVariantsAroundBitrate(): void {
    const fits = (variant: HlsVariant) => variant.bitrate <= this.initialBitrate;
    this.videoVariants = [
      ...this.videoVariants.filter(fits).sort((a, b) => b.bitrate - a.bitrate),
      ...this.videoVariants.filter((variant) => !fits(variant)).sort((a, b) => a.bitrate - b.bitrate),
    ];
  }

  /**
   * Returns the audio variants of one track: the chosen one or, if there is none, the default track or the first one.
   * Also returns variants that name no track.
   */
  private getAudioGroups(): HlsVariant[] {
    const find = (matches: (track: LanguageInfo) => boolean) =>
      this.audioVariants.find(({ languageInfo }) => languageInfo && matches(languageInfo))?.languageInfo;
    const track =
      find(({ id }) => id === this.selectedAudioTrackId) ?? find(({ isDefault }) => isDefault) ?? find(() => true);
    return this.audioVariants.filter(({ languageInfo }) => !languageInfo || languageInfo.id === track?.id);
  }

  /**
   * Returns the audio for a video variant: the one that belongs to it, or the first one if that is missing. With
   * `pairAllAudio`, returns all audio variants.
   */
  private getAudioFor(video: HlsVariant, audioGroups: readonly HlsVariant[]): (HlsVariant | undefined)[] {
    const byItag = new Map(audioGroups.map((audio): [string, HlsVariant] => [audio.itag, audio]));
    if (this.pairAllAudio && byItag.size) {
      return Array.from(byItag.values()).sort((a, b) => Number(a.itag) - Number(b.itag));
    }
    return [byItag.get(video.audioItag ?? '') ?? audioGroups[0]];
  }

  private formatAudioMediaLine({ itag, url, languageInfo }: HlsVariant): string {
    const language = languageInfo?.id.split('.')[0];
    const isDefault = this.selectedAudioTrackId || !languageInfo || languageInfo.isDefault || !this.hasDefaultTrack;
    return [
      '#EXT-X-MEDIA:TYPE=AUDIO',
      ...(language ? [`LANGUAGE=${quote(language)}`] : []),
      `NAME=${quote(languageInfo ? languageInfo.name : 'audio')}`,
      `DEFAULT=${isDefault ? 'YES' : 'NO'}`,
      'AUTOSELECT=YES',
      `GROUP-ID=${quote(itag)}`,
      `URI=${quote(this.addPlaybackNonce(url).replace(/"/g, '%22'))}`,
    ].join();
  }

  private formatStreamLines(video: HlsVariant, audio?: HlsVariant): [string, string] {
    const attributes = [
      `BANDWIDTH=${(video.bitrate || 0) + (audio?.bitrate || 0)}`,
      `CODECS=${quote(audio ? `${video.codecs},${audio.codecs}` : video.codecs)}`,
      `RESOLUTION=${video.width}x${video.height}`,
      ...(audio ? [`AUDIO=${quote(audio.itag)}`] : []),
      'CLOSED-CAPTIONS=NONE',
    ];
    return [`#EXT-X-STREAM-INF:${attributes.join()}`, this.addPlaybackNonce(video.url)];
  }

  private addPlaybackNonce(url: string): string {
    return this.playbackNonce ? addUrlParams(url, { cpn: this.playbackNonce }) : url;
  }
}

/**
 * Returns the value in quotes. Removes quotes and line breaks from it, which would start attributes or lines of their
 * own.
 */
function quote(value: string): string {
  return `"${value.replace(/["\r\n]/g, '')}"`;
}

export interface HlsSourceOptions {
  readonly itag: string;
  readonly width: number;
  readonly height: number;
  readonly fps: number;
  readonly playbackNonce: string;
  readonly pairAllAudio: boolean;
  readonly quality?: QualityName;
  readonly initialBitrate?: number;
}

export function createHlsFormatSource(
  audioVariants: readonly HlsVariant[],
  videoVariants: readonly HlsVariant[],
  options: HlsSourceOptions,
): HlsFormatSource {
  const { itag, width, height, fps, quality, playbackNonce, pairAllAudio, initialBitrate } = options;
  const format = new MediaFormat(itag, 'application/x-mpegURL', {
    audio: new AudioInfo(),
    video: new VideoInfo(width, height, { fps, quality }),
  });
  return new HlsFormatSource(
    format,
    new HlsPlaylistBuilder(audioVariants, videoVariants, playbackNonce, pairAllAudio, initialBitrate),
  );
}

/** Creates a source for each video variant, and one with which the browser chooses among all variants. */
export function buildHlsFormatSources(
  config: HlsConfig,
  isAd: boolean,
  entries: readonly StreamEntry[],
  initialBitrate: number,
  playbackNonce: string,
): SyncPromise<FormatSource[]> {
  if (!isIos() && !isWebKit600OrLater() && !isStellinAppleTv()) return makeRejectedSyncPromise();
  const { experiments } = config;
  const variants = parseHlsVariants(entries);
  const { audio, video } = splitVariants(variants, experiments.getNumber('html5_hls_min_video_height'));
  const common = { playbackNonce, pairAllAudio: experiments.isEnabled('html5_hls_pair_all_audio') };

  const sources = video.map((variant) => {
    const { itag, width, height, fps } = variant;
    return createHlsFormatSource(variants.get(variant.audioItag!)!, [variant], { ...common, itag, width, height, fps });
  });
  const best = experiments.isEnabled('html5_hls_optimal_resolution_killswitch') ? undefined : findBestVariant(video);
  sources.push(
    createHlsFormatSource(audio, video, {
      ...common,
      itag: AUTO_ITAG,
      width: best?.width ?? 0,
      height: best?.height ?? 0,
      fps: best?.fps ?? 0,
      quality: 'auto',
      initialBitrate: Math.max(initialBitrate || 0, experiments.getNumber('html5_hls_initial_bitrate')),
    }),
  );
  return selectPlayableFormatSources(sources, config.rejectsUrlFormatSources(isAd));
}

/** Separates audio from video. Leaves out video that is too small or whose audio is missing. */
function splitVariants(variants: Map<string, HlsVariant[]>, minHeight: number) {
  const audio: HlsVariant[] = [];
  const video: HlsVariant[] = [];
  const itags = Array.from(variants.keys()).sort((a, b) => Number(a) - Number(b));
  for (const itag of itags) {
    for (const variant of variants.get(itag)!) {
      if (!variant.width) audio.push(variant);
      else if (!(variant.height < minHeight) && variants.has(variant.audioItag ?? '')) video.push(variant);
    }
  }
  return { audio, video };
}

function findBestVariant(variants: readonly HlsVariant[]): HlsVariant | undefined {
  const weigh = ({ width, height, fps }: HlsVariant) => width * height * (fps || 1);
  let best = variants[0];
  for (const variant of variants) if (weigh(variant) > weigh(best)) best = variant;
  return best;
}
