import { MAX_SHOWN_LENGTH } from '../../../base/dom/html-text';
import { toTrustedHtml } from '../../../base/dom/trusted-texts';
import { toWebUrl } from '../../../base/net/safe-urls';
import { MAX_AD_FRAMES, MAX_AD_PICTURES } from '../../../base/values/list-limits';
import { hasOwn } from '../../../base/values/own-properties';
import { sanitizeTemplateMediaUrl, sanitizeTemplateUrl } from './templates';

/** The only elements of an ad server's markup that stay. All others are removed, with their content. */
const allowedElements = new Set(
  (
    'a abbr address article aside b bdi bdo big blockquote br caption center cite code col colgroup dd del div dl dt em ' +
    'figcaption figure font footer h1 h2 h3 h4 h5 h6 header hr i iframe img ins li main mark nav ol p pre q s section ' +
    'small span strike strong sub sup table tbody td tfoot th thead time tr tt u ul wbr'
  ).split(' '),
);

/**
 * The only attributes that stay. `id`, `name` and `class` aren't among them, so that an ad's elements can't be mistaken
 * for parts of the page.
 */
const allowedAttributes = (
  'align alt aria-hidden aria-label bgcolor border cellpadding cellspacing color colspan dir face frameborder height hspace ' +
  'lang marginheight marginwidth noshade nowrap role rowspan scrolling size span start title type valign vspace width'
).split(' ');

const addressAttributes: Readonly<Record<string, readonly [name: string, sanitize: (url: string) => string]>> = {
  a: ['href', sanitizeTemplateUrl],
  iframe: ['src', (url) => toWebUrl(sanitizeTemplateUrl(url))],
  img: ['src', sanitizeTemplateMediaUrl],
};

/** Markup is cut off after this many tags: browsers take half a minute to parse a hundred thousand nested ones. */
const MAX_TAGS = 5000;
/** Markup with a longer text isn't shown at all. White space counts as text. */
const MAX_TEXT_LENGTH = 10 * MAX_SHOWN_LENGTH;
/** Tags with more words are cut off: browsers take seconds for an element with a hundred thousand attributes. */
const MAX_TAG_WORDS = 20_000;
/** Elements that are nested deeper are left out: browsers crash on a few hundred inline blocks within each other. */
const MAX_DEPTH = 100;
/** A cell of a table covers at most this many rows and columns. Browsers create each of them, even if it is empty. */
const MAX_SPAN = 30;
/** Longer styles are left out: browsers crash on a long list of pictures. A picture's data counts as a few words. */
const MAX_STYLE_WORDS = 1000;
/** Finds texts in quotes. If a text is an address, the match begins with "url(". */
const quotedTexts = /(url\([ \t\n\r\f]*)?("[^"\n\r\f]*"|'[^'\n\r\f]*')/gi;
/** Number of functions, such as "blur()", in the filters of all elements together. Nested filters take long to draw. */
const MAX_FILTERS = 10;
/** Styles that ads can do without, and whose layout can take minutes: a high column cut into narrow ones, for instance. */
const COSTLY_STYLES = ['animation', 'columns', 'shape-outside', 'transform-style'];

/** Makes an ad server's markup safe for the player's document. Keeps texts, links, pictures and frames. */
export function cleanMarkup(markup: string): DocumentFragment {
  const tags = markup.split('<', MAX_TAGS).map(shortenTag);
  // `DOMParser` creates a document without a window: no script runs there, and no picture loads.
  const { body } = new DOMParser().parseFromString(toTrustedHtml(tags.join('<')), 'text/html');
  // Must come first, because a picture loads as soon as it is copied.
  removeAllAfter(MAX_AD_PICTURES, 'img', body);
  removeAllAfter(MAX_AD_FRAMES, 'iframe', body);
  const clean = document.createDocumentFragment();
  copyChildren(body, clean, 0);
  removeCostlyStyles(clean);
  return clean.textContent!.length > MAX_TEXT_LENGTH ? document.createDocumentFragment() : clean;
}

/** Cuts off a tag with too many attributes. Their values don't count, if they are quoted. */
function shortenTag(tag: string): string {
  const names = tag.replace(/"[^"]*"|'[^']*'/g, ' ');
  return countWords(names, MAX_TAG_WORDS) < MAX_TAG_WORDS ? tag : `${tag.slice(0, MAX_TAG_WORDS)}>`;
}

/** Counts up to `limit`. */
const countWords = (text: string, limit: number) => text.split(/[\s"':,(]+/, limit).length;

/**
 * Removes the quoted addresses from a style, because they may contain whole pictures. Returns the same style if its
 * quotes could mislead, as those in a comment: a list of pictures might seem to be an address.
 */
function shortenAddresses(style: string): string {
  // Removes escaped characters: an escaped quote doesn't end a text.
  const text = style.replace(/\\[\s\S]/g, '\\');
  const rest = text.replace(quotedTexts, (_, url = '(') => url);
  const isMisleading = /["'\\]|\/\*|url\([^)]*\(/i.test(rest);
  return isMisleading ? style : text.replace(quotedTexts, (quoted, url) => url ?? quoted);
}

function removeAllAfter(count: number, selector: string, parent: Element): void {
  for (const element of Array.from(parent.querySelectorAll(selector)).slice(count)) element.remove();
}

/** Removes styles that can keep the browser busy. */
function removeCostlyStyles(clean: DocumentFragment): void {
  let filters = 0;
  for (const { style } of Array.from(clean.querySelectorAll<HTMLElement>('[style]'))) {
    for (const name of COSTLY_STYLES) style.removeProperty(name);
    for (const name of ['filter', 'backdrop-filter']) {
      filters += style.getPropertyValue(name).match(/(^|\) )[a-z-]+\(/g)?.length ?? 0;
      if (filters > MAX_FILTERS) style.removeProperty(name);
    }
  }
}

function copyChildren(source: Node, target: Node, depth: number): void {
  if (depth >= MAX_DEPTH) return;
  for (const child of Array.from(source.childNodes)) {
    if (child instanceof Text) target.appendChild(document.createTextNode(child.data));
    else if (child instanceof HTMLElement && allowedElements.has(child.localName)) copyElement(child, target, depth);
  }
}

function copyElement(source: HTMLElement, target: Node, depth: number): void {
  const { localName } = source;
  const copy = document.createElement(localName);
  // Looks up only the allowed names: if an element has thousands of attributes, browsers take seconds to list them.
  for (const name of allowedAttributes) {
    const value = source.getAttribute(name);
    if (value !== null) copy.setAttribute(name, name.endsWith('span') ? limitSpan(value) : value);
  }
  const style = shortenAddresses(source.getAttribute('style') ?? '');
  const isShortStyle = countWords(style, MAX_STYLE_WORDS) < MAX_STYLE_WORDS;
  if (isShortStyle && source.style.length > 0) copy.style.cssText = source.style.cssText;
  // Removes positions such as "fixed", because the element could cover the player.
  if (!/^(absolute|relative|static)$/.test(copy.style.position)) copy.style.removeProperty('position');
  if (hasOwn(addressAttributes, localName)) {
    const [name, sanitize] = addressAttributes[localName];
    const url = source.getAttribute(name);
    if (url !== null) copy.setAttribute(name, sanitize(url.trim()));
  }
  if (localName === 'a') Object.assign(copy, { target: '_blank', rel: 'noopener' });
  copyChildren(source, copy, depth + 1);
  target.appendChild(copy);
}

const limitSpan = (text: string) => String(Math.min(Number.parseInt(text, 10), MAX_SPAN));
