/*
 * Checks how XML is parsed, copied, read and written, and how the direction of a text is
 * estimated. The tables of cases go through one test body each, with the expected result as the
 * last column. The XML cases depend on where a declaration stands: the same entity text is refused
 * inside a document type, but accepted within a comment, an instruction or character data.
 */
import { expect, test } from 'vitest';
import { estimateTextDirection, TextDirectionContext } from './text-direction';
import {
  copyElementToNewDocument,
  createXmlDocument,
  getNodeText,
  parseXmlDocument,
  serializeXml,
} from './xml-documents';

test('a copied element becomes a root with its attributes and takes the children along', () => {
  const source = parseXmlDocument('<ads><ad id="1">text<url/></ad></ads>').documentElement;
  const copy = copyElementToNewDocument(source.firstElementChild!);
  expect(serializeXml(copy)).toBe('<ad id="1">text<url/></ad>');
  expect(source.firstElementChild!.hasChildNodes()).toBe(false);
  expect(() => createXmlDocument('', 'urn:ads')).toThrow("Can't create document with namespace and no root tag");
});

test('an element’s text is its own text and character data', () => {
  // The parser leaves references in a CDATA section as they are, so this text still holds "&amp;"
  // and "&#38;" after parsing. Only the call with `decode` turns both into "&". The spaces at the
  // two ends come from different nodes, and are trimmed after the nodes are joined.
  const xml = '<url> https://a.example/?a=1<x>not this</x><![CDATA[&amp;b=2&#38;c=3]]> </url>';
  const element = parseXmlDocument(xml).documentElement;
  expect(getNodeText(element)).toBe('https://a.example/?a=1&amp;b=2&#38;c=3');
  expect(getNodeText(element, true)).toBe('https://a.example/?a=1&b=2&c=3');
  expect(getNodeText(null)).toBeUndefined();
});

const attack = '<!ENTITY e "text">';

// In the second case, the scan must take the quoted "<!--" as one piece, or it would skip the
// entity as part of a comment. In the third, the apostrophe in "don't" must not open a quoted
// text. The 300 different namespace prefixes exceed the limit of 100.
test.each([
  [
    'an entity',
    `<?xml version="1.0" encoding="UTF-16"?>\n<!DOCTYPE\ta\n[ <!ELEMENT a ANY>${attack}]><a>&e;</a>`,
    false,
  ],
  [
    'an entity after quotes that look like a comment',
    `<!DOCTYPE a SYSTEM "<!--" [${attack}]><a>&e;<!-- --></a>`,
    false,
  ],
  ['an entity after a comment with quotes', `<!--don't--><!DOCTYPE a [<!--"-->${attack}]><a>&e;</a>`, false],
  ['a default attribute', "<!DOCTYPE a [<!ATTLIST b c CDATA #IMPLIED d CDATA 'text'>]><a><b/></a>", false],
  ['hundreds of namespaces', `<a ${Array.from({ length: 300 }, (_, i) => `xmlns:n${i}="u"`).join(' ')}/>`, false],
  [
    'other declarations',
    '<!DOCTYPE a PUBLIC "-//A" "a.dtd" [<!ELEMENT a ANY><!ATTLIST a b CDATA #IMPLIED>]><a/>',
    true,
  ],
  ['a comment about entities', `<!--\n${attack}--><!DOCTYPE a [<!--${attack}--><?b ${attack}?>]><a/>`, true],
  ['a blank line before it', '\r\n<?xml version="1.0"?><a/>', true],
  ['a text about entities', `\ufeff<a>don't<![CDATA[${attack}]]></a>`, true],
])('XML with %s', (_what, xml, isRead) => {
  const document = parseXmlDocument(xml);
  // Both values must agree: a text that is read has the root "a" and no error element, and a
  // refused one has another root and an error element.
  expect([document.documentElement.tagName === 'a', !document.querySelector('parsererror')]).toEqual([isRead, isRead]);
});

// A text without letters takes its direction from the context, so the same digits give "ltr" for
// null and "rtl" for true. A mostly Latin text stays "ltr" even in a right-to-left context.
test.each([
  ['Hello world', null, 'ltr'],
  ['שלום עולם', null, 'rtl'],
  ['שלום לכולם, this', null, 'rtl'],
  ['The word שלום in a longer sentence', true, 'ltr'],
  ['2024 – 12:30', null, 'ltr'],
  ['2024 – 12:30', true, 'rtl'],
])('the direction of "%s" in a context %s is %s', (text, rightToLeft, direction) => {
  expect(estimateTextDirection(new TextDirectionContext(rightToLeft), text)).toBe(direction);
});
