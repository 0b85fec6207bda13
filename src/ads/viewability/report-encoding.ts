/** A flat record of what is told. Fields without a value are left out. */
export type ReportRecord = Record<string, unknown>;

interface Param {
  readonly key: string;
  readonly value: unknown;
  readonly priority: number;
}

/** Parameters in the order of their priority, the lowest first; equal ones stay as they came. */
export class ParamList {
  private readonly params: Param[] = [];

  add(key: string, value: unknown, priority = 0): this {
    this.params.push({ key, value, priority });
    return this;
  }

  /** Joins them as they are: whoever puts the text into an address escapes all of it. */
  encode(): string {
    return this.params
      .sort((a, b) => a.priority - b.priority)
      .filter(({ value }) => value !== false)
      .map(({ key, value }) => (value === true || value === '' ? key : `${key}=${value}`))
      .join('&');
  }
}

export function paramListFromObject(record: ReportRecord): ParamList {
  const list = new ParamList();
  for (const key of Object.keys(record)) if (record[key] !== undefined) list.add(key, record[key]);
  return list;
}

/** Lists become texts. An empty one counts as an empty text. */
export function joinArrayValues(record: ReportRecord): ReportRecord {
  const joined: ReportRecord = {};
  for (const key of Object.keys(record)) joined[key] = Array.isArray(record[key]) ? record[key].join() : record[key];
  return joined;
}

export const encodeReport = (record: ReportRecord) => paramListFromObject(joinArrayValues(record)).encode();

/** What must not be cut off comes first, what is long comes last. */
const firstFields = ['adk', 'r', 'tt', 'error', 'mtos', 'tos', 'p', 'bs', 'aio', 'nio', 'iem'];
const lastFields = ['req', 'url', 'referrer', 'iframe_loc'];

/** The fields of a ping as "key=value". */
export function orderPingFields(record: ReportRecord): string[] {
  const keys = Object.keys(record).filter((key) => record[key] !== undefined && record[key] !== null);
  const first = keys.filter((key) => firstFields.includes(key)).reverse();
  const last = keys.filter((key) => lastFields.includes(key));
  const others = keys.filter((key) => !first.includes(key) && !last.includes(key));
  return [...first, ...others, ...last].map((key) => `${key}=${record[key]}`);
}

interface EventRecord {
  readonly name: string;
  equals(other: EventRecord): boolean;
}

/** Drops every event that is told in two ways; it may be told twice in the same. */
export function dropConflictingEvents(records: EventRecord[]): void {
  const first = new Map<string, EventRecord>();
  const conflicting = new Set<string>();
  for (const record of records) {
    const other = first.get(record.name);
    if (!other) first.set(record.name, record);
    else if (!record.equals(other)) conflicting.add(record.name);
  }
  const kept = records.filter(({ name }) => !conflicting.has(name));
  records.splice(0, records.length, ...kept);
}
