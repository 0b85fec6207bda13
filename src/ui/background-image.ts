/** The value of a `background-image`. Quoted and escaped, so that an address from outside can't end it. */
export function toBackgroundImage(url: string | null | undefined): string {
  return url ? `url("${url.replace(/["\\\n\r\f]/g, encodeURIComponent)}")` : '';
}

export function setBackgroundImage(element: HTMLElement, url: string | null | undefined): void {
  element.style.backgroundImage = toBackgroundImage(url);
}

/** A `style` attribute for templates. */
export function makeBackgroundStyle(url: string | null | undefined): string {
  return url ? `background-image: ${toBackgroundImage(url)}` : '';
}
