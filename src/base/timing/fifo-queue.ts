/**
 * A queue: the oldest item is removed first. New items go into one list. The other list is reversed, so that removing
 * the oldest item is fast.
 */
export class FifoQueue<Item> {
  private incoming: Item[] = [];
  private outgoing: Item[] = [];

  enqueueItem(item: Item): void {
    this.incoming.push(item);
  }

  dequeueItem(): Item | undefined {
    this.turnOver();
    return this.outgoing.pop();
  }

  peekItem(): Item | undefined {
    this.turnOver();
    return this.outgoing[this.outgoing.length - 1];
  }

  count(): number {
    return this.incoming.length + this.outgoing.length;
  }

  isEmpty(): boolean {
    return this.count() === 0;
  }

  clear(): void {
    this.incoming = [];
    this.outgoing = [];
  }

  contains(item: Item): boolean {
    return this.outgoing.includes(item) || this.incoming.includes(item);
  }

  /** Removes the oldest occurrence of the item. Returns whether there was one. */
  remove(item: Item): boolean {
    const index = this.outgoing.lastIndexOf(item);
    if (index >= 0) {
      this.outgoing.splice(index, 1);
      return true;
    }
    const incomingIndex = this.incoming.indexOf(item);
    if (incomingIndex >= 0) this.incoming.splice(incomingIndex, 1);
    return incomingIndex >= 0;
  }

  /** Returns all items, oldest first. */
  getItems(): Item[] {
    return this.outgoing.slice().reverse().concat(this.incoming);
  }

  private turnOver(): void {
    if (this.outgoing.length) return;
    this.outgoing = this.incoming.reverse();
    this.incoming = [];
  }
}
