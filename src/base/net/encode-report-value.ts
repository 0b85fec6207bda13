/** Escapes what would cut or forge a report's query. Lists and times in it (, : . ;) stay readable. */
export function encodeReportValue(value: unknown): string {
  return String(value).replace(/[%&#+\s]/g, encodeURIComponent);
}
