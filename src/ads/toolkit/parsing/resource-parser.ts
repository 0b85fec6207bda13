/*
 * Turns the icons, overlays and companion banners of an ad document into creatives. The three
 * kinds share one path: readContent fills a fresh ResourceContent through a table of readers keyed
 * by tag name, and readCreativeAttributes adds id, slot and size. They differ in strictness. Icons
 * and companions pass over unknown elements and are dropped without a resource, while overlays
 * refuse unknown elements and stay even when empty.
 */
import { parseXmlDocument } from '../../../base/dom/xml-documents';
import { flatMap } from '../../../base/values/flat-map';
import { MAX_AD_ICONS, MAX_CREATIVES } from '../../../base/values/list-limits';
import { buildCompanionEntry, type CreativeAttributes, createResourceCreative } from '../creatives/resource-choice';
import type { CompanionEntry, CompanionGroup } from '../model/companion-entry';
import { type CompanionCreative, getCreativeKind, type VastResource } from '../model/resource-creatives';
import { TrackingEvents } from '../model/tracking-events';
import { VastIcon } from '../model/vast-icon';
import {
  type ElementReaders,
  getChildrenNamed,
  getLastChildNamed,
  getLowerCaseAttribute,
  readChildren,
  refuseElement,
} from './element-readers';
import { parseTrackingEvents } from './tracking-lists';
import {
  type AdParameters,
  parseAdParameters,
  parseClockTime,
  parseNumberText,
  parseTimeOffset,
  readText,
} from './vast-values';

/** The content of an icon, an overlay or a companion. */
interface ResourceContent {
  readonly resources: VastResource[];
  readonly clickTrackingUrls: string[];
  /**
   * Of the reader tables, only iconReaders fills this, so it stays empty for overlays and
   * companions.
   */
  readonly viewTrackingUrls: string[];
  clickThroughUrl?: string;
  /**
   * Set for companions only. Overlays get their events from the list that stands beside the
   * NonLinear elements.
   */
  trackingEvents?: TrackingEvents;
  parameters?: AdParameters;
}

const resourceTypes = { StaticResource: 'Static', IFrameResource: 'IFrame', HTMLResource: 'Html' } as const;

/** Adds a resource. Leaves out scripts, because nothing could run them. */
function addResource(element: Element, { resources }: ResourceContent): void {
  // The type is in lower case, so "Text/JavaScript" is left out below too. A resource without a
  // type is kept.
  const creativeType = getLowerCaseAttribute(element, 'creativeType') ?? undefined;
  // The cast holds because addResource is registered only under the three tag names of
  // resourceTypes.
  const resourceType = resourceTypes[element.tagName as keyof typeof resourceTypes];
  if (creativeType !== 'text/javascript') resources.push({ resourceType, creativeType, content: readText(element) });
}

function setClickThrough(element: Element, content: ResourceContent): void {
  // If the element comes twice, the later address replaces the earlier one.
  content.clickThroughUrl = readText(element);
}

function addClickTracking(element: Element, { clickTrackingUrls }: ResourceContent): void {
  clickTrackingUrls.push(readText(element));
}

const resourceReaders: ElementReaders<ResourceContent> = {
  StaticResource: addResource,
  IFrameResource: addResource,
  HTMLResource: addResource,
};

const iconReaders: ElementReaders<ResourceContent> = {
  ...resourceReaders,
  // Passes on the same content object, so that the click addresses land beside the icon's
  // resources. Other children, such as IconClickFallbackImages, are ignored because no handler for
  // unknown elements is given.
  IconClicks: (element, content) =>
    readChildren(element, content, { IconClickThrough: setClickThrough, IconClickTracking: addClickTracking }),
  IconViewTracking: (element, { viewTrackingUrls }) => viewTrackingUrls.push(readText(element)),
};

/**
 * This table is used together with refuseElement. The null entry for CreativeExtensions marks an
 * element that is allowed but not read; without it, such an overlay would be refused.
 */
const nonLinearReaders: ElementReaders<ResourceContent> = {
  ...resourceReaders,
  NonLinearClickThrough: setClickThrough,
  NonLinearClickTracking: addClickTracking,
  AdParameters: (element, content) => {
    content.parameters = parseAdParameters(element);
  },
  CreativeExtensions: null,
};

const companionReaders: ElementReaders<ResourceContent> = {
  ...resourceReaders,
  CompanionClickThrough: setClickThrough,
  CompanionClickTracking: addClickTracking,
  TrackingEvents: (element, content) => {
    content.trackingEvents = parseTrackingEvents(element);
  },
};

/**
 * Starts with new arrays on each call, so two elements never share addresses. Without `onUnknown`,
 * elements that have no reader are skipped.
 */
function readContent(
  element: Element,
  readers: ElementReaders<ResourceContent>,
  onUnknown?: (element: Element) => void,
): ResourceContent {
  const content: ResourceContent = { resources: [], clickTrackingUrls: [], viewTrackingUrls: [] };
  readChildren(element, content, readers, onUnknown);
  return content;
}

/**
 * A missing id becomes an empty string, while a missing slot or framework stays undefined. A width
 * or height that gives no number becomes 0.
 */
function readCreativeAttributes(element: Element): CreativeAttributes {
  return {
    id: element.getAttribute('id') ?? '',
    adSlotId: element.getAttribute('adSlotID') ?? undefined,
    apiFramework: element.getAttribute('apiFramework') ?? undefined,
    size: {
      width: parseNumberText(element.getAttribute('width')) || 0,
      height: parseNumberText(element.getAttribute('height')) || 0,
    },
  };
}

export function parseIcons(element: Element): VastIcon[] {
  const icons: VastIcon[] = [];
  readChildren(element, icons, { Icon: parseIcon }, refuseElement);
  return icons;
}

/** Reads an icon. Leaves out icons without a resource. Ignores unknown elements, which newer ad servers may send. */
function parseIcon(element: Element, icons: VastIcon[]): void {
  // Counts the icons kept so far, not the elements seen. Icons dropped for lack of a resource
  // therefore use up no place in the limit.
  if (icons.length >= MAX_AD_ICONS) return;
  const { resources, clickThroughUrl, clickTrackingUrls, viewTrackingUrls } = readContent(element, iconReaders);
  // Also drops an icon whose only resource is a script, since addResource has left that out.
  if (resources.length === 0) return;
  const { apiFramework, size } = readCreativeAttributes(element);
  const program = element.getAttribute('program') ?? '';
  // The creative's id comes from the program: "Choices" gives "iconChoices", and an icon without a
  // program gets "icon".
  const creative = createResourceCreative(`icon${program}`, size, resources);
  Object.assign(creative, { apiFramework, clickThroughUrl });
  icons.push(
    new VastIcon(creative, {
      program,
      xPosition: getLowerCaseAttribute(element, 'xPosition') ?? '',
      yPosition: getLowerCaseAttribute(element, 'yPosition') ?? '',
      duration: parseClockTime(element.getAttribute('duration') ?? ''),
      offset: parseTimeOffset(element.getAttribute('offset')),
      clickThroughUrl,
      clickTrackingUrls,
      viewTrackingUrls,
    }),
  );
}

/**
 * Reads overlays. If there are only tracking addresses, returns an invisible overlay with them, so that they are
 * called.
 */
export function parseNonLinearAds(element: Element): CompanionCreative[] {
  // Only checks the children: both readers are null, so nothing is stored, and any other element
  // throws. The lines below do the reading.
  readChildren(element, element, { NonLinear: null, TrackingEvents: null }, refuseElement);
  // Cuts the list before parsing, so overlays past the limit are neither read nor checked.
  const creatives = getChildrenNamed(element, 'NonLinear').slice(0, MAX_CREATIVES).map(parseNonLinear);
  const list = getLastChildNamed(element, 'TrackingEvents');
  const trackingEvents = list ? parseTrackingEvents(list) : new TrackingEvents();
  // An element with neither overlays nor addresses gives an empty list. The invisible overlay has
  // the size -1 by -1 and no resources.
  if (creatives.length === 0 && !trackingEvents.isEmpty()) {
    creatives.push(createResourceCreative('', { width: -1, height: -1 }, []));
  }
  // All overlays share one TrackingEvents object, so an address added to one of them later shows
  // up in the others.
  for (const creative of creatives) creative.trackingEvents = trackingEvents;
  return creatives;
}

function parseNonLinear(element: Element): CompanionCreative {
  const { resources, clickThroughUrl, clickTrackingUrls, parameters } = readContent(
    element,
    nonLinearReaders,
    refuseElement,
  );
  const { id, apiFramework, size } = readCreativeAttributes(element);
  const minSuggestedDuration = parseClockTime(element.getAttribute('minSuggestedDuration') ?? '');
  // Keeps text overlays without content, because their text is in an extension of the ad.
  const filled = resources.filter(({ content, creativeType }) => content || getCreativeKind(creativeType) === 'Text');
  // `filled` may be empty. Unlike an icon, an overlay without any resource still becomes a
  // creative and counts towards the ad's limit.
  const creative = createResourceCreative(id, size, filled);
  // The parameters are spread last, so a field of the same name would replace one set above.
  // Without an AdParameters element, the spread adds nothing.
  return Object.assign(creative, {
    apiFramework,
    clickThroughUrl,
    clickTrackingUrls,
    minSuggestedDuration,
    ...parameters,
  });
}

/** Reads the ad's companions (banners beside the player). Ignores unknown elements in them. */
export function parseCompanionAds(element: Element, sequence: number): CompanionGroup {
  // The limit applies before empty companions are dropped, so those do use up places, unlike empty
  // icons.
  const entries = flatMap(
    getChildrenNamed(element, 'Companion').slice(0, MAX_CREATIVES),
    (companion): CompanionEntry[] => {
      const { resources, clickThroughUrl, clickTrackingUrls, trackingEvents } = readContent(
        companion,
        companionReaders,
      );
      if (resources.length === 0) return [];
      const attributes = readCreativeAttributes(companion);
      return [buildCompanionEntry(attributes, clickThroughUrl, clickTrackingUrls, sequence, trackingEvents, resources)];
    },
  );
  return { entries, required: normalizeCompanionRequired(element.getAttribute('required')) };
}

/**
 * Compares the exact text: "any" is kept, but "ANY", an unknown word or a missing attribute gives
 * "none".
 */
function normalizeCompanionRequired(text: string | null): CompanionGroup['required'] {
  return text === 'all' || text === 'any' ? text : 'none';
}

/** Reads companions that a program names while it runs. Returns none if the XML is invalid. */
export function parseCompanionAdsXml(xml: string, sequence: number): CompanionGroup[] {
  // Also covers errors from parseCompanionAds, for example a foreign element inside
  // TrackingEvents. One such companion empties the whole result.
  try {
    const root = parseXmlDocument(xml).documentElement;
    return root.tagName === 'CompanionAds' ? [parseCompanionAds(root, sequence)] : [];
  } catch {
    return [];
  }
}
