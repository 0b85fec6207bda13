import { getNodeText } from '../../base/dom/xml-documents';
import { sanitizeUrl } from '../../base/net/safe-urls';
import { type Annotation, type AnnotationLink, toRecord, toText } from './annotation';

/** Null for an element without id or type. Throws when its data are no JSON. */
export function parseAnnotation(element: Element): Annotation | null {
  const id = element.getAttribute('id');
  const type = element.getAttribute('type');
  if (!id || !type) return null;
  return {
    id,
    type,
    style: element.getAttribute('style') ?? '',
    data: toRecord(JSON.parse(getNodeText(findChildren(element, 'data')[0]) || '{}')),
    logData: element.getAttribute('log_data') ?? '',
    itct: element.getAttribute('itct') ?? '',
    actions: findChildren(element, 'action').map((action) => ({
      type: action.getAttribute('type') ?? '',
      link: parseLinkElement(findChildren(action, 'url')[0]),
    })),
  };
}

function findChildren(element: Element, name: string): Element[] {
  return Array.from(element.childNodes).filter((node): node is Element => node.nodeName === name);
}

function parseLinkElement(element: Element | undefined): AnnotationLink | null {
  if (!element) return null;
  const get = (name: string) => element.getAttribute(name);
  return parseAnnotationLink(get('value'), get('target'), get('pause_on_navigation'));
}

/** Null without an address. */
export function parseAnnotationLink(value: unknown, target: unknown, pause: unknown): AnnotationLink | null {
  const url = toText(value);
  if (!url) return null;
  return {
    value: sanitizeUrl(url),
    target: target === 'new' ? 'new' : 'current',
    pauseOnNavigation: toText(pause) !== 'false',
  };
}
