/**
 * Of a text that an outsider has written, only this many characters are shown. Browsers take half a minute to lay out
 * some longer ones, such as Hebrew words with a hundred thousand brackets.
 */
export const MAX_SHOWN_LENGTH = 5000;

const entities: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
  '\0': '&#0;',
};

/** Escapes a text for HTML, between tags or in a quoted attribute. */
export function escapeHtml(text: string): string {
  return text.replace(/[&<>"'\0]/g, (character) => entities[character]);
}
