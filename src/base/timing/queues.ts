/** First in, first out, without shifting items: one list is filled, the other, reversed, is emptied from its end. */
export class FifoQueue<Item> {
  private incoming: Item[] = [];
  /**
   * Its items are all older than those in `incoming`, and its last item is the oldest.
   */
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

  /** Removes the oldest occurrence. */
  remove(item: Item): boolean {
    // The list is reversed, so the last match is the oldest one.
    const index = this.outgoing.lastIndexOf(item);
    if (index >= 0) {
      this.outgoing.splice(index, 1);
      return true;
    }
    const incomingIndex = this.incoming.indexOf(item);
    if (incomingIndex >= 0) this.incoming.splice(incomingIndex, 1);
    return incomingIndex >= 0;
  }

  /** All items, oldest first. */
  getItems(): Item[] {
    // Copies first, because `reverse` would change the queue's own list.
    return this.outgoing.slice().reverse().concat(this.incoming);
  }

  private turnOver(): void {
    // Refilling earlier would put newer items ahead of older ones. After 1, 2 and 3 are added, the
    // refill gives [3, 2, 1], and `pop` returns 1.
    if (this.outgoing.length) return;
    // `reverse` works in place and returns the same array, so `incoming` needs a new one.
    this.outgoing = this.incoming.reverse();
    this.incoming = [];
  }
}

interface HeapNode<Value> {
  priority: number;
  value: Value;
}

/** Gives its values back by priority, the smallest first. A binary heap. */
export class PriorityQueue<Value> {
  /**
   * No node has a smaller priority than its parent, so the first node has the smallest. The
   * children of index i are at 2i + 1 and 2i + 2.
   */
  private readonly nodes: HeapNode<Value>[] = [];

  /** Starts with another queue's values, or with a record of values by priority. */
  constructor(source?: PriorityQueue<Value> | Record<number, Value>) {
    // A copy of the array is enough, because nodes are not changed after they are created.
    if (source instanceof PriorityQueue) this.nodes = source.nodes.slice();
    else if (source) for (const key of Object.keys(source)) this.insert(Number(key), source[Number(key)]);
  }

  insert(priority: number, value: Value): void {
    const node = { priority, value };
    let index = this.nodes.length;
    while (index > 0) {
      const parent = (index - 1) >> 1;
      // Moves larger parents down until the new node fits. A node at index 4 is compared with
      // index 1, then with index 0.
      if (this.nodes[parent].priority <= priority) break;
      this.nodes[index] = this.nodes[parent];
      index = parent;
    }
    this.nodes[index] = node;
  }

  remove(): Value | undefined {
    const [root] = this.nodes;
    const last = this.nodes.pop();
    // If the root was the only node, `pop` has already emptied the heap, and sinking it would put
    // it back.
    if (last && last !== root) this.sinkFromRoot(last);
    return root?.value;
  }

  isEmpty(): boolean {
    return this.nodes.length === 0;
  }

  private sinkFromRoot(node: HeapNode<Value>): void {
    const { nodes } = this;
    let index = 0;
    for (let child = 1; child < nodes.length; child = 2 * index + 1) {
      // Takes the smaller child, since it may move up and become the other one's parent.
      if (child + 1 < nodes.length && nodes[child + 1].priority < nodes[child].priority) child++;
      if (nodes[child].priority >= node.priority) break;
      nodes[index] = nodes[child];
      index = child;
    }
    nodes[index] = node;
  }
}
