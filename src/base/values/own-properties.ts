/** Whether the object itself has the key. Replaces `Object.hasOwn`, which old web views don't have. */
export function hasOwn(record: object, key: string): boolean {
  // biome-ignore lint/suspicious/noPrototypeBuiltins: old web views don't have `Object.hasOwn`.
  return Object.prototype.hasOwnProperty.call(record, key);
}
