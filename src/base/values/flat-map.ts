/** `Array.prototype.flatMap` is younger than many of the web views that we run in. */
export function flatMap<Item, Result>(
  items: readonly Item[],
  getResults: (item: Item) => Result | readonly Result[],
): Result[] {
  return ([] as Result[]).concat(...items.map(getResults));
}
