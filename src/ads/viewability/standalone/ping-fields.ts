import type { ReportRecord } from '../report-encoding';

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
