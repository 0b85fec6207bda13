/*
 * Turns a VAST document into VastAd objects. parseVastAds first checks the version and the first
 * ad, then parses the ads one by one. Within an ad, adReaders fill the VastAd by element name, and
 * each Creative is handed to the parser for its form. Errors are thrown and not collected, so one
 * invalid ad within the limit makes the whole document fail.
 */
import { MAX_ADS, MAX_CREATIVES, MAX_ERROR_PINGS } from '../../../base/values/list-limits';
import { hasOwn } from '../../../base/values/own-properties';
import { adErrors, createAdLoadError } from '../core/ad-errors';
import type { CompanionGroup } from '../model/companion-entry';
import type { Creative } from '../model/creatives';
import { VastAd } from '../model/vast-ad';
import { type ElementReaders, getChildrenNamed, readChildren, refuseDuplicate, refuseElement } from './element-readers';
import { getLocalRedirectName } from './inline-documents';
import { parseLinear } from './linear-parser';
import { parseCompanionAds, parseNonLinearAds } from './resource-parser';
import { parseVastExtensions } from './vast-extensions-parser';
import { isParseableUrl, parseBooleanText, readText } from './vast-values';

const NEWEST_VERSION = 4;

/** Reads the ads and wrappers of a VAST answer, versions 1 to 4. */
export function parseVastAds(document: XMLDocument): VastAd[] {
  const root = document.documentElement;
  // Only the whole number counts: "4.2" gives 4. A missing or unreadable version becomes 0 and is
  // refused below.
  const version = Number.parseInt(root.getAttribute('version') ?? '', 10) || 0;
  if (version < 1 || version > NEWEST_VERSION) throw createAdLoadError(adErrors.invalidVersion);
  const [firstAd] = getChildrenNamed(root, 'Ad');
  if (!firstAd) throw createAdLoadError(adErrors.emptyVast);
  // An ad without a body fails here as well, not only one without exactly one AdSystem.
  if (getChildrenNamed(getAdBody(firstAd), 'AdSystem').length !== 1) throw createAdLoadError(adErrors.malformedVast);
  const ads: VastAd[] = [];
  // Once MAX_ADS is reached, further ads are not parsed, so errors in them do not matter.
  readChildren(
    root,
    ads,
    { Ad: (element) => ads.length < MAX_ADS && ads.push(parseAd(element, version)) },
    refuseElement,
  );
  return ads;
}

/** Returns the element with the ad's content, the last one if there are several. */
function getAdBody(ad: Element): Element | undefined {
  readChildren(ad, ad, { InLine: null, Wrapper: null }, refuseElement);
  return ad.lastElementChild ?? undefined;
}

function parseAd(element: Element, version: number): VastAd {
  const ad = new VastAd();
  ad.vastVersion = version;
  ad.id = element.getAttribute('id') ?? '';
  // A missing, unreadable or zero sequence becomes -1.
  ad.sequence = Number(element.getAttribute('sequence')) || -1;
  // An ad without InLine or Wrapper is refused. Elements in the body that have no reader are
  // ignored, as no handler for them is passed.
  readChildren(getAdBody(element) ?? refuseElement(element), ad, adReaders);
  // Must come last, because the choice of the companions depends on the rest of the ad.
  ad.setCompanionGroups(ad.companionGroups);
  return ad;
}

const adReaders: ElementReaders<VastAd> = {
  AdSystem: (element, ad) => {
    ad.adSystem = readText(element);
  },
  AdTitle: (element, ad) => {
    ad.adTitle = readText(element);
  },
  Impression: (element, ad) => {
    const url = readText(element);
    if (isParseableUrl(url)) ad.impressionUrls.push(url);
  },
  Error: (element, ad) => {
    if (ad.errorUrls.length < MAX_ERROR_PINGS) ad.errorUrls.push(readText(element));
  },
  VASTAdTagURI: (element, ad) => {
    const wrapper = element.parentElement!;
    // Only a Wrapper may point to another document, so the same element in an InLine ad is an
    // error.
    if (wrapper.tagName !== 'Wrapper') refuseElement(element);
    if (ad.isWrapper()) refuseDuplicate(element);
    ad.vastAdTagUri = readText(element);
    ad.allowMultipleAds = parseBooleanText(wrapper.getAttribute('allowMultipleAds'), true);
    ad.followAdditionalWrappers = parseBooleanText(wrapper.getAttribute('followAdditionalWrappers'), true);
  },
  Creatives: parseCreatives,
  Extensions: (element, ad) => {
    // A wrapper's tag address can name one of its own extensions as the place of the inner ad, so
    // that name is passed along.
    ad.extensions = parseVastExtensions(element, getLocalRedirectName(ad.vastAdTagUri));
  },
};

interface ParsedCreatives {
  readonly creatives: Creative[];
  readonly companionGroups: CompanionGroup[];
}

/** Reads a list of creatives. If the ad has several lists, the last one counts. */
function parseCreatives(element: Element, ad: VastAd): void {
  const parsed: ParsedCreatives = { creatives: [], companionGroups: [] };
  readChildren(element, parsed, { Creative: parseCreative }, refuseElement);
  for (const creative of parsed.creatives) creative.ad = ad;
  // Replaces the content but keeps the array itself. The companion groups are only stored here;
  // parseAd applies them at the end.
  ad.creatives.splice(0, ad.creatives.length, ...parsed.creatives);
  ad.companionGroups = parsed.companionGroups;
}

/** Parsers for the forms of a creative, by the element's name. A creative may have only one form. */
const creativeParsers: Readonly<Record<string, (element: Element, sequence: number) => Partial<ParsedCreatives>>> = {
  Linear: (element) => ({ creatives: [parseLinear(element)] }),
  NonLinearAds: (element) => ({ creatives: parseNonLinearAds(element) }),
  CompanionAds: (element, sequence) => ({ companionGroups: [parseCompanionAds(element, sequence)] }),
};

function parseCreative(element: Element, parsed: ParsedCreatives): void {
  // Checked before a Creative is read, not for each creative it gives. With 1 creative so far, an
  // element with 100 overlays is still taken whole, which makes 101.
  if (parsed.creatives.length + parsed.companionGroups.length >= MAX_CREATIVES) return;
  // hasOwn keeps an element named like an inherited property, such as "constructor", from being
  // taken for a form. Other children are ignored.
  const [form, duplicate] = Array.from(element.children).filter(({ tagName }) => hasOwn(creativeParsers, tagName));
  // Any second form is refused, whether it repeats the first or differs from it.
  if (duplicate) refuseDuplicate(duplicate);
  if (!form) return;
  const sequence = Number(element.getAttribute('sequence')) || 0;
  const creativeId = element.getAttribute('id') ?? '';
  const { creatives = [], companionGroups = [] } = creativeParsers[form.tagName](form, sequence);
  // Sets the sequence and id of the Creative element on each creative. Companions received the
  // sequence through their parser instead.
  parsed.creatives.push(...creatives.map((creative) => Object.assign(creative, { sequence, creativeId })));
  parsed.companionGroups.push(...companionGroups);
}
