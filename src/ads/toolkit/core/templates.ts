import { isRightToLeftText } from '../../../base/dom/text-direction';
import { UiComponent, type UiTemplate, type UiValue } from '../../../ui/ui-component';

/** Replaces addresses to which an ad must not link. */
export const INERT_AD_URL = 'about:invalid#zvInert';

/** A relative address. It has no "&" before the first "/", because "&colon;" could stand for the ":" of a scheme. */
const RELATIVE = '[^&:/?#]*(?:[/?#]|$)';
const LINK = /* @__PURE__ */ new RegExp(`^(?:https?:|mailto:|${RELATIVE})`, 'i');
const PICTURE = /* @__PURE__ */ new RegExp(
  `^(?:https?:|blob:|data:image/[a-z\\d+]+;base64,[a-z\\d+/]+=*$|${RELATIVE})`,
  'i',
);
const PARENT_FOLDER = /^[^?#]*\/(?:\.|%2e){2}(?:[/?#]|$)/i;

/** Characters that could end an address in markup or in a style, also in their full-width forms. */
const UNSAFE_CHARACTERS =
  /[\0- "'()<>\\{}\x7f\x85\xa0\u2028\u2029\uff01\uff03\uff04\uff06-\uff0c\uff0f\uff1a\uff1b\uff1d\uff1f\uff20\uff3b\uff3d]/g;

/** Makes the address of a link safe. */
export function sanitizeTemplateUrl(url: string): string {
  return LINK.test(url) && !PARENT_FOLDER.test(url) ? normalizeUrl(url) : INERT_AD_URL;
}

/** Makes the address of a picture safe. */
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

/** Texts of ad servers belong into `data`: in the template, a "{{name}}" in them would be a binding. */
export function renderTemplateToElement(
  template: UiTemplate,
  data: Readonly<Record<string, UiValue>> = {},
): HTMLElement {
  const component = new UiComponent(template);
  component.update(data);
  return component.element;
}
