export const FLASH_MIME_TYPE = 'application/x-shockwave-flash';

/** Always false in current browsers. */
export function hasFlashPlugin(): boolean {
  const types: { [type: string]: MimeType | undefined } = Object(navigator.mimeTypes);
  return Boolean(types[FLASH_MIME_TYPE]?.enabledPlugin);
}
