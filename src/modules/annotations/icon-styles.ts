const CROSS = 'M2 2 18 18M18 2 2 18';
const ARROW = 'M7 3 14 10 7 17';
const LEAVE = 'M8 3H3V17H17V12M12 3H17V8M17 3 9 11';

/** The icon of all elements that match `selector`. `path` is drawn on a field of 20 by 20. */
type IconStyle = readonly [selector: string, path: string, color: string, size: number];

export const LIST_ICON = 'M2 4H18M2 9H18M2 14H10M13 12V18L18 15Z';

const annotationIcons: readonly IconStyle[] = [
  ['.iv-promo-link::after', LEAVE, '%23fff', 10],
  ['.iv-promo-close::after', CROSS, '%23fff', 10],
  ['.iv-promo-expand::after', ARROW, '%23fff', 12],
  ['.iv-card-link-icon', LEAVE, '%23167ac6', 10],
  ['.iv-card-playlist-video-count::after', LIST_ICON, '%23fff', 20],
  ['.iv-drawer-close-button::after', CROSS, '%23fff', 14],
  ['.iv-ad-info-icon', 'M10 9V15M10 5V6.5M10 1A9 9 0 1 0 10 19 9 9 0 1 0 10 1', '%23767676', 12],
];

/**
 * Adds the icons' styles to the page, because only videos with annotations need them. Returns a function that removes
 * them.
 */
export function addIconStyles(icons = annotationIcons): () => void {
  const style = document.createElement('style');
  style.textContent = icons
    .map(([selector, path, color, size]) => {
      const drawing =
        `%3Csvg xmlns='http://www.w3.org/2000/svg' viewBox='0 0 20 20'%3E%3Cpath d='${path}' ` +
        `fill='none' stroke='${color}' stroke-width='2'/%3E%3C/svg%3E`;
      const place = `center / ${size}px no-repeat`;
      return `${selector} { width: ${size}px; height: ${size}px; background: url("data:image/svg+xml,${drawing}") ${place}; }`;
    })
    .join('\n');
  (document.head ?? document.body).appendChild(style);
  return () => style.parentNode?.removeChild(style);
}
