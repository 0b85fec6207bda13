import { MAX_SHOWN_LENGTH } from '../../../base/dom/html-text';
import { toTrustedHtml } from '../../../base/dom/trusted-texts';
import { toWebUrl } from '../../../base/net/safe-urls';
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

/** Makes an ad server's markup safe for the player's document. Keeps texts, links, pictures and frames. */
export function cleanMarkup(markup: string): DocumentFragment {
  const text = markup.split('<', MAX_TAGS).join('<');
  // `DOMParser` creates a document without a window: no script runs there, and no picture loads.
  const { body } = new DOMParser().parseFromString(toTrustedHtml(text), 'text/html');
  const clean = document.createDocumentFragment();
  copyChildren(body, clean);
  return clean.textContent!.length > MAX_TEXT_LENGTH ? document.createDocumentFragment() : clean;
}

function copyChildren(source: Node, target: Node): void {
  for (const child of Array.from(source.childNodes)) {
    if (child instanceof Text) target.appendChild(document.createTextNode(child.data));
    else if (child instanceof HTMLElement && allowedElements.has(child.localName)) copyElement(child, target);
  }
}

function copyElement(source: HTMLElement, target: Node): void {
  const { localName } = source;
  const copy = document.createElement(localName);
  // Looks up only the allowed names: if an element has thousands of attributes, browsers take seconds to list them.
  for (const name of allowedAttributes) {
    const value = source.getAttribute(name);
    if (value !== null) copy.setAttribute(name, value);
  }
  if (source.style.length > 0) copy.style.cssText = source.style.cssText;
  // Removes positions such as "fixed", because the element could cover the player.
  if (!/^(absolute|relative|static)$/.test(copy.style.position)) copy.style.removeProperty('position');
  if (hasOwn(addressAttributes, localName)) {
    const [name, sanitize] = addressAttributes[localName];
    const url = source.getAttribute(name);
    if (url !== null) copy.setAttribute(name, sanitize(url.trim()));
  }
  if (localName === 'a') Object.assign(copy, { target: '_blank', rel: 'noopener' });
  copyChildren(source, copy);
  target.appendChild(copy);
}
