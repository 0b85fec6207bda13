/** Escapes only characters that would change a report's query. Others, such as "," and ";", stay readable. */
export function encodeReportValue(value: unknown): string {
  return String(value).replace(/[%&#+\s]/g, encodeURIComponent);
}
