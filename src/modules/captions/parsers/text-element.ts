import { parseXmlDocument } from '../../../base/dom/xml-documents';
import { type CaptionPenStyle, CaptionTextCue } from '../windows/caption-cues';
import { readColor, readDecimal, readInteger, readSeconds } from './attributes';

interface StyledText {
  text: string;
  penStyle: CaptionPenStyle | null;
}

export const TAG_STYLES: ReadonlyMap<string, CaptionPenStyle> = /* @__PURE__ */ new Map([
  ['b', { bold: true }],
  ['i', { italic: true }],
  ['u', { underline: true }],
]);

/** Splits a text at its inline markup. If the markup isn't well-formed, the text stays as it is. */
function splitMarkup(text: string): StyledText[] {
  const plain = text ? [{ text, penStyle: null }] : [];
  if (!/[<&]/.test(text)) return plain;
  const root = readXml(`<html>${text}</html>`);
  if (!root) return plain;
  const texts: StyledText[] = [];
  collectTexts(root, {}, texts);
  return texts;
}

/** Returns the root element, or undefined if the text isn't well-formed XML: browsers then return an error document. */
export function readXml(text: string): Element | undefined {
  const document = parseXmlDocument(text);
  return document.getElementsByTagName('parsererror').length ? undefined : document.documentElement;
}

function collectTexts(element: Element, outer: CaptionPenStyle, texts: StyledText[]): void {
  const style = { ...outer, ...getMarkupStyle(element) };
  const penStyle = Object.keys(style).length ? style : null;
  for (const child of Array.from(element.childNodes)) {
    if (child instanceof Element) collectTexts(child, style, texts);
    else if (child instanceof Text) texts.push({ text: child.data, penStyle });
  }
}

function getMarkupStyle(element: Element): CaptionPenStyle | undefined {
  const color = element.tagName === 'font' && readColor(element.getAttribute('color'));
  return color ? { color } : TAG_STYLES.get(element.tagName);
}

/** Reads a timed text of format 1 or 2. Its first piece starts a new line, unless the element has `append`. */
export function readTextElement(element: Element, defaultWindowId: string): CaptionTextCue[] {
  const start = readInteger(element.getAttribute('t')) ?? readSeconds(element.getAttribute('start')) ?? 0;
  const duration = readDecimal(element.getAttribute('d')) ?? readSeconds(element.getAttribute('dur')) ?? 0;
  const windowId = element.getAttribute('w') || defaultWindowId;
  const append = Boolean(element.getAttribute('append'));
  return splitMarkup(element.textContent ?? '').map(
    ({ text, penStyle }, i) =>
      new CaptionTextCue(start, duration, append ? 6 : 5, windowId, text, append || i > 0, penStyle),
  );
}
