/** These elements don't count for the size of their parent. */
const ABSOLUTE = '[style*="position: absolute"]';

/** The content of a companion of unknown size. */
export class UnsizedContent {
  /** The elements that `fit` has changed, with the styles that they had before. */
  private readonly ownStyles = new Map<HTMLElement, string>();

  constructor(private readonly element: HTMLElement) {}

  /** If only elements with the position "absolute" have a size, puts the main one into the flow, so that it counts. */
  fit(): void {
    const { element } = this;
    this.restoreStyles();
    // While the player is hidden, nothing can be measured.
    if (element.getClientRects().length === 0 || !element.querySelector(ABSOLUTE)) return;
    // A picture of one pixel only counts views, but would take up a whole line.
    const pictures = Array.from(element.querySelectorAll<HTMLElement>('img, iframe'));
    for (const pixel of pictures.filter(({ offsetHeight, offsetWidth }) => offsetHeight <= 1 && offsetWidth <= 1)) {
      this.changeStyle(pixel, { position: 'absolute', top: '0', left: '0' });
    }
    if (this.hasSize()) this.restoreStyles();
    else this.putIntoFlow(findMainPart(element));
  }

  private hasSize(): boolean {
    return this.element.offsetWidth > 0 && this.element.offsetHeight > 0;
  }

  private putIntoFlow(part: HTMLElement | undefined): void {
    if (!part) return;
    const { display } = getComputedStyle(part);
    const place = { top: 'auto', right: 'auto', bottom: 'auto', left: 'auto', margin: '0', transform: 'none' };
    this.changeStyle(part, { ...place, position: 'relative', display, transition: 'none' });
    if (!this.hasSize()) this.putIntoFlow(findMainPart(part));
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

/** Returns the first element with the position "absolute", unless a later one shows something larger. */
function findMainPart(parent: HTMLElement): HTMLElement | undefined {
  let main: HTMLElement | undefined;
  let mainArea = -1;
  for (const part of Array.from(parent.querySelectorAll<HTMLElement>(ABSOLUTE))) {
    const area = main?.contains(part) ? -1 : getSeenArea(part);
    if (area <= mainArea) continue;
    main = part;
    mainArea = Math.max(area, part.offsetWidth * part.offsetHeight);
  }
  return main;
}

/** Returns the element's area in square pixels. Without a background, only its content counts: a link may be empty. */
function getSeenArea(element: HTMLElement): number {
  const { backgroundColor, backgroundImage } = getComputedStyle(element);
  const hasBackground = backgroundImage !== 'none' || !/^rgba.*, 0\)$/.test(backgroundColor);
  const range = document.createRange();
  if (hasBackground || element.matches('img, iframe')) range.selectNode(element);
  else range.selectNodeContents(element);
  const { height, width } = range.getBoundingClientRect();
  return width * height;
}
