/*
 * Follows a parent and a child through rendering, removal and disposal. The steps build on each
 * other, so their order matters.
 */
import { expect, test } from 'vitest';
import { DomComponent } from './dom-component';

test('components enter and leave the document with their children', () => {
  const parent = new DomComponent();
  const child = new DomComponent();
  expect([parent.getId(), child.getId()]).toEqual([':0', ':1']);
  parent.createDom();
  parent.addChild(child);
  // The child gets its place in the parent's element but doesn't enter the document yet, as its
  // parent hasn't. `parent.render()` then enters both.
  child.render(parent.getElement());
  parent.render();
  expect(() => child.render()).toThrow('Component already rendered');
  expect(parent.removeChild(':1', true)).toBe(child);
  expect(parent.getElement()!.childElementCount).toBe(0);
  expect(() => parent.removeChild(child)).toThrow('Child is not in parent component');
  // Removal cleared the child's document state but kept its element, so it can be rendered again,
  // now directly into the body.
  child.render();
  parent.dispose();
  expect(document.querySelectorAll('body > div')).toHaveLength(1);
  child.dispose();
});
