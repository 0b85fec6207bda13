import { type QualityName, qualityHeights } from '../../media/quality-names';

// Chooses the format of a video's first picture. The page's early picture and the player both use these functions, so
// that the player goes on with the picture that already shows.

/**
 * The members on which the choice depends. Formats of the player have them, and so do those that the page has only read
 * about.
 */
interface PictureFormat {
  readonly video: { readonly height: number; readonly qualityHeight: number } | null;
}
/** Formats by codec family. */
type FormatGroups = ReadonlyMap<string, readonly PictureFormat[]>;

/** Oversized formats that only spherical and live videos need. */
const OVERSIZED_ITAGS = ['304', '266'];
/** If another family's pictures are taller by more than this factor, a family is moved back. */
const SMALL_FACTOR = 1.5;

export const isOversized = (itag: string | number) => OVERSIZED_ITAGS.includes(String(itag));

/**
 * Moves families back whose pictures are much smaller than those of another. If H.264 comes first, nothing is moved.
 */
export function rankBySize(families: string[], groups: FormatGroups): string[] {
  if (families[0] === 'h') return families;
  const getHeight = (family: string) => Math.max(...groups.get(family)!.map(({ video }) => video!.height));
  const tallest = Math.max(...families.map(getHeight));
  const isSmall = (family: string) => tallest > SMALL_FACTOR * getHeight(family);
  return [...families.filter((family) => !isSmall(family)), ...families.filter(isSmall)];
}

/**
 * The first family with the preset quality. If none has it, the one with the closest quality, preferably a lower one.
 */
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

/** The best format up to this height, or else the lowest one; 0 sets no limit. `formats` must be sorted, best first. */
export function findNearestFormat<Format extends PictureFormat>(formats: readonly Format[], maxHeight: number): Format {
  return formats.find(({ video }) => !maxHeight || video!.qualityHeight <= maxHeight) ?? formats[formats.length - 1];
}
