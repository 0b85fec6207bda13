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
