import { pageWindow } from '../page/page-globals';
import { isInternetExplorer } from '../page/platform-tests';

/** The XML documents of Internet Explorer, as far as they are used here. */
interface MsXmlDocument extends XMLDocument {
  createNode(type: number, name: string, namespace: string): Node;
  loadXML(text: string): boolean;
  setProperty(name: string, value: unknown): void;
  resolveExternals: boolean;
  validateOnParse: boolean;
}

/** Character references that texts in XML answers carry a second time. */
const CHARACTER_REFERENCES: ReadonlyMap<string, string> = /* @__PURE__ */ new Map([
  ['amp', '&'],
  ['lt', '<'],
  ['gt', '>'],
  ['quot', '"'],
  ['apos', "'"],
  ['nbsp', '\xa0'],
]);

export function createXmlDocument(rootName?: string, namespace = ''): XMLDocument {
  if (namespace && !rootName) throw new Error("Can't create document with namespace and no root tag");
  if (document.implementation?.createDocument) {
    return document.implementation.createDocument(namespace, rootName ?? '', null);
  }
  if (!hasMsXmlSupport()) throw new Error('Your browser does not support creating new documents');
  const created = createMsXmlDocument();
  if (rootName) created.appendChild(created.createNode(Node.ELEMENT_NODE, rootName, namespace));
  return created;
}

/** A text that is no XML gives the parser's own error document. */
export function parseXmlDocument(text: string): XMLDocument {
  if (typeof DOMParser !== 'undefined') return new DOMParser().parseFromString(text, 'application/xml');
  if (!hasMsXmlSupport()) throw new Error('Your browser does not support loading xml documents');
  const parsed = createMsXmlDocument();
  parsed.loadXML(text);
  return parsed;
}

export function serializeXml(node: Node): string {
  const legacyText = (node as Node & { xml?: string }).xml;
  if (legacyText) return legacyText;
  if (typeof XMLSerializer !== 'undefined') return new XMLSerializer().serializeToString(node);
  throw new Error('Your browser does not support serializing XML documents');
}

export function hasMsXmlSupport(): boolean {
  return isInternetExplorer() && typeof pageWindow.ActiveXObject === 'function';
}

export function createMsXmlDocument(): MsXmlDocument {
  const created: MsXmlDocument = new pageWindow.ActiveXObject('MSXML2.DOMDocument');
  created.resolveExternals = false;
  created.validateOnParse = false;
  try {
    created.setProperty('ProhibitDTD', true);
    created.setProperty('MaxXMLSize', 2048);
    created.setProperty('MaxElementDepth', 256);
  } catch {
    // Older parsers know none of these limits.
  }
  return created;
}

/** The element as the root of a document of its own. Its children move there: `element` is left empty. */
export function copyElementToNewDocument(element: Element): XMLDocument {
  const copy = createXmlDocument(element.tagName, element.namespaceURI ?? '');
  const root = copy.documentElement;
  for (const { name, value } of Array.from(element.attributes)) root.setAttribute(name, value);
  while (element.firstChild) root.appendChild(element.firstChild);
  return copy;
}

/** The element's own text without that of its children, trimmed; on demand with its character references decoded. */
export function getNodeText(element: Element | null | undefined, decode = false): string | undefined {
  if (!element) return undefined;
  const text = Array.from(element.childNodes)
    .filter((node) => node.nodeType === Node.TEXT_NODE || node.nodeType === Node.CDATA_SECTION_NODE)
    .map((node) => node.nodeValue)
    .join('')
    .trim();
  return decode ? decodeCharacterReferences(text) : text;
}

function decodeCharacterReferences(text: string): string {
  return text.replace(/&(?:#(\d+)|#x([\da-f]+)|(\w+));/gi, (reference, decimal, hexadecimal, name) => {
    if (name) return CHARACTER_REFERENCES.get(name) ?? reference;
    const code = decimal ? Number(decimal) : Number.parseInt(hexadecimal, 16);
    return code <= 0x10ffff ? String.fromCodePoint(code) : reference;
  });
}
