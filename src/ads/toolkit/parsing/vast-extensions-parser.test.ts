/*
 * Checks how the extensions of an ad are read, from short XML texts put together by small helpers.
 * A table covers one extension at a time. The tests after it cover what depends on several
 * extensions or on nested content: which of two counts, what an error ends, how the ad behind a
 * wrapper is found, and what info cards add to the tracking.
 */
import { expect, test } from 'vitest';
import { parseXmlDocument } from '../../../base/dom/xml-documents';
import type { VastExtensions } from '../model/vast-extensions';
import { getLocalRedirectName } from './inline-documents';
import { parseVastExtensions } from './vast-extensions-parser';

/**
 * Wraps the texts in the list element that the parser expects. Without a second argument, only the
 * type "PrefetchedAd" can give a LocalRedirect.
 */
const parse = (extensions: string, localRedirectName?: string) =>
  parseVastExtensions(parseXmlDocument(`<Extensions>${extensions}</Extensions>`).documentElement, localRedirectName);

const extension = (type: string, content = '') => `<Extension type="${type}">${content}</Extension>`;
/**
 * Each address is made from its event name, so tracking('skip') holds the address "skip-url" for
 * "skip".
 */
const tracking = (...events: string[]) =>
  `<CustomTracking>${events.map((name) => `<Tracking event="${name}">${name}-url</Tracking>`).join('')}</CustomTracking>`;
/**
 * Builds the nested settings block that the adlume, mute and why_this_ad cases share; only the
 * content of params differs.
 */
const config = (params: string) => `<UI><config><context data="default"/><params>${params}</params></config></UI>`;

/**
 * The settings expected when an extension brings none of its own. Cases with settings override
 * single fields of it.
 */
const defaultUi = { displaySeconds: 15, skipAfterSeconds: 5, signals: 0, isAudioMutedOnStart: false };
/**
 * Three elements, one for each part of the message. The case that uses them expects the texts in
 * the order left, hypertext, right.
 */
const genericMessage = ['left', 'hypertext', 'right']
  .map((part) => `<why_this_ad_generic_message_${part} data="${part}"/>`)
  .join('');

// Each row gives a document, the key to look under and the fields expected there. Types are
// written in other letter cases than the keys, such as "ulmar" for "ULMAR", because the lookup
// must ignore case. Several rows hold half-valid values: "12abc" counts as 12, a width of "x" as
// 0, and a pod without a sequence gets -1.
test.for<[document: string, key: keyof VastExtensions, expected: object | undefined]>([
  ['<Extension type="pod" sequence="2"/>', 'pod', { sequence: 2 }],
  ['<Extension type="pod"/>', 'pod', { sequence: -1 }],
  ['<Extension type="waterfall" fallback_index="0"/>', 'waterfall', { fallbackIndex: 0 }],
  [extension('adquix', '<a offset="25%">skippable</a>'), 'adquix', { offset: { value: 25, isPercent: true } }],
  [extension('Adquix', '<a>nonskippable</a>'), 'adquix', { kind: 'nonskippable', offset: undefined }],
  [extension('brenta', tracking('skip')), 'brenta', { skippableAdType: 'Generic' }],
  [extension('brenta', tracking('start')), 'brenta', { skippableAdType: undefined }],
  [extension('ulmar', '<SkippableAdType>Pravelin</SkippableAdType>'), 'ULMAR', { skippableAdType: 'Pravelin' }],
  [
    extension(
      'AdLume',
      '<VisibleUrl>shop.example</VisibleUrl><is_pharma bool="TRUE"/><CheckedEvents><e id="Start"/><e/></CheckedEvents>',
    ),
    'Adlume',
    { visibleUrl: 'shop.example', isPharma: true, checkedEventIds: ['start', null], uiSettings: defaultUi },
  ],
  [
    extension('adlume', config('<signals data="12abc"/><audio_muted_on_start v="1"/><attribution_text/>')),
    'Adlume',
    { uiSettings: { ...defaultUi, signals: 12, isAudioMutedOnStart: true } },
  ],
  [
    extension('textad', '<Line1>Fish &amp;amp; chips</Line1><ImageUrl width="80" height="x">a.png</ImageUrl>'),
    'TextAd',
    { line1: 'Fish & chips', line2: '', imageUrl: 'a.png', imageWidth: 80, imageHeight: 0 },
  ],
  [extension('adformat', '<AdFormat ad_system="1" ad_type="2"/>'), 'AdFormat', undefined],
  [
    extension('adformat', '<AdFormat ad_system="1" ad_type="2" instream_type="4"/>'),
    'AdFormat',
    { adSystem: '1', adType: '2', instreamType: '4' },
  ],
  [
    extension(
      'mute',
      `${config('<mute_gone data="Gone"/><mute_hover_text>Mute</mute_hover_text>')}<SurveyOptions><SurveyOption>
      <DisplayName>Dull</DisplayName><URL>dull</URL></SurveyOption><SurveyOption><URL>lost</URL></SurveyOption></SurveyOptions>`,
    ),
    'mute',
    { goneText: 'Gone', hoverText: 'Mute', surveyOptions: [{ label: 'Dull', url: 'dull' }] },
  ],
  [
    extension(
      'why_this_ad',
      config(`<why_this_ad_menu data="Why?"/><got_it data="OK"/>${genericMessage}<why_this_ad_targeting_reason data="Video"/>
      <why_this_ad_targeting_reason data="Learn more" learn_more=""/><__proto__ data="x"/>`),
    ),
    'why_this_ad',
    {
      menuText: 'Why?',
      gotItText: 'OK',
      targetingReasons: ['Video', 'Learn more|'],
      genericMessageParts: ['left', 'hypertext', 'right'],
    },
  ],
  [extension('why_this_ad', config('<menu data="a"/><got_it data="b"/>')), 'why_this_ad', undefined],
])('%s', ([document, key, expected]) => {
  // toMatchObject compares only the fields that a row names, so a parser may return more. A row
  // with undefined expects that the extension is left out without an error.
  const parsed = parse(document)[key];
  if (expected) expect(parsed).toMatchObject(expected);
  else expect(parsed).toBeUndefined();
});

test('the first of a kind counts; those of no kind come together', () => {
  const viral = (id: string) => extension('viral', `<ViralExtensionData query_id="${id}"/>`);
  // An extension without a type and one with the unknown type "toString" must both end up in
  // `generic`.
  const extensions = parse(
    `${viral('a')}${viral('b')}<Extension>${tracking('start')}</Extension>${extension('toString', tracking('start'))}`,
  );
  expect(Object.keys(extensions)).toEqual(['viral', 'generic']);
  expect(extensions.viral!.queryId).toBe('a');
  // The address appears twice because both extensions add to the same TrackingEvents object.
  expect(extensions.generic!.trackingEvents.getTrackingUrls('start')).toEqual(['start-url', 'start-url']);
});

test('a broken extension ends the list, a broken rule for skipping the answer', () => {
  // The unknown element in UI makes the adlume parser throw.
  const broken = extension('adlume', '<UI><other/></UI>');
  // "geo" stands before the broken extension and stays; "survey" stands after it and is never
  // reached.
  expect(Object.keys(parse(extension('geo') + broken + extension('survey')))).toEqual(['geo']);
  // Skippable without an offset is an error, whereas the table above accepts "nonskippable"
  // without one.
  expect(() => parse(extension('adquix', '<a>skippable</a>'))).toThrow('The provided skip offset was invalid.');
  expect(() => parse(extension('adquix', '<a>maybe</a>'))).toThrow('neither skippable nor nonskippable');
});

test('the ad behind a wrapper may come along, as elements or as a text, and be read twice', () => {
  const document = parseXmlDocument(
    `<Extensions>${extension('Inner', '<AdXml><VAST version="3.0"><Ad/></VAST></AdXml><VASTAdTagURI>\n tag </VASTAdTagURI>')}</Extensions>`,
  );
  // Reads the same document twice, so that a parser which moves the inner ad out of its source
  // would fail in the second round.
  for (const _ of [1, 2]) {
    const { LocalRedirect } = parseVastExtensions(
      document.documentElement,
      getLocalRedirectName('thismessage://extensions/Inner'),
    );
    // The tag address has a line break and spaces around it in the source, which must be trimmed.
    expect(LocalRedirect!.adTagUri).toBe('tag');
    expect((LocalRedirect!.inlineAd as XMLDocument).querySelector('VAST[version="3.0"] > Ad')).not.toBeNull();
  }
  // The type "PrefetchedAd" is enough here; no redirect name is passed.
  const prefetched = (content: string) => parse(extension('PrefetchedAd', content)).LocalRedirect!.inlineAd;
  // An inner ad given as text stays a string, while one given as elements becomes a document, as
  // above. With two AdXml elements there is no inner ad.
  expect(prefetched('<AdXml><![CDATA[<VAST/>]]></AdXml>')).toBe('<VAST/>');
  expect(prefetched('<AdXml><VAST/></AdXml><AdXml><VAST/></AdXml>')).toBeUndefined();
});

test('cards with what their end cap tells', () => {
  // The address carries the placeholder [ACTTYPE], so that the checks at the end can see what is
  // put in for each event.
  const event = (type: string, url: string) => `<event type="${type}" base_url="${url}?a=[ACTTYPE]"/>`;
  const { InfoCards } = parse(
    extension(
      'infocards',
      `<card type="TYPE_PRODUCT" priority="7.9" sponsored="0" headline="lost"><teaser_text>lost</teaser_text>
      <placement show_in_endcap="true"/><product_card headline="Shoes"><image image_url="a.png"/><offer price="1" rating="4.5"/>
      <offer price="2"/></product_card>${event('TYPE_ACTION_ENDCAP', 'act')}${event('TYPE_IMPRESSION_ENDCAP', 'seen')}
      ${event('TYPE_EXPAND', 'lost')}</card>
      <card type="toString"><placement show_in_endcap="false"/>${event('TYPE_ACTION_ENDCAP', 'lost')}</card>`,
    ),
  );
  const [shoes, other] = InfoCards!.adCardSet!.getCards();
  // The priority "7.9" is cut to 7, and sponsored="0" is expected to count as true.
  expect(shoes.data).toMatchObject({ type: 1, priority: 7, sponsored: true });
  // The headline stands on the card itself instead of on its product_card, and must not be taken
  // over. The same goes for teaser_text given as an element.
  expect(shoes.data).not.toHaveProperty('headline');
  expect(shoes.getCardText('teaser_text')).toBe('');
  // "toString" is a name that every plain object inherits. It must give type 0 and not be found as
  // a known type.
  expect(other.getCardType()).toBe(0);

  const product = shoes.getProductCard();
  expect(product.getCardImage().getImageUrl()).toBe('a.png');
  expect(product.countCardEntries('offer')).toBe(2);
  expect(product.getFirstOffer().getOfferPrice()).toBe('1');
  // The offer has no action, yet the chain of getters must end in an empty string and not fail.
  expect(product.getFirstOffer().getOfferAction().getCardTarget()).toBe('');
  // Changes an offer inside the copy and then looks at the original, which shows that nested
  // records are copied too.
  product.cloneCardRecord().getFirstOffer().setDescription('changed');
  expect(product.getFirstOffer().getCardDescription()).toBe('');

  const { trackingEvents, xml } = InfoCards!;
  // Only the first card is shown in the end cap, so the action address "lost" of the second one is
  // missing. The placeholder becomes "action_headline_click" for the action and nothing for the
  // impression.
  expect(trackingEvents.getTrackingUrls('video_card_endcap_action')).toEqual(['act?a=action_headline_click']);
  expect(trackingEvents.getTrackingUrls('video_card_endcap_impression')).toEqual(['seen?a=']);
  expect(xml).toContain('product_card');
});
