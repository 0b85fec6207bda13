import { type QualityName, qualityHeights } from '../../media/quality-names';

// With which picture a video begins. The page's early picture and the player both ask here: so the player goes on with what
// shows.

/** What the choice goes by: of a format of the player, or of one that the page has only read about. */
interface PictureFormat {
  readonly video: { readonly height: number; readonly qualityHeight: number } | null;
}
/** By codec family. */
type FormatGroups = ReadonlyMap<string, readonly PictureFormat[]>;

/** Oversized formats that only spherical and live videos need. */
const OVERSIZED_ITAGS = ['304', '266'];
/** A family whose pictures are so much smaller than another's comes after it. */
const SMALL_FACTOR = 1.5;

export const isOversized = (itag: string | number) => OVERSIZED_ITAGS.includes(String(itag));

/** Moves families back whose pictures are much smaller than those of another. H.264 stays where it comes first. */
export function rankBySize(families: string[], groups: FormatGroups): string[] {
  if (families[0] === 'h') return families;
  const getHeight = (family: string) => Math.max(...groups.get(family)!.map(({ video }) => video!.height));
  const tallest = Math.max(...families.map(getHeight));
  const isSmall = (family: string) => tallest > SMALL_FACTOR * getHeight(family);
  return [...families.filter((family) => !isSmall(family)), ...families.filter(isSmall)];
}

/** The first family that has the preset quality, else the one that comes closest: from below, if any does. */
export function findClosestFamily(families: readonly string[], groups: FormatGroups, preset: QualityName): string {
  const wanted = qualityHeights[preset];
  if (!wanted) return families[0];
  const getDistance = ({ video }: PictureFormat) => {
    const missing = wanted - video!.qualityHeight;
    return missing < 0 ? wanted - missing : missing;
  };
  const distances = families.map((family) => Math.min(...groups.get(family)!.map(getDistance)));
  return families[distances.indexOf(Math.min(...distances))];
}

/** The best format up to this height, else the lowest one; 0 sets no limit. Formats come best first. */
export function findNearestFormat<Format extends PictureFormat>(formats: readonly Format[], maxHeight: number): Format {
  return formats.find(({ video }) => !maxHeight || video!.qualityHeight <= maxHeight) ?? formats[formats.length - 1];
}
