/*
 * Runs whole VAST documents through parseVastAds and checks the ads that come out. Two tests
 * follow a full ad, one for the video and one for the overlays, icons and companions around it.
 * The others check that long lists are cut and that invalid documents are refused with a clear
 * message. Many documents contain entries marked "lost", which must not appear in the result.
 */
import { expect, test } from 'vitest';
import { parseXmlDocument } from '../../../base/dom/xml-documents';
import type { LinearCreative } from '../model/creatives';
import { parseVastAds } from './vast-parser';

const parse = (body: string, version = '3.0') =>
  parseVastAds(parseXmlDocument(`<VAST version="${version}">${body}</VAST>`));

/**
 * Builds an ad that is valid except for what the caller puts into or beside its Linear element, so
 * that a refusal comes from that part alone.
 */
const withLinear = (linear: string, others = '') =>
  `<Ad><InLine><AdSystem>x</AdSystem><Creatives><Creative><Linear skipoffset="25%">${linear}</Linear>${others}
  </Creative></Creatives></InLine></Ad>`;

test('a video with everything that hangs on it', () => {
  const [ad] = parse(
    `<Ad id="a" sequence="2"><InLine><AdSystem>x</AdSystem><Impression> </Impression>
    <Impression><![CDATA[ http://ads.example/shown?a=1&b=2 ]]></Impression><constructor/><Extensions><Extension/></Extensions>
    <Creatives><Creative><CompanionAds><Companion/></CompanionAds></Creative><Creative sequence="1"><Linear><Icons><Icon/></Icons>
    <Duration>00:01:05.5</Duration><AdParameters>a=1, b = x,c,d=e=f</AdParameters>
    <TrackingEvents><Tracking event="firstQuartile">http://ads.example/25</Tracking><Tracking event="progress">lost</Tracking>
    <Tracking event="progress" offset="50%">half</Tracking><Tracking event="progress" offset="00:00:05">five</Tracking></TrackingEvents>
    <VideoClicks><ClickThrough>http://shop.example</ClickThrough><ClickTracking>clicked</ClickTracking></VideoClicks>
    <MediaFiles><Mezzanine/><MediaFile> </MediaFile><MediaFile type="Video/MP4" delivery="progressive" maxBitrate="800" width="640">http://ads.example/a.mp4
    </MediaFile></MediaFiles></Linear></Creative></Creatives></InLine></Ad>`,
  );
  // The blank Impression is left out. The address in CDATA loses its outer spaces and keeps its
  // plain "&".
  expect(ad).toMatchObject({ id: 'a', sequence: 2, impressionUrls: ['http://ads.example/shown?a=1&b=2'] });
  const creative = ad.getLinearCreative()!;
  // 00:01:05.5 is 60 + 5.5 = 65.5 seconds. Only one media file may remain, as the blank one and
  // Mezzanine give none. Its single maxBitrate serves as the lower bound too, and the missing
  // height becomes 0.
  expect(creative).toMatchObject({
    duration: 65.5,
    clickThroughUrl: 'http://shop.example',
    adParameters: { a: '1', b: 'x' },
    mediaFiles: [
      { url: 'http://ads.example/a.mp4', mimeType: 'video/mp4', minBitrate: 800, maxBitrate: 800, height: 0 },
    ],
  });
  // Event names are found in any letter case.
  expect(creative.trackingEvents.getTrackingUrls('FIRSTQUARTILE')).toEqual(['http://ads.example/25']);
  // The addresses from ClickTracking are kept as the event "click".
  expect(creative.trackingEvents.getTrackingUrls('click')).toEqual(['clicked']);
  // The length passed in counts, here 8 seconds, so 50% becomes 4 and comes before the fixed 5.
  // The progress event without an offset is missing.
  expect(creative.trackingEvents.sortProgressEvents(8)).toEqual([
    { url: 'half', seconds: 4 },
    { url: 'five', seconds: 5 },
  ]);
});

test('what lies over the video and beside it', () => {
  const [ad] = parse(`<Ad><InLine><AdSystem>x</AdSystem><Creatives>
    <Creative sequence="1"><Linear><Icons><Icon program="Choices" width="20" height="10" xPosition="RIGHT" offset="00:00:05">
      <IconClicks><IconClickThrough>why</IconClickThrough><IconClickFallbackImages/></IconClicks>
      <StaticResource creativeType="image/png">icon.png</StaticResource></Icon>
      <Icon><StaticResource creativeType="text/javascript">lost</StaticResource></Icon></Icons></Linear></Creative>
    <Creative id="c" sequence="2"><NonLinearAds><NonLinear id="overlay" width="300" height="50" minSuggestedDuration="00:00:08">
      <NonLinearClickThrough>shop</NonLinearClickThrough><IFrameResource/><StaticResource creativeType="IMAGE/PNG">a.png</StaticResource></NonLinear>
      <TrackingEvents><Tracking event="start">started</Tracking></TrackingEvents></NonLinearAds></Creative>
    <Creative><NonLinearAds><TrackingEvents><Tracking event="start">nothing</Tracking></TrackingEvents></NonLinearAds></Creative>
    <Creative><NonLinearAds/></Creative>
    <Creative sequence="2"><CompanionAds required="any"><Companion width="300" height="250" adSlotID="slot"><AltText>x</AltText>
      <StaticResource creativeType="image/png">b.png</StaticResource><HTMLResource>html</HTMLResource></Companion><Companion/>
    </CompanionAds></Creative></Creatives></InLine></Ad>`);
  const [linear, overlay, empty] = ad.creatives;
  // Five Creative elements give three creatives: the empty NonLinearAds gives none, and the
  // companions go to companionGroups.
  expect(ad.creatives.length).toBe(3);
  const { icons } = linear as LinearCreative;
  // The icon with only a script is dropped. A missing duration gives -1, and "RIGHT" is put in
  // lower case.
  expect(icons.map(({ settings }) => settings)).toMatchObject([
    { program: 'Choices', xPosition: 'right', offset: { value: 5 }, duration: -1, clickThroughUrl: 'why' },
  ]);
  // The empty IFrameResource comes first in the document but is filtered out, so the image is the
  // resource. The creativeId is that of the Creative element, not the id "overlay".
  expect(overlay).toMatchObject({ ad, creativeId: 'c', sequence: 2, resource: 'a.png', clickThroughUrl: 'shop' });
  expect(overlay).toMatchObject({ width: 300, minSuggestedDuration: 8, isCompanion: false });
  expect(overlay.trackingEvents.getTrackingUrls('start')).toEqual(['started']);
  expect(empty.trackingEvents.getTrackingUrls('start')).toEqual(['nothing']);
  // The HTML resource is chosen although it stands after the image, which becomes the alternative.
  // The companion without a resource is gone.
  expect(ad.companionGroups).toMatchObject([
    {
      required: 'any',
      entries: [
        {
          adSlotId: 'slot',
          creative: { resource: 'html', sequence: 2, isCompanion: true },
          alternatives: [{ creative: { resource: 'b.png' } }],
        },
      ],
    },
  ]);
});

test('endless lists end', () => {
  const icon = (_: unknown, i: number) => `<Icon program="${i}"><StaticResource>a</StaticResource></Icon>`;
  const icons = `<Icons>${Array.from({ length: 100 }, icon).join('')}</Icons>`;
  const creatives = `<Creative><Linear>${icons}</Linear></Creative><Creative><NonLinearAds>${'<NonLinear/>'.repeat(500)}</NonLinearAds></Creative>`;
  // Every list is longer than its limit: 60 ads, each with 50 error addresses, 100 icons and 500
  // overlays.
  const ads = parse(
    `<Ad><InLine><AdSystem/>${'<Error>e</Error>'.repeat(50)}<Creatives>${creatives}</Creatives></InLine></Ad>`.repeat(
      60,
    ),
  );
  expect(ads).toHaveLength(50);
  // 101 is the video plus 100 overlays. The limit is applied to the overlays of one element and
  // checked again only before the next Creative.
  expect([ads[0].errorUrls.length, ads[0].creatives.length]).toEqual([20, 101]);
  expect(ads[0].getLinearCreative()!.icons).toHaveLength(20);
});

// The same empty Ad is refused in different ways: as the first ad it makes the response malformed,
// but after a valid ad it is reported as an unknown node.
test.for<[body: string, message: string, version?: string]>([
  ['<Ad/>', 'Invalid VAST version', '5.0'],
  ['<Error>http://ads.example/none</Error>', 'The VAST response document is empty.'],
  ['<Ad/>', 'VAST response was malformed and could not be parsed.'],
  ['<Ad><InLine/></Ad>', 'VAST response was malformed and could not be parsed.'],
  [withLinear('<Other/>'), 'Unknown node in <Linear>: Other'],
  [withLinear('', '<NonLinearAds/>'), 'Duplicate node in <Creative>: NonLinearAds'],
  [`${withLinear('')}<Ad/>`, 'Unknown node in <VAST>: Ad'],
])('%s is refused: %s', ([body, message, version]) => {
  expect(() => parse(body, version)).toThrow(message);
});
