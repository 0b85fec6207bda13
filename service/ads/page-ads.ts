/*
 * Describes sample pages whose ads show something beside the player, and writes the XML that
 * answers their ad tags. A sample names its ads by `name=...`, and the same names are the keys of
 * `pageAdAnswers`, so both must change together. Each answer function takes the origin from the
 * request's URL, builds absolute addresses with it and hands its parts to `writeAd`, which puts
 * the common frame around them. The small helpers are constants defined below the table, so the
 * answer functions may be called only after the module has loaded.
 */
import type { SampleExtras } from '../catalogue';
import { writeSchedule } from './ad-kinds';

/** Ads that also show something beside the player. Only the page /watch has room for that. */
export const pageAdSamples: ({ id: string; title: string } & SampleExtras)[] = [
  {
    id: 'zvAdBeside',
    title: 'An ad with a companion that tells why it is shown',
    flags: 'desktop_companion_wta_support=true',
    ads: { slots: '0', tagName: 'beside' },
  },
  {
    id: 'zvAdScripted',
    title: 'A bumper, then an ad whose companion is written by a script',
    ads: {
      slots: '0',
      // Both entries are for the start, and their order gives the order of the ads: `beside`
      // first, then `scripted`.
      getArgs: (origin) => ({
        vmap: writeSchedule(origin, [
          ['start', 'name=beside', true],
          ['start', 'name=scripted'],
        ]),
      }),
    },
  },
  {
    id: 'zvShelf',
    title: 'A shelf of products below the clock',
    ads: {
      slots: '0',
      getArgs: (origin) => ({ forced_ad: 1, force_ad_type: 'pla', force_ad_url: `${origin}/ads/tag?name=shelf` }),
    },
  },
];

/**
 * The rows differ on purpose in what a shelf must cope with: right-to-left text, a very long name,
 * a rating of 0, whole and broken ratings. Headlines and merchants are escaped later, but prices
 * are written as they are, so a price must not contain `&`, `<` or a double quote.
 */
const products: [headline: string, price: string, merchant: string, rating: number][] = [
  ['Paper boat, folded by hand from a tide table', '$12.00', 'Harbour Supplies', 4.5],
  ['Enamel teapot', '$38.50', 'Kettle & Sons', 3.2],
  ['ساعة حائط خشبية كبيرة بعقارب نحاسية تعمل بصمت تام طوال الليل', '$74.00', 'متجر الساعات', 4.9],
  [
    'A very long name for a rather small egg timer that turns once an hour and rings a bell which nobody can sleep through',
    '$9.99',
    'The Company of Merchants of Small Mechanical Timers and Bells',
    0,
  ],
  ['Rail pass for slow trains', '$120.00', 'Slow Rails', 4],
  ['Clock oil', '$4.20', 'Kettle & Sons', 2.6],
  ['Blue glass marble', '$1.50', 'Harbour Supplies', 5],
];

/** Answers to `/ads/tag?name=...`, by name. */
export const pageAdAnswers: Record<string, (url: URL) => string> = {
  // The video and the companion are separate creatives that share sequence 1, which marks them as
  // parts of one ad. It can be skipped after 5 of its 8 seconds.
  beside: ({ origin }) =>
    writeAd(
      origin,
      'beside',
      'Local ads',
      `<Creative sequence="1"><Linear skipoffset="00:00:05"><Duration>00:00:08</Duration>
<TrackingEvents>${writeTracking(origin, 'beside', 'skip')}</TrackingEvents>
<MediaFiles><MediaFile delivery="progressive" type="video/mp4" width="640" height="360">${origin}/ads/rails.mp4</MediaFile>
</MediaFiles></Linear></Creative>
<Creative sequence="1"><CompanionAds><Companion width="300" height="60">
<StaticResource creativeType="image/jpeg">${getPicture(origin)}</StaticResource>
<CompanionClickThrough>${origin}/ads/advertiser?ad=rails</CompanionClickThrough></Companion></CompanionAds></Creative>`,
      `<Extension type="why_this_ad"><UI><config><params><menu data="Why this ad?"/><got_it data="Got it"/>
<targeting_reason_header data="This ad may be based on:"/><targeting_reason data="The time of the day"/>
<targeting_reason data="مدينتك والقطارات التي تتوقف فيها"/><generic_message_left data="Visit "/>
<generic_message_hypertext data="Ad Settings"/><generic_message_right data=" to learn more."/></params></config></UI>
<CustomTracking>${writeTracking(origin, 'beside', 'why_this_ad_url', 'why_this_ad_got_it')}</CustomTracking></Extension>`,
    ),
  // The companion is HTML inside CDATA, so its tags aren't read as XML; it must therefore never
  // contain `]]>`. The click address stands outside CDATA, where the `&amp;` of `getPing` is
  // decoded.
  scripted: ({ origin }) =>
    writeAd(
      origin,
      'scripted',
      'Local ads',
      `<Creative sequence="1"><Linear><Duration>00:00:08</Duration>
<MediaFiles><MediaFile delivery="progressive" type="video/mp4" width="640" height="360">${origin}/ads/rails.mp4</MediaFile>
</MediaFiles></Linear></Creative>
<Creative sequence="1"><CompanionAds><Companion width="300" height="60"><HTMLResource><![CDATA[${scriptedCompanion(origin)}]]>
</HTMLResource><CompanionClickTracking>${getPing(origin, 'scripted', 'click')}</CompanionClickTracking></Companion>
</CompanionAds></Creative>`,
      '',
    ),
  // This ad has no video, only a picture and the cards. Without `join('')`, the template would put
  // commas between the cards.
  shelf: ({ origin }) =>
    writeAd(
      origin,
      'shelf',
      'SHOPPING',
      `<Creative><NonLinearAds><NonLinear width="300" height="60">
<StaticResource creativeType="image/jpeg">${getPicture(origin)}</StaticResource></NonLinear></NonLinearAds></Creative>`,
      `<Extension type="InfoCards">${products.map((product) => writeCard(origin, product)).join('')}</Extension>`,
    ),
};

/** An ad whose script tries to read the page around it. If that works, the ad shows the page's title. */
const scriptedCompanion = (
  origin: string,
) => `<style>a { display: block; height: 60px; color: #fff; background: #063 }</style>
<a href="${origin}/ads/advertiser?ad=rails" target="_top"></a><script>
let text = 'Take the slow train';
try { text = parent.document.title } catch {}
document.querySelector('a').textContent = text;
</script>`;

const getPicture = (origin: string) => `${origin}/vi/zvShelf/default.jpg`;

/**
 * Makes a text fit for an attribute in double quotes: `Kettle & Sons` becomes `Kettle &#38; Sons`.
 * One pass replaces all three characters, so the ampersands it writes aren't escaped again.
 */
const escapeValue = (text: string) => text.replace(/[<&"]/g, (c) => `&#${c.charCodeAt(0)};`);

/**
 * The address is already escaped for XML. Inside CDATA or in a direct request, `&amp;` would stay
 * as it is and spoil the `event` parameter.
 */
const getPing = (origin: string, id: string, event: string) => `${origin}/ads/track?ad=${id}&amp;event=${event}`;

/**
 * Without events, the result is an empty string.
 */
export const writeTracking = (origin: string, id: string, ...events: string[]) =>
  events.map((event) => `<Tracking event="${event}">${getPing(origin, id, event)}</Tracking>`).join('');

/** Returns a complete answer to an ad tag. */
export function writeAd(origin: string, id: string, system: string, creatives: string, extensions: string): string {
  // `creatives` and `extensions` go in as raw XML, so callers must escape the values in them. The
  // `id` is also the title and the `ad` parameter of the impression's address.
  return `<VAST version="3.0"><Ad id="${id}"><InLine><AdSystem>${system}</AdSystem><AdTitle>${id}</AdTitle>
<Impression>${getPing(origin, id, 'impression')}</Impression><Creatives>${creatives}</Creatives>
<Extensions>${extensions}</Extensions></InLine></Ad></VAST>`;
}

function writeCard(origin: string, [headline, price, merchant, rating]: (typeof products)[number]): string {
  // The number of reviews is derived from the rating: 4.5 gives 139.5, shown as (140), and 0 gives
  // (0). `[TRIGGER_TYPE]` is sent literally, as a placeholder in the address.
  return `<card type="TYPE_PRODUCT" teaser_text="Things that turn"><placement show_in_promotion_shelf="true"/>
<product_card headline="${escapeValue(headline)}"><image image_url="${getPicture(origin)}"/>
<offer price="${price}" merchant="${escapeValue(merchant)}" rating="${rating}" review_text="(${Math.round(rating * 31)})">
<action target="${origin}/ads/advertiser?ad=tea"/>
<event type="TYPE_IMPRESSION_GALLERY" base_url="${getPing(origin, 'shelf', 'shown')}&amp;by=[TRIGGER_TYPE]"/>
</offer></product_card></card>`;
}
