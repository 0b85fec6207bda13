/*
 * Supplies samples whose ads show cards, icons and questions, and the XML that the ad server gives
 * for their tags. A sample's `tagName` becomes `?name=` in its ad tag, and `AdServer` looks that
 * name up in `adExtraAnswers`, so the two must agree. The colours and the question don't travel in
 * that XML: `describeUi` packs them into a player argument. Addresses are built from the origin
 * handed in at call time.
 */
import type { SampleExtras } from '../catalogue';
import { writeAd, writeTracking } from './page-ads';

/** Samples whose ads show more than a video: cards before and after it, icons on it, questions to the viewer. */
export const adExtraSamples: ({ id: string; title: string } & SampleExtras)[] = [
  {
    id: 'zvAdBrand',
    title: "An advertiser's card, then an ad that asks how it is liked and how to stop it",
    ads: {
      slots: '0',
      tagName: 'brand',
      // The value starts with `[`, not `<`, so `describeAds` passes it on without treating it as
      // XML. `JSON.stringify` writes undefined members as null, which keeps later fields at their
      // places.
      getArgs: (origin) => ({ serialized_ad_ux_config: JSON.stringify([describeUi(origin)]) }),
    },
  },
  { id: 'zvAdCard', title: 'An ad that ends with a card', ads: { slots: '0', tagName: 'card' } },
];

/** Makes a message in the format of the ad server: a list of fields, which are numbered from 1. */
function makeMessage(fields: Record<number, unknown>): unknown[] {
  // Field n lands at index n - 1, and numbers left out become undefined: fields 1, 3 and 6 give
  // six members with gaps at indexes 1, 3 and 4. Without fields the maximum is minus infinity,
  // which `Array.from` takes as length 0.
  const numbers = Object.keys(fields).map(Number);
  return Array.from({ length: Math.max(...numbers) }, (_, index) => fields[index + 1]);
}

function describeUi(origin: string): unknown[] {
  const skipButton = makeMessage({ 1: ['#B3472EE0'], 2: ['#B3472EFF'] });
  const question = makeMessage({ 1: true, 6: 1, 7: 1, 8: 'Do you like this ad?', 9: 'Thank you!', 10: 60 });
  const brandCard = ['Paper Boat Tea', getPicture(origin), 'Fresh from the harbour', undefined, false];
  // The card is a plain list, so its order counts too: five members come from `brandCard`,
  // undefined fills field 6, and the colours become fields 7 and 8.
  return makeMessage({ 1: skipButton, 3: question, 6: [...brandCard, undefined, '#F3E7D0FF', '#333F'] });
}

/**
 * With a single query parameter the address needs no escaping in XML text or attributes.
 * `answerBanner` answers `ad=mark` with the boat.
 */
const getPicture = (origin: string) => `${origin}/ads/banner?ad=mark`;

/** Answers to `/ads/tag?name=...`, by name. */
export const adExtraAnswers: Record<string, (url: URL) => string> = {
  brand: ({ origin }) =>
    writeAd(
      origin,
      'brand',
      'Local ads',
      writeLinear(
        origin,
        'brand',
        `<Icons>${writeIcon(origin, 'choices', 'right', 'top')}${writeIcon(origin, 'seal', 'left', 'top')}</Icons>`,
      ),
      `<Extension type="why_this_ad"><UI><config><params><menu data="Why this ad?"/><got_it data="Got it"/>
<targeting_reason_header data="This ad may be based on:"/><targeting_reason data="The time of the day"/>
<targeting_reason data="The place where you are" learn_more="1"/><learn_more data="Learn more"/>
<generic_message_left data="Visit "/><generic_message_hypertext data="Ad Settings"/>
<generic_message_right data=" to learn more."/></params></config></UI>
<CustomTracking>${writeTracking(origin, 'brand', 'why_this_ad_url', 'why_this_ad_got_it')}</CustomTracking></Extension>
<Extension type="mute"><UI><config><params><mute_gone data="You won't see this ad again."/>
<mute_question data="What was wrong with it?"/><mute_undo data="Undo"/><mute_hover_text data="Stop seeing this ad"/>
</params></config></UI><SurveyOptions>${['Seen too often', 'Not for me', 'It covered something']
        .map(
          (label, index) => `<SurveyOption><DisplayName>${label}</DisplayName>
<URL>${getPing(origin, 'brand', `reason${index + 1}`)}</URL></SurveyOption>`,
        )
        .join('')}</SurveyOptions>
<CustomTracking>${writeTracking(origin, 'brand', 'mute_interaction_url', 'mute_url', 'mute_undo_url')}</CustomTracking>
</Extension>`,
    ),
  card: ({ origin }) =>
    writeAd(
      origin,
      'card',
      'Local ads',
      writeLinear(origin, 'card'),
      `<Extension type="InfoCards"><card type="TYPE_WEBSITE"><placement show_in_endcap="true"/>
<website_card headline="Paper Boat Tea" description="Fresh from the harbour"><icon image_url="${getPicture(origin)}"/>
</website_card><action title="Visit the shop" target="${origin}/ads/advertiser?ad=tea"/></card></Extension>`,
    ),
};

/**
 * The ampersand is escaped because the address stands in XML text without CDATA, where a bare one
 * would make the whole answer malformed.
 */
const getPing = (origin: string, id: string, event: string) => `${origin}/ads/track?ad=${id}&amp;event=${event}`;

const writeLinear = (origin: string, id: string, icons = '') => `
<Creative sequence="1"><Linear skipoffset="00:00:05"><Duration>00:00:15</Duration>${icons}
<TrackingEvents>${writeTracking(origin, id, 'skip', 'complete', 'feedbackShown', 'feedbackLike', 'feedbackDislike')}</TrackingEvents>
<VideoClicks><ClickThrough>${origin}/ads/advertiser?ad=tea</ClickThrough></VideoClicks>
<MediaFiles><MediaFile delivery="progressive" type="video/mp4" width="640" height="360">${origin}/ads/tea.mp4</MediaFile>
</MediaFiles></Linear></Creative>`;

/**
 * `program` is also the `ad` value of both reports, which keeps the views and clicks of several
 * icons apart.
 */
const writeIcon = (origin: string, program: string, x: string, y: string) => `
<Icon program="${program}" width="32" height="32" xPosition="${x}" yPosition="${y}">
<StaticResource creativeType="image/png">${getPicture(origin)}</StaticResource>
<IconClicks><IconClickThrough>${origin}/ads/advertiser?ad=rails</IconClickThrough>
<IconClickTracking>${getPing(origin, program, 'click')}</IconClickTracking></IconClicks>
<IconViewTracking>${getPing(origin, program, 'view')}</IconViewTracking></Icon>`;
