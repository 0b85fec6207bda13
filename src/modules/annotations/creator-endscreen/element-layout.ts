import type { Rect } from '../../../player/app/application-context';
import type { EndscreenElementData } from './endscreen-data';

/** Player widths for which the style sheet has sizes. */
const widths = [346, 426, 470, 506, 570, 640, 853, 1280, 1920];

const toSizeClass = (width: number) => `zvp-ce-size-${width}`;

export const sizeClasses = widths.map(toSizeClass);

/** Returns the class of the nearest width. If two are equally near, the larger one counts. */
export function chooseSizeClass(playerWidth: number): string {
  const distance = (width: number) => Math.abs(width - playerWidth);
  return toSizeClass(widths.reduce((best, width) => (distance(width) <= distance(best) ? width : best)));
}

export const quadrantClasses = [
  'zvp-ce-top-left-quad',
  'zvp-ce-top-right-quad',
  'zvp-ce-bottom-left-quad',
  'zvp-ce-bottom-right-quad',
];

export interface ElementPlace {
  /** The card's place in the player, in pixels. */
  readonly rect: Rect;
  /** Class for the quarter of the picture that contains the card's centre. */
  readonly quadrantClass: string;
}

/** Computes a card's place in the player. `picture`: the place of the video's picture. */
export function placeElement(element: EndscreenElementData, picture: Rect): ElementPlace {
  const { left, top, width, aspectRatio } = element;
  const height = (width * (picture.width / picture.height)) / aspectRatio;
  const isRight = left + width / 2 > 0.5;
  const isBottom = top + height / 2 > 0.5;
  return {
    rect: {
      left: picture.left + Math.round(left * picture.width),
      top: picture.top + Math.round(top * picture.height),
      width: Math.round(width * picture.width),
      height: Math.round(height * picture.height),
    },
    quadrantClass: quadrantClasses[Number(isRight) + 2 * Number(isBottom)],
  };
}
