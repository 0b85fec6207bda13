/** The fields of a report. Fields without a value are left out. */
export type ReportRecord = Record<string, unknown>;

interface Param {
  readonly key: string;
  readonly value: unknown;
  readonly priority: number;
}

/**
 * A list of parameters, sorted by priority with the lowest number first. Parameters with the same number keep their
 * order.
 */
export class ParamList {
  private readonly params: Param[] = [];

  add(key: string, value: unknown, priority = 0): this {
    this.params.push({ key, value, priority });
    return this;
  }

  /** Joins the parameters without escaping them. If the text goes into a URL, the caller escapes all of it. */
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

/** Joins the items of lists by commas. An empty list becomes an empty text. */
export function joinArrayValues(record: ReportRecord): ReportRecord {
  const joined: ReportRecord = {};
  for (const key of Object.keys(record)) joined[key] = Array.isArray(record[key]) ? record[key].join() : record[key];
  return joined;
}

export const encodeReport = (record: ReportRecord) => paramListFromObject(joinArrayValues(record)).encode();
