/*
 * Checks window sizes in a real frame, and the search for foreign parent windows on plain objects
 * that imitate windows.
 */
import { expect, test } from 'vitest';
import { getWindowSize, isFramedByOthers } from './page-measures';

test.each([
  ['with', '<!DOCTYPE html>'],
  ['without', ''],
])('a window shows only a part of a long page %s a doctype', (_, doctype) => {
  const frame = document.body.appendChild(document.createElement('iframe'));
  frame.style.cssText = 'width: 300px; height: 200px; border: 0';
  // Writing the page through the parser lets the doctype, or its absence, decide `compatMode`, and
  // with it whether the root element or the body is measured.
  const page = frame.contentDocument!;
  page.open();
  page.write(`${doctype}<body style="height: 3000px">`);
  page.close();
  expect(getWindowSize(false, frame.contentWindow!).height).toBe(200);
  frame.remove();
});

test('a frame of another site hides where the frames inside it lie, even below a page of the own site', () => {
  const frame = (parent: object | undefined, isReadable = true) => {
    const target = {
      get document() {
        if (!isReadable) throw new Error('Blocked a frame');
        return document;
      },
    };
    // A window without a parent is its own parent, which is what ends the loop in
    // `isFramedByOthers`.
    return Object.assign(target, { parent: parent ?? target }) as unknown as Window;
  };
  const top = frame(undefined);
  expect([top, frame(frame(top)), frame(frame(top, false))].map((own) => isFramedByOthers(own))).toEqual([
    false,
    false,
    true,
  ]);
});
