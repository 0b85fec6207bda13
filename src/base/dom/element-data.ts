import { adoptPageGlobal } from '../page/page-globals';

export function setDataAttribute(element: Element | null | undefined, name: string, value: unknown): void {
  element?.setAttribute(`data-${name}`, String(value));
}

export function getDataAttribute(element: Element | null | undefined, name: string): string | undefined {
  return element?.getAttribute(`data-${name}`) ?? undefined;
}

/** Returns the next number for generated element ids, from 1 on. All scripts of the page count together. */
export function getNextDomId(): number {
  const getNextId = adoptPageGlobal('zvDomDomGetNextId', () => {
    let lastId = 0;
    return () => ++lastId;
  });
  return getNextId();
}
