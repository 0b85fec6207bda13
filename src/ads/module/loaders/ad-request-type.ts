/** What a loader asks for. Several may be set. */
export enum AdRequestType {
  Instream = 1,
  SkippableInstream = 2,
}

export const INSTREAM_TYPES = AdRequestType.Instream | AdRequestType.SkippableInstream;
