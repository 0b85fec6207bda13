/** An annotation that does nothing itself leaves the pointer to the one that it covers. */
export function passToAnnotationBelow({ style }: HTMLElement, event: MouseEvent): void {
  const { display } = style;
  style.display = 'none';
  try {
    const below = document.elementFromPoint(event.clientX, event.clientY);
    if (below?.closest('.annotation')) below.dispatchEvent(new MouseEvent(event.type, event));
  } finally {
    style.display = display;
  }
}
