import { serializeXml } from '../../../base/dom/xml-documents';
import { fillUrlMacros } from '../../../base/net/url-macros';
import { flatMap } from '../../../base/values/flat-map';
import { hasOwn } from '../../../base/values/own-properties';
import { AdCardSet, type CardData } from '../model/ad-cards';
import { CardEventTypeCode, type CardSchema, cardSetSchema } from '../model/card-schema';
import { TrackingEvents } from '../model/tracking-events';
import { createExtension, type InfoCardsExtension } from '../model/vast-extensions';
import { parseCustomTracking } from './tracking-lists';

const ENDCAP_ACTION = 'video_card_endcap_action';

/** Events that the card after an ad's video reports, by their type in the card's data. */
const endcapEvents: ReadonlyMap<CardEventTypeCode, string> = new Map([
  [CardEventTypeCode.TYPE_IMPRESSION_ENDCAP, 'video_card_endcap_impression'],
  [CardEventTypeCode.TYPE_ACTION_ENDCAP, ENDCAP_ACTION],
  [CardEventTypeCode.TYPE_COLLAPSE_ENDCAP, 'video_card_endcap_collapse'],
  [CardEventTypeCode.TYPE_DISMISS_ENDCAP, 'video_card_endcap_dismiss'],
]);

/** Reads the cards of an ad. */
export function parseInfoCardsExtension(extension: Element): InfoCardsExtension {
  const adCardSet = new AdCardSet(readCardRecord(extension, cardSetSchema));
  return createExtension({ xml: serializeXml(extension), adCardSet }, collectEndcapTracking(adCardSet));
}

/** Reads an extension that only has tracking addresses, for the cards of another ad. */
export function parseInfoCardsTrackingExtension(extension: Element): InfoCardsExtension {
  return createExtension(
    { xml: serializeXml(extension) },
    parseCustomTracking(extension, undefined, fillActionTypeMacro),
  );
}

/**
 * Reads a card or a part of one. Attributes become fields, child elements become parts. Leaves out names that aren't in
 * the schema.
 */
function readCardRecord(element: Element, schema: CardSchema): CardData {
  const data: CardData = {};
  for (const [name, read] of Object.entries(schema)) {
    const value = element.getAttribute(name);
    if (typeof read === 'function' && value !== null) data[name] = read(value);
  }
  for (const child of Array.from(element.children)) {
    const name = child.tagName;
    const part = hasOwn(schema, name) && schema[name];
    if (isList(part)) ((data[name] ??= []) as CardData[]).push(readCardRecord(child, part[0]));
    else if (typeof part === 'object') data[name] = readCardRecord(child, part);
  }
  return data;
}

function isList(part: CardSchema[string] | false): part is readonly [CardSchema] {
  return Array.isArray(part);
}

function collectEndcapTracking(cards: AdCardSet): TrackingEvents {
  const tracking = new TrackingEvents();
  const shown = cards.getCards().filter((card) => card.getCardPlacement().isShownInEndcap());
  for (const event of flatMap(shown, (card) => card.getCardEvents())) {
    const eventName = endcapEvents.get(event.getCardType());
    if (eventName) tracking.addTrackingUrl(eventName, fillActionTypeMacro(eventName, event.getCardText('base_url')));
  }
  return tracking;
}

/** Fills in the macro that says which part was clicked. For events that aren't clicks, the macro gets an empty text. */
function fillActionTypeMacro(eventName: string, url: string): string {
  return fillUrlMacros(url, { ACTTYPE: eventName === ENDCAP_ACTION ? 'action_headline_click' : '' });
}
