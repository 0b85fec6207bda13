/*
 * Tests how ad breaks are loaded, placed on the timeline, shown and removed. Setting up a test
 * starts an ad module in a fake application, with a loader that answers at once instead of
 * requesting anything. Tests then move the playback time by assigning it, raise cue range events
 * and publish the ads' own events by hand, and compare the ranges that remain and the break that
 * shows. Timers are fake, and the scheduler moves on to its next break from a timer, so time must
 * be advanced before a result can be read.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { PlayerTypes } from '../../../base/values/player-numbers';
import { Cuepoint, type CuepointEvent } from '../../../media/segments/live-metadata';
import { PlayerModuleApi } from '../../../player/api/module-api';
import { FakeApplication } from '../../../player/app/fake-application';
import { PlayerState, StateFlag } from '../../../player/state/player-state';
import { VideoData } from '../../../videodata/video-data';
import { AdBreakKind, AdBreakPosition } from '../../ad-break-position';
import { AdModule } from '../ad-module';
import { AdType, PlayerAd } from '../ads/player-ad';
import { TapwellAdLoader } from '../loaders/tapwell-ad-loader';
import { AdBreak } from './ad-break';

/**
 * Records calls instead of playing anything. Such an ad ends only when a test publishes its end.
 */
class FakeAd extends PlayerAd {
  show = vi.fn();
  override setSizeMode = vi.fn();
}

class HiddenAd extends FakeAd {
  override isVisible = false;
}

let application: FakeApplication;
let module: AdModule;
/**
 * Playback time in seconds. The mocked player reads it on each call, so assigning it is a jump.
 * The clock of the fake timers is separate.
 */
let now = 0;
/** Ids of the breaks that were asked to load. */
let requested: number[] = [];
/**
 * Called at the moment a break gets its ad, so a test can replace it before the next load.
 */
let makeAd: () => PlayerAd;

/** `emptySlots`: breaks for which there is no ad. */
function create(args: Record<string, unknown>, emptySlots: number[] = []): void {
  // Has to be a function, not an arrow, because the break is reached through the loader that
  // "this" refers to.
  vi.spyOn(TapwellAdLoader.prototype, 'load').mockImplementation(function (this: unknown) {
    const { adBreak } = this as { adBreak: AdBreak };
    requested.push(adBreak.id);
    // An empty slot hands control back to the break without an ad. Its loading then ends with
    // nothing to show.
    if (emptySlots.includes(adBreak.id)) adBreak.loadAdBreak();
    else adBreak.setAdBreakAd(makeAd());
  });
  application = new FakeApplication({});
  const { mainPlayer } = application.players;
  mainPlayer.videoData = new VideoData({ tpwl: '1', instream: '1', length_seconds: '100', ...args });
  // Pretends that the video is waiting for its ads, so that a test can check that the module ends
  // this wait.
  mainPlayer.loading.playbackHolds = ['ad'];
  vi.spyOn(mainPlayer.seeking, 'getCurrentTime').mockImplementation(() => now);
  module = new AdModule(application, new PlayerModuleApi(application, 1));
  module.create();
  // Each loaded break asks for the next one from a zero-length timer, so several timers have to
  // run in turn before all breaks are loaded.
  vi.advanceTimersByTime(10);
}

/** Each break's cue range in seconds. Times before the video become -1, times after it 100. */
const getRanges = () =>
  application.players.mainPlayer.cueRanges.getCueRanges().map(({ id, start, end, visible }) => {
    const [from, to] = [start, end].map((time) => Math.min(Math.max(time / 1000, -1), 100));
    return `${id}: ${from}-${to}${visible ? '' : ' hidden'}`;
  });
/**
 * Raises only the event. It doesn't move the playback time, which a test sets itself where it
 * matters.
 */
const enter = (id: number) => application.raise('crn_ad', { id: String(id) });
const getShown = () => module.scheduler?.currentBreak?.id;
const getAd = () => module.scheduler!.currentBreak!.ad as FakeAd;

beforeEach(() => {
  vi.useFakeTimers();
  now = 0;
  requested = [];
  makeAd = () => new FakeAd(1, AdType.Instream);
});
// The module and the application are disposed of while the mocks and fake timers are still in
// place, so their cleanup can't touch real timers.
afterEach(() => {
  module.dispose();
  application.dispose();
  vi.restoreAllMocks();
  vi.useRealTimers();
});

// A slot of -1 is the end of the video. When break 1 turns out to be empty, the range of break 0
// is removed and added again up to break 2: 60,000 - 1 ms, shown as 59.999.
test.for<[name: string, emptySlots: number[], ranges: string[]]>([
  ['all have ads', [], ['0: -1-29.999', '1: 30-59.999', '2: 60-100', '3: 100-100']],
  ['one in the video has none', [1], ['0: -1-59.999', '2: 60-100', '3: 100-100']],
  ['none has any', [0, 1, 2, 3], []],
])('breaks share the video, and nothing holds it up any more, when %s', ([, emptySlots, ranges]) => {
  create({ ad_slots: '0,30,60,-1' }, emptySlots);
  expect(getRanges()).toEqual(ranges);
  expect(application.players.mainPlayer.loading.playbackHolds).toEqual([]);
});

test.for<[situation: string, goesOn: boolean, prepare: (ad: PlayerAd) => void]>([
  ['they watch', true, () => {}],
  ['they have followed the ad', false, (ad) => ad.publish('select')],
  [
    'they have paused the ad',
    false,
    () => {
      module.isPaused = true;
    },
  ],
  ['the video is over', false, () => application.players.mainPlayer.playback.endPlayback()],
])('whether the video goes on after an ad when %s: %s', ([, goesOn, prepare]) => {
  create({ ad_slots: '30' });
  const start = vi.spyOn(application.commands, 'startPlayback');
  enter(0);
  const ad = getAd();
  prepare(ad);
  ad.publish('adEnd');
  vi.advanceTimersByTime(10);
  expect(start).toHaveBeenCalledTimes(goesOn ? 1 : 0);
  // The break is used up in any case, even if the video stays stopped.
  expect(getRanges()).toEqual([]);
});

test('whoever jumps ahead while an ad shows has had it for the break there', () => {
  create({ ad_slots: '4,20,30,60' });
  enter(0);
  // The jump lands in the range of break 2, from 30 to 59.999, so that break goes together with
  // the one that has just ended. Break 1 was only jumped over and stays for a viewer who goes
  // back.
  now = 45;
  getAd().publish('adEnd');
  expect(getRanges()).toEqual(['1: 20-29.999', '3: 60-100']);
});

// A reload_count of 1 is a reload by the player, 0 one by the viewer. The ad at 30 has been seen,
// so after a reload by the player the breaks up to 30 are left out, even if playback is back at
// 10. A reload by the viewer forgets this, and a later one by the player then has nothing to leave
// out.
test.for<[how: string, reloadCounts: string[], breaks: number[], time?: number]>([
  ['by the player, goes on behind the ads that were seen', ['1'], [60, -1]],
  ['by the player, after the viewer has gone back, too', ['1'], [60, -1], 10],
  ['by the viewer, has them again', ['0'], [0, 30, 60, -1]],
  ['by the viewer and then the player, before it had them again, too', ['0', '1'], [0, 30, 60, -1]],
])('a video that is loaded anew %s', ([, reloadCounts, breaks, time = 40]) => {
  create({ ad_slots: '0,30,60,-1', video_id: 'video' });
  now = 30;
  enter(1);
  getAd().publish('adEnd');
  now = time;
  for (const reload_count of reloadCounts) {
    module.destroy();
    const args = { ad_slots: '0,30,60,-1', video_id: 'video', reload_count };
    application.players.mainPlayer.videoData = new VideoData(args);
    module.create();
  }
  expect(module.scheduler!.breaks.map(({ position }) => position.getAdBreakOffset())).toEqual(breaks);
});

test('whoever jumps over a break before the video begins gets one ad for both', () => {
  // This first round only sets everything up. All its breaks are empty, and the module is created
  // again below with a loader that answers on demand.
  create({ ad_slots: '0,20,60' }, [0, 1, 2]);
  module.destroy();
  const loading: AdBreak[] = [];
  vi.spyOn(TapwellAdLoader.prototype, 'load').mockImplementation(function (this: unknown) {
    loading.push((this as { adBreak: AdBreak }).adBreak);
  });
  module.create();
  now = 30;
  // Answers the load that has waited longest. The millisecond lets the scheduler handle the result
  // and ask for the next break, which the next call then finds in the list.
  const answer = () => {
    loading.shift()!.setAdBreakAd(makeAd());
    vi.advanceTimersByTime(1);
  };
  answer();
  // The range would end before break 1, at 19.999, where the viewer no longer is. It is extended
  // to 1 ms past the current time, 30,000 + 1, so that the ad before the video can still show.
  expect(getRanges()).toEqual(['0: -1-30.001']);
  enter(0);
  // At this end, break 1 at 20 seconds is the last one passed, but it is still loading. It is
  // noted as passed and removed as soon as its answer comes.
  getAd().publish('adEnd');
  answer();
  answer();
  expect(getRanges()).toEqual(['2: 60-100']);
});

test('a break that follows another too closely is neither promised nor shown', () => {
  create({ ad_slots: '30,60,-1', midroll_freqcap: '50' });
  now = 30;
  enter(0);
  getAd().publish('adEnd');
  // The ad ended at 30. The break at 60 would come 30 seconds later, less than the 50 required, so
  // its marker is hidden. The one at the end comes 70 seconds later and stays visible.
  expect(getRanges()).toEqual(['1: 60-100 hidden', '2: 100-100']);
  now = 60;
  enter(1);
  expect(getShown()).toBeUndefined();
  // At 40 seconds, 35 seconds after the ad, the break at 60 would come late enough. Its marker is shown again.
  now = 40;
  vi.advanceTimersByTime(35_000);
  expect(getRanges()[0]).toBe('1: 60-100');
  now = 60;
  // Makes it 55 seconds since the ad, more than the required 50. The entry that was refused above
  // has left the break in place, so it can still be shown.
  vi.advanceTimersByTime(20_000);
  enter(1);
  expect(getShown()).toBe(1);
});

test.for<[what: string, state: StateFlag, endEvent: 'endseeking' | 'applicationplayerstatechange']>([
  ['dragging', StateFlag.Playing | StateFlag.SeekPending, 'endseeking'],
  ['paused', StateFlag.Paused, 'applicationplayerstatechange'],
])('nobody is interrupted while %s: what counts is where that ends', ([, state, endEvent]) => {
  create({ ad_slots: '30,60' });
  const { states } = application.players.mainPlayer;
  states.setPlayerState(new PlayerState(state));
  now = 30;
  enter(0);
  // The viewer ends up before both breaks, so neither is due, although the range of break 0 was
  // entered on the way.
  now = 10;
  application.raise(endEvent);
  expect(getShown()).toBeUndefined();
  enter(0);
  // Now the end lies in the range of break 1. That one shows, not break 0, whose range was
  // entered.
  now = 70;
  states.setPlayerState(new PlayerState(StateFlag.Playing));
  application.raise(endEvent);
  expect(getShown()).toBe(1);
});

test.for<[how: string, state: StateFlag]>([
  ['jumps', StateFlag.Playing | StateFlag.PausedForSeek],
  ['drags', StateFlag.Playing | StateFlag.PausedForSeek | StateFlag.SeekPending],
])('whoever %s to the very end gets the ad there once the video is over', ([, state]) => {
  create({ ad_slots: '30' });
  const { playback, states } = application.players.mainPlayer;
  states.setPlayerState(new PlayerState(state));
  // The only break has a range from 30 to the end of the video, so a jump to the end enters it.
  now = 100;
  enter(0);
  application.raise('endseeking');
  expect(getShown()).toBeUndefined();
  playback.endPlayback();
  application.raise('applicationplayerstatechange');
  expect(getShown()).toBe(0);
});

test('an overlay stays till the next break', () => {
  makeAd = () => new FakeAd(1, AdType.Overlay);
  create({ ad_slots: '10,30' });
  enter(0);
  const overlay = getAd();
  overlay.publish('adSettled');
  // Entering the range of the break that already shows doesn't replace it. The same overlay is
  // shown again, in its normal size.
  enter(0);
  expect(overlay.setSizeMode).toHaveBeenCalledExactlyOnceWith('normal');
  enter(1);
  expect([overlay.isDisposed(), getShown()]).toEqual([true, 1]);
});

test('a break that comes besides the others waits for the end of an ad', () => {
  create({ ad_slots: '10', independent_break_offsets: '20', pla: '1' });
  const shelf = new FakeAd(14, AdType.ProductShelf);
  const independent = new AdBreak(module, 7, new AdBreakPosition(AdBreakKind.Independent, 20), []);
  independent.setAdBreakAd(shelf);
  // Puts the break straight among the loaded ones, under an id of its own, so that the test needs
  // no loader for it.
  module.scheduler!.loadedBreaks.set(7, independent);
  enter(0);
  // The ad of break 0 has stopped the video, so this id is only noted. The end of that ad then
  // shows the shelf.
  enter(7);
  expect(shelf.show).not.toHaveBeenCalled();
  getAd().publish('adEnd');
  expect(shelf.show).toHaveBeenCalledOnce();
});

// Ads aren't tied to the slots they were requested for. Slot 2 is reached first and takes the
// first ad, slot 0 then meets the failed one and is removed, and slot 1 gets the ad that was
// requested after the first had ended.
test('of the ads that are loaded ahead, the first slot gets the first one; a failed one costs its slot', () => {
  create({ ad_slots: '60,120,180,240', midroll_prefetch_size: '2' }, [1]);
  expect(requested).toEqual([0, 1]);
  enter(2);
  expect(getShown()).toBe(2);
  // The failed load hasn't removed a range yet, because it isn't settled which slot it will cost.
  expect(getRanges()).toHaveLength(4);
  getAd().publish('adEnd');
  expect(requested).toEqual([0, 1, 2]);
  enter(0);
  expect(getShown()).toBeUndefined();
  expect(getRanges().map((range) => range[0])).toEqual(['1', '3']);
  enter(1);
  expect(getShown()).toBe(1);
});

const announce = (start: number, event: CuepointEvent = 'start', name = '') =>
  module.contentVideoData.publish('cuepointupdated', [new Cuepoint(start, 0, undefined, name, event)]);
/**
 * Live ranges all share one id, so tests raise events with the range itself, not with an id.
 */
const getLiveRanges = () => application.players.mainPlayer.cueRanges.getCueRanges().filter(({ id }) => id === 'livead');

// The last column lists the breaks that remain. A name identifies a break even if its time moves
// from 120 to 123, while different names keep two breaks apart at a distance of half a second.
// Without names, 120 and 120.01 count as the same break.
test.for<[how: string, announcements: Parameters<typeof announce>[], starts: number[]]>([
  [
    'by its name, with a better time',
    [
      [120, 'predictStart', 'a'],
      [123, 'start', 'a'],
      [127, 'continue', 'a'],
    ],
    [123],
  ],
  ['by its time, and while it lasts', [[120], [120.01], [124, 'continue'], [128, 'stop']], [120.01]],
  [
    'beside another one, however close',
    [
      [120, 'start', 'a'],
      [120.5, 'start', 'b'],
      [120, 'start', 'a'],
    ],
    [120, 120.5],
  ],
])('a live stream may announce a break again %s', ([, announcements, starts]) => {
  create({ livestream: '1', ad_slots: '-1' });
  now = 100;
  for (const one of announcements) announce(...one);
  // The ranges start at random times and are sorted by them, so the ends have to be sorted here.
  const ends = getLiveRanges().map(({ end }) => end / 1000);
  // A live range ends at the start of its break, so these ends are the announced times.
  expect(ends.sort((a, b) => a - b)).toEqual(starts);
});

test('live breaks that are reached together follow one another, and then the stream goes on', () => {
  create({ livestream: '1', ad_slots: '-1' });
  const { commands, players } = application;
  const { states } = players.mainPlayer;
  // The module has to find the player paused after it asks for a pause, so the mock changes the
  // state as well.
  vi.spyOn(commands, 'pausePlayback').mockImplementation(() =>
    states.setPlayerState(new PlayerState(StateFlag.Paused)),
  );
  const start = vi.spyOn(commands, 'startPlayback');
  states.setPlayerState(new PlayerState(StateFlag.Playing));
  now = 100;
  for (const time of [120, 125, 130]) announce(time);
  const ranges = getLiveRanges();
  // All three ranges are entered ahead of time, at 100. The breaks are reached only when the
  // ranges are left, at 130.
  for (const range of ranges) application.raise('crn_ad', range);
  now = 130;
  for (const range of ranges) application.raise('crx_ad', range);
  for (let i = 0; i < 3; i++) {
    // Each ad is shown once, and the stream must not start between two of them. It starts a single
    // time, after the last one.
    expect([getAd().show.mock.calls.length, module.isPaused, start.mock.calls.length]).toEqual([1, false, 0]);
    getAd().publish('adEnd');
    vi.advanceTimersByTime(1);
  }
  expect([getShown(), start.mock.calls]).toEqual([undefined, [[PlayerTypes.Main]]]);
});

test('in a live stream, a break that shows nothing doesn’t hold up the next one', () => {
  create({ livestream: '1', ad_slots: '-1' });
  now = 100;
  const reachBreak = (start: number, ad: PlayerAd) => {
    makeAd = () => ad;
    announce(start);
    // Takes the first live range, so the second call relies on the range of the finished break
    // being gone.
    const [range] = getLiveRanges();
    application.raise('crn_ad', range);
    now = start;
    application.raise('crx_ad', range);
  };
  const hiddenAd = new HiddenAd(2, AdType.Companion);
  reachBreak(120, hiddenAd);
  // The hidden ad gives up its place at once, without an end being published.
  expect([hiddenAd.isDisposed(), getShown()]).toEqual([true, undefined]);
  const ad = new FakeAd(1, AdType.Instream);
  reachBreak(150, ad);
  expect(ad.show).toHaveBeenCalledOnce();
});

test('the host hears of no end while the ads there are given up, but of one that stays', () => {
  makeAd = () => {
    const ad = new FakeAd(1, AdType.Instream);
    // Showing the ad makes its player the presenting one, and disposing of it gives the screen
    // back to the video, which has already ended.
    ad.show.mockImplementation(() => application.players.setPresentingPlayer(PlayerTypes.Ad));
    ad.addDisposeCallback(() => module.restoreAfterAd());
    return ad;
  };
  create({ ad_slots: '-1' });
  application.slots.ad = module;
  application.players.mainPlayer.states.setPlayerState(new PlayerState(StateFlag.Ended));
  enter(0);
  module.destroy();
  expect(application.takeRaised('onStateChange')).toEqual([]);
  // Runs the timers that are due at once. Only then is the end of the video reported, a single
  // time.
  vi.advanceTimersByTime(0);
  expect(application.takeRaised('onStateChange')).toEqual([[0]]);
});
