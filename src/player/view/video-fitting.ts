import type { Size } from '../../base/values/geometry';

const WIDE = 16 / 9;

/** What a video asks for beside its own ratio. NaN where it asks for nothing. */
export interface PictureShape {
  /** The ratio that the picture is stretched to. */
  stretch: number;
  /** The ratio of the part that has to be seen; infinite for the player's whole width, 0 for its whole height. */
  crop: number;
}

export interface FittedPicture extends Size {
  aspectRatio: number;
}

/** A size that misses 16:9 by a pixel means 16:9, and so does one without a height. */
export function snapAspectRatio(width: number, height: number): number {
  const isWide = height === 0 || Math.abs(WIDE * height - width) < 1 || Math.abs(width / WIDE - height) <= 1;
  return isWide ? WIDE : width / height;
}

/**
 * The size that a picture takes in a player. What is cropped lies outside: with `visibleOnly` it doesn't count.
 * An unknown ratio (NaN) takes the player's.
 */
export function fitVideoSize(
  size: Size,
  videoRatio: number,
  { stretch, crop }: PictureShape,
  visibleOnly = false,
): FittedPicture {
  const pictureRatio = stretch > 0 ? stretch : videoRatio;
  const playerRatio = snapAspectRatio(size.width, size.height);
  const visible = fitBox(size, playerRatio, chooseVisibleRatio(crop, pictureRatio, playerRatio));
  if (visibleOnly || Number.isNaN(pictureRatio)) return visible;

  const { width, height, aspectRatio } = visible;
  return {
    width: pictureRatio > aspectRatio ? height * pictureRatio : width,
    height: pictureRatio < aspectRatio ? width / pictureRatio : height,
    aspectRatio: pictureRatio,
  };
}

function chooseVisibleRatio(crop: number, pictureRatio: number, playerRatio: number): number {
  if (Number.isNaN(crop)) return pictureRatio;
  if (crop === 0) return Math.min(pictureRatio, playerRatio);
  return Number.isFinite(crop) ? crop : Math.max(pictureRatio, playerRatio);
}

/** The largest box of this ratio in the player. */
function fitBox({ width, height }: Size, playerRatio: number, ratio: number): FittedPicture {
  if (ratio > playerRatio) return { width, height: width / ratio, aspectRatio: ratio };
  if (ratio < playerRatio) return { width: height * ratio, height, aspectRatio: ratio };
  return { width, height, aspectRatio: playerRatio };
}
