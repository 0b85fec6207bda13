/** A whole number from 0 to 4,294,967,295, the same on all pages of the service. */
export function hashString(text: string): number {
  let hash = 0;
  for (let i = 0; i < text.length; i++) hash = (31 * hash + text.charCodeAt(i)) >>> 0;
  return hash;
}
