import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { PlayerModuleApi } from '../../../player/api/module-api';
import { FakeApplication } from '../../../player/app/fake-application';
import { PlayerState, StateFlag } from '../../../player/state/player-state';
import { VideoData } from '../../../videodata/video-data';
import { AdModule } from '../ad-module';
import { PlayerAd } from '../ads/player-ad';
import { TapwellAdLoader } from '../loaders/tapwell-ad-loader';
import type { AdBreak } from './ad-break';

class FakeAd extends PlayerAd {
  show = vi.fn();
}

let application: FakeApplication;
let module: AdModule;
let now = 0;

/** `emptySlots`: breaks for which there is no ad. */
function create(args: Record<string, unknown>, emptySlots: number[] = []): void {
  vi.spyOn(TapwellAdLoader.prototype, 'load').mockImplementation(function (this: unknown) {
    const { adBreak } = this as { adBreak: AdBreak };
    if (emptySlots.includes(adBreak.id)) adBreak.loadAdBreak();
    else adBreak.setAdBreakAd(new FakeAd(1, 2));
  });
  application = new FakeApplication({});
  const { mainPlayer } = application.players;
  mainPlayer.videoData = new VideoData({ tpwl: '1', instream: '1', length_seconds: '100', ...args });
  mainPlayer.loading.playbackHolds = ['ad'];
  vi.spyOn(mainPlayer.seeking, 'getCurrentTime').mockImplementation(() => now);
  module = new AdModule(application, new PlayerModuleApi(application, 1));
  module.create();
  vi.advanceTimersByTime(10);
}

/** Each break's part of the video, in seconds; behind the start or the end that is -1 or 100. */
const getRanges = () =>
  application.players.mainPlayer.cueRanges.getCueRanges().map(({ id, start, end, visible }) => {
    const [from, to] = [start, end].map((time) => Math.min(Math.max(time / 1000, -1), 100));
    return `${id}: ${from}-${to}${visible ? '' : ' hidden'}`;
  });
const enter = (id: number) => application.raise('crn_ad', { id: String(id) });
const getShown = () => module.scheduler?.currentBreak?.id;

beforeEach(() => {
  vi.useFakeTimers();
  now = 0;
});
afterEach(() => {
  module.dispose();
  application.dispose();
  vi.restoreAllMocks();
  vi.useRealTimers();
});

test.for<[name: string, emptySlots: number[], ranges: string[]]>([
  ['all have ads', [], ['0: -1-29.999', '1: 30-59.999', '2: 60-100', '3: 100-100']],
  ['one in the video has none', [1], ['0: -1-59.999', '2: 60-100', '3: 100-100']],
  ['none has any', [0, 1, 2, 3], []],
])('breaks share the video, and nothing holds it up any more, when %s', ([, emptySlots, ranges]) => {
  create({ ad_slots: '0,30,60,-1' }, emptySlots);
  expect(getRanges()).toEqual(ranges);
  expect(application.players.mainPlayer.loading.playbackHolds).toEqual([]);
});

test.for([false, true])(
  'after an ad in the video it goes on, unless the viewer has followed the ad: %s',
  (isFollowed) => {
    create({ ad_slots: '30' });
    const start = vi.spyOn(application.commands, 'startPlayback');
    enter(0);
    const { ad } = module.scheduler!.currentBreak!;
    if (isFollowed) ad!.publish('select');
    ad!.publish('adEnd');
    vi.advanceTimersByTime(10);
    expect(start).toHaveBeenCalledTimes(isFollowed ? 0 : 1);
    expect(getRanges()).toEqual([]);
  },
);

test('a break that follows another too closely is neither promised nor shown', () => {
  create({ ad_slots: '30,60,-1', midroll_freqcap: '50' });
  now = 30;
  enter(0);
  module.scheduler!.currentBreak!.ad!.publish('adEnd');
  expect(getRanges()).toEqual(['1: 60-100 hidden', '2: 100-100']);
  now = 60;
  enter(1);
  expect(getShown()).toBeUndefined();
  // The viewer has paused in between.
  now = 40;
  vi.advanceTimersByTime(35_000);
  expect(getRanges()[0]).toBe('1: 60-100');
  now = 60;
  vi.advanceTimersByTime(20_000);
  enter(1);
  expect(getShown()).toBe(1);
});

test('nobody is interrupted while dragging: what counts is where that ends', () => {
  create({ ad_slots: '30,60' });
  const { states } = application.players.mainPlayer;
  states.setPlayerState(new PlayerState(StateFlag.Playing | StateFlag.SeekPending));
  now = 30;
  enter(0);
  now = 10;
  application.raise('endseeking');
  expect(getShown()).toBeUndefined();
  enter(0);
  now = 70;
  states.setPlayerState(new PlayerState(StateFlag.Playing));
  application.raise('endseeking');
  expect(getShown()).toBe(1);
});
