import { expect, test } from 'vitest';
import {
  addElementClass,
  addElementClasses,
  hasElementClass,
  removeElementClasses,
  swapElementClass,
  toggleElementClass,
} from './element-classes';

test.each(['with', 'without'])('class names are changed %s a class list', (kind) => {
  const element = document.createElement('div');
  if (kind === 'without') Object.defineProperty(element, 'classList', { value: undefined });
  element.className = 'a b';
  addElementClass(element, 'b');
  addElementClasses(element, ['b', 'c']);
  expect(element.className).toBe('a b c');
  swapElementClass(element, 'missing', 'd');
  expect([toggleElementClass(element, 'd'), toggleElementClass(element, 'd')]).toEqual([true, false]);
  removeElementClasses(element, ['a', 'c']);
  expect(element.className).toBe('b');
  expect(hasElementClass(element, 'a')).toBe(false);
});
