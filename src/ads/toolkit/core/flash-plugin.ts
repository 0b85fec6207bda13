export const FLASH_MIME_TYPE = 'application/x-shockwave-flash';

/** Browsers of today have none. */
export function hasFlashPlugin(): boolean {
  const types: { [type: string]: MimeType | undefined } = Object(navigator.mimeTypes);
  return Boolean(types[FLASH_MIME_TYPE]?.enabledPlugin);
}
