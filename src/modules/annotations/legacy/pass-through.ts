/** Passes a pointer event on to the annotation below this one. Used if this annotation doesn't react to the pointer. */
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
