import type { Size } from '../../base/values/geometry';

const WIDE = 16 / 9;

/** How a video wants its picture to be shown. A value is NaN if the video doesn't ask for it. */
export interface PictureShape {
  /** The ratio that the picture is stretched to. */
  stretch: number;
  /** The ratio of the part that has to be visible. Infinity means the player's whole width, 0 its whole height. */
  crop: number;
}

export interface FittedPicture extends Size {
  aspectRatio: number;
}

/**
 * Returns the ratio of a size. If the size has no height, or differs from 16:9 only by a pixel, returns exactly 16:9.
 */
export function snapAspectRatio(width: number, height: number): number {
  const isWide = height === 0 || Math.abs(WIDE * height - width) < 1 || Math.abs(width / WIDE - height) <= 1;
  return isWide ? WIDE : width / height;
}

/**
 * Returns the size that a picture takes in a player. This includes cropped parts, which lie outside the player, unless
 * `visibleOnly` is set. If `videoRatio` is unknown (NaN), the picture gets the player's ratio.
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

/** Returns the largest box of this ratio that fits into the player. */
function fitBox({ width, height }: Size, playerRatio: number, ratio: number): FittedPicture {
  if (ratio > playerRatio) return { width, height: width / ratio, aspectRatio: ratio };
  if (ratio < playerRatio) return { width: height * ratio, height, aspectRatio: ratio };
  return { width, height, aspectRatio: playerRatio };
}
