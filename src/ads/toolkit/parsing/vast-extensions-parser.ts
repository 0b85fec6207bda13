/*
 * Collects the extensions of an ad into one object with a field for each kind. Each Extension
 * element takes one of three ways by its type: as the ad behind a wrapper, through the parser
 * registered for it, or into a shared `generic` entry that keeps only tracking addresses. The
 * result is filled step by step, so what was read before an error is still returned.
 */
import { AdError, adErrors } from '../core/ad-errors';
import { VastExtension, type VastExtensions } from '../model/vast-extensions';
import {
  parseAdFormatExtension,
  parseBareExtension,
  parseMetricsExtension,
  parsePodExtension,
  parseProgrammaticExtension,
  parseTextAdExtension,
  parseTrackingExtension,
  parseViralExtension,
  parseWaterfallExtension,
} from './ad-data-extensions';
import { parseMuteExtension, parseWhyThisAdExtension } from './ad-info-extensions';
import { parseContextualAdExtension } from './contextual-extension';
import { getChildrenNamed, getLowerCaseAttribute } from './element-readers';
import { parseInfoCardsExtension, parseInfoCardsTrackingExtension } from './info-cards-extensions';
import { parseLocalRedirectExtension } from './inline-documents';
import { parseBrentaExtension, parseSkippabilityExtension, parseUlmarExtension } from './skip-extensions';
import { parseCustomTracking } from './tracking-lists';

type TypedExtensions = Omit<VastExtensions, 'LocalRedirect' | 'generic'>;
/**
 * A parser returns what is stored under its key, or undefined to leave the extension out.
 */
type ExtensionParsers = {
  readonly [Key in keyof TypedExtensions]: (extension: Element) => TypedExtensions[Key] | undefined;
};

/** Parsers by the name under which an ad stores the extension. Ad documents have this name in any letter case. */
const extensionParsers: ExtensionParsers = {
  programmatic: parseProgrammaticExtension,
  geo: parseBareExtension,
  pod: parsePodExtension,
  waterfall: parseWaterfallExtension,
  brenta: parseBrentaExtension,
  ULMAR: parseUlmarExtension,
  Adlume: parseContextualAdExtension,
  TextAd: parseTextAdExtension,
  TemplateAd: parseBareExtension,
  InfoCards: parseInfoCardsExtension,
  InfoCardsTracking: parseInfoCardsTrackingExtension,
  viral: parseViralExtension,
  metrics: parseMetricsExtension,
  adquix: parseSkippabilityExtension,
  why_this_ad: parseWhyThisAdExtension,
  mute: parseMuteExtension,
  survey: parseTrackingExtension,
  AdFormat: parseAdFormatExtension,
};

/**
 * Leads from the type in lower case to the key as it is spelled: "textad" gives "TextAd". Two keys
 * that differ only in case would collide here.
 */
const keysByType = new Map(
  Object.keys(extensionParsers).map((key) => [key.toLowerCase(), key as keyof TypedExtensions]),
);

/**
 * Reads an ad's extensions. Of each kind, the first one counts. After an invalid one, the rest is ignored; only an
 * invalid rule for skipping makes the response fail.
 */
export function parseVastExtensions(element: Element, localRedirectName?: string): Partial<VastExtensions> {
  const extensions: Partial<VastExtensions> = {};
  try {
    for (const extension of getChildrenNamed(element, 'Extension')) {
      readExtension(extension, extensions, localRedirectName);
    }
  } catch (error) {
    // Errors of other classes are passed on as well, so only an AdError can end the list quietly.
    // The test is by code, so an invalid kind of skipping gets through only if it has the same
    // code as an invalid offset.
    if (!(error instanceof AdError) || error.code === adErrors.invalidSkipOffset[0]) throw error;
  }
  return extensions;
}

function readExtension(extension: Element, extensions: Partial<VastExtensions>, localRedirectName?: string): void {
  const type = getLowerCaseAttribute(extension, 'type') ?? '';
  const key = keysByType.get(type);
  // The type is in lower case, so `localRedirectName` must be too. An extension without a type
  // never matches and goes on to `generic`.
  if (type && (type === localRedirectName || type === 'prefetchedad')) {
    extensions.LocalRedirect ??= parseLocalRedirectExtension(extension);
  } else if (key) {
    const parsed = extensionParsers[key](extension);
    // The parser has already run at this point, so a later duplicate is dropped but can still end
    // the list by throwing. If the first one gave undefined, the next one of its kind takes the
    // place.
    if (parsed && !extensions[key]) Object.assign(extensions, { [key]: parsed });
  } else {
    // Of unknown extensions, only the tracking addresses are used.
    extensions.generic ??= new VastExtension();
    // Adds to the events already collected, so the addresses of several unknown extensions come
    // together.
    parseCustomTracking(extension, extensions.generic.trackingEvents);
  }
}
