/*
 * Holds the table of ad errors and turns its entries into `AdError` objects, which an
 * `AdErrorEvent` can carry to listeners. The two factory functions take an entry, the underlying
 * error if there is one, and the values for the placeholders. An `AdError` given as the underlying
 * error comes back as it is, so the first code survives when several layers handle the same
 * failure. Some entries share a code, so a code alone doesn't identify an entry.
 */
import { Event } from '../../../base/events/event-dispatcher';

/** The message may contain placeholders: "{0}" stands for the first argument. */
type AdErrorTemplate = readonly [code: number, message: string];

/** Codes below 1000 are those of VAST, which ad servers understand. */
export const adErrors = {
  malformedVast: [100, 'VAST response was malformed and could not be parsed.'],
  unknownNode: [101, 'Unknown node in <{0}>: {1}'],
  duplicateNode: [101, 'Duplicate node in <{0}>: {1}'],
  invalidResourceType: [101, 'Invalid VAST resource type: {0}'],
  invalidVersion: [102, 'Invalid VAST version'],
  noAssets: [200, 'No assets were found in the VAST ad response.'],
  unexpectedLinearity: [201, 'Video player received an ad with unexpected or incompatible linearity'],
  durationMismatch: [202, 'VAST media file duration differs from the VAST response duration by {0} seconds.'],
  wrappersForbidden: [300, 'No additional VAST wrappers allowed.'],
  requestTimeout: [301, 'Ad request reached a timeout.'],
  requestNetwork: [301, 'Ad request could not be completed due to a network error.'],
  tooManyWrappers: [302, 'The maximum number of VAST wrappers ({0}) has been reached.'],
  emptyWrapper: [303, 'No Ads VAST response after one or more Wrappers'],
  mediaFailed: [400, 'There was an error playing the video ad.'],
  videoPlay: [400, 'There was an error playing the video ad. {0}'],
  videoPlayTimeout: [402, 'There was an error playing the video ad. {0}'],
  mediaLoadTimeout: [402, 'VAST media file loading reached a timeout of {0} seconds.'],
  noPlayableMediaFile: [403, 'None of the media files of the ad can be played.'],
  nonLinearCovered: [500, 'The non-linear ad would be hidden behind other things.'],
  nonLinearTooLarge: [501, 'None of the non-linear creatives of the ad fits the ad slot.'],
  missingCompanions: [602, 'Unable to display one or more required companions.'],
  invalidUsage: [900, 'Invalid usage of the API. Cause: {0}'],
  invalidPlaylistValue: [900, 'Cannot parse the {0} value for the adslist response: {1}.'],
  vpaidFailed: [901, 'An unexpected error occurred within the VPAID creative. Refer to the inner error for more info.'],
  unsupportedAdType: [1005, 'The provided ad type: {0} is not supported.'],
  requestFailed: [1005, 'There was a problem requesting ads from the server.'],
  requestRefused: [1005, 'Unable to request ads from server. Cause: {0}.'],
  identifierFailed: [1005, 'There was a problem requesting the wafrel ID.'],
  emptyVast: [1009, 'The VAST response document is empty.'],
  noValidAds: [1009, 'The response does not contain any valid ads.'],
  notUnderstood: [1010, 'The ad response was not understood and cannot be parsed.'],
  malformedPlaylist: [1010, 'The ad playlist response was malformed or empty.'],
  unexpectedElement: [1010, 'The ad response contains unexpected element. Cause {0}.'],
  unsupportedVmapNode: [1010, 'VMAP unsupported node in <{0}>: {1}'],
  networkError: [1012, 'Unable to request ads from server due to network error.'],
  invalidAdTag: [1013, 'Ad tag URI {0} is invalid. It must be properly encoded before being passed.'],
  replacedAd: [1021, 'Asset fallback ad replacement.'],
  noReplacement: [1021, 'Asset fallback no ad replacement.'],
  invalidValue: [1101, 'The provided {0} information: {1} is invalid.'],
  invalidSkipOffset: [1105, 'The provided skip offset was invalid.'],
  invalidSkippability: [1105, 'The extension contained is neither skippable nor nonskippable.'],
  // Errors inside a list of ads
  playlistAsSource: [2, 'Ad source cannot contain playlist response.'],
  noAdsLeft: [1005, 'The ad source contains no more ads.'],
} as const satisfies Record<string, AdErrorTemplate>;

/** The error of an ad that can't be loaded ("adLoadError") or can't be played ("adPlayError"). */
export class AdError extends Error {
  /**
   * True if the ad server has deliberately left the ad's place empty. In that case, the server gets no report of the
   * error.
   */
  isIntended = false;

  constructor(
    readonly type: 'adLoadError' | 'adPlayError',
    readonly code: number,
    message: string,
    readonly innerError?: unknown,
  ) {
    // Only the message goes to the base class. The error's `name` stays "Error", which is why
    // `toString` writes its own prefix.
    super(message);
  }

  /**
   * Adds the code and the cause, which the inherited text lacks. For `mediaFailed` with a
   * `TypeError` whose message is "x", the result is "AdError 400: There was an error playing the
   * video ad. Caused by: TypeError: x".
   */
  override toString(): string {
    const cause = this.innerError ? ` Caused by: ${this.innerError}` : '';
    return `AdError ${this.code}: ${this.message}${cause}`;
  }
}

/**
 * These calls stand above `createErrorFactory`, which works because function declarations are
 * hoisted. A `const` function in its place would throw here when the module loads.
 */
export const createAdLoadError = createErrorFactory('adLoadError');
export const createAdPlayError = createErrorFactory('adPlayError');

/**
 * Returns a function that creates errors of this type. If `innerError` is an `AdError`, that function returns
 * `innerError` unchanged.
 */
/* @__NO_SIDE_EFFECTS__ */
function createErrorFactory(type: AdError['type']) {
  // The values for placeholders begin at the third parameter, so a caller without an underlying
  // error must pass undefined in its place. For example, `unknownNode` with undefined, "Ad" and
  // "Foo" gives "Unknown node in <Ad>: Foo".
  return ([code, template]: AdErrorTemplate, innerError?: unknown, ...args: unknown[]): AdError => {
    // The existing error wins even if its type differs: a play error passed to `createAdLoadError`
    // stays a play error, and the template and values are ignored.
    if (innerError instanceof AdError) return innerError;
    // Matches a single digit, so placeholders range from "{0}" to "{9}". One without a value stays
    // in the text, but a value passed as undefined is written as "undefined". Because the
    // replacement is a function, "$" sequences in a value, such as a URL, are inserted literally.
    const message = template.replace(/\{(\d)\}/g, (place, index) => (index in args ? String(args[index]) : place));
    return new AdError(type, code, message, innerError);
  };
}

/**
 * The event type is the same for failures in loading and in playing, so listeners must look at
 * `error.type` to tell them apart.
 */
export class AdErrorEvent extends Event {
  constructor(
    readonly error: AdError,
    /** The value that the caller passed with the failed request. */
    readonly userRequestContext?: unknown,
  ) {
    super('adError');
  }
}
