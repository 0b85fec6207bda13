import { expect, test } from 'vitest';
import {
  addElementClass,
  addElementClasses,
  hasElementClass,
  removeElementClasses,
  swapElementClass,
  toggleElementClass,
} from './element-classes';

test('class names are added, swapped, toggled and removed', () => {
  const element = document.createElement('div');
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
