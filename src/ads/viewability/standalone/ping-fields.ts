import type { ReportRecord } from '../report-encoding';

/** These fields come first, because the end of a long ping may be cut off. Long fields come last. */
const firstFields = ['adk', 'r', 'tt', 'error', 'mtos', 'tos', 'p', 'bs', 'aio', 'nio', 'iem'];
const lastFields = ['req', 'url', 'referrer', 'iframe_loc'];

/** Returns the fields of a ping as "key=value", the most important ones first. */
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

/** If events with the same name differ, removes all events with this name. */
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
