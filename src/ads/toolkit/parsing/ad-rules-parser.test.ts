/*
 * Runs short playlists through `parseAdRules` and checks the breaks by their offset in seconds, or
 * the message of the error that refuses the playlist.
 */
import { expect, test } from 'vitest';
import { parseXmlDocument } from '../../../base/dom/xml-documents';
import { AdsRequest } from '../model/ads-request';
import { parseAdRules } from './ad-rules-parser';

const parse = (breaks: string) =>
  parseAdRules(parseXmlDocument(`<Playlist>${breaks}</Playlist>`), new AdsRequest()).breaks;

test('breaks with their ad tags', () => {
  const breaks = parse(`<Preroll><Ad bumper="Always">a</Ad><Ad> </Ad><Ad bumper="">b</Ad></Preroll>
    <Midroll timeOffset="00:10:00"><Ad/></Midroll><Postroll/><Midroll timeOffset="00:00:00"><Ad>c</Ad></Midroll>`);
  // The last midroll is at 00:00:00, which is also the preroll's offset, so its ad joins that
  // break and no fourth key appears. Ten minutes give 600, and -1 is the postroll.
  expect([...breaks.keys()]).toEqual([0, 600, -1]);
  expect(breaks.get(0)).toMatchObject([
    { request: { adTagUrl: 'a' }, isBumper: true, showBumper: true },
    { request: { adTagUrl: 'b' }, isBumper: true, showBumper: false },
    { request: { adTagUrl: 'c' }, isBumper: false, showBumper: false },
  ]);
  // An ad without an address is left out, but its break stays, with an empty list.
  expect(breaks.get(600)).toEqual([]);
});

test.for<[breaks: string, message: string]>([
  ['', 'The ad playlist response was malformed or empty.'],
  ['<Midroll timeOffset="10"/>', 'Cannot parse the timeOffset value for the adslist response: 10.'],
  ['<Other/>', 'The ad response was not understood and cannot be parsed.'],
  ['<Preroll><Other/></Preroll>', 'The ad response was not understood and cannot be parsed.'],
])('%s is refused: %s', ([breaks, message]) => {
  expect(() => parse(breaks)).toThrow(message);
});
