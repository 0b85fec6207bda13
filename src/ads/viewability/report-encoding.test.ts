/*
 * Pins which values vanish, which leave a bare key, and how priorities order the text.
 */
import { expect, test } from 'vitest';
import { encodeReport, ParamList } from './report-encoding';

test('fields are joined as they are', () => {
  expect(encodeReport({ a: true, b: false, c: '', d: 5, e: [], f: [1, 2], g: undefined })).toBe('a&c&d=5&e&f=1,2');
  // `a` has priority 2, so it moves behind both zeros.
  expect(new ParamList().add('a', 1, 2).add('b', 2).add('c', 3).encode()).toBe('b=2&c=3&a=1');
});
