/*
 * Feeds short VMAP texts to `parseVmap` and checks the map it returns, from a break's start in
 * seconds to the requests for its ads. `parse` supplies the root element, so a test writes only
 * the breaks. Player mode and flags are shared module state, which tests set before parsing and
 * the hook clears afterwards.
 */
import { afterEach, expect, test } from 'vitest';
import { parseXmlDocument } from '../../../base/dom/xml-documents';
import { adsSdkSettings, setAdsSdkFlags } from '../core/settings';
import { AdsRequest } from '../model/ads-request';
import { parseVastAds } from './vast-parser';
import { parseVmap } from './vmap-parser';

const request = Object.assign(new AdsRequest(), { adTagUrl: 'schedule', contentTitle: 'Title' });
const parse = (breaks: string) =>
  parseVmap(parseXmlDocument(`<vmap:VMAP xmlns:vmap="v" xmlns:zv="z">${breaks}</vmap:VMAP>`), request).breaks;

const tag = (url: string) => `<vmap:AdSource><vmap:AdTagURI> ${url} </vmap:AdTagURI></vmap:AdSource>`;

const setFlags = (...names: string[]) =>
  setAdsSdkFlags({ isEnabled: (name) => names.includes(name), getNumber: () => 0, getString: () => '' });

afterEach(() => {
  adsSdkSettings.servicePlayerMode = false;
  setFlags();
});

test('breaks in their places, with addresses and answers', () => {
  adsSdkSettings.servicePlayerMode = true;
  const inline = `<vmap:AdSource><vmap:VASTAdData><VAST version="3.0"><Ad id="inline"><InLine><AdSystem/></InLine></Ad></VAST>
    </vmap:VASTAdData></vmap:AdSource>`;
  // "START" and "00:00:00.000" both give 0, so the two breaks share one list. In the second, the
  // inline response ends the search: the tag before it is dropped and the one after it isn't read.
  // 01:30:00 is 1 * 3600 + 30 * 60 = 5400 seconds.
  const breaks = parse(`<vmap:AdBreak timeOffset="START">${tag('first')}</vmap:AdBreak><vmap:Other/>
    <vmap:AdBreak timeOffset="00:00:00.000">${tag('lost')}${inline}${tag('late')}</vmap:AdBreak>
    <vmap:AdBreak timeOffset="01:30:00">${tag('middle')}</vmap:AdBreak><vmap:AdBreak timeOffset="end"/>`);
  expect([...breaks.keys()]).toEqual([0, 5400, -1]);
  const [first, second] = breaks.get(0)!.map((source) => source.request);
  expect(first).toMatchObject({ adTagUrl: 'first', adsResponse: undefined, contentTitle: 'Title', videoStartDelay: 0 });
  expect(second.adTagUrl).toBe('');
  expect(parseVastAds(second.adsResponse as XMLDocument)[0].id).toBe('inline');
  expect(breaks.get(5400)![0].request.videoStartDelay).toBe(5_400_000);
  // A break without sources still gets an entry, so the schedule doesn't count as empty.
  expect(breaks.get(-1)).toEqual([]);
});

test('a bumper at several times; what else the service says holds at the first', () => {
  setFlags('disable_freqcap_for_tessil');
  // "#1" would be refused as a time, but the listed break times replace the break's own offset, so
  // it is never parsed.
  const breaks = parse(`<vmap:AdBreak timeOffset="#1">${tag('a')}<vmap:Extensions>
    <vmap:Extension type="bumper" suppress_bumper="false"/>
    <vmap:Extension type="vmap:ZVBreakTime"><zv:BreakTime timeOffset="00:00:10"/><zv:BreakTime timeOffset="End"/></vmap:Extension>
    <vmap:Extension type="zuvio"><zv:BreakProperty break_type="independent" disable_frequency_capping="1"/></vmap:Extension>
    </vmap:Extensions></vmap:AdBreak>`);
  const bumper = { isBumper: true, showBumper: true };
  expect(breaks.get(10)).toMatchObject([{ ...bumper, breakType: 5, frequencyCapExempt: true }]);
  // `toEqual` takes missing and undefined properties as equal, but would fail if the copy for the
  // second time kept break type 5.
  expect(breaks.get(-1)).toEqual([{ ...bumper, request: expect.objectContaining({ adTagUrl: 'a' }) }]);
});

test('a schedule ends after 500 breaks, and each of them after 50 tags', () => {
  // The 60 breaks at the start have a tag each, and only 50 stay. The others cover seconds 0 to
  // 599, which makes 600 different keys, of which 500 stay; the rest is dropped without an error.
  const start = `<vmap:AdBreak timeOffset="start">${tag('a')}</vmap:AdBreak>`.repeat(60);
  const others = Array.from({ length: 600 }, (_, i) => `<vmap:AdBreak timeOffset="0:0:${i}"/>`);
  const breaks = parse(start + others.join(''));
  expect([breaks.size, breaks.get(0)!.length]).toEqual([500, 50]);
});

test.for<[breaks: string, message: string]>([
  ['', 'The response does not contain any valid ads.'],
  ['<vmap:AdBreak timeOffset="50%"/>', 'Cannot parse the timeOffset value for the adslist response: 50%.'],
  [
    '<vmap:AdBreak timeOffset="start"><vmap:AdSource/></vmap:AdBreak>',
    'VMAP unsupported node in <vmap:AdBreak>: vmap:AdSource',
  ],
  [
    '<vmap:AdBreak timeOffset="start"><vmap:Extensions><Other/></vmap:Extensions></vmap:AdBreak>',
    'Unknown node in <vmap:Extensions>: Other',
  ],
])('%s is refused: %s', ([breaks, message]) => {
  expect(() => parse(breaks)).toThrow(message);
});
