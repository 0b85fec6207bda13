/*
 * Checks which item an arrow key leads to in lists and tables built in the DOM, including the wrap
 * at the edges and a short last row.
 */
import { expect, test } from 'vitest';
import { findNextItem, KEYS, listMenuItems } from './menu-keys';

const { left, up, right, down } = KEYS;

// A move is the start index, the key and the expected index, where -1 means no item.
test.each([
  {
    columns: 1,
    count: 5,
    moves: [
      [4, down, 0],
      [0, up, 4],
      [2, down, 3],
      [2, left, -1],
      [-1, down, 0],
      [-1, up, 4],
    ],
  },
  {
    columns: 3,
    count: 9,
    moves: [
      [2, right, 0],
      [3, left, 5],
      [1, up, 7],
      [7, down, 1],
      [4, right, 5],
    ],
  },
  // The last row has only one cell.
  {
    columns: 3,
    count: 7,
    moves: [
      [6, right, -1],
      [6, left, -1],
      [5, right, 3],
      [3, down, 6],
    ],
  },
])('arrow keys lead around $count items in $columns columns', ({ columns, count, moves }) => {
  const menu = document.createElement('div');
  const cells = Array.from({ length: count }, (_, i) => (columns === 1 ? '<li>' : `${i % columns ? '' : '<tr>'}<td>`));
  menu.innerHTML = columns === 1 ? `<ul>${cells.join('')}</ul>` : `<table>${cells.join('')}</table>`;
  const items = listMenuItems(menu)!;
  // An index outside the items gives `undefined`, for which `indexOf` returns -1, as the table
  // expects.
  const reached = moves.map(([from, key]) => items.items.indexOf(findNextItem(items, items.items[from], key)!));
  expect(reached).toEqual(moves.map(([, , to]) => to));
});
