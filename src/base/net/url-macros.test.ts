/*
 * Checks which macros `fillUrlMacros` replaces, how it encodes values and when it stops.
 */
import { expect, test } from 'vitest';
import { fillUrlMacros } from './url-macros';

test.each([
  [0, '/p?x=0'],
  ['', '/p?x='],
  ['a, b&c', '/p?x=a,%20b%26c'],
  [' ', '/p?x=[X]'],
  [null, '/p?x=[X]'],
  // Half of a surrogate pair can't be encoded, so the macro stays.
  ['\ud800', '/p?x=[X]'],
])('%j in the place of a macro', (value, expected) => {
  expect(fillUrlMacros('/p?x=[X]', { X: value })).toBe(expected);
});

test('an address takes no more values than a server accepts', () => {
  const value = 'a'.repeat(40_000);
  // The second X raises the sum to 80,000, above 65,536; Y stays too, despite its single
  // character.
  expect(fillUrlMacros('/[X][X][Y]', { X: value, Y: 1 })).toBe(`/${value}[X][Y]`);
});

test('only the given names are macros', () => {
  // Every object inherits `constructor`, so a plain lookup would find a value.
  expect(fillUrlMacros('/[constructor]', {})).toBe('/[constructor]');
});
