import { estimateTextDirection, TextDirectionContext } from '../../base/dom/text-direction';

/** Characters of a title, a message or a label. Real ones have up to about a hundred, and a hundred may show at once. */
const MAX_LABEL_LENGTH = 500;

/**
 * Makes an element for a text that isn't the player's own. In a template, such a text could be taken for a binding. Only
 * the first `maxLength` characters are shown.
 */
export function makeTextElement(
  tag: string,
  className: string,
  text: string,
  maxLength = MAX_LABEL_LENGTH,
): { element: HTMLElement } {
  const element = document.createElement(tag);
  if (className) element.className = className;
  element.textContent = text.slice(0, maxLength);
  element.dir = estimateTextDirection(new TextDirectionContext(), text);
  return { element };
}
