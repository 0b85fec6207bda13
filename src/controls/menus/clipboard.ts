import { UiElement } from '../../ui/ui-component';

/** A hidden field, through which texts reach the clipboard: embedding pages rarely let a frame write there itself. */
export class ClipboardArea extends UiElement {
  constructor() {
    // Nobody can write into it, so phones bring no keyboard.
    super({ tag: 'textarea', class: 'zvp-html5-clipboard', attributes: { readonly: '', tabindex: '-1' } });
  }

  /** Answers whether it worked. The browser allows it only while it handles the viewer's click or key. */
  copy(text: string): boolean {
    const area = this.element as HTMLTextAreaElement;
    area.value = text;
    area.focus();
    area.setSelectionRange(0, text.length);
    try {
      return document.execCommand('copy');
    } catch {
      return false;
    }
  }
}

/** Null where the browser says beforehand that it won't copy. */
export function createClipboardArea(): ClipboardArea | null {
  return document.queryCommandSupported?.('copy') ? new ClipboardArea() : null;
}
