import { estimateTextDirection, TextDirectionContext } from '../../base/dom/text-direction';

/** An element whose text comes from outside. In a template such a text could pass for a binding. */
export function makeTextElement(tag: string, className: string, text: string): { element: HTMLElement } {
  const element = document.createElement(tag);
  if (className) element.className = className;
  element.textContent = text;
  element.dir = estimateTextDirection(new TextDirectionContext(), text);
  return { element };
}
