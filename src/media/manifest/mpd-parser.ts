/*
 * Turns the text of a DASH manifest into streams on an `MpdTarget`. `readMpd` takes the settings
 * of the root element first, because the periods depend on the live flag and on the prefix of the
 * service's own attributes. `readPeriod` then sends each Period down one of two ways: segments
 * listed in the manifest, or single files with a byte range for their index. A refresh runs the
 * same code on the same target, whose streams and `timelineSet` remain, so a known list stream
 * only gets new segments.
 */
import { parseValidXml } from '../../base/dom/xml-documents';
import { LanguageInfo } from '../language-tracks';
import {
  AudioInfo,
  isAudioMimeType,
  isMp4Format,
  isVideoMimeType,
  MediaFormat,
  type MediaFormatOptions,
  ProjectionType,
  StereoLayout,
  VideoInfo,
} from '../media-format';
import type { Representation } from '../representations/representation';
import { SegmentListRepresentation } from '../representations/segment-list';
import { SegmentBaseRepresentation } from '../representations/single-file';
import { parseByteRange } from '../segments/byte-range';
import { ManifestSegmentIndex, segmentFromSegmentUrl, segmentFromTemplate } from './listed-segments';
import {
  EXTENSION_NAMESPACE,
  findAttribute,
  findElement,
  listChildren,
  parseFrameRate,
  parseIsoDuration,
  parseTimestamp,
  readInteger,
} from './mpd-values';
import { SegmentTimelineSet, type SegmentTimelineState } from './segment-timeline';
import { makeStreamUrl } from './stream-url';

/** The manifest that the parser fills. */
export interface MpdTarget {
  readonly streams: Record<string, Representation>;
  readonly liveAllowed: boolean;
  readonly selfInitSegments: boolean;
  readonly nonzeroFirstSegmentStart: boolean;
  readonly fixedNamespacePrefix: boolean;
  namespacePrefix: string;
  duration: number;
  isLive: boolean;
  isDynamic: boolean;
  minimumUpdatePeriodMs: number;
  earliestMediaSequence: number;
  clockOffset: number;
  timelineSet: SegmentTimelineSet | null;
  addStream(stream: Representation): void;
  publish(topic: 'refresh'): boolean;
}

const PROJECTION_TYPES = new Map<string, number>([
  ['rectangular', ProjectionType.RECTANGULAR],
  ['equirectangular', ProjectionType.EQUIRECTANGULAR],
  ['equirectangular_threed_top_bottom', ProjectionType.EQUIRECTANGULAR_3D_TOP_BOTTOM],
  ['mesh', ProjectionType.MESH],
]);

const STEREO_LAYOUTS = new Map<string, number>([
  ['layout_left_right', StereoLayout.LEFT_RIGHT],
  ['layout_top_bottom', StereoLayout.TOP_BOTTOM],
]);

const SPATIAL_AUDIO_TYPES = new Map([
  ['spatial_audio_type_ambisonics_5_1', 1],
  ['spatial_audio_type_ambisonics_quad', 2],
  ['spatial_audio_type_foa_with_non_diegetic', 3],
]);

/**
 * The number becomes part of a track's id, such as "en.4" for a main track in English. It must not
 * be 0, which `readLanguageInfo` would take for an unknown role.
 */
const AUDIO_ROLES = new Map([
  ['commentary', 1],
  ['alternate', 2],
  ['dub', 3],
  ['main', 4],
]);

/** A live manifest is refreshed after this many milliseconds at the soonest, even if it names a shorter time. */
const MIN_UPDATE_PERIOD = 1000;
/** If a live manifest names a longer time, that is damaged: the stream would end there. */
const MAX_UPDATE_PERIOD = 3_600_000;
const USUAL_UPDATE_PERIOD = 30_000;

/** Reads a whole manifest file (an MPD). Throws if the text is something else. */
export function readMpd(target: MpdTarget, text: string): void {
  const mpd = parseValidXml(text)?.getElementsByTagName('MPD')[0];
  if (!mpd) throw new Error('The response is no MPD');
  const updatePeriod = 1000 * parseIsoDuration(mpd.getAttribute('minimumUpdatePeriod') ?? '');
  // A missing, zero or unreadable time becomes infinity. With live allowed, "PT0.001S" gives 1 and
  // is raised to 1000, while "PT900000S" gives 900,000,000 and is replaced by 30,000. Without live
  // allowed, the long time is kept.
  target.minimumUpdatePeriodMs =
    target.liveAllowed && updatePeriod > MAX_UPDATE_PERIOD
      ? USUAL_UPDATE_PERIOD
      : Math.max(MIN_UPDATE_PERIOD, updatePeriod || Number.POSITIVE_INFINITY);
  setNamespace(target, mpd);
  target.isLive = Number.isFinite(target.minimumUpdatePeriodMs) && target.liveAllowed;
  const readOwn = (name: string) => mpd.getAttribute(prefixedAttributeName(target, name)) ?? '';
  target.earliestMediaSequence = readInteger(readOwn('earliestMediaSequence'));
  const responseTime = parseTimestamp(readOwn('mpdResponseTime'));
  if (!Number.isNaN(responseTime)) target.clockOffset = (Date.now() - responseTime) / 1000;
  // The values above are taken over even then, but the streams stay as they are.
  if (target.isLive && !mpd.getElementsByTagName('SegmentTimeline').length) return;
  // Renews the limits on segments once per manifest, not per period, so many periods can't
  // multiply them. The first manifest has no set yet, and a new one starts with full limits.
  target.timelineSet?.startManifest();
  for (const period of listChildren(mpd, 'Period')) readPeriod(target, period);
}

/** Finds the prefix that the service's own attributes have in this manifest file. */
function setNamespace(target: MpdTarget, mpd: Element): void {
  if (target.fixedNamespacePrefix) return;
  // An attribute such as `xmlns:x` gives the prefix "x". If several prefixes are bound to the
  // namespace, the first one counts. A default `xmlns` has no colon and gives an empty prefix.
  const declaration = Array.from(mpd.attributes).find(({ value }) => value === EXTENSION_NAMESPACE);
  target.namespacePrefix = declaration?.name.split(':')[1] ?? '';
}

function prefixedAttributeName({ fixedNamespacePrefix, namespacePrefix }: MpdTarget, name: string): string {
  return `${fixedNamespacePrefix ? 'zv' : namespacePrefix}:${name}`;
}

export function readPeriod(target: MpdTarget, period: Element): void {
  // Looks at all depths, so one list or template anywhere in the period decides for all its
  // Representations.
  const hasSegmentLists = ['SegmentList', 'SegmentTemplate'].some((name) => period.getElementsByTagName(name).length);
  const representations = Array.from(period.getElementsByTagName('Representation'));
  if (hasSegmentLists) readSegmentedPeriod(target, period, representations);
  else readSingleFilePeriod(target, period, representations);
}

function readSegmentedPeriod(target: MpdTarget, period: Element, representations: readonly Element[]): void {
  target.isDynamic = true;
  target.timelineSet ??= new SegmentTimelineSet();
  const timelines = target.timelineSet;
  timelines.parseSegmentTimelines(period, target.nonzeroFirstSegmentStart);
  // At this point the new cue points are in `timelineSet`, but the streams don't have the new
  // segments yet.
  target.publish('refresh');
  for (const element of representations) {
    const format = formatFromMpdRepresentation(target, element);
    const selfInit = target.isLive && isMp4Format(format) && target.selfInitSegments;
    const timeline = timelines.findTimeline(element);
    if (!target.streams[format.id]) target.addStream(makeSegmentListStream(timeline, element, format, selfInit));
    const stream = target.streams[format.id];
    if (!(stream instanceof SegmentListRepresentation)) continue;
    if (timeline) addNewSegments(timelines, timeline, element, stream, selfInit);
    // The list is empty because `addNewSegments` has already appended the segments.
    stream.update([], target.isLive, target.earliestMediaSequence);
  }
  // Has to wait until the loop is over, because several streams may share a timeline. Without it,
  // the next manifest's entries would be added behind the old ones. The timeline still remembers
  // its last entry.
  timelines.clearTimelineEntries();
}

function getStreamUrl(element: Element) {
  return makeStreamUrl(findElement(element, 'BaseURL')?.textContent?.trim() ?? '');
}

function makeSegmentListStream(
  timeline: SegmentTimelineState | undefined,
  element: Element,
  format: MediaFormat,
  selfInit: boolean,
): SegmentListRepresentation {
  const url = getStreamUrl(element);
  const index = new ManifestSegmentIndex(format);
  if (selfInit) return new SegmentListRepresentation(url, format, '', null, index);
  const template = findAttribute(element, 'initialization', 'SegmentTemplate');
  const initUrl =
    findAttribute(element, 'sourceURL', 'Initialization') ||
    (timeline?.fillMediaTemplate(format.id, 8 * format.byteRate, 0, 0, template) ?? '');
  const initRange = parseByteRange(findAttribute(element, 'range', 'Initialization'));
  return new SegmentListRepresentation(url, format, initUrl, initRange, index);
}

/** Adds the timeline's new segments to a stream. */
function addNewSegments(
  timelines: SegmentTimelineSet,
  timeline: SegmentTimelineState,
  element: Element,
  { index }: SegmentListRepresentation,
  selfInit: boolean,
): void {
  if (timeline.isTemplate) {
    const template = findAttribute(element, 'media', 'SegmentTemplate') || timeline.mediaTemplate;
    // The template's text is the whole source, so streams with different ids can share records if
    // their templates read the same.
    timelines.addNewSegments(index, timeline, [template], (entries) =>
      entries.map((entry) => segmentFromTemplate(template, entry)),
    );
    return;
  }
  const segmentList = findElement(element, 'SegmentList');
  // `skipCount` lines the URLs up with the entries. If 100 to 104 are known and the list starts at
  // 100, it is 5, so the sixth URL goes with entry 105. The second cut is needed because the
  // limits may leave fewer entries than URLs, and `entries[i]` would then be undefined.
  timelines.addNewSegments(index, timeline, [segmentList, selfInit], (entries) =>
    listChildren(segmentList, 'SegmentURL')
      .slice(timeline.skipCount)
      .slice(0, entries.length)
      .map((segmentUrl, i) => segmentFromSegmentUrl(segmentUrl, entries[i], selfInit)),
  );
}

function readSingleFilePeriod(target: MpdTarget, period: Element, representations: readonly Element[]): void {
  // Must be set before the formats are made, because their average byte rate is the content length
  // divided by it.
  target.duration = parseIsoDuration(findAttribute(period, 'mediaPresentationDuration'));
  for (const element of representations) {
    const format = formatFromMpdRepresentation(target, element);
    const segmentBase = findElement(element, 'SegmentBase');
    const indexRange = parseByteRange(segmentBase?.getAttribute('indexRange'));
    const initRange = parseByteRange(segmentBase?.getElementsByTagName('Initialization')[0]?.getAttribute('range'));
    // Skips a file if the position of its headers is unknown: it can't be requested in parts.
    if (!indexRange || !initRange) continue;
    // A length of 0 means that the manifest gives none, so it is passed on as NaN.
    const contentLength = getContentLength(target, element) || Number.NaN;
    target.addStream(
      new SegmentBaseRepresentation(getStreamUrl(element), format, initRange, indexRange, contentLength, Number.NaN),
    );
  }
}

function getContentLength(target: MpdTarget, element: Element): number {
  return readInteger(
    findElement(element, 'BaseURL')?.getAttribute(prefixedAttributeName(target, 'contentLength')) ?? '',
  );
}

export function formatFromMpdRepresentation(target: MpdTarget, element: Element): MediaFormat {
  const read = (name: string) => findAttribute(element, name);
  const readOwn = (name: string) => findAttribute(element, prefixedAttributeName(target, name));
  // Replaces the first colon: "137:x" becomes "137;x". This id is also the stream's key in
  // `target.streams`.
  const id = read('id').replace(':', ';');
  const codecs = read('codecs');
  const mimeType = read('mimeType') + (codecs && `; codecs="${codecs}"`);
  const contentLength = getContentLength(target, element);
  // The bandwidth is in bits per second, so 128000 becomes 16000 bytes. The average stays 0 if the
  // length or the duration is unknown, which also avoids a division by zero.
  const options: MediaFormatOptions = {
    byteRate: readInteger(read('bandwidth')) / 8,
    averageByteRate: contentLength && target.duration ? contentLength / target.duration : 0,
  };
  if (isVideoMimeType(mimeType)) {
    options.video = new VideoInfo(readInteger(read('width')), readInteger(read('height')), {
      fps: parseFrameRate(read('frameRate')),
      projectionType: PROJECTION_TYPES.get(readOwn('projectionType')),
      stereoLayout: STEREO_LAYOUTS.get(readOwn('stereoLayout')),
    });
  }
  if (isAudioMimeType(mimeType)) {
    options.audio = new AudioInfo(
      readInteger(read('audioSamplingRate')),
      readInteger(findAttribute(element, 'value', 'AudioChannelConfiguration')),
      SPATIAL_AUDIO_TYPES.get(readOwn('spatialAudioType')),
    );
    options.languageInfo = readLanguageInfo(element, readOwn('langName'));
  }
  // The language serves as the id of a caption stream, because the manifest gives all of them the id "captions".
  return new MediaFormat(id === 'captions' ? read('lang') : id, mimeType, options);
}

/**
 * Returns null if the role is missing or not in `AUDIO_ROLES`. For the language "en" and the role
 * "main", the id is "en.4", the track is the default one, and its name is "en - main" unless
 * `trackName` gives another.
 */
function readLanguageInfo(element: Element, trackName: string): LanguageInfo | null {
  const role = findAttribute(element, 'value', 'Role');
  const roleNumber = AUDIO_ROLES.get(role);
  if (!roleNumber) return null;
  const language = findAttribute(element, 'lang') || 'und';
  return new LanguageInfo(trackName || `${language} - ${role}`, `${language}.${roleNumber}`, role === 'main');
}
