/*
 * Checks how the argument rules treat absent, empty, equal and unreadable values, and how aspect
 * ratios are parsed. The table pairs each field with one rule, and a helper hands the same value
 * to all rows, so a single expectation shows which fields change and which stay.
 */
import { expect, test } from 'vitest';
import { parseAspectRatio, parseEnumArg } from './argument-parsers';
import {
  type ArgumentTable,
  asGiven,
  flag,
  isOne,
  number,
  numberIfGiven,
  oneOf,
  readArguments,
  setIfGiven,
  storedEachPass,
  text,
} from './argument-table';

/**
 * The starting values differ from what a reset gives, so a kept field can be told from a reset
 * one: `isOne` turns true into false.
 */
class Target {
  flag = true;
  one = true;
  set = true;
  number = 7;
  numberIfGiven = 7;
  text = 'old';
  given = 'old';
  policy: 1 | 2 | 3 = 2;
  latency = 'LOW';
  stored: string | undefined = 'old';
}

const table: ArgumentTable<Target> = [
  ['flag', 'flag', flag],
  ['one', 'one', isOne],
  ['set', 'set', setIfGiven],
  ['number', 'number', number],
  ['numberIfGiven', 'numberIfGiven', numberIfGiven],
  ['text', 'text', text],
  ['given', 'given', asGiven],
  ['policy', 'policy', oneOf([1, 2, 3] as const)],
  ['latency', 'latency', oneOf(['UNKNOWN', 'LOW'], 'UNKNOWN')],
  ['stored', 'stored', storedEachPass],
];

function read(value: unknown): Target {
  const target = new Target();
  readArguments(target, Object.fromEntries(table.map(([argument]) => [argument, value])), table);
  return target;
}

test('absent arguments reset only the fields that are filled anew on every pass', () => {
  expect(read(null)).toEqual({ ...new Target(), one: false, stored: null });
});

// `policy` keeps 2, because '' equals none of its members and its rule has no fallback, while
// `latency` falls back to UNKNOWN.
test('an empty text is a value for some rules only', () => {
  const changed = { flag: false, one: false, number: 0, text: '', latency: 'UNKNOWN', stored: '' };
  expect(read('')).toEqual({ ...new Target(), ...changed });
});

test('texts and numbers count alike, and a member of a set keeps its own kind', () => {
  expect(read('1')).toMatchObject({ flag: true, one: true, set: true, number: 1, policy: 1 });
  expect(read(1)).toMatchObject({ flag: true, one: true, set: true, text: '1', policy: 1 });
  expect(parseEnumArg(2, '4', [1, 2, 3])).toBe(2);
});

// An object without a prototype can't be converted to text: `String` throws before the field is
// assigned.
test('a value that cannot be read leaves its field', () => {
  expect(read(Object.create(null)).text).toBe('old');
});

test.each([
  ['16:9', false, 16 / 9],
  ['16:0', false, Number.NaN],
  ['16/9', false, Number.NaN],
  ['fullwidth', false, Number.NaN],
  ['fullwidth', true, Number.POSITIVE_INFINITY],
  ['fullheight', true, 0],
])('aspect ratio %s (full sizes: %s)', (value, allowFullSize, ratio) => {
  // `toBe` compares with `Object.is`, so NaN matches NaN.
  expect(parseAspectRatio(value, allowFullSize)).toBe(ratio);
});
