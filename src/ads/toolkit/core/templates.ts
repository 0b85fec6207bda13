import { isRightToLeftText } from '../../../base/dom/text-direction';
import { UiComponent, type UiTemplate, type UiValue } from '../../../ui/ui-component';

/** Stands in for an address that an ad server mustn't lead to. */
export const INERT_AD_URL = 'about:invalid#zvInert';

/** Neither a scheme nor, spelled as a character reference, its colon. */
const RELATIVE = '[^&:/?#]*(?:[/?#]|$)';
const LINK = /* @__PURE__ */ new RegExp(`^(?:https?:|mailto:|${RELATIVE})`, 'i');
const PICTURE = /* @__PURE__ */ new RegExp(
  `^(?:https?:|blob:|data:image/[a-z\\d+]+;base64,[a-z\\d+/]+=*$|${RELATIVE})`,
  'i',
);
const PARENT_FOLDER = /^[^?#]*\/(?:\.|%2e){2}(?:[/?#]|$)/i;

/** What could end an address in markup or in a style, and its full-width twins. */
const UNSAFE_CHARACTERS =
  /[\0- "'()<>\\{}\x7f\x85\xa0\u2028\u2029\uff01\uff03\uff04\uff06-\uff0c\uff0f\uff1a\uff1b\uff1d\uff1f\uff20\uff3b\uff3d]/g;

/** For links to pages. */
export function sanitizeTemplateUrl(url: string): string {
  return LINK.test(url) && !PARENT_FOLDER.test(url) ? normalizeUrl(url) : INERT_AD_URL;
}

/** For pictures and the like. */
export function sanitizeTemplateMediaUrl(url: string): string {
  return PICTURE.test(url) ? normalizeUrl(url) : INERT_AD_URL;
}

function normalizeUrl(url: string): string {
  return url.replace(UNSAFE_CHARACTERS, (character) =>
    encodeURIComponent(character).replace(/['()]/, (kept) => `%${kept.charCodeAt(0).toString(16)}`),
  );
}

/** Attributes for an element among left-to-right ones. */
export function buildDirAttribute(text: string): { dir?: 'rtl' } {
  return isRightToLeftText(text) ? { dir: 'rtl' } : {};
}

/** Texts of ad servers come as data: in the template itself, "{{name}}" would be a binding. */
export function renderTemplateToElement(
  template: UiTemplate,
  data: Readonly<Record<string, UiValue>> = {},
): HTMLElement {
  const component = new UiComponent(template);
  component.update(data);
  return component.element;
}
