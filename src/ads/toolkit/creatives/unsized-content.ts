/** These elements don't count for the size of their parent. */
const ABSOLUTE = '[style*="position: absolute"]';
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
    this.takePixelsOut(parts);
    const areaInFlow = getArea(element);
    const heightInFlow = element.offsetHeight;
    const areas = this.measure(parts);
    const largest = areas.indexOf(Math.max(...areas));
    const ad = isDetail(areas[0], areas[largest]) ? largest : 0;
    if (areaInFlow === 0 || isDetail(areaInFlow, areas[ad])) {
      const keepPlaces = this.holdPlaces(parts, parts[ad]);
      // Other elements around the ad may have the same position, and no size.
      for (const part of parts) if (part.contains(parts[ad])) this.putIntoFlow(part);
      keepPlaces();
      // A background alone has no width: it gets that of the player.
      if (areas[ad] > 0 && !element.offsetWidth) {
        this.changeStyle(element, { width: `${getWidthAround(element)}px`, maxWidth: '100vw' });
      }
    }
    // A parent with a fixed height doesn't grow: the ad is meant to stand out of it.
    if (element.offsetHeight <= heightInFlow) this.restoreStyles();
  }

  /** Takes pictures of one pixel out of the flow. They only count views, but would take up a whole line. */
  private takePixelsOut(parts: readonly HTMLElement[]): void {
    for (const picture of Array.from(this.element.querySelectorAll<HTMLElement>('img, iframe'))) {
      const isPixel = picture.clientHeight <= 1 && picture.clientWidth <= 1;
      if (isPixel && !parts.some((part) => part.contains(picture))) {
        this.changeStyle(picture, { position: 'absolute', top: '0', left: '0' });
      }
    }
  }

  /**
   * Returns the areas of the parts. An ad that is as large as its parent has no area, because the parent gets its size
   * from the ad. If such an ad is the largest part in a parent with a size, the areas in that parent count.
   */
  private measure(parts: readonly HTMLElement[]): number[] {
    const { style } = this.element;
    const areas = parts.map(getSeenArea);
    // The parent is low, so that an element as high as the parent counts less than an ad in that element.
    Object.assign(style, { minWidth: '300px', minHeight: '3px' });
    const stretchedAreas = parts.map(getSeenArea);
    Object.assign(style, { minWidth: '', minHeight: '' });
    return Math.max(...stretchedAreas) > Math.max(...areas) ? stretchedAreas : areas;
  }

  /**
   * Returns a function that moves elements back to where they were over the ad, such as a cross in its corner. Without a
   * "top" of their own, they would stand below the ad once it is in the flow.
   */
  private holdPlaces(parts: readonly HTMLElement[], ad: HTMLElement): () => void {
    const isLoose = (part: HTMLElement) =>
      !part.style.top && !part.style.bottom && part.offsetParent === ad.offsetParent;
    const places = parts
      .filter((part) => !part.contains(ad) && isLoose(part))
      .map((part) => [part, part.offsetTop - ad.offsetTop] as const);
    return () => {
      for (const [part, top] of places) this.changeStyle(part, { top: `${Math.max(0, ad.offsetTop + top)}px` });
    };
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

/** Whether this area is so much smaller than the other that it only shows a detail, such as a cross. */
const isDetail = (area: number, other: number) => 10 * area < other;

/** Returns the area that the element fills, in square pixels. Without a background, only its content counts. */
function getSeenArea(element: HTMLElement): number {
  const { offsetParent, style } = element;
  // Ignores inherited styles: a page may keep all ads hidden until they start.
  if (!offsetParent || style.visibility === 'hidden' || style.opacity === '0') return 0;
  // The parent may show only a part of a larger picture.
  if (getComputedStyle(offsetParent).overflow !== 'visible') return 0;
  const { backgroundColor, backgroundImage } = getComputedStyle(element);
  const hasBackground = backgroundImage !== 'none' || !/^rgba.*, 0\)$/.test(backgroundColor);
  const area = getArea(element);
  // An element that is larger than the player lies over the ad, to take clicks.
  if (area > window.innerWidth * window.innerHeight) return 0;
  if (hasBackground || element.matches('img, iframe')) return area;
  const contentAreas = Array.from(element.childNodes, (node) =>
    node instanceof HTMLElement ? getArea(node) : node.textContent!.trim().length * LETTER_AREA,
  );
  return Math.min(area, Math.max(0, ...contentAreas));
}

const getArea = ({ offsetHeight, offsetWidth }: HTMLElement) => offsetHeight * offsetWidth;

/** Returns the width of the closest element around this one that has a width. */
const getWidthAround = ({ parentElement }: HTMLElement): number =>
  parentElement ? parentElement.getBoundingClientRect().width || getWidthAround(parentElement) : 0;
