/*
 * Adds a stylesheet through the page's own loader, or else as a link, unless an element already
 * has the id made from its address.
 */
import { getPageLibrary, hashAddress, prepareFile } from './loaded-files';
import { insertStylesheetLink } from './page-files';

export function getStylesheetId(url: string): string {
  return `css-${hashAddress(url)}`;
}

export function loadStylesheet(url: string): void {
  // "cssbin/debug-www-player-2x.css" gives "www-player"; without a match, the name is empty.
  const name = /cssbin\/(?:debug-)?([\w-]+?)(?:-2x|-web|-rtl|-zvf|.css)/.exec(url)?.[1] ?? '';
  const library = getPageLibrary();
  if (library) library.style.load(url, name);
  else loadStylesheetOnce(url);
}

export function loadStylesheetOnce(url: string): void {
  const id = getStylesheetId(url);
  if (!document.getElementById(id)) insertStylesheetLink(url, (link) => prepareFile(link, id));
}
