import { toTrustedHtml } from './trusted-texts';

/**
 * For each character reference, such as "amp" in "&amp;", its character. Some servers escape texts twice, so references
 * are left after parsing.
 */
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
  return document.implementation.createDocument(namespace, rootName ?? '', null);
}

/** Browsers look through all namespaces for each element. Real documents have up to about ten. */
const MAX_NAMESPACES = 100;

/**
 * Parses XML. If the text is no XML, returns the document by which the browser describes the error. Does the same for a
 * text that declares entities or default attributes, of which a few kilobytes can stand for gigabytes, or too many
 * namespaces.
 */
export function parseXmlDocument(source: string): XMLDocument {
  // Many servers write a blank line before "<?xml", which browsers take for an error.
  const text = source.trim();
  const isCostly = declaresRepeatedText(text) || new Set(text.match(/\bxmlns:[^\s=]+/g)).size > MAX_NAMESPACES;
  return new DOMParser().parseFromString(toTrustedHtml(isCostly ? '' : text), 'application/xml');
}

/** Parses XML. Returns null if the text is none, where `parseXmlDocument` returns the description of the error. */
export function parseValidXml(text: string): XMLDocument | null {
  const document = parseXmlDocument(text);
  // After an error, some browsers also return what came before it: a text that was cut short would look complete.
  return document.getElementsByTagName('parsererror').length ? null : document;
}

function declaresRepeatedText(text: string): boolean {
  // Skips comments, instructions and quoted texts, which may contain anything. Stops at the first declaration, or at
  // the root element: no declarations follow it.
  const pieces =
    /<!--[\s\S]*?(?:-->|$)|<\?[\s\S]*?(?:\?>|$)|(<!ENTITY|<!ATTLIST[^<>"']*["'])|"[^"]*"?|'[^']*'?|(<[^!?])/g;
  for (let piece = pieces.exec(text); piece; piece = pieces.exec(text)) {
    const [, declaration, rootStart] = piece;
    if (declaration || rootStart) return !!declaration;
  }
  return false;
}

export function serializeXml(node: Node): string {
  return new XMLSerializer().serializeToString(node);
}

/** Copies the element into a new document, as its root. The children are moved there, so `element` becomes empty. */
export function copyElementToNewDocument(element: Element): XMLDocument {
  const copy = createXmlDocument();
  const root = copy.appendChild(copy.importNode(element));
  while (element.firstChild) root.appendChild(element.firstChild);
  return copy;
}

/**
 * Returns the element's own text, trimmed, without the text of its children. With `decode`, also replaces references
 * such as "&amp;".
 */
export function getNodeText(element: Element | null | undefined, decode = false): string | undefined {
  if (!element) return undefined;
  const text = Array.from(element.childNodes)
    .filter((node) => node.nodeType === Node.TEXT_NODE || node.nodeType === Node.CDATA_SECTION_NODE)
    .map((node) => node.nodeValue)
    .join('')
    .trim();
  return decode ? decodeCharacterReferences(text) : text;
}

/** Replaces references such as "&amp;" and "&#39;" by their characters. Unknown ones stay. */
export function decodeCharacterReferences(text: string): string {
  return text.replace(/&(?:#(\d+)|#x([\da-f]+)|(\w+));/gi, (reference, decimal, hexadecimal, name) => {
    if (name) return CHARACTER_REFERENCES.get(name) ?? reference;
    const code = decimal ? Number(decimal) : Number.parseInt(hexadecimal, 16);
    return code <= 0x10ffff ? String.fromCodePoint(code) : reference;
  });
}
