import { decodeCharacterReferences } from '../../../base/dom/xml-documents';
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

/** White space in XML. Unlike "\\s", it contains nothing that a name may contain: then, matching would take minutes. */
const SPACE = '[ \\t\\r\\n]';
const NAME = '[:a-zA-Z_\\u0080-\\uffff][-.:\\w\\u0080-\\uffff]*';
/** Matches "<b>", "</b>", "<br/>" and `<font color="#fff">`: a slash, the name, the attributes, and a slash. */
const TAG = /* @__PURE__ */ new RegExp(
  `<(/?)(${NAME})((?:${SPACE}+${NAME}${SPACE}*=${SPACE}*(?:"[^"<]*"|'[^'<]*'))*)${SPACE}*(/?)>`,
);
/** Matches what isn't allowed between tags. */
const BROKEN_TEXT = /<|&(?!(?:amp|lt|gt|quot|apos|#\d+|#x[\da-fA-F]+);)/;
const COLOR = /\scolor\s*=\s*["'](.*?)["']/;

/**
 * Splits a text at its inline markup. If the markup isn't well-formed, the text stays as it is. The browser's XML parser
 * isn't used, because starting it for each of a file's texts takes seconds.
 */
function splitMarkup(text: string): StyledText[] {
  const plain = text ? [{ text, penStyle: null }] : [];
  if (!/[<&]/.test(text)) return plain;
  const texts: StyledText[] = [];
  const openTags: { name: string; penStyle: CaptionPenStyle | null }[] = [{ name: '', penStyle: null }];
  const pieces = text.split(TAG);
  for (let i = 0; i < pieces.length; i += 5) {
    const [words, slash, name, attributes, endSlash] = pieces.slice(i, i + 5);
    const { name: openName, penStyle } = openTags[openTags.length - 1];
    if (BROKEN_TEXT.test(words)) return plain;
    if (words) texts.push({ text: decodeCharacterReferences(words), penStyle });
    if (slash) {
      if (name !== openName || attributes || endSlash) return plain;
      openTags.pop();
    } else if (name && !endSlash) {
      const style = getMarkupStyle(name, attributes);
      openTags.push({ name, penStyle: style ? { ...penStyle, ...style } : penStyle });
    }
  }
  return openTags.length === 1 ? texts : plain;
}

function getMarkupStyle(name: string, attributes: string): CaptionPenStyle | undefined {
  const color = name === 'font' && readColor(COLOR.exec(attributes)?.[1] ?? null);
  return color ? { color } : TAG_STYLES.get(name);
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
