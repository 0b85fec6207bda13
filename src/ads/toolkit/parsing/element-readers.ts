import { hasOwn } from '../../../base/values/own-properties';
import { adErrors, createAdLoadError } from '../core/ad-errors';

/** Functions that read an element, by its name. `null` means that the element is allowed, but not used. */
export type ElementReaders<Target> = Readonly<Record<string, ((element: Element, target: Target) => void) | null>>;

/** Reads the children of an element into the target. */
export function readChildren<Target>(
  parent: Element,
  target: Target,
  readers: ElementReaders<Target>,
  onUnknown?: (element: Element) => void,
): void {
  for (const child of Array.from(parent.children)) {
    if (hasOwn(readers, child.tagName)) readers[child.tagName]?.(child, target);
    else onUnknown?.(child);
  }
}

/** Throws an error about this unknown element, which makes the whole response invalid. */
export function refuseElement(element: Element): never {
  throw createAdLoadError(adErrors.unknownNode, undefined, element.parentElement?.tagName, element.tagName);
}

export function refuseDuplicate(element: Element): never {
  throw createAdLoadError(adErrors.duplicateNode, undefined, element.parentElement?.tagName, element.tagName);
}

export function getChildrenNamed(parent: Element | undefined, name: string): Element[] {
  return Array.from(parent?.children ?? []).filter(({ tagName }) => tagName === name);
}

/** Returns the last child with this name. For elements that should occur only once. */
export function getLastChildNamed(parent: Element | undefined, name: string): Element | undefined {
  return getChildrenNamed(parent, name).pop();
}

export function getLowerCaseAttribute(element: Element, name: string): string | null {
  return element.getAttribute(name)?.toLowerCase() ?? null;
}
