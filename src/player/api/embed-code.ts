import { escapeHtml } from '../../base/dom/html-text';
import type { Size } from '../../base/values/geometry';

const PERMISSIONS = 'frameborder="0" allow="autoplay; encrypted-media" allowfullscreen';
/**
 * The `height` attribute of a responsive frame, in pixels. The browser ignores this value, because the frame's style
 * sets the real height.
 */
const NOMINAL_HEIGHT = 360;

/** Returns markup that shows the video on another page, in the player's current size. */
export function buildEmbedCode(address: string, { width, height }: Size): string {
  return `<iframe width="${width}" height="${height}" src="${escapeHtml(address)}" ${PERMISSIONS}></iframe>`;
}

/** Returns markup for a frame as wide as its container, with the proportions of the player. */
export function buildResponsiveEmbedCode(address: string, { width, height }: Size): string {
  const padding = Math.round((10000 * height) / width) / 100;
  const nominalWidth = Math.round((NOMINAL_HEIGHT * width) / height);
  return (
    `<div style="position:relative;height:0;padding-bottom:${padding}%">` +
    `<iframe src="${escapeHtml(address)}" style="position:absolute;width:100%;height:100%;left:0" ` +
    `width="${nominalWidth}" height="${NOMINAL_HEIGHT}" ${PERMISSIONS}></iframe></div>`
  );
}
