interface HeapNode<Value> {
  priority: number;
  value: Value;
}

/** A queue whose values are removed by priority, the smallest number first. Implemented as a binary heap. */
export class PriorityQueue<Value> {
  private readonly nodes: HeapNode<Value>[] = [];

  /** `source` is another queue to copy, or an object whose keys are the values' priorities. */
  constructor(source?: PriorityQueue<Value> | Record<number, Value>) {
    if (source instanceof PriorityQueue) this.nodes = source.nodes.slice();
    else if (source) for (const key of Object.keys(source)) this.insert(Number(key), source[Number(key)]);
  }

  insert(priority: number, value: Value): void {
    const node = { priority, value };
    let index = this.nodes.length;
    while (index > 0) {
      const parent = (index - 1) >> 1;
      if (this.nodes[parent].priority <= priority) break;
      this.nodes[index] = this.nodes[parent];
      index = parent;
    }
    this.nodes[index] = node;
  }

  remove(): Value | undefined {
    const [root] = this.nodes;
    const last = this.nodes.pop();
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
      if (child + 1 < nodes.length && nodes[child + 1].priority < nodes[child].priority) child++;
      if (nodes[child].priority >= node.priority) break;
      nodes[index] = nodes[child];
      index = child;
    }
    nodes[index] = node;
  }
}
