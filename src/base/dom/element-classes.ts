export function getElementClasses(element: Element): ArrayLike<string> {
  return element.classList;
}

export function hasElementClass(element: Element, name: string): boolean {
  return element.classList.contains(name);
}

export function addElementClass(element: Element, name: string): void {
  element.classList.add(name);
}

export function addElementClasses(element: Element, names: readonly string[]): void {
  element.classList.add(...names);
}

export function removeElementClass(element: Element, name: string): void {
  element.classList.remove(name);
}

export function removeElementClasses(element: Element, names: readonly string[]): void {
  element.classList.remove(...names);
}

export function setElementClass(element: Element, name: string, present: boolean): void {
  if (present) addElementClass(element, name);
  else removeElementClass(element, name);
}

/** Replaces the class `oldName` with `newName`. An element without `oldName` stays unchanged. */
export function swapElementClass(element: Element, oldName: string, newName: string): void {
  if (!hasElementClass(element, oldName)) return;
  removeElementClass(element, oldName);
  addElementClass(element, newName);
}

/** Adds the class, or removes it if the element has it. Returns whether the element has the class now. */
export function toggleElementClass(element: Element, name: string): boolean {
  return element.classList.toggle(name);
}
