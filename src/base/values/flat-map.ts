/** Replaces `Array.prototype.flatMap`, which old web views don't have. */
export function flatMap<Item, Result>(
  items: readonly Item[],
  getResults: (item: Item) => Result | readonly Result[],
): Result[] {
  return ([] as Result[]).concat(...items.map(getResults));
}
