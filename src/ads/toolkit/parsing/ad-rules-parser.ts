/*
 * Converts a playlist into a schedule of ad sources by time offset. Each child of the root is a
 * break: its name or `timeOffset` gives the offset, and its Ad children become the sources that
 * `addBreak` stores. An unknown element or an unreadable time throws, so the caller gets a
 * complete schedule or none.
 */
import { adErrors, createAdLoadError } from '../core/ad-errors';
import { type AdBreakSource, CuePointSchedule, POSTROLL_OFFSET, PREROLL_OFFSET } from '../model/ad-break-schedule';
import type { AdsRequest } from '../model/ads-request';
import { readChildren } from './element-readers';
import { parseClockTime, readText } from './vast-values';

/** Reads an ad server's list of breaks, each with its ad tags. */
export function parseAdRules(document: XMLDocument, request: AdsRequest): CuePointSchedule {
  const schedule = new CuePointSchedule();
  const addBreak = (element: Element, offset: number) => {
    schedule.addAdsAtTimeOffset(parseSources(element, request), offset);
  };
  const breakReaders = {
    Preroll: (element: Element) => addBreak(element, PREROLL_OFFSET),
    Midroll: (element: Element) => addBreak(element, parseMidrollOffset(element)),
    Postroll: (element: Element) => addBreak(element, POSTROLL_OFFSET),
  };
  readChildren(document.documentElement, schedule, breakReaders, refusePlaylist);
  // Breaks without ads count as well, and unknown elements have thrown before, so this is reached
  // when the root has no child elements.
  if (schedule.breaks.size === 0) throw createAdLoadError(adErrors.malformedPlaylist);
  return schedule;
}

function parseMidrollOffset(element: Element): number {
  const text = element.getAttribute('timeOffset') ?? '';
  const offset = parseClockTime(text);
  // A negative result means that the text isn't a clock time: "00:10:00" gives 600, but "10" is
  // refused. This also keeps a midroll from getting the postroll's offset, -1.
  if (offset < 0) throw createAdLoadError(adErrors.invalidPlaylistValue, undefined, 'timeOffset', text);
  return offset;
}

function parseSources(element: Element, request: AdsRequest): AdBreakSource[] {
  const sources: AdBreakSource[] = [];
  const readAd = (ad: Element) => {
    const adTagUrl = readText(ad);
    const bumper = ad.getAttribute('bumper');
    if (!adTagUrl) return;
    // The attribute's presence makes the ad a bumper, even when it is empty; its value only
    // decides whether the bumper is shown.
    sources.push({
      request: request.cloneForTag(adTagUrl),
      isBumper: bumper !== null,
      showBumper: bumper?.toLowerCase() === 'always',
    });
  };
  readChildren(element, sources, { Ad: readAd }, refusePlaylist);
  return sources;
}

function refusePlaylist(): never {
  throw createAdLoadError(adErrors.notUnderstood);
}
