/*
 * Turns small extension elements into typed records, each with one parser that picks attributes or
 * child elements and wraps them by `createExtension`. Where an element occurs several times, the
 * last usable one counts. Missing values get a neutral default such as an empty text, -1 or 0, or
 * stay undefined; the ad format is instead given up as a whole.
 */
import { type AdFormatExtension, createExtension, type TextAdExtension, VastExtension } from '../model/vast-extensions';
import { getChildrenNamed, getLastChildNamed } from './element-readers';
import { parseCustomTracking } from './tracking-lists';
import { parseNumberText, readDecodedText, readText } from './vast-values';

/** Reads an extension that contains no data: it only matters that the ad has this extension. */
export const parseBareExtension = () => new VastExtension();

export const parseTrackingExtension = (extension: Element) => new VastExtension(parseCustomTracking(extension));

export function parseProgrammaticExtension(extension: Element) {
  // Empty texts are dropped before `pop`, so an empty last DealId doesn't hide an earlier one that
  // has a text.
  const dealIds = getChildrenNamed(extension, 'DealId').map(readText).filter(Boolean);
  return createExtension({ dealId: dealIds.pop() ?? '' });
}

export function parsePodExtension(extension: Element) {
  return createExtension({ sequence: readPosition(extension, 'sequence') });
}

export function parseWaterfallExtension(extension: Element) {
  return createExtension({ fallbackIndex: readPosition(extension, 'fallback_index') });
}

function readPosition(extension: Element, name: string): number {
  const position = parseNumberText(extension.getAttribute(name));
  // Compares with NaN instead of using `||`, because 0 is a valid position and must not turn into
  // -1.
  return Number.isNaN(position) ? -1 : position;
}

export function parseViralExtension(extension: Element) {
  // A missing `query_id` becomes an empty text so that `trim` below can't fail. Blank ids are left
  // out, but the chosen one keeps its spaces. Without a usable id, `pop` gives undefined.
  const queryIds = getChildrenNamed(extension, 'ViralExtensionData').map((data) => data.getAttribute('query_id') ?? '');
  return createExtension({ queryId: queryIds.filter((id) => id.trim()).pop() });
}

export function parseMetricsExtension(extension: Element) {
  const eventId = getLastChildNamed(extension, 'FeEventId');
  return createExtension({ frontEndEventId: eventId && readText(eventId) });
}

/** Reads the ad's format. Returns nothing if one of its three attributes is missing. */
export function parseAdFormatExtension(extension: Element): AdFormatExtension | undefined {
  const format = getLastChildNamed(extension, 'AdFormat');
  const [adSystem, adType, instreamType] = ['ad_system', 'ad_type', 'instream_type'].map(
    (name) => format?.getAttribute(name) ?? undefined,
  );
  // Without an AdFormat element all three values are undefined, so this covers that case too. An
  // attribute that is present but empty is accepted.
  if (adSystem === undefined || adType === undefined || instreamType === undefined) return undefined;
  return createExtension({ adSystem, adType, instreamType });
}

export function parseTextAdExtension(extension: Element): TextAdExtension {
  const [line1, line2, line3] = ['Line1', 'Line2', 'Line3'].map((name) => {
    const line = getLastChildNamed(extension, name);
    return line ? readDecodedText(line) : '';
  });
  const image = getLastChildNamed(extension, 'ImageUrl');
  // A width or height that isn't a number becomes 0, since NaN is falsy.
  return createExtension({
    line1,
    line2,
    line3,
    imageUrl: image ? readText(image) : '',
    imageWidth: parseNumberText(image?.getAttribute('width')) || 0,
    imageHeight: parseNumberText(image?.getAttribute('height')) || 0,
  });
}
