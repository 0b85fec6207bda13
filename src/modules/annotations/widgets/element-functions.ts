/*
 * Small helpers for finding, showing, hiding and filling elements, shared by the widgets. Many
 * accept an element, an id or nothing, and `getElement` reduces these to an element or null, so
 * callers needn't check first. Visibility is recorded in two places, the inline `display` and the
 * class `hid`: `setVisible` writes both and `isElementVisible` reads both.
 */
import { getNextDomId } from '../../../base/dom/element-data';
import { toTrustedHtml } from '../../../base/dom/trusted-texts';
import { TrustedMarkup } from '../../../base/net/response-bodies';

type ElementOrId = Element | string | null | undefined;
/**
 * Lists may contain lists, and missing elements are allowed in them.
 */
type ElementList = ElementOrId | readonly ElementList[];

/** An element with a number that identifies it. Other scripts of the page can read this number. */
interface NumberedElement extends Element {
  __zv_uid_key?: number;
}

export function elementUid(element: Element): number {
  // The number is assigned on first use and then stays the same. Cards are found again by ids that
  // contain it, so it must not change while the element is in use.
  return ((element as NumberedElement).__zv_uid_key ??= getNextDomId());
}

export function getElement(element: ElementOrId): HTMLElement | null {
  return (typeof element === 'string' ? document.getElementById(element) : (element ?? null)) as HTMLElement | null;
}

/** Returns the nearest element with the class: this one, or one at most `levels` above it. */
export function findAtOrAbove(element: unknown, className: string, levels = Infinity): HTMLElement | null {
  // Event targets such as the window or the document are no elements and give null.
  let current = element instanceof Element ? element : null;
  // The limit is inclusive: with `levels` 3, the element and three ancestors are tested, at levels
  // 0 to 3.
  for (let level = 0; current && level <= levels; level++) {
    if (current.classList.contains(className)) return current as HTMLElement;
    current = current.parentElement;
  }
  return null;
}

/**
 * Searches below `root`, not `root` itself, and returns the first match in document order.
 */
export function findInside(root: ParentNode | null | undefined, className: string): HTMLElement | null {
  return root?.querySelector<HTMLElement>(`.${className}`) ?? null;
}

/**
 * The array is a copy, so callers can remove the class from its elements while looping over it.
 */
export function listInside(root: ParentNode, className: string): HTMLElement[] {
  return Array.from(root.querySelectorAll<HTMLElement>(`.${className}`));
}

/** Whether `inner` is `outer` itself or inside it. */
export function isInside(inner: unknown, outer: ElementOrId): boolean {
  const element = typeof inner === 'string' ? getElement(inner) : inner;
  // `contains` is also true for the element itself. If either side is missing, the result is
  // false.
  return element instanceof Node && Boolean(getElement(outer)?.contains(element));
}

/**
 * Looks at the element's own marks only. An element in a hidden parent, or one hidden by a style
 * sheet, still counts as visible; a missing one doesn't.
 */
export function isElementVisible(elementOrId: ElementOrId): boolean {
  const element = getElement(elementOrId);
  return element !== null && element.style.display !== 'none' && !element.classList.contains('hid');
}

export function showElements(...elements: ElementList[]): void {
  setVisible(elements, true);
}

export function hideElements(...elements: ElementList[]): void {
  setVisible(elements, false);
}

function setVisible(elements: readonly ElementList[], visible: boolean): void {
  for (const item of elements) {
    if (Array.isArray(item)) {
      setVisible(item, visible);
      continue;
    }
    const element = getElement(item as ElementOrId);
    if (!element) continue;
    // An empty value removes the inline style, so the style sheet decides between block, flex and
    // other kinds of display.
    element.style.display = visible ? '' : 'none';
    element.classList.toggle('hid', !visible);
  }
}

export function removeData(element: Element, name: string): void {
  element.removeAttribute(`data-${name}`);
}

/** Replaces the element's content. Only `TrustedMarkup` is inserted as markup. Everything else becomes text. */
export function setElementContent(element: Element, content: unknown): void {
  // The string "<b>x</b>" therefore shows its tags as characters, and `null` becomes the word
  // "null".
  if (content instanceof TrustedMarkup) element.innerHTML = toTrustedHtml(content.html);
  else element.textContent = String(content);
}

/**
 * The handlers run before this returns. Bubbling is needed because the widgets listen on the
 * document.
 */
export function simulateClick(element: Element): void {
  element.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true, view: window }));
}

export function isRtl(element: Element): boolean {
  return getComputedStyle(element).direction === 'rtl';
}

/**
 * Null and elements without a `disabled` property count as enabled.
 */
export function isDisabled(element: Element | null): boolean {
  return Boolean((element as HTMLButtonElement | null)?.disabled);
}

/** Whether the keyboard can move the focus to the element. */
export function canTakeFocus(element: Element): element is HTMLElement {
  // A `tabindex` of -1 is rejected although scripts could focus such an element. The last
  // condition excludes elements without a box, such as those in a hidden parent.
  return (
    element.matches('a[href], button, input, select, textarea, [tabindex]') &&
    (element as HTMLElement).tabIndex >= 0 &&
    !isDisabled(element) &&
    element.getClientRects().length > 0
  );
}

/**
 * Takes the first match in document order, so a positive `tabindex` gives no precedence. `root`
 * itself isn't considered.
 */
export function findFocusable(root: Element): HTMLElement | undefined {
  return Array.from(root.querySelectorAll('*')).find(canTakeFocus);
}
