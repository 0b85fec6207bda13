import { adoptPageGlobal } from '../page/page-globals';

const datasetKeys: Record<string, string> = {};

/** "video-id" is read and written as the dataset entry "videoId". */
function toDatasetKey(name: string): string {
  return (datasetKeys[name] ??= name.replace(/-([a-z])/g, (_, letter: string) => letter.toUpperCase()));
}

export function setDataAttribute(element: Element | null | undefined, name: string, value: unknown): void {
  if (!element) return;
  const { dataset } = element as HTMLElement;
  if (dataset) dataset[toDatasetKey(name)] = String(value);
  else element.setAttribute(`data-${name}`, String(value));
}

export function getDataAttribute(element: Element | null | undefined, name: string): string | undefined {
  if (!element) return undefined;
  const { dataset } = element as HTMLElement;
  return dataset ? dataset[toDatasetKey(name)] : (element.getAttribute(`data-${name}`) ?? undefined);
}

/** The next number for generated element ids; one count for all scripts of the page, the first is 1. */
export function getNextDomId(): number {
  const getNextId = adoptPageGlobal('zvDomDomGetNextId', () => {
    let lastId = 0;
    return () => ++lastId;
  });
  return getNextId();
}
