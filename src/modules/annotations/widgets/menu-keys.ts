import { isElementVisible } from './element-functions';

export const KEYS = { tab: 9, enter: 13, escape: 27, space: 32, left: 37, up: 38, right: 39, down: 40 };

/**
 * The items that arrow keys move through: the cells of a table, or those of a list, which is a table with one column.
 */
export interface MenuItems {
  items: HTMLElement[];
  columns: number;
}

export function listMenuItems(menu: HTMLElement): MenuItems | null {
  const found = menu.matches('ul, table') ? menu : menu.querySelector<HTMLElement>('ul, table');
  if (!found) return null;
  if (found instanceof HTMLTableElement) {
    const items = Array.from(found.querySelectorAll('td'));
    return { items, columns: found.querySelector('tr')?.querySelectorAll('td').length ?? 0 };
  }
  return { items: Array.from(menu.querySelectorAll('li')).filter(isElementVisible), columns: 1 };
}

/** Returns the item that an arrow key leads to. Without a current item, that is the first or the last one. */
export function findNextItem(
  { items, columns }: MenuItems,
  current: HTMLElement | null,
  keyCode: number,
): HTMLElement | undefined {
  const index = current ? items.indexOf(current) : -1;
  return items[getNextIndex(index, items.length, columns, keyCode)];
}

/**
 * Returns the index of the next item, or an invalid one if there is none. After the last cell of a row or column comes
 * its first.
 */
function getNextIndex(index: number, count: number, columns: number, keyCode: number): number {
  const column = index % columns;
  const isTable = columns > 1;
  if (keyCode === KEYS.up) {
    if (index < 0) return count - columns;
    return index < columns ? index + count - columns : index - columns;
  }
  if (keyCode === KEYS.down) {
    if (index < 0) return 0;
    return index >= count - columns ? index + columns - count : index + columns;
  }
  if (keyCode === KEYS.left && isTable) {
    if (index < 0) return 0;
    return column === 0 ? index + columns - 1 : index - 1;
  }
  if (keyCode === KEYS.right && isTable && index >= 0) return column === columns - 1 ? index + 1 - columns : index + 1;
  return -1;
}
