/** Whether the record itself has the key. `Object.hasOwn` is younger than many of the web views that we run in. */
export function hasOwn(record: object, key: string): boolean {
  // biome-ignore lint/suspicious/noPrototypeBuiltins: the newer form is missing there.
  return Object.prototype.hasOwnProperty.call(record, key);
}
