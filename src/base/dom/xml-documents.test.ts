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
  const xml = '<url> https://a.example/?a=1<x>not this</x><![CDATA[&amp;b=2&#38;c=3]]> </url>';
  const element = parseXmlDocument(xml).documentElement;
  expect(getNodeText(element)).toBe('https://a.example/?a=1&amp;b=2&#38;c=3');
  expect(getNodeText(element, true)).toBe('https://a.example/?a=1&b=2&c=3');
  expect(getNodeText(null)).toBeUndefined();
});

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
