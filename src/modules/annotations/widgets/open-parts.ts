import { findAtOrAbove } from './element-functions';

export const MENU_CLASS = 'zv-uix-menu';
export const MENU_CONTENT_CLASS = 'zv-uix-menu-content';

/** What is open in the page. The behaviours write it, so that they needn't know each other. */
export const openParts = {
  /** The open menu that lies in no other one, and its content, which may have moved to the end of the page. */
  rootMenu: null as HTMLElement | null,
  rootContent: null as HTMLElement | null,
  buttonMenus: null as { closeActiveButtonMenu(): void } | null,
  cards: new Set<{ closeCurrentCard(): void }>(),
};

/** The menu that an element belongs to, also when its content has moved. */
export function menuOf(element: unknown): HTMLElement | null {
  const menu = findAtOrAbove(element, MENU_CLASS);
  if (menu) return menu;
  const content = findAtOrAbove(element, MENU_CONTENT_CLASS);
  return content && content === openParts.rootContent ? openParts.rootMenu : null;
}

export function closeOpenCards(): void {
  for (const cards of [...openParts.cards]) cards.closeCurrentCard();
}
