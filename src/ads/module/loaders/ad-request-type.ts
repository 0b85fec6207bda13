/** The kinds of ads that a loader requests. They can be combined. */
export enum AdRequestType {
  Instream = 1,
  SkippableInstream = 2,
  Overlay = 4,
  /** An ad beside the player. */
  Companion = 8,
  ProductShelf = 16,
}

export const INSTREAM_TYPES = AdRequestType.Instream | AdRequestType.SkippableInstream;
