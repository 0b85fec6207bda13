export type ErrorDetails = Record<string, unknown>;

/** An error during a playback. If it is fatal, it ends the playback. Others are only counted. */
export class PlaybackError {
  constructor(
    readonly errorCode: string,
    readonly fatal: boolean,
    readonly details: ErrorDetails = {},
  ) {}
}

/** Writes an error's details for a report: as "key.value" pairs joined by semicolons. */
export function formatErrorDetails(details: ErrorDetails): string {
  return Object.keys(details)
    .map((key) => `${key}.${String(details[key]).replace(/[:,]/g, '_')}`)
    .join(';');
}
