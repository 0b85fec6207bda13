/*
 * Turns the XML element of one annotation into a LegacyAnnotation. parseAnnotation checks the id
 * and type, then hands each child element to the function for that part, which reads attributes
 * through AttributeValues with a fallback where one is needed. A missing child is passed on as
 * undefined and ends as null, an empty list or defaults. Malformed actions, triggers and
 * conditions become null and are filtered out, so they don't cost the rest of the annotation.
 */
import { getNodeText } from '../../base/dom/xml-documents';
import { sanitizeUrl } from '../../base/net/safe-urls';
import { MAX_TRIGGERS } from '../../base/values/list-limits';
import {
  type AnchoredRegion,
  type AnnotationAction,
  type AnnotationAppearance,
  type AnnotationLink,
  type AnnotationPadding,
  type AnnotationRegion,
  type AnnotationSegment,
  type AnnotationTrigger,
  type AppearanceGradient,
  type LegacyAnnotation,
  type TriggerCondition,
  toRecord,
  toText,
} from './annotation';
import { AttributeValues } from './attribute-values';

/**
 * An annotation of a type that isn't listed here is dropped. An unknown style doesn't have that
 * effect.
 */
const types = ['branding', 'card', 'drawer', 'highlight', 'marker', 'promotion', 'text', 'widget'];
const styles =
  'anchored branding channel cta highlightText label playlist popup speech subscribe title video vote website'.split(
    ' ',
  );
const actionTypes = ['close', 'openUrl', 'subscribe'];
const actionTriggers = ['click', 'close', 'hidden', 'rollOut', 'rollOver', 'shown'];
const conditionStates = ['closed', 'playerControlShow', 'rollOver', 'shown'];
const scaleDimensions = ['xx', 'xy', 'yx', 'yy'];

/**
 * Reads one annotation. Returns null if its element has no id or an unknown type. Throws an error if the data aren't
 * valid JSON.
 */
export function parseAnnotation(element: Element): LegacyAnnotation | null {
  const values = new AttributeValues(element);
  const id = values.text('id');
  const type = values.choice('type', types);
  // This comes before the data are parsed, so an element without an id or a known type gives null
  // even if its JSON is broken.
  if (!id || !type) return null;
  return {
    id,
    type,
    style: values.choice('style', styles),
    data: toRecord(JSON.parse(getNodeText(findChild(element, 'data')) || '{}')),
    logData: values.text('log_data'),
    itct: values.text('itct'),
    text: readPlainText(findChild(element, 'TEXT')),
    actions: findChildren(element, 'action').map(parseAction).filter(isPresent),
    triggers: findChildren(element, 'trigger').slice(0, MAX_TRIGGERS).map(parseTrigger).filter(isPresent),
    segment: parseSegment(findChild(element, 'segment')),
    appearance: parseAppearance(findChild(element, 'appearance')),
    isPlayerRelative: values.text('coordinate_system') === 'player_relative',
    closeable: values.boolean('closeable', true),
  };
}

/**
 * Looks only at direct children and compares names exactly, so "text" doesn't find "TEXT". Text
 * nodes are called "#text" and don't match the names used here.
 */
function findChildren(element: Element | undefined, name: string): Element[] {
  return Array.from(element?.childNodes ?? []).filter((node): node is Element => node.nodeName === name);
}

/**
 * If an element occurs more than once, the first one counts.
 */
function findChild(element: Element | undefined, name: string): Element | undefined {
  return findChildren(element, name)[0];
}

function isPresent<T>(value: T | null): value is T {
  return value !== null;
}

/** Returns the element's text. If it contains other elements, returns an empty text. */
function readPlainText(element: Element | undefined): string {
  // Escaped characters are no elements: "a &lt;b>" has no child and reads as "a <b>".
  return element?.firstElementChild ? '' : (element?.textContent ?? '');
}

/**
 * Only the type decides whether the action is kept. Without a usable address its link is null, and
 * an unknown trigger leaves the action in place.
 */
function parseAction(element: Element): AnnotationAction | null {
  const values = new AttributeValues(element);
  const type = values.choice('type', actionTypes);
  if (!type) return null;
  return {
    type,
    trigger: values.choice('trigger', actionTriggers),
    link: parseLinkElement(findChild(element, 'url')),
  };
}

function parseLinkElement(element: Element | undefined): AnnotationLink | null {
  const values = new AttributeValues(element);
  const link = parseAnnotationLink(values.text('value'), values.text('target'), values.text('pause_on_navigation'));
  // The icon is on unless the attribute turns it off. Links made directly by parseAnnotationLink
  // don't have this field.
  return link && { ...link, showLinkIcon: values.boolean('show_link_icon', true) };
}

/** Creates a link from values of the service. `value` is its address. Returns null if there is none. */
export function parseAnnotationLink(value: unknown, target: unknown, pause: unknown): AnnotationLink | null {
  // Null and undefined become an empty text and so give no link. A "javascript:" address still
  // gives one, but with the harmless value that sanitizeUrl puts in its place. Targets other than
  // "new" mean the current page, and only false, as a text or a boolean, turns pausing off.
  const url = toText(value);
  if (!url) return null;
  return {
    value: sanitizeUrl(url),
    target: target === 'new' ? 'new' : 'current',
    pauseOnNavigation: toText(pause) !== 'false',
  };
}

function parseTrigger(element: Element): AnnotationTrigger | null {
  const [conditions, notConditions] = ['condition', 'notCondition'].map((name) => findChildren(element, name));
  // Counts the elements before they are parsed. A trigger whose conditions all have unknown states
  // is therefore kept, with empty lists. Triggers dropped here have already counted towards
  // MAX_TRIGGERS, because the caller cuts the list first.
  if (!conditions.length && !notConditions.length) return null;
  const values = new AttributeValues(element);
  return {
    conditions: conditions.map(parseCondition).filter(isPresent),
    notConditions: notConditions.map(parseCondition).filter(isPresent),
    showDelay: values.boolean('show_delay', false),
    hideDelay: values.boolean('hide_delay', false),
  };
}

function parseCondition(element: Element): TriggerCondition | null {
  const values = new AttributeValues(element);
  const state = values.choice('state', conditionStates);
  return state ? { state, ref: values.text('ref') } : null;
}

function parseSegment(element: Element | undefined): AnnotationSegment | null {
  // The three kinds stay in separate lists because getRegions uses the first that isn't empty.
  const movingRegions = findChildren(element, 'movingRegion').map((moving) => ({
    rectRegions: findChildren(moving, 'rectRegion').map(parseRegion),
    anchoredRegions: findChildren(moving, 'anchoredRegion').map(parseAnchoredRegion),
    shapelessRegions: findChildren(moving, 'shapelessRegion').map(parseRegion),
  }));
  // Without a moving region there is no place to show, so the whole segment is null, even if it
  // has a "spaceRelative".
  return movingRegions.length
    ? { spaceRelative: new AttributeValues(element).text('spaceRelative'), movingRegions }
    : null;
}

function parseRegion(element: Element): AnnotationRegion {
  const values = new AttributeValues(element);
  // The common slope is the fallback for each axis: scaleSlope="0.5" with scaleSlopeX="0" gives 0
  // horizontally and 0.5 vertically. Without any of them, both are 1.
  const slope = values.number('scaleSlope', 1);
  return {
    x: values.number('x'),
    y: values.number('y'),
    w: values.number('w'),
    h: values.number('h'),
    t: values.time('t'),
    d: values.number('d'),
    px: values.number('px'),
    py: values.number('py'),
    scaleSlopeX: values.number('scaleSlopeX', slope),
    scaleSlopeY: values.number('scaleSlopeY', slope),
    scaleDimension: values.choice('scaleDimension', scaleDimensions, 'xy'),
  };
}

function parseAnchoredRegion(element: Element): AnchoredRegion {
  const values = new AttributeValues(element);
  return { ...parseRegion(element), sx: values.number('sx'), sy: values.number('sy') };
}

/**
 * Also runs without an element, so that every annotation has a complete appearance. numberBetween
 * replaces a value outside the range with the default, while clampedNumber moves it to the nearest
 * limit. Splitting the effects at single spaces leaves empty texts where spaces are doubled, and
 * the filter removes them.
 */
function parseAppearance(element: Element | undefined): AnnotationAppearance {
  const values = new AttributeValues(element);
  return {
    fgColor: values.color('fgColor', '#1A1A1A'),
    bgColor: values.color('bgColor', '#FFF'),
    borderColor: values.color('borderColor', '#000'),
    highlightFontColor: values.color('highlightFontColor', '#F2F2F2'),
    borderWidth: values.numberBetween('borderWidth', 0, 5, 0),
    bgAlpha: values.numberBetween('bgAlpha', 0, 1, 0.8),
    highlightWidth: values.numberBetween('highlightWidth', 0, 5, 3),
    textSize: values.clampedNumber('textSize', 3.3, 30.1, 3.6107),
    cornerRadius: values.clampedNumber('cornerRadius', 0, 10, 0),
    textAlign: values.text('textAlign'),
    fontWeight: values.text('fontWeight'),
    padding: parsePadding(findChild(element, 'padding')),
    effects: values.text('effects').split(' ').filter(Boolean),
    gradient: parseGradient(findChild(element, 'gradient')),
  };
}

/** Reads the padding of all four sides. Returns null if one of them is missing. */
function parsePadding(element: Element | undefined): AnnotationPadding | null {
  const values = new AttributeValues(element);
  // A missing side is NaN, which makes the sum NaN whatever the others are. An explicit 0 is a
  // valid side.
  const [top, right, bottom, left] = ['top', 'right', 'bottom', 'left'].map((side) => values.number(side, Number.NaN));
  return Number.isNaN(top + right + bottom + left) ? null : { top, right, bottom, left };
}

function parseGradient(element: Element | undefined): AppearanceGradient | null {
  // Without this check, the defaults below would give a gradient to every annotation that has
  // none.
  if (!element) return null;
  const values = new AttributeValues(element);
  // Values outside the range move to its limit, so 150 becomes 100. With no attributes, the
  // gradient runs from the top left corner to the bottom right, from opaque white to transparent
  // black.
  const percent = (name: string, fallback: number) => values.clampedNumber(name, 0, 100, fallback);
  return {
    x1: percent('x1', 0),
    y1: percent('y1', 0),
    x2: percent('x2', 100),
    y2: percent('y2', 100),
    color1: values.color('color1', '#FFF'),
    color2: values.color('color2', '#000'),
    opacity1: percent('opacity1', 100),
    opacity2: percent('opacity2', 0),
  };
}
