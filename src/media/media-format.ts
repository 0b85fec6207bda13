import { translateMessage } from '../base/page/message-table';
import { getCodecFamily, PLACEHOLDER_FAMILY } from './codec-families';
import type { CaptionStreamInfo, LanguageInfo } from './language-tracks';
import { isQualityName, type QualityName, qualityFromSize, qualityHeights } from './quality-names';

export const ProjectionType = {
  UNKNOWN: 0,
  RECTANGULAR: 1,
  EQUIRECTANGULAR: 2,
  EQUIRECTANGULAR_3D_TOP_BOTTOM: 3,
  MESH: 4,
} as const;

export const StereoLayout = { NONE: 0, LEFT_RIGHT: 1, TOP_BOTTOM: 2 } as const;

export const ContainerType = { UNKNOWN: 0, MP4: 1, WEBM: 2, FLV: 3, VTT: 4 } as const;

/** Stream type of video whose segments the server makes on request. */
export const OTF_STREAM_TYPE = 3;

export interface VideoInfoOptions {
  fps?: number;
  projectionType?: number;
  stereoLayout?: number;
  quality?: QualityName | null;
  qualityLabel?: string | null;
  isAccelerated?: boolean;
  isAcceleratedUiEnabled?: boolean;
  eotf?: string;
  primaries?: string;
  streamType?: number;
}

/** What is known about the picture of one format. */
export class VideoInfo {
  readonly quality: QualityName;
  /** The height that the quality's name stands for, such as 720. The picture's own height may differ. */
  readonly qualityHeight: number;
  readonly qualityLabel: string;
  readonly fps: number;
  readonly projectionType: number;
  readonly stereoLayout: number;
  readonly isAccelerated: boolean;
  readonly isAcceleratedUiEnabled: boolean;
  readonly eotf: string;
  readonly primaries: string;
  readonly streamType: number;

  constructor(
    readonly width: number,
    readonly height: number,
    options: VideoInfoOptions = {},
  ) {
    this.quality = options.quality || qualityFromSize(width, height);
    this.qualityHeight = qualityHeights[this.quality];
    this.fps = options.fps || 0;
    this.projectionType = normaliseProjection(options.projectionType, options.stereoLayout);
    this.stereoLayout = normaliseStereoLayout(options.projectionType, options.stereoLayout);
    this.isAccelerated = options.isAccelerated ?? false;
    this.isAcceleratedUiEnabled = options.isAcceleratedUiEnabled ?? true;
    this.eotf = options.eotf ?? '';
    this.primaries = options.primaries ?? '';
    this.streamType = options.streamType ?? 0;
    this.qualityLabel = options.qualityLabel || makeQualityLabel(this);
  }
}

function normaliseProjection(projection?: number, stereo?: number): number {
  const isTopBottom = projection === ProjectionType.EQUIRECTANGULAR && stereo === StereoLayout.TOP_BOTTOM;
  return isTopBottom ? ProjectionType.EQUIRECTANGULAR_3D_TOP_BOTTOM : projection || ProjectionType.UNKNOWN;
}

/**
 * Returns how flat video contains the pictures for both eyes. For spherical video, the projection type tells that, so
 * this returns `NONE`.
 */
function normaliseStereoLayout(projection: number = ProjectionType.UNKNOWN, stereo?: number): number {
  const isFlat = projection === ProjectionType.UNKNOWN || projection === ProjectionType.RECTANGULAR;
  return (isFlat && stereo) || StereoLayout.NONE;
}

function makeQualityLabel(video: VideoInfo): string {
  if (!video.qualityHeight) return translateMessage('ZVP_AUTO');
  return video.qualityHeight + (isSphericalVideo(video) ? 's' : 'p') + frameRateSuffix(video.fps);
}

function frameRateSuffix(fps: number): string {
  if (fps > 55) return '60';
  if (fps > 49) return '50';
  return fps > 39 ? '48' : '';
}

export function isSphericalVideo(video: VideoInfo): boolean {
  return video.projectionType >= ProjectionType.EQUIRECTANGULAR && video.projectionType <= ProjectionType.MESH;
}

export function isHdVideo(video: VideoInfo): boolean {
  return video.width >= 1280 || video.height >= 720;
}

export function isHdrVideo(video: VideoInfo): boolean {
  return video.eotf === 'smpte2084' || video.eotf === 'arib-std-b67';
}

/**
 * What is known about the sound of one format. 0 means unknown. For HLS, and for files with picture and sound, all
 * three are 0.
 */
export class AudioInfo {
  constructor(
    readonly sampleRate = 0,
    readonly numChannels = 0,
    readonly spatialAudioType = 0,
  ) {}
}

export interface MediaFormatOptions {
  audio?: AudioInfo | null;
  video?: VideoInfo | null;
  languageInfo?: LanguageInfo | null;
  /** Bytes per second, as the format declares them. If this is missing, `averageByteRate` or an estimate is used. */
  byteRate?: number;
  /** Bytes per second over the whole stream. */
  averageByteRate?: number;
  captionTrack?: CaptionStreamInfo | null;
}

/**
 * Bytes per second of sound, and of each pixel of a picture. Used to estimate the byte rate of a format that declares
 * none.
 */
const USUAL_SOUND_RATE = 16_000;
const USUAL_PIXEL_RATE = 0.25;

/** Estimates the byte rate of a stream that declares none. With a rate of 0, requests would ask for no bytes. */
function getUsualByteRate({ audio, video }: MediaFormatOptions): number {
  if (video) return USUAL_PIXEL_RATE * video.width * video.height;
  return audio ? USUAL_SOUND_RATE : 0;
}

/**
 * Describes one stream that the player can play, such as the picture in 720p. All code shares the same object for a
 * stream.
 */
export class MediaFormat {
  readonly containerType: number;
  readonly audio: AudioInfo | null;
  readonly video: VideoInfo | null;
  readonly languageInfo: LanguageInfo | null;
  readonly byteRate: number;
  readonly averageByteRate: number;
  readonly captionTrack: CaptionStreamInfo | null;
  readonly codecFamily: string;
  /** Whether the device decodes the format smoothly. Null if the browser hasn't told. */
  isSmooth: boolean | null = null;

  constructor(
    readonly id: string,
    readonly mimeType: string,
    options: MediaFormatOptions = {},
  ) {
    this.containerType = containerTypeOf(mimeType);
    this.audio = options.audio ?? null;
    this.video = options.video ?? null;
    this.languageInfo = options.languageInfo ?? null;
    this.averageByteRate = options.averageByteRate || 0;
    this.byteRate = options.byteRate || this.averageByteRate || getUsualByteRate(options);
    this.captionTrack = options.captionTrack ?? null;
    this.codecFamily = getCodecFamily(getItag(this));
  }
}

function containerTypeOf(mimeType: string): number {
  if (mimeType.includes('/mp4')) return ContainerType.MP4;
  if (mimeType.includes('/webm')) return ContainerType.WEBM;
  if (mimeType.includes('/x-flv')) return ContainerType.FLV;
  return mimeType.includes('/vtt') ? ContainerType.VTT : ContainerType.UNKNOWN;
}

/** Returns the format's id without the extra tags that may follow the itag. */
export function getItag(format: { readonly id: string }): string {
  return format.id.split(';', 1)[0];
}

export function isMp4Format(format: MediaFormat): boolean {
  return format.containerType === ContainerType.MP4;
}

/** Whether the format stands for a missing picture or sound. There is nothing to request for it. */
export function isPlaceholderFormat(format: MediaFormat): boolean {
  return format.codecFamily === PLACEHOLDER_FAMILY;
}

export function isHlsFormat(format: MediaFormat): boolean {
  return format.mimeType === 'application/x-mpegURL';
}

export function isVp9Format(format: MediaFormat): boolean {
  return format.codecFamily === '9' || format.codecFamily === '(' || isVp9HdrFormat(format);
}

export function isVp9HdrFormat(format: MediaFormat): boolean {
  return format.codecFamily === '9h' || format.codecFamily === '(h';
}

const containsAny = (text: string, tokens: readonly string[]) => tokens.some((token) => text.includes(token));

export function isAudioMimeType(mimeType: string): boolean {
  return containsAny(mimeType, ['opus', 'vorbis', 'mp4a']);
}

/** Whether the type contains a video codec. Servers write codecs in short ("vp9") or in full ("vp09.00.31.08"). */
export function isVideoMimeType(mimeType: string): boolean {
  return /vp0?[89]|avc[13]|av0?1/.test(mimeType);
}

export function isTextMimeType(mimeType: string): boolean {
  return containsAny(mimeType, ['vtt', 'text/mp4']);
}

export interface PlainFormatOptions {
  width?: string | number;
  height?: string | number;
  isAccelerated?: boolean;
  isAcceleratedUiEnabled?: boolean;
}

/**
 * Creates the format of a stream that is played as a whole from one address. Only its type and the name of its quality
 * are known.
 */
export function createFormatFromMimeType(
  type: string,
  qualityName: string | undefined,
  itag: string,
  { width, height, isAccelerated, isAcceleratedUiEnabled }: PlainFormatOptions = {},
): MediaFormat {
  const quality = isQualityName(qualityName) ? qualityName : 'small';
  const nominal = qualityHeights[quality];
  const hasSize = Boolean(width && height);
  const video = new VideoInfo(
    hasSize ? parseInt(String(width), 10) : Math.round((16 * nominal) / 9),
    hasSize ? parseInt(String(height), 10) : nominal,
    { quality, isAccelerated, isAcceleratedUiEnabled },
  );
  return new MediaFormat(itag, decodePercentEscapes(type.replace(/&quot;/g, '"')), { audio: new AudioInfo(), video });
}

/**
 * Decodes percent escapes. Each stands for one character code, not for a byte of UTF-8. Malformed escapes stay as they
 * are.
 */
function decodePercentEscapes(text: string): string {
  return text.replace(/%(?:u([\da-f]{4})|([\da-f]{2}))/gi, (_, unit?: string, code?: string) =>
    String.fromCharCode(parseInt((unit ?? code)!, 16)),
  );
}
