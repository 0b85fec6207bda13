import { type QualityName, qualityFromSize, qualityHeights } from '../../media/quality-names';
import { findClosestFamily, findNearestFormat, isOversized, rankBySize } from '../../streaming/quality/first-format';

/** A format as the answer about a video describes it. */
export interface DescribedFormat {
  itag: string | number;
  xtags?: string;
  type: string;
  url: string;
  bitrate: number;
  /** Bytes of the file, and those of its headers: "0-99". */
  clen: number;
  init: string;
  index: string;
  size?: string;
  isDefault?: number;
}

/** What a page needs to ask for the first media of its video. Of each kind the first that the device plays is the right one. */
export interface FirstMedia {
  seconds: number;
  pictures: DescribedFormat[];
  sounds: DescribedFormat[];
}

/** Codec families, best first. */
const videoFamilies: readonly [family: string, codec: RegExp][] = [
  ['1', /av01/],
  ['9', /vp0?9/],
  ['h', /avc1/],
];
const audioCodecs = [/opus/, /mp4a/];

/**
 * For the service: the formats with which the player will begin, told before it is there; nothing where that isn't sure. The
 * player goes by more, for devices that are rare, and doesn't depend on this.
 */
export function describeFirstMedia(
  formats: readonly DescribedFormat[],
  preset: QualityName,
  seconds: number,
): FirstMedia | undefined {
  const pictures = takeSure(
    choosePictures(
      formats.filter(({ size, itag }) => size && !isOversized(itag)),
      preset,
    ),
  );
  const sounds = takeSure(audioCodecs.map((codec) => chooseSound(formats.filter(({ type }) => codec.test(type)))));
  return pictures.length && sounds.length ? { seconds, pictures, sounds } : undefined;
}

/** For a device that plays all families the first, for one that doesn't play its family the next. */
function choosePictures(formats: readonly DescribedFormat[], preset: QualityName): DescribedFormat[][] {
  const groups = new Map(
    videoFamilies.map(([family, codec]) => [family, formats.filter(({ type }) => codec.test(type)).map(readPicture)]),
  );
  const chosen: DescribedFormat[][] = [];
  let families = [...groups.keys()].filter((family) => groups.get(family)!.length);
  while (families.length) {
    const family = findClosestFamily(rankBySize(families, groups), groups, preset);
    const group = groups.get(family)!.sort((a, b) => b.video.area - a.video.area);
    const { qualityHeight } = findNearestFormat(group, qualityHeights[preset]).video;
    chosen.push(group.filter(({ video }) => video.qualityHeight === qualityHeight).map(({ format }) => format));
    families = families.filter((other) => other !== family);
  }
  return chosen;
}

function readPicture(format: DescribedFormat) {
  const [width, height] = format.size!.split('x').map(Number);
  return {
    format,
    video: { height, area: width * height, qualityHeight: qualityHeights[qualityFromSize(width, height)] },
  };
}

function chooseSound(formats: DescribedFormat[]): DescribedFormat[] {
  const best = formats.sort((a, b) => b.bitrate - a.bitrate);
  return [best.find(({ isDefault }) => isDefault) ?? best[0]].filter(Boolean);
}

/** Among several frame rates, or depths of colour, the device decides. */
function takeSure(groups: readonly DescribedFormat[][]): DescribedFormat[] {
  const known = groups.filter((group) => group.length);
  const end = known.findIndex((group) => group.length > 1 || !beginsWithHeaders(group[0]));
  return known.slice(0, end < 0 ? undefined : end).map(([format]) => format);
}

/** Else the first request doesn't bring them with the first media. */
function beginsWithHeaders({ init, index }: DescribedFormat): boolean {
  const [initStart, initEnd, indexStart] = `${init}-${index}`.split('-').map(Number);
  return initStart === 0 && indexStart === initEnd + 1;
}
