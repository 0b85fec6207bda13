export const FLASH_MIME_TYPE = 'application/x-shockwave-flash';

/** Whether the browser has the Flash plug-in. Current browsers never have it. */
export function hasFlashPlugin(): boolean {
  const types: { [type: string]: MimeType | undefined } = Object(navigator.mimeTypes);
  return Boolean(types[FLASH_MIME_TYPE]?.enabledPlugin);
}
