import { toBackgroundImage } from '../../ui/background-image';
import type { StoryboardFrame } from '../../videodata/storyboard-level';

/** If a picture is at most this high, in pixels, its last row shows a part of the picture below, and is cut off. */
const SMALL_FRAME_HEIGHT = 45;

/**
 * An image file contains many small pictures ("frames"). Makes the element show one of them, as large as the box
 * allows. Returns the element's size. With `centered`, margins fill the rest of the box.
 */
export function placeStoryboardFrame(
  element: HTMLElement,
  { url, column, columns, row, rows, ...sheet }: StoryboardFrame,
  boxWidth: number,
  boxHeight: number,
  centered = false,
): { width: number; height: number } {
  const frameHeight = sheet.height / rows;
  const scale = Math.min((boxWidth * columns) / sheet.width, boxHeight / frameHeight);
  // Rounds to whole pixels, so that no frame shows a line of the next one.
  const scaledWidth = Math.floor((sheet.width * scale) / columns);
  const scaledHeight = Math.floor((sheet.height * scale) / rows);
  const width = scaledWidth - 2 / scale;
  const height = !centered && frameHeight <= SMALL_FRAME_HEIGHT ? scaledHeight - 1 / scale : scaledHeight;

  const { style } = element;
  style.width = `${width}px`;
  style.height = `${height}px`;
  if (centered) {
    const [x, y] = [(boxWidth - width) / 2, (boxHeight - height) / 2];
    style.margin = `${Math.floor(y)}px ${Math.ceil(x)}px ${Math.ceil(y)}px ${Math.floor(x)}px`;
  }
  style.backgroundImage = toBackgroundImage(url);
  style.backgroundPosition = `${-column * scaledWidth}px ${-row * scaledHeight}px`;
  style.backgroundSize = `${scaledWidth * columns}px ${scaledHeight * rows}px`;
  return { width, height };
}
