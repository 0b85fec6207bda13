import { AdBreakKind } from '../../ad-break-position';
import { adErrors, createAdLoadError } from '../core/ad-errors';
import { adsSdkSettings, getAdsSdkFlags } from '../core/settings';
import { type AdBreakSource, CuePointSchedule, POSTROLL_OFFSET, PREROLL_OFFSET } from '../model/ad-break-schedule';
import type { AdsRequest } from '../model/ads-request';
import {
  getChildrenNamed,
  getLastChildNamed,
  getLowerCaseAttribute,
  readChildren,
  refuseElement,
} from './element-readers';
import { extractDocument } from './inline-documents';
import { parseBooleanText, parseClockTime, readText } from './vast-values';

const breakTypes: ReadonlyMap<string, number> = new Map([
  ['preroll', AdBreakKind.Preroll],
  ['midroll', AdBreakKind.Midroll],
  ['postroll', AdBreakKind.Postroll],
  ['independent', AdBreakKind.Independent],
]);

/** Reads a video's ad breaks. Each has the address of its ads, or contains them. */
export function parseVmap({ documentElement }: XMLDocument, request: AdsRequest): CuePointSchedule {
  const schedule = new CuePointSchedule();
  for (const adBreak of getChildrenNamed(documentElement, 'vmap:AdBreak')) {
    const sources = parseBreakSources(adBreak, request);
    getVmapBreakTimeOffsets(adBreak).forEach((text, i) => {
      schedule.addAdsAtTimeOffset(i === 0 ? sources : copyBreakSources(sources), parseBreakOffset(text));
    });
  }
  if (schedule.breaks.size === 0) throw createAdLoadError(adErrors.noValidAds);
  return schedule;
}

function parseBreakOffset(text: string): number {
  const offset = getBreakOffset(text);
  if (offset === undefined) throw createAdLoadError(adErrors.invalidPlaylistValue, undefined, 'timeOffset', text);
  return offset;
}

/**
 * Returns the break's time in seconds, -1 for a break after the video, or nothing for percentages and the like, which
 * aren't supported.
 */
function getBreakOffset(text: string): number | undefined {
  if (text === 'start') return PREROLL_OFFSET;
  if (text === 'end') return POSTROLL_OFFSET;
  const offset = parseClockTime(text);
  return offset < 0 ? undefined : offset;
}

const getOwnTimeOffset = (element: Element) => getLowerCaseAttribute(element, 'timeOffset') ?? '';

/** Returns the times at which the break starts. An extension of the service can list several. */
function getVmapBreakTimeOffsets(adBreak: Element): string[] {
  const [extensions] = getChildrenNamed(adBreak, 'vmap:Extensions');
  if (extensions) readChildren(extensions, extensions, { 'vmap:Extension': null }, refuseElement);
  const breakTimes = getExtensions(extensions, 'vmap:zvbreaktime').pop();
  const repeated = getChildrenNamed(breakTimes, 'zv:BreakTime').map(getOwnTimeOffset);
  return repeated.length > 0 ? repeated : [getOwnTimeOffset(adBreak)];
}

function getExtensions(extensions: Element | undefined, type: string): Element[] {
  return getChildrenNamed(extensions, 'vmap:Extension').filter((one) => getLowerCaseAttribute(one, 'type') === type);
}

function parseBreakSources(adBreak: Element, request: AdsRequest): AdBreakSource[] {
  const breakRequest = createBreakRequest(adBreak, request);
  if (!breakRequest) return [];
  const extensions = getLastChildNamed(adBreak, 'vmap:Extensions');
  const [bumper] = getExtensions(extensions, 'bumper');
  return [
    {
      request: breakRequest,
      isBumper: bumper !== undefined,
      showBumper: bumper !== undefined && (getLowerCaseAttribute(bumper, 'suppress_bumper') ?? 'true') !== 'true',
      ...readVmapBreakProperties(extensions),
    },
  ];
}

/**
 * Returns the request for the break's ads. Uses the first ad response in the break or, if there is none, the last ad
 * tag.
 */
function createBreakRequest(adBreak: Element, request: AdsRequest): AdsRequest | undefined {
  let adTagUrl = '';
  let inlineVast: Element | undefined;
  for (const source of getChildrenNamed(adBreak, 'vmap:AdSource')) {
    inlineVast = findInlineVast(source);
    if (inlineVast) break;
    const [tag] = getChildrenNamed(source, 'vmap:AdTagURI');
    adTagUrl = tag ? readText(tag) : '';
    if (!adTagUrl) {
      throw createAdLoadError(adErrors.unsupportedVmapNode, undefined, adBreak.tagName, source.tagName);
    }
  }
  if (!inlineVast && !adTagUrl) return undefined;
  const breakRequest = request.cloneForTag(inlineVast ? '' : adTagUrl);
  if (inlineVast) breakRequest.adsResponse = extractDocument(inlineVast);
  if (adsSdkSettings.servicePlayerMode) breakRequest.videoStartDelay = getStartDelay(adBreak);
  return breakRequest;
}

function findInlineVast(source: Element): Element | undefined {
  const data = Array.from(source.children).find(({ tagName }) => /^vmap:VAST(Ad)?Data$/.test(tagName));
  return getChildrenNamed(data, 'VAST')[0];
}

/** Returns the start of the break in ms, or -1 for a break after the video. */
function getStartDelay(adBreak: Element): number {
  const offset = getBreakOffset(getOwnTimeOffset(adBreak)) ?? POSTROLL_OFFSET;
  return offset === POSTROLL_OFFSET ? POSTROLL_OFFSET : offset * 1000;
}

function readVmapBreakProperties(
  extensions: Element | undefined,
): Pick<AdBreakSource, 'breakType' | 'frequencyCapExempt'> {
  const [extension] = getExtensions(extensions, 'zuvio');
  const property = extension?.getElementsByTagName('zv:BreakProperty')[0];
  const isExemptionKnown = getAdsSdkFlags().isEnabled('disable_freqcap_for_tessil');
  return {
    breakType: breakTypes.get(property?.getAttribute('break_type')?.toLowerCase() ?? ''),
    frequencyCapExempt:
      isExemptionKnown && parseBooleanText(property?.getAttribute('disable_frequency_capping'), false),
  };
}

/**
 * Copies a break's sources for a further start time of the break. Leaves out the service's additional properties, which
 * only apply to the first start time.
 */
function copyBreakSources(sources: readonly AdBreakSource[]): AdBreakSource[] {
  return sources.map(({ request, isBumper, showBumper }) => ({
    request: request.clone(),
    isBumper,
    showBumper,
  }));
}
