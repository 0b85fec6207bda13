import { escapeHtml } from '../../base/dom/html-text';
import type { Size } from '../../base/values/geometry';

const PERMISSIONS = 'frameborder="0" allow="autoplay; encrypted-media" allowfullscreen';
/** Height that the frame of a responsive snippet names; its style gives the real one. */
const NOMINAL_HEIGHT = 360;

/** Markup that shows the video on another page in the player's own size. */
export function buildEmbedCode(address: string, { width, height }: Size): string {
  return `<iframe width="${width}" height="${height}" src="${escapeHtml(address)}" ${PERMISSIONS}></iframe>`;
}

/** Markup that fills the width of its place there and keeps the player's shape. */
export function buildResponsiveEmbedCode(address: string, { width, height }: Size): string {
  const padding = Math.round((10000 * height) / width) / 100;
  const nominalWidth = Math.round((NOMINAL_HEIGHT * width) / height);
  return (
    `<div style="position:relative;height:0;padding-bottom:${padding}%">` +
    `<iframe src="${escapeHtml(address)}" style="position:absolute;width:100%;height:100%;left:0" ` +
    `width="${nominalWidth}" height="${NOMINAL_HEIGHT}" ${PERMISSIONS}></iframe></div>`
  );
}
