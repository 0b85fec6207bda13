/** Class names of elements, also of those without a class list (markup of some older web views). */

export function getElementClasses(element: Element): ArrayLike<string> {
  if (element.classList) return element.classList;
  return getClassText(element).match(/\S+/g) ?? [];
}

export function hasElementClass(element: Element, name: string): boolean {
  if (element.classList) return element.classList.contains(name);
  return Array.from(getElementClasses(element)).indexOf(name) >= 0;
}

export function addElementClass(element: Element, name: string): void {
  if (element.classList) {
    element.classList.add(name);
  } else if (!hasElementClass(element, name)) {
    const text = getClassText(element);
    element.setAttribute('class', text ? `${text} ${name}` : name);
  }
}

export function addElementClasses(element: Element, names: readonly string[]): void {
  if (element.classList) {
    for (const name of names) element.classList.add(name);
  } else {
    setClasses(element, [...new Set([...Array.from(getElementClasses(element)), ...names])]);
  }
}

export function removeElementClass(element: Element, name: string): void {
  if (element.classList) element.classList.remove(name);
  else if (hasElementClass(element, name)) removeElementClasses(element, [name]);
}

export function removeElementClasses(element: Element, names: readonly string[]): void {
  if (element.classList) {
    for (const name of names) element.classList.remove(name);
  } else {
    setClasses(
      element,
      Array.from(getElementClasses(element)).filter((name) => names.indexOf(name) < 0),
    );
  }
}

export function setElementClass(element: Element, name: string, present: boolean): void {
  if (present) addElementClass(element, name);
  else removeElementClass(element, name);
}

/** Puts `newName` in the place of `oldName`; an element without the old one stays as it is. */
export function swapElementClass(element: Element, oldName: string, newName: string): void {
  if (!hasElementClass(element, oldName)) return;
  removeElementClass(element, oldName);
  addElementClass(element, newName);
}

/** Answers whether the element has the class now. */
export function toggleElementClass(element: Element, name: string): boolean {
  const present = !hasElementClass(element, name);
  setElementClass(element, name, present);
  return present;
}

function getClassText(element: Element): string {
  const text = element.getAttribute('class');
  return typeof text === 'string' ? text : '';
}

function setClasses(element: Element, names: readonly string[]): void {
  element.setAttribute('class', names.join(' '));
}
