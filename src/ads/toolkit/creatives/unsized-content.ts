/** These elements don't count for the size of their parent. */
const ABSOLUTE = '[style*="position: absolute"]';
/** Content that is this many times smaller than the ad is only a detail, such as a space or a cross. */
const DETAIL_FACTOR = 10;
/** In square pixels. Measuring a long text would take too long. */
const LETTER_AREA = 100;
/** An ad has a few parts. Measuring thousands would take too long. */
const MAX_PARTS = 100;

/** The content of a companion of unknown size. */
export class UnsizedContent {
  /** The elements that `fit` has changed, with the styles that they had before. */
  private readonly ownStyles = new Map<HTMLElement, string>();

  constructor(private readonly element: HTMLElement) {}

  /** If the ad is an element with the position "absolute", puts it into the flow, so that it counts for the size. */
  fit(): void {
    const { element } = this;
    this.restoreStyles();
    const parts = Array.from(element.querySelectorAll<HTMLElement>(ABSOLUTE)).slice(0, MAX_PARTS);
    // While the player is hidden, nothing can be measured.
    if (!parts.length || !element.getClientRects().length) return;
    // A picture of one pixel only counts views, but would take up a whole line.
    const pictures = Array.from(element.querySelectorAll<HTMLElement>('img, iframe'));
    for (const pixel of pictures.filter(({ clientHeight, clientWidth }) => clientHeight <= 1 && clientWidth <= 1)) {
      this.changeStyle(pixel, { position: 'absolute', top: '0', left: '0' });
    }
    const areas = parts.map(getSeenArea);
    const area = Math.max(...areas);
    const main = parts[areas.indexOf(area)];
    const areaInFlow = getArea(element);
    // An element that is larger than the player lies over the ad, to take clicks.
    const isLarge = main.offsetWidth > window.innerWidth || main.offsetHeight > window.innerHeight;
    if (areaInFlow > 0 && (isLarge || areaInFlow * DETAIL_FACTOR >= area)) this.restoreStyles();
    // Other elements around the ad may have the same position, and no size.
    else for (const part of parts) if (part.contains(main)) this.putIntoFlow(part);
  }

  private putIntoFlow(part: HTMLElement): void {
    const { display } = getComputedStyle(part);
    const place = { top: 'auto', right: 'auto', bottom: 'auto', left: 'auto', margin: '0', transform: 'none' };
    this.changeStyle(part, { ...place, position: 'relative', display, transition: 'none' });
  }

  private changeStyle(element: HTMLElement, style: Partial<CSSStyleDeclaration>): void {
    if (!this.ownStyles.has(element)) this.ownStyles.set(element, element.style.cssText);
    Object.assign(element.style, style);
  }

  private restoreStyles(): void {
    this.ownStyles.forEach((style, element) => {
      element.style.cssText = style;
    });
    this.ownStyles.clear();
  }
}

/** Returns the area that the element fills, in square pixels. Without a background, only its content counts. */
function getSeenArea(element: HTMLElement): number {
  const { offsetParent } = element;
  const { backgroundColor, backgroundImage, opacity, visibility } = getComputedStyle(element);
  if (!offsetParent || visibility === 'hidden' || opacity === '0') return 0;
  // The parent may show only a part of a larger picture.
  if (getComputedStyle(offsetParent).overflow !== 'visible') return 0;
  const hasBackground = backgroundImage !== 'none' || !/^rgba.*, 0\)$/.test(backgroundColor);
  if (hasBackground || element.matches('img, iframe')) return getArea(element);
  const contentAreas = Array.from(element.childNodes, (node) =>
    node instanceof HTMLElement ? getArea(node) : node.textContent!.trim().length * LETTER_AREA,
  );
  return Math.min(getArea(element), Math.max(0, ...contentAreas));
}

const getArea = ({ offsetHeight, offsetWidth }: HTMLElement) => offsetHeight * offsetWidth;
