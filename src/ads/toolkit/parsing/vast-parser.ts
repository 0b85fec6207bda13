import { adErrors, createAdLoadError } from '../core/ad-errors';
import { type Creative, LinearCreative, type MediaFile } from '../model/creatives';
import type { TrackingEvents } from '../model/tracking-events';
import { VastAd } from '../model/vast-ad';
import { upgradeToHttpsIfAllowed } from '../tracking/tracking-urls';
import { type ElementReaders, readChildren, refuseDuplicate, refuseElement } from './element-readers';
import {
  isParseableUrl,
  parseBooleanText,
  parseClockTime,
  parseNumberText,
  parseTimeOffset,
  readText,
} from './vast-values';

const NEWEST_VERSION = 4;

/** Reads the ads and wrappers of a VAST answer, versions 1 to 4. */
export function parseVastAds(document: XMLDocument): VastAd[] {
  const root = document.documentElement;
  const version = Number.parseInt(root.getAttribute('version') ?? '', 10) || 0;
  if (version < 1 || version > NEWEST_VERSION) throw createAdLoadError(adErrors.invalidVersion);
  // Servers without an ad may leave only an address for errors.
  if (!root.querySelector(':scope > Ad')) throw createAdLoadError(adErrors.emptyVast);
  const ads: VastAd[] = [];
  readChildren(root, ads, { Ad: (element) => ads.push(parseAd(element, version)) }, refuseElement);
  const adSystems = root.querySelectorAll(':scope > Ad:first-child > :last-child > AdSystem');
  if (adSystems.length !== 1) throw createAdLoadError(adErrors.malformedVast);
  return ads;
}

function parseAd(element: Element, version: number): VastAd {
  const ad = new VastAd();
  ad.vastVersion = version;
  ad.id = element.getAttribute('id') ?? '';
  ad.sequence = Number(element.getAttribute('sequence')) || -1;
  readChildren(element, ad, { InLine: null, Wrapper: null }, refuseElement);
  const body = element.lastElementChild;
  if (!body) throw createAdLoadError(adErrors.malformedVast);
  readChildren(body, ad, adReaders);
  for (const creative of ad.creatives) creative.ad = ad;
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
    ad.errorUrls.push(readText(element));
  },
  VASTAdTagURI: (element, ad) => {
    const wrapper = element.parentElement!;
    if (wrapper.tagName !== 'Wrapper') refuseElement(element);
    if (ad.isWrapper()) refuseDuplicate(element);
    ad.vastAdTagUri = readText(element);
    ad.allowMultipleAds = parseBooleanText(wrapper.getAttribute('allowMultipleAds'), true);
    ad.followAdditionalWrappers = parseBooleanText(wrapper.getAttribute('followAdditionalWrappers'), true);
  },
  Creatives: (element, ad) => {
    readChildren(element, ad.creatives, { Creative: parseCreative }, refuseElement);
  },
};

function parseCreative(element: Element, creatives: Creative[]): void {
  const known = creatives.length;
  readChildren(element, creatives, {
    Linear: (linear) => {
      if (creatives.length > known) refuseDuplicate(linear);
      const creative = new LinearCreative();
      creative.id = element.getAttribute('id') ?? '';
      creative.sequence = Number(element.getAttribute('sequence')) || 0;
      creative.skipOffset = parseTimeOffset(linear.getAttribute('skipoffset'));
      readChildren(linear, creative, linearReaders, refuseElement);
      creatives.push(creative);
    },
  });
}

const linearReaders: ElementReaders<LinearCreative> = {
  Icons: null,
  AdParameters: (element, creative) => {
    creative.adParameters = parseAdParameterText(readText(element));
  },
  Duration: (element, creative) => {
    creative.duration = Math.max(parseClockTime(readText(element)), 0);
  },
  MediaFiles: (element, creative) => {
    readChildren(element, creative, {
      MediaFile: (file) => creative.mediaFiles.push(parseMediaFile(file)),
    });
  },
  TrackingEvents: (element, { trackingEvents }) => {
    readChildren(element, trackingEvents, { Tracking: parseTracking }, refuseElement);
  },
  VideoClicks: (element, creative) => readChildren(element, creative, clickReaders, refuseElement),
};

const clickReaders: ElementReaders<LinearCreative> = {
  ClickThrough: (element, creative) => {
    creative.clickThroughUrl = readText(element);
  },
  ClickTracking: (element, { trackingEvents }) => trackingEvents.addTrackingUrl('click', readText(element)),
  /** Its id names the place that is clicked. */
  CustomClick: (element, { trackingEvents }) =>
    trackingEvents.addTrackingUrl(element.getAttribute('id') ?? '', readText(element)),
};

/** Without an offset nobody knows when progress counts. */
function parseTracking(element: Element, events: TrackingEvents): void {
  const url = readText(element);
  const name = element.getAttribute('event')?.toLowerCase();
  const offset = name === 'progress' ? parseTimeOffset(element.getAttribute('offset')) : undefined;
  if (name && isParseableUrl(url) && (offset || name !== 'progress')) events.addTrackingUrl(name, url, offset);
}

function parseMediaFile(element: Element): MediaFile {
  const getNumber = (name: string) => parseNumberText(element.getAttribute(name)) || 0;
  const bitrate = getNumber('bitrate');
  const [minBitrate, maxBitrate] = [getNumber('minBitrate'), getNumber('maxBitrate')];
  return {
    url: upgradeToHttpsIfAllowed(readText(element)),
    delivery: element.getAttribute('delivery')?.toLowerCase() ?? '',
    mimeType: element.getAttribute('type')?.toLowerCase() ?? '',
    minBitrate: minBitrate || maxBitrate || bitrate,
    maxBitrate: maxBitrate || minBitrate || bitrate,
    width: getNumber('width'),
    height: getNumber('height'),
    apiFramework: element.getAttribute('apiFramework') ?? undefined,
  };
}

/** "a=1, b=2". Pieces of any other form are left out. */
function parseAdParameterText(text: string): Record<string, string> {
  const pairs = text.split(',').map((piece) => piece.split('=').map((part) => part.trim()));
  return Object.fromEntries(pairs.filter((pair) => pair.length === 2 && pair[0]));
}
