import { type QualityName, qualityHeights } from '../../media/quality-names';

// Chooses the format of a video's first picture. The page's early picture and the player both use these functions, so
// that the player goes on with the picture that already shows.

/**
 * The properties on which the choice depends. The player's formats have them, and so do the simpler ones that are used
 * before the player has loaded.
 */
interface PictureFormat {
  readonly video: { readonly height: number; readonly qualityHeight: number } | null;
}
/** The formats of each codec family. The key is the family's letter, as in `MediaFormat.codecFamily`. */
type FormatGroups = ReadonlyMap<string, readonly PictureFormat[]>;

/** Ids (itags) of oversized formats, which only spherical and live videos need. */
const OVERSIZED_ITAGS = ['304', '266'];
/** A codec family is moved back in the order if the pictures of another family are taller by more than this factor. */
const SMALL_FACTOR = 1.5;

export const isOversized = (itag: string | number) => OVERSIZED_ITAGS.includes(String(itag));

/**
 * Moves codec families to the end of the list if their pictures are much smaller than those of another family. If H.264
 * comes first, nothing is moved.
 */
export function rankBySize(families: string[], groups: FormatGroups): string[] {
  if (families[0] === 'h') return families;
  const getHeight = (family: string) => Math.max(...groups.get(family)!.map(({ video }) => video!.height));
  const tallest = Math.max(...families.map(getHeight));
  const isSmall = (family: string) => tallest > SMALL_FACTOR * getHeight(family);
  return [...families.filter((family) => !isSmall(family)), ...families.filter(isSmall)];
}

/**
 * Returns the first codec family that has the preset quality. If none has it, returns the one with the closest quality,
 * preferably a lower one.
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

/**
 * Returns the best format up to this height, or the lowest format if all are higher. 0 sets no limit. `formats` must be
 * sorted, best first.
 */
export function findNearestFormat<Format extends PictureFormat>(formats: readonly Format[], maxHeight: number): Format {
  return formats.find(({ video }) => !maxHeight || video!.qualityHeight <= maxHeight) ?? formats[formats.length - 1];
}
