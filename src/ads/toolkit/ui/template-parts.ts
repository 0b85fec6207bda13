import type { UiChild, UiTemplate } from '../../../ui/ui-component';
import { adsSdkSettings } from '../core/settings';

/**
 * Creates a `<div>`. `classes` are separated by spaces; the element can be found in `namedElements` by each of them.
 */
export function div(classes: string, children?: readonly UiChild[], attributes?: UiTemplate['attributes']): UiTemplate {
  return { tag: 'div', classes: classes.split(' '), children, attributes };
}

/** Attributes for elements that only look like buttons. The keyboard can reach them, too. */
export const buttonRole = { role: 'button', tabindex: 0 };

/** An icon in the colour of the text. `d` is the icon's path, in a square of `size` units. */
export function makeGlyph(classes: string, size: number, d: string): UiTemplate {
  return div(classes, [drawGlyph(size, d)]);
}

export function drawGlyph(size: number, d: string): UiTemplate {
  return {
    tag: 'svg',
    attributes: { viewBox: `0 0 ${size} ${size}`, width: '100%', height: '100%', fill: 'currentColor' },
    children: [{ tag: 'path', attributes: { d, 'fill-rule': 'evenodd' } }],
  };
}

export const CLOSE_CROSS = 'M6.4 5L5 6.4l5.6 5.6L5 17.6 6.4 19l5.6-5.6 5.6 5.6 1.4-1.4-5.6-5.6L19 6.4 17.6 5 12 10.6z';

/** Shows or hides a part of the UI. It may be undefined, because some templates don't have every part. */
export function setElementShown(element: HTMLElement | undefined, isShown: boolean): void {
  if (element) element.style.display = isShown ? '' : 'none';
}

/** Hides clicks on this element from the rest of the page, except in the service's player, which counts them. */
export function keepClicksFromPage(element: HTMLElement): void {
  element.addEventListener('click', (event) => {
    if (!adsSdkSettings.servicePlayerMode) event.stopPropagation();
  });
}
