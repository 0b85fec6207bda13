/** A callback of `forEachIterable` can throw this to end the loop. */
export const STOP_ITERATION = /* @__PURE__ */ new Error('StopIteration');

type Walkable<Item> = ArrayLike<Item> | Iterable<Item> | Iterator<Item>;

/**
 * Calls back for each element. The arguments are (element, index, list) for lists, and (element, undefined, iterator)
 * for anything else. Only for modules outside this repository.
 */
export function forEachIterable<Item>(
  iterable: Walkable<Item>,
  callback: (element: Item, index: number | undefined, source: Walkable<Item>) => void,
  context?: unknown,
): void {
  try {
    if ('length' in iterable) {
      for (let i = 0; i < iterable.length; i++) callback.call(context, iterable[i], i, iterable);
      return;
    }
    const iterator = Symbol.iterator in iterable ? iterable[Symbol.iterator]() : iterable;
    for (let step = iterator.next(); !step.done; step = iterator.next()) {
      callback.call(context, step.value, undefined, iterator);
    }
  } catch (error) {
    if (error !== STOP_ITERATION) throw error;
  }
}
