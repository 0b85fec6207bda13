import { isRightToLeftText } from '../../../base/dom/text-direction';
import { UiComponent, type UiTemplate, type UiValue } from '../../../ui/ui-component';

/** Links and pictures get this address if their own isn't allowed in an ad. */
export const INERT_AD_URL = 'about:invalid#zvInert';

/**
 * Matches a relative address. Refuses "&" before the first "/", because "&colon;" could stand for the ":" of a scheme.
 */
const RELATIVE = '[^&:/?#]*(?:[/?#]|$)';
const LINK = /* @__PURE__ */ new RegExp(`^(?:https?:|mailto:|${RELATIVE})`, 'i');
const PICTURE = /* @__PURE__ */ new RegExp(
  `^(?:https?:|blob:|data:image/[a-z\\d+]+;base64,[a-z\\d+/]+=*$|${RELATIVE})`,
  'i',
);
const PARENT_FOLDER = /^[^?#]*\/(?:\.|%2e){2}(?:[/?#]|$)/i;

/**
 * These characters are escaped, because they could end an address in markup or in a style. Some are full-width forms.
 */
const UNSAFE_CHARACTERS =
  /[\0- "'()<>\\{}\x7f\x85\xa0\u2028\u2029\uff01\uff03\uff04\uff06-\uff0c\uff0f\uff1a\uff1b\uff1d\uff1f\uff20\uff3b\uff3d]/g;

/** Returns the address with special characters escaped, or `INERT_AD_URL` if ads must not link to it. */
export function sanitizeTemplateUrl(url: string): string {
  return LINK.test(url) && !PARENT_FOLDER.test(url) ? normalizeUrl(url) : INERT_AD_URL;
}

/** Returns the picture's address with special characters escaped, or `INERT_AD_URL` if ads must not load it. */
export function sanitizeTemplateMediaUrl(url: string): string {
  return PICTURE.test(url) ? normalizeUrl(url) : INERT_AD_URL;
}

function normalizeUrl(url: string): string {
  return url.replace(UNSAFE_CHARACTERS, (character) =>
    encodeURIComponent(character).replace(/['()]/, (kept) => `%${kept.charCodeAt(0).toString(16)}`),
  );
}

/** Returns a `dir` attribute if the text is written from right to left. */
export function buildDirAttribute(text: string): { dir?: 'rtl' } {
  return isRightToLeftText(text) ? { dir: 'rtl' } : {};
}

/** Creates an element from a template. Pass texts of ad servers as `data`: a "{{name}}" in the template is replaced. */
export function renderTemplateToElement(
  template: UiTemplate,
  data: Readonly<Record<string, UiValue>> = {},
): HTMLElement {
  const component = new UiComponent(template);
  component.update(data);
  return component.element;
}
