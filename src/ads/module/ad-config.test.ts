/*
 * Checks how the raw arguments of a video become ad settings, and how its text of slots becomes a
 * sorted list of breaks. The table tests build a new config or list for each row, so no state
 * passes between rows. The prefetched response has its own test, because taking it changes the
 * config.
 */
import { expect, test } from 'vitest';
import { PlayerConfig } from '../../videodata/player-config';
import { AdConfig } from './ad-config';
import { getAdBreakPositions } from './breaks/ad-slots';

const read = (args: Record<string, unknown>, playerArgs: Record<string, unknown> = {}) =>
  new AdConfig(new PlayerConfig(playerArgs), args);

const tv = { c: 'TVHTML5' };
const uncapped = { fflags: 'disable_client_side_midroll_freq_capping=true' };

// `adtest: '0'` gives true because a text that isn't empty is truthy, while `tpwl: '0'` goes
// through the flag parser and gives false. On a TV `noOverlays` is true, so the experiment is
// ignored and the cap stays 90.
test.for<[name: string, args: Record<string, unknown>, playerArgs: Record<string, unknown>, expected: object]>([
  ['nothing', {}, {}, { instream: false, adTest: false, midrollFreqCap: -1, showContentThumbnail: true }],
  ['flags', { instream: '10', tpwl: '0', adtest: '0' }, {}, { instream: true, tapwell: false, adTest: true }],
  ['a frequency cap', { midroll_freqcap: '90' }, {}, { midrollFreqCap: 90 }],
  ['a cap that the server keeps', { midroll_freqcap: '90' }, uncapped, { midrollFreqCap: -1 }],
  ['a cap on a TV', { midroll_freqcap: '90' }, { ...tv, ...uncapped }, { midrollFreqCap: 90 }],
  ['overlays on a TV', { zelt: '1', invideo: '1', mpu: '1' }, tv, { zelt: false, invideo: false, mpu: false }],
  ['overlays on a phone', { invideo: '1' }, { is_html5_mobile_device: '1' }, { isTorvik: true, invideo: false }],
  ['the thumbnail as text', { show_content_thumbnail: 'false' }, {}, { showContentThumbnail: true }],
  ['the thumbnail as a switch', { show_content_thumbnail: false }, {}, { showContentThumbnail: false }],
])('reads %s', ([, args, playerArgs, expected]) => {
  // Compares only the fields that the row names.
  expect(read(args, playerArgs)).toMatchObject(expected);
});

test('a response that the service has fetched serves one request', () => {
  const config = read({ server_prefetched_vast: '<VAST/>' });
  expect([config.takePrefetchedResponse(), config.takePrefetchedResponse()]).toEqual(['<VAST/>', undefined]);
});

// -1 means the end, so it comes last although it is the smallest number. The entries "x" and "-5"
// are dropped.
test.for<[slots: string | undefined, offsets: number[]]>([
  [undefined, [0]],
  ['-1,30,0,7.5', [0, 7.5, 30, -1]],
  // Duplicates count once: two breaks at the start would wait for each other.
  ['0,0,x,-5,-1', [0, -1]],
])('the slots %o are breaks at %o', ([slots, offsets]) => {
  expect(getAdBreakPositions(slots).map((position) => position.getAdBreakOffset())).toEqual(offsets);
});
