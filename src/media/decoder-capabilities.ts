import { getPageGlobal } from '../base/page/page-globals';
import { isBrisaBrowser, isBrowserVersionAtLeast } from '../base/page/user-agent';
import type { FormatSet } from './format-set';
import { getItag, isHdrVideo, isVp9HdrFormat, type MediaFormat } from './media-format';
import { isMimeTypeSupported } from './mime-support';

/** The methods of the player's experiments that this file uses. */
export interface CapabilityExperiments {
  isEnabled(name: string): boolean;
}

export type CodecAttribute = 'width' | 'height' | 'framerate' | 'bitrate' | 'eotf' | 'channels';
type AttributeValue = number | string;
type AttributeLimits = Partial<Record<CodecAttribute, AttributeValue>>;

/** Functions by which a streaming receiver describes itself. Each exists only on some models. */
interface ReceiverPlatform {
  canDisplayType?(mimeType: string): boolean;
  getValue?(key: string): AttributeLimits | null;
}

interface CodecAttributeProbe {
  readonly name: CodecAttribute;
  readonly isAudio?: boolean;
  readonly valid: AttributeValue;
  readonly invalid: AttributeValue;
  /** Returns the format's value of this attribute. Empty, 0 or undefined if unknown. */
  readonly valueOf: (format: MediaFormat) => AttributeValue | undefined;
}

/** Values that show whether the platform checks an attribute. If it does, it accepts `valid` and refuses `invalid`. */
const codecAttributeProbes: readonly CodecAttributeProbe[] = [
  { name: 'width', valid: 640, invalid: 99999, valueOf: ({ video }) => video?.width },
  { name: 'height', valid: 360, invalid: 99999, valueOf: ({ video }) => video?.height },
  { name: 'framerate', valid: 30, invalid: 9999, valueOf: ({ video }) => video?.fps },
  { name: 'bitrate', valid: 300000, invalid: 2000000000, valueOf: ({ video, byteRate }) => (video ? 8 * byteRate : 0) },
  { name: 'eotf', valid: 'bt709', invalid: 'catavision', valueOf: ({ video }) => video?.eotf },
  { name: 'channels', isAudio: true, valid: 2, invalid: 99, valueOf: ({ audio }) => audio?.numChannels },
];

/**
 * Tells which formats this device can decode. Asking the platform is slow, so this class remembers for each attribute
 * whether the platform checks it.
 */
export class DecoderCapabilities {
  private readonly receiver = getPageGlobal<ReceiverPlatform>('cast.receiver.platform');
  private readonly isReceiver = Boolean(this.receiver?.canDisplayType);
  /**
   * The largest values that the device can decode. Only some streaming receivers tell them, those that can't be asked
   * about a single type. Null on all other devices.
   */
  private readonly receiverLimits: AttributeLimits | null;
  private readonly answers: Partial<Record<CodecAttribute, boolean>> = {};

  constructor(
    readonly experiments: CapabilityExperiments,
    readonly allowHighFrameRate: boolean,
  ) {
    this.receiverLimits = (!this.isReceiver && this.receiver?.getValue?.('max-video-resolution-vpx')) || null;
  }

  isTypeSupportedByDevice(mimeType: string): boolean {
    return this.isReceiver ? Boolean(this.receiver!.canDisplayType!(mimeType)) : isMimeTypeSupported(mimeType);
  }

  isCodecAttributeHonoured(name: CodecAttribute): boolean {
    return (this.answers[name] ??= this.tryCodecAttribute(name));
  }

  isFormatSupported(format: MediaFormat): boolean {
    const itag = getItag(format);
    if (itag === '0') return true;
    if (this.needsDeeperScreen(format)) return false;
    if (itag === '338' && !(isBrisaBrowser() && isBrowserVersionAtLeast(53))) return false;

    let { mimeType } = format;
    for (const probe of codecAttributeProbes) {
      const { name } = probe;
      const value = probe.valueOf(format);
      if (!value || this.skipsAttribute(name, format)) continue;
      if (!this.isCodecAttributeHonoured(name)) {
        if (name === 'eotf' && isVp9HdrFormat(format)) return false;
      } else if (!this.receiverLimits) {
        mimeType += `; ${name}=${value}`;
      } else if (this.receiverLimits[name]! < value) {
        return false;
      }
    }
    return this.isTypeSupportedByDevice(mimeType);
  }

  private needsDeeperScreen({ video }: MediaFormat): boolean {
    const hasWideColours = video !== null && (isHdrVideo(video) || video.primaries === 'bt2020');
    return hasWideColours && !(screen.pixelDepth > 24) && !this.isCodecAttributeHonoured('eotf');
  }

  private skipsAttribute(name: CodecAttribute, format: MediaFormat): boolean {
    if (name === 'eotf') return format.mimeType.includes('vp09.02');
    const isH264 = format.codecFamily === 'H' || format.codecFamily === 'h';
    return name === 'framerate' && isH264 && this.experiments.isEnabled('html5_ignore_h264_framerate_cap');
  }

  private tryCodecAttribute(name: CodecAttribute): boolean {
    if (this.receiverLimits) return Boolean(this.receiverLimits[name]);
    if (name === 'bitrate' && this.hasBadBitrates()) return false;
    const { isAudio, valid, invalid } = codecAttributeProbes.find((probe) => probe.name === name)!;
    const baseType = isAudio
      ? this.firstSupported('audio/webm; codecs="opus"', 'audio/mp4; codecs="mp4a.40.2"')
      : this.firstSupported('video/webm; codecs="vp9"', 'video/mp4; codecs="avc1.4d401e"');
    const accepts = (value: AttributeValue) => this.isTypeSupportedByDevice(`${baseType}; ${name}=${value}`);
    return accepts(valid) && !accepts(invalid);
  }

  private firstSupported(preferred: string, other: string): string {
    return this.isTypeSupportedByDevice(preferred) ? preferred : other;
  }

  /** Whether the platform refuses high bitrates although it can play them. If so, bitrates aren't checked. */
  private hasBadBitrates(): boolean {
    const acceptsBitrate = (bitrate: number) =>
      this.isTypeSupportedByDevice(`video/webm; codecs="vp9"; width=3840; height=2160; bitrate=${bitrate}`);
    return (
      this.experiments.isEnabled('html5_ignore_bad_bitrates') && acceptsBitrate(2000000) && !acceptsBitrate(20000000)
    );
  }
}

/** Asks the platform how smoothly it decodes each video format, and stores the answers in the formats. */
export async function probeSmoothDecoding(formatSet: FormatSet): Promise<FormatSet> {
  const { mediaCapabilities } = navigator;
  if (!mediaCapabilities?.decodingInfo) return formatSet;
  const formats = formatSet.videoInfos;
  try {
    const answers = await Promise.all(
      formats.map((format) => mediaCapabilities.decodingInfo(describeDecoding(format))),
    );
    answers.forEach((answer, index) => {
      formats[index].isSmooth = answer.smooth;
    });
  } catch {
    // The platform can't tell, so `isSmooth` stays null.
  }
  return formatSet;
}

function describeDecoding({ video, mimeType, byteRate }: MediaFormat): MediaDecodingConfiguration {
  return {
    type: 'media-source',
    video: video
      ? {
          contentType: mimeType,
          width: video.width || 640,
          height: video.height || 360,
          bitrate: 8 * byteRate || 1000000,
          framerate: video.fps || 30,
        }
      : undefined,
  };
}
