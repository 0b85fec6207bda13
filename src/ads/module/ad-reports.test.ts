/*
 * Checks what the ad module sends out: the parameters of pings, the header with the viewer's token
 * and the tag address built for a break. It also checks one display setting taken from the video's
 * arguments. The tests call create to build a module on a fake application, and those that log
 * events replace the browser's senders with spies.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { PlayerModuleApi } from '../../player/api/module-api';
import { FakeApplication } from '../../player/app/fake-application';
import { VideoData } from '../../videodata/video-data';
import { AdModule } from './ad-module';
import { TapwellAdLoader } from './loaders/tapwell-ad-loader';

let application: FakeApplication;
let module: AdModule;

function create(args: Record<string, unknown>): void {
  vi.spyOn(TapwellAdLoader.prototype, 'load').mockImplementation(() => {});
  application = new FakeApplication({});
  // The given arguments are spread last, so a test can override the two defaults.
  application.players.mainPlayer.videoData = new VideoData({ tpwl: '1', instream: '1', ...args });
  module = new AdModule(application, new PlayerModuleApi(application, 1));
  module.create();
}

afterEach(() => {
  module.dispose();
  application.dispose();
  vi.restoreAllMocks();
});

// In the rows, null means that no ping at all may go out. An ad_len of 8.04 must arrive as 8040,
// and ck_xy 12x34 is split into i_x 12 and i_y 34.
test.for<[code: number, fields: Record<string, unknown>, ping: Record<string, string> | null]>([
  [2, { break_type: 2, sst: 30 }, { event: '1', break_type: '2', m_pos: '30' }],
  [4, { at: '1_2', ad_len: 8.04, sst: 0, break_type: 1 }, { event: '2', ad_len: '8040', break_type: '1' }],
  [7, { ad_error: 32, error_code: 402, ad_id: 'a' }, { event: '5', error_code: '9', vak_error: '402' }],
  [7, { ad_error: 32, error_code: 1009, ad_id: 'a' }, null],
  [7, { ad_error: 32, error_code: 402 }, null],
  [7, { ad_error: 21, ad_id: 'a' }, null],
  [9, {}, null],
  [15, { ck_xy: '12x34' }, { event: '6', i_x: '12', i_y: '34' }],
])('event %i with %o tells the service %o', ([code, fields, ping]) => {
  create({});
  const sent = vi.spyOn(HTMLImageElement.prototype, 'src', 'set').mockImplementation(() => {});
  module.logger.logAdEvent(code, fields);
  const params = sent.mock.calls.map(([url]) => Object.fromEntries(new URL(url).searchParams));
  expect(params).toEqual(ping ? [expect.objectContaining(ping)] : []);
});

test('the viewer’s token goes out only where nobody can read it', () => {
  create({ oauth_token: 'secret' });
  const setHeader = vi.spyOn(XMLHttpRequest.prototype, 'setRequestHeader');
  vi.spyOn(XMLHttpRequest.prototype, 'send').mockImplementation(() => {});
  vi.spyOn(HTMLImageElement.prototype, 'src', 'set').mockImplementation(() => {});
  // The plain address must come first: the spy adds up calls over both rounds, so the counts are 0
  // and then 1.
  for (const baseZvUrl of ['http://www.zuvio.com/', 'https://www.zuvio.com/']) {
    Object.assign(application.config, { baseZvUrl });
    module.logger.logAdEvent(2);
    const isSecure = baseZvUrl.startsWith('https');
    expect(setHeader.mock.calls.filter(([name]) => name === 'Authorization')).toHaveLength(isSecure ? 1 : 0);
  }
});

test('an ad may want the video’s title off the picture', () => {
  // JSON turns undefined inside an array into null, so the third round tests a null field.
  for (const infoBar of [[true], [], undefined]) {
    create({ serialized_ad_ux_config: JSON.stringify([[null, null, null, infoBar]]) });
    expect(module.allowsInfoBar()).toBe(!infoBar?.[0]);
  }
});

test.for<[breakId: number, scp: string, expected: string]>([
  [0, '', 'pos=pre'],
  [1, 'a=1&pos=x', 'a=1&pos=mid,1'],
  [2, 'pos=x', '&pos=post'],
])('the ad tag of break %i says where it lies', ([breakId, scp, expected]) => {
  // The three slots yield breaks 0, 1 and 2. An existing pos is replaced, not doubled: a=1&pos=x
  // becomes a=1&pos=mid,1 for break 1, while c=3 passes through unchanged.
  create({ ad_slots: '0,30,-1', ad_tag: `https://ads.example/tag?scp=${encodeURIComponent(scp)}&c=3` });
  const url = new URL(new TapwellAdLoader(module.scheduler!.breaks[breakId], module, 1).buildAdTagUrl());
  expect(Object.fromEntries(url.searchParams)).toMatchObject({ c: '3', scp: expected });
});
