import type { UiTemplate } from './ui-component';

export interface LinkOptions {
  /** If true, the link opens in a new tab or window. */
  newWindow?: boolean;
}

/**
 * Splits a message at the link, whose text stands between $BEGIN_LINK and $END_LINK. If the message has no such marks,
 * `before` is the whole text.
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

/** Returns a message with its link as children for a template. */
export function makeLinkedText(message: string, url: string, options?: LinkOptions): (UiTemplate | string)[] {
  const { before, linkText, after } = splitLinkedText(message);
  return [before, linkText && makeLinkTemplate(linkText, url, options), after].filter((piece) => piece !== '');
}
