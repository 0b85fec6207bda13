/**
 * Of a text from outside: more than anybody reads at once. Browsers take minutes to lay out hundreds of thousands of characters
 * if they are, for instance, Hebrew words and brackets.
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
