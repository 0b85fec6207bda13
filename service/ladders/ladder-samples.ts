import type { AdaptiveFormat, Video } from '../catalogue';
import type { MadeFile, ReadableBytes } from './made-file';
import { makeMp4 } from './mp4-file';
import { growSound } from './sound-files';
import { makeWebm } from './webm-file';

/** One quality of a video. `kbps` is the declared bitrate, which is that of the largest segments. */
interface Step {
  itag: number;
  height: number;
  kbps: number;
  fps?: number;
}

/** The bitrate that real services declare for sound. */
const SOUND_BITRATE = 130_000;

/**
 * Returns the bits per second that real services declare for a format of the clip. If the format is in none of these
 * lists, returns the bitrate of its file.
 */
export function getRealBitrate({ itag, size, bitrate }: AdaptiveFormat): number {
  if (!size) return SOUND_BITRATE;
  const step = [...h264, oversized, ...fastH264].find((known) => known.itag === itag);
  return step ? 1000 * step.kbps : bitrate;
}

type Shape = Record<number, [width: number, height: number]>;

export const h264: Step[] = [
  { itag: 160, height: 144, kbps: 110 },
  { itag: 133, height: 240, kbps: 250 },
  { itag: 134, height: 360, kbps: 630 },
  { itag: 135, height: 480, kbps: 1200 },
  { itag: 136, height: 720, kbps: 2300 },
  { itag: 137, height: 1080, kbps: 4400 },
  { itag: 264, height: 1440, kbps: 9000 },
];
/** Services offer this format, but players use it only for spherical videos. */
const oversized: Step = { itag: 266, height: 2160, kbps: 16_000 };
const fastH264: Step[] = [
  ...h264.filter(({ height }) => height < 720),
  { itag: 298, height: 720, kbps: 3500, fps: 50 },
  { itag: 299, height: 1080, kbps: 6600, fps: 50 },
  { itag: 304, height: 1440, kbps: 13_500, fps: 50 },
];
const vp9: Step[] = [
  { itag: 278, height: 144, kbps: 100 },
  { itag: 242, height: 240, kbps: 220 },
  { itag: 243, height: 360, kbps: 410 },
  { itag: 244, height: 480, kbps: 760 },
  { itag: 247, height: 720, kbps: 1500 },
  { itag: 248, height: 1080, kbps: 2650 },
  { itag: 271, height: 1440, kbps: 9000 },
  { itag: 313, height: 2160, kbps: 15_000 },
];

const usual: Shape = {
  144: [256, 144],
  240: [426, 240],
  360: [640, 360],
  480: [854, 480],
  720: [1280, 720],
  1080: [1920, 1080],
  1440: [2560, 1440],
  2160: [3840, 2160],
};
/** Upright pictures. Their quality is named after the width, because that is the shorter side. */
const upright: Shape = Object.fromEntries(
  Object.entries(usual).map(([name, [width, height]]) => [name, [height, width]]),
);
/** Very wide pictures. Their quality is named after the height of a 16:9 picture with the same width. */
const wide: Shape = {
  144: [256, 108],
  240: [426, 180],
  360: [640, 272],
  480: [854, 362],
  720: [1280, 544],
  1080: [1920, 816],
  1440: [2560, 1090],
};

/** The generated files, by the format that describes each. */
const files = new WeakMap<object, MadeFile>();

/** Returns the generated file of a format, or undefined if its file belongs to the clip. */
export const findLadderFile = (format: object): ReadableBytes | undefined => files.get(format);

/** The sound of the sample clip, which all these videos use. */
interface ClipSounds {
  formats: AdaptiveFormat[];
  readFile(name: string): Buffer | undefined;
}

/** A video whose formats are made when they are first read, not when the service starts. */
class LadderVideo implements Video {
  readonly progressive = [];
  private formats?: AdaptiveFormat[];

  constructor(
    readonly title: string,
    private readonly sounds: ClipSounds,
    private readonly steps: Step[],
    private readonly shape = usual,
  ) {}

  get adaptive(): AdaptiveFormat[] {
    const { sounds, steps, shape } = this;
    this.formats ??= [
      ...steps.map((step) => describeStep(step, shape)),
      ...sounds.formats.map((format) =>
        describeFile(growSound(sounds.readFile(format.file)!, format), { ...format, bitrate: SOUND_BITRATE }),
      ),
    ];
    return this.formats;
  }
}

/** Videos with the file sizes and bitrates of real services. They show a grey picture. */
export function makeLadderSamples(sounds: ClipSounds): [id: string, Video][] {
  const gap = h264.filter(({ height }) => [360, 1080].includes(height));
  return [
    ['zvRealRates', new LadderVideo('Real bitrates, up to 2160p', sounds, [...h264, ...vp9])],
    ['zvLadderH264', new LadderVideo('Real bitrates in H.264', sounds, [...h264, oversized])],
    ['zvLadderFast', new LadderVideo('Real bitrates at 50 frames a second', sounds, fastH264)],
    ['zvLadderGap', new LadderVideo('Real bitrates in 360p and 1080p only', sounds, gap)],
    ['zvLadderUpright', new LadderVideo('Real bitrates, upright', sounds, h264, upright)],
    ['zvLadderWide', new LadderVideo('Real bitrates, very wide', sounds, h264, wide)],
  ];
}

function describeStep({ itag, height: name, kbps, fps = 25 }: Step, shape: Shape): AdaptiveFormat {
  const [width, height] = shape[name]!;
  const container = vp9.some((step) => step.itag === itag) ? 'webm' : 'mp4';
  const bitrate = 1000 * kbps;
  const { file, codec } = (container === 'webm' ? makeWebm : makeMp4)({ width, height, fps, bitrate });
  return describeFile(file, {
    itag,
    file: `${itag}-${width}x${height}.${container}`,
    type: `video/${container}; codecs="${codec}"`,
    bitrate,
    size: `${width}x${height}`,
    fps,
    quality_label: `${name}p${fps > 30 ? fps : ''}`,
  });
}

function describeFile(file: MadeFile, properties: Omit<AdaptiveFormat, 'clen' | 'init' | 'index'>): AdaptiveFormat {
  const { init, index, length } = file;
  const format = {
    ...properties,
    clen: length,
    init: `0-${init.length - 1}`,
    index: `${init.length}-${init.length + index.length - 1}`,
  };
  files.set(format, file);
  return format;
}
