import { isPhone } from '../core/devices';
import type { MediaFile } from '../model/creatives';

const streamTypes = ['application/x-mpegurl', 'application/dash+xml'];
const PHONE_BITRATE = 500;
const DEFAULT_BITRATE = 1000;

/** Returns the file whose bitrate is closest to `bitrate`, in kbps. Lower ones are preferred to higher ones. */
export function selectAdMediaFile(
  files: readonly MediaFile[],
  bitrate: number,
  mimeTypes: readonly string[] = [],
): MediaFile | undefined {
  const accepted = mimeTypes.map((type) => type.toLowerCase());
  const candidates = files.filter(({ delivery, mimeType }) => {
    const type = mimeType.toLowerCase();
    const isAccepted = accepted.length === 0 || accepted.includes(type);
    return isAccepted && (delivery === 'progressive' || streamTypes.includes(type));
  });
  const target = bitrate > 0 ? bitrate : isPhone() ? PHONE_BITRATE : DEFAULT_BITRATE;
  return (
    findBest(
      candidates.filter(({ minBitrate, maxBitrate }) => minBitrate <= target && target <= maxBitrate),
      (file) => [-file.minBitrate],
    ) ??
    findBest(
      candidates.filter(({ maxBitrate }) => maxBitrate <= target),
      (file) => [file.maxBitrate, -file.minBitrate],
    ) ??
    findBest(candidates, (file) => [-file.minBitrate, file.maxBitrate])
  );
}

/** Returns the file with the highest rating, and the first one if several are equal. */
function findBest(files: readonly MediaFile[], rate: (file: MediaFile) => number[]): MediaFile | undefined {
  return files.reduce<MediaFile | undefined>((best, file) => {
    if (!best) return file;
    const [first, second = 0] = rate(file);
    const [bestFirst, bestSecond = 0] = rate(best);
    return first > bestFirst || (first === bestFirst && second > bestSecond) ? file : best;
  }, undefined);
}
