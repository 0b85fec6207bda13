export type ErrorDetails = Record<string, unknown>;

/** What went wrong during playback. A fatal error ends it; any other is only counted. */
export class PlaybackError {
  constructor(
    readonly errorCode: string,
    readonly fatal: boolean,
    readonly details: ErrorDetails = {},
  ) {}
}

/** The one text form in which details travel: "key.value" pairs joined by semicolons. */
export function formatErrorDetails(details: ErrorDetails): string {
  return Object.keys(details)
    .map((key) => `${key}.${String(details[key]).replace(/[:,]/g, '_')}`)
    .join(';');
}
