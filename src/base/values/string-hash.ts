/** Returns a whole number from 0 to 4,294,967,295. The service's other pages compute the same one. */
export function hashString(text: string): number {
  let hash = 0;
  for (let i = 0; i < text.length; i++) hash = (31 * hash + text.charCodeAt(i)) >>> 0;
  return hash;
}
