import { UiElement } from '../../ui/ui-component';

/**
 * A hidden text field from which the browser can copy. Host pages rarely allow a frame to write to the clipboard
 * directly.
 */
export class ClipboardArea extends UiElement {
  constructor() {
    // Read-only, so that phones don't show their keyboard.
    super({ tag: 'textarea', class: 'zvp-html5-clipboard', attributes: { readonly: '', tabindex: '-1' } });
  }

  /**
   * Copies the text. Returns false if that failed: browsers allow it only while they handle the viewer's click or key
   * press.
   */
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

/** Creates the hidden text field. Returns null if the browser doesn't support copying. */
export function createClipboardArea(): ClipboardArea | null {
  return document.queryCommandSupported?.('copy') ? new ClipboardArea() : null;
}
