import { expect, test } from 'vitest';
import { parseXmlDocument } from '../../../base/dom/xml-documents';
import { parseVastAds } from './vast-parser';

const parse = (body: string, version = '3.0') =>
  parseVastAds(parseXmlDocument(`<VAST version="${version}">${body}</VAST>`));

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
    <MediaFiles><Mezzanine/><MediaFile type="Video/MP4" delivery="progressive" maxBitrate="800" width="640">http://ads.example/a.mp4
    </MediaFile></MediaFiles></Linear></Creative></Creatives></InLine></Ad>`,
  );
  expect(ad).toMatchObject({ id: 'a', sequence: 2, impressionUrls: ['http://ads.example/shown?a=1&b=2'] });
  const creative = ad.getLinearCreative()!;
  expect(creative).toMatchObject({
    duration: 65.5,
    clickThroughUrl: 'http://shop.example',
    adParameters: { a: '1', b: 'x' },
    mediaFiles: [
      { url: 'http://ads.example/a.mp4', mimeType: 'video/mp4', minBitrate: 800, maxBitrate: 800, height: 0 },
    ],
  });
  expect(creative.trackingEvents.getTrackingUrls('FIRSTQUARTILE')).toEqual(['http://ads.example/25']);
  expect(creative.trackingEvents.getTrackingUrls('click')).toEqual(['clicked']);
  expect(creative.trackingEvents.sortProgressEvents(8)).toEqual([
    { url: 'half', seconds: 4 },
    { url: 'five', seconds: 5 },
  ]);
});

test.for<[body: string, message: string, version?: string]>([
  ['<Ad/>', 'Invalid VAST version', '5.0'],
  ['<Error>http://ads.example/none</Error>', 'The VAST response document is empty.'],
  ['<Ad/>', 'VAST response was malformed and could not be parsed.'],
  ['<Ad><InLine/></Ad>', 'VAST response was malformed and could not be parsed.'],
  [withLinear('<Other/>'), 'Unknown node in <Linear>: Other'],
  [withLinear('', '<Linear/>'), 'Duplicate node in <Creative>: Linear'],
])('%s is refused: %s', ([body, message, version]) => {
  expect(() => parse(body, version)).toThrow(message);
});
