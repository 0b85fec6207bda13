import { ProjectionType } from '../../media/media-format';
import { type QualityName, qualityFromSize, qualityHeights } from '../../media/quality-names';
import { findClosestFamily, findNearestFormat, isOversized, rankBySize } from '../../streaming/quality/first-format';

/** A format, as described in the service's answer about a video. */
export interface DescribedFormat {
  itag: string | number;
  xtags?: string;
  type: string;
  url: string;
  bitrate: number;
  /** The size of the file in bytes, and the byte ranges of its headers, such as "0-99". */
  clen: number;
  init: string;
  index: string;
  size?: string;
  isDefault?: number;
  projection_type?: string;
}

/**
 * The formats from which a page requests the first media of its video. It uses the first one of each list that the
 * device can play.
 */
export interface FirstMedia {
  seconds: number;
  pictures: DescribedFormat[];
  sounds: DescribedFormat[];
}

/**
 * The codec families of video, best first, in the same order as `VIDEO_FAMILIES` in
 * `streaming/quality/select-formats.ts`. `family` is the player's short name for each.
 */
const videoFamilies: readonly [family: string, codec: RegExp][] = [
  ['1', /av01/],
  ['9', /vp0?9/],
  ['h', /avc1/],
];
const audioCodecs = [/opus/, /mp4a/];

/**
 * Called by the service to find the formats with which the player will begin. Returns undefined if they aren't certain.
 * On rare devices the player may still choose others, and then requests them itself.
 */
export function describeFirstMedia(
  formats: readonly DescribedFormat[],
  preset: QualityName,
  seconds: number,
): FirstMedia | undefined {
  // The formats aren't certain for "auto" or an unknown word, because the network's speed then decides. Nor are those
  // of spherical videos, which may begin with oversized formats.
  if (!qualityHeights[preset] || formats.some(isSpherical)) return undefined;
  const pictures = takeSure(
    choosePictures(
      formats.filter(({ size, itag }) => size && !isOversized(itag)),
      preset,
    ),
  );
  const sounds = takeSure(audioCodecs.map((codec) => chooseSound(formats.filter(({ type }) => codec.test(type)))));
  return pictures.length && sounds.length ? { seconds, pictures, sounds } : undefined;
}

const isSpherical = ({ projection_type = '0' }: DescribedFormat) =>
  Number(projection_type) > ProjectionType.RECTANGULAR;

/**
 * Returns a list of formats for each kind of device: first for those that play all codec families, then for those that
 * lack the best family, and so on.
 */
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

/**
 * Returns the formats up to the first uncertain choice. A choice is uncertain if the device chooses among several
 * formats that differ only in frame rate or colour depth. Also stops at a file that doesn't begin with its headers.
 */
function takeSure(groups: readonly DescribedFormat[][]): DescribedFormat[] {
  const known = groups.filter((group) => group.length);
  const end = known.findIndex((group) => group.length > 1 || !beginsWithHeaders(group[0]));
  return known.slice(0, end < 0 ? undefined : end).map(([format]) => format);
}

/** Whether the headers are at the file's start. Only then can one request get both headers and media. */
function beginsWithHeaders({ init, index }: DescribedFormat): boolean {
  const [initStart, initEnd, indexStart] = `${init}-${index}`.split('-').map(Number);
  return initStart === 0 && indexStart === initEnd + 1;
}
