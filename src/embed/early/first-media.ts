import { type QualityName, qualityFromSize } from '../../media/quality-names';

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

/** Best first. */
const videoCodecs = [/av01/, /vp0?9/, /avc1/];
const audioCodecs = [/opus/, /mp4a/];
/** A codec whose pictures are so much smaller than another's comes after it. */
const SMALL_FACTOR = 1.5;

const getSize = ({ size }: DescribedFormat) => size!.split('x').map(Number) as [number, number];
const getTallest = (group: readonly DescribedFormat[]) => Math.max(...group.map((format) => getSize(format)[1]));

/**
 * For the service: the formats with which the player will begin, told before it is there; nothing where that isn't sure. The
 * player goes by more, for devices that are rare, and doesn't depend on this.
 */
export function describeFirstMedia(
  formats: readonly DescribedFormat[],
  preset: QualityName,
  seconds: number,
): FirstMedia | undefined {
  const groupBy = (codecs: readonly RegExp[]) =>
    codecs.map((codec) => formats.filter(({ type }) => codec.test(type))).filter((group) => group.length);
  const groups = groupBy(videoCodecs);
  const tallest = Math.max(...groups.map(getTallest));
  const isSmall = (group: readonly DescribedFormat[]) => tallest > SMALL_FACTOR * getTallest(group);
  const pictures = [...groups.filter((group) => !isSmall(group)), ...groups.filter(isSmall)]
    .map((group) => group.filter((format) => qualityFromSize(...getSize(format)) === preset))
    .filter((group) => group.length);
  const sounds = groupBy(audioCodecs).map((group) => {
    const best = group.sort((a, b) => b.bitrate - a.bitrate);
    return [best.find(({ isDefault }) => isDefault) ?? best[0]];
  });
  const [surePictures, sureSounds] = [pictures, sounds].map(takeSure);
  return surePictures.length && sureSounds.length ? { seconds, pictures: surePictures, sounds: sureSounds } : undefined;
}

/** Among several frame rates, or depths of colour, the device decides. */
function takeSure(groups: readonly DescribedFormat[][]): DescribedFormat[] {
  const end = groups.findIndex((group) => group.length > 1 || !beginsWithHeaders(group[0]));
  return groups.slice(0, end < 0 ? undefined : end).map(([format]) => format);
}

/** Else the first request doesn't bring them with the first media. */
function beginsWithHeaders({ init, index }: DescribedFormat): boolean {
  const [initStart, initEnd, indexStart] = `${init}-${index}`.split('-').map(Number);
  return initStart === 0 && indexStart === initEnd + 1;
}
