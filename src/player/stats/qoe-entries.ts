import { encodeReportValue } from '../../base/net/encode-report-value';

/** Characters. Longer parts of a report are sent in the request's body instead of its address. */
const MAX_ADDRESS_PIECE = 100;

/** Collects the entries of one quality report as texts, by key. */
export class QoeEntries {
  private readonly lists = new Map<string, string[]>();

  /** Adds an event with its time in seconds and its values. */
  recordQoeEvent(time: number, key: string, values: readonly (string | number)[]): void {
    this.add(key, [time.toFixed(3), ...values].join(':'));
  }

  add(key: string, entry: string): void {
    const list = this.lists.get(key);
    if (list) list.push(entry);
    else this.lists.set(key, [entry]);
  }

  /** Replaces all entries of the key with this one. */
  set(key: string, entry: string): void {
    this.lists.set(key, [entry]);
  }

  isEmpty(): boolean {
    return this.lists.size === 0;
  }

  clear(): void {
    this.lists.clear();
  }

  /** Returns the number of characters in all keys and entries. */
  getSize(): number {
    let size = 0;
    this.lists.forEach((list, key) => {
      size = list.reduce((sum, entry) => sum + entry.length, size + key.length);
    });
    return size;
  }

  /** Returns the entries as query texts: short lists for the address, long ones for the body. */
  format(): { query: string; body: string } {
    let query = '';
    let body = '';
    this.lists.forEach((list, key) => {
      const piece = `&${key}=${encodeReportValue(list.join(','))}`;
      if (piece.length > MAX_ADDRESS_PIECE) body += piece;
      else query += piece;
    });
    return { query, body };
  }
}
