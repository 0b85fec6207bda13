import { UiElement } from '../../../ui/ui-component';

/**
 * Makes an element that the Tab key reaches, for a part of an annotation that reacts to clicks. Enter fires a click on
 * it, which bubbles to that part. The mouse never meets this element: under a resting pointer, anything that can take
 * the focus would keep the controls visible.
 */
export function makeKeyTarget(label: string, href?: string): UiElement {
  return new UiElement({
    tag: href ? 'a' : 'button',
    class: 'annotation-key-target',
    attributes: { 'aria-label': label, href: href ?? null },
  });
}
