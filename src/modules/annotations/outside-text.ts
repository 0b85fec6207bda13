import { MAX_SHOWN_LENGTH } from '../../base/dom/html-text';
import { estimateTextDirection, TextDirectionContext } from '../../base/dom/text-direction';

/** Makes an element for a text that isn't the player's own. In a template, such a text could be taken for a binding. */
export function makeTextElement(tag: string, className: string, text: string): { element: HTMLElement } {
  const element = document.createElement(tag);
  if (className) element.className = className;
  element.textContent = text.slice(0, MAX_SHOWN_LENGTH);
  element.dir = estimateTextDirection(new TextDirectionContext(), text);
  return { element };
}
