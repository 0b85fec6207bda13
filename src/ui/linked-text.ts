import type { UiTemplate } from './ui-component';

export interface LinkOptions {
  /** Opens the link in a new tab or window. */
  newWindow?: boolean;
}

/**
 * Splits a message at the link that it marks with $BEGIN_LINK and $END_LINK. Without marks, `before` is the whole text.
 */
export function splitLinkedText(message: string): { before: string; linkText: string; after: string } {
  const [before, linkText = '', ...after] = message.split(/\$(?:BEGIN|END)_LINK/);
  return { before, linkText, after: after.join('') };
}

export function makeLinkTemplate(text: string, url: string, { newWindow }: LinkOptions = {}): UiTemplate {
  return {
    tag: 'a',
    attributes: { href: url, ...(newWindow && { target: '_blank', rel: 'noopener' }) },
    text,
  };
}

/** Returns a message and the link in it, as children for a template. */
export function makeLinkedText(message: string, url: string, options?: LinkOptions): (UiTemplate | string)[] {
  const { before, linkText, after } = splitLinkedText(message);
  return [before, linkText && makeLinkTemplate(linkText, url, options), after].filter((piece) => piece !== '');
}
