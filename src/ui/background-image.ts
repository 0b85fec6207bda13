/** Returns a value for `background-image`. The address is escaped, so that it can't add other styles. */
export function toBackgroundImage(url: string | null | undefined): string {
  return url ? `url("${url.replace(/["\\\n\r\f]/g, encodeURIComponent)}")` : '';
}

export function setBackgroundImage(element: HTMLElement, url: string | null | undefined): void {
  element.style.backgroundImage = toBackgroundImage(url);
}

/** Returns the text of a `style` attribute with this background image, for use in templates. */
export function makeBackgroundStyle(url: string | null | undefined): string {
  return url ? `background-image: ${toBackgroundImage(url)}` : '';
}
