import { hasOwn } from '../../../base/values/own-properties';
import { adErrors, createAdLoadError } from '../core/ad-errors';

/** By element name. Without a reader, the element is known but of no use here. */
export type ElementReaders<Target> = Readonly<Record<string, ((element: Element, target: Target) => void) | null>>;

/** Fills the target from an element's children. */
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

/** For elements in which an unknown child spoils the whole answer. */
export function refuseElement(element: Element): never {
  throw createAdLoadError(adErrors.unknownNode, undefined, element.parentElement?.tagName, element.tagName);
}

export function refuseDuplicate(element: Element): never {
  throw createAdLoadError(adErrors.duplicateNode, undefined, element.parentElement?.tagName, element.tagName);
}

export function getChildrenNamed(parent: Element | undefined, name: string): Element[] {
  return Array.from(parent?.children ?? []).filter(({ tagName }) => tagName === name);
}

/** Where one is enough, a later one replaces those before it. */
export function getLastChildNamed(parent: Element | undefined, name: string): Element | undefined {
  return getChildrenNamed(parent, name).pop();
}

export function getLowerCaseAttribute(element: Element, name: string): string | null {
  return element.getAttribute(name)?.toLowerCase() ?? null;
}
