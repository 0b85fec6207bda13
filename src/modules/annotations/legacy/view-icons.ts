/*
 * Builds the link icon and the close button as inline SVG, both from a single line path in a 20 by
 * 20 view box.
 */
import { UiElement, type UiTemplate } from '../../../ui/ui-component';

/** Draws a dark and a white stroke, so that the icon is visible on any picture. */
function describeDrawing(path: string, ground?: UiTemplate): UiTemplate {
  const describeStroke = (color: string, width: number): UiTemplate => ({
    tag: 'path',
    attributes: { d: path, fill: 'none', stroke: color, 'stroke-width': width },
  });
  // Later children are painted over earlier ones, so the order matters: the white line leaves 1.25
  // pixels of the dark one visible on either side, and `ground` lies beneath both.
  return {
    tag: 'svg',
    attributes: { viewBox: '0 0 20 20' },
    children: [ground, describeStroke('rgba(0,0,0,.6)', 5), describeStroke('#fff', 2.5)],
  };
}

export function makeLinkIcon(): UiElement {
  return new UiElement({
    tag: 'span',
    class: 'annotation-link-icon',
    children: [describeDrawing('M9 4H3V17H16V11M11 3H17V9M17 3 9 11')],
  });
}

const disc: UiTemplate = { tag: 'circle', attributes: { cx: 10, cy: 10, r: 10, fill: 'rgba(0,0,0,.85)' } };

export function makeCloseButton(label: string): UiElement {
  return new UiElement({
    tag: 'div',
    class: 'annotation-close-button',
    attributes: { title: label },
    children: [describeDrawing('M6 6 14 14M14 6 6 14', disc)],
  });
}
