/*
 * Plays whole ad schedules with inline answers, a fake player and fake timers, and compares the
 * order of what the player is told with a short string. The helpers start and configure build a
 * schedule and attach the listeners that fill the shared log. A test then moves the content with
 * jumpTo, which doesn't wait for answers, and calls watchAds or takeHeard, which do wait and then
 * empty the log. Each expectation therefore covers just the events since the last one.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { adErrors, createAdPlayError } from '../../core/ad-errors';
import type { AdEvent } from '../../core/ad-event';
import { type AdsRenderingSettings, adsSdkSettings, setAdsSdkFlags } from '../../core/settings';
import { AdDisplayContainer } from '../../display/ad-display-container';
import { type AdBreakSource, CuePointSchedule } from '../../model/ad-break-schedule';
import { AdsRequest } from '../../model/ads-request';
import type { VastAd } from '../../model/vast-ad';
import { type AdsManagerLoadedEvent, PlayerAdsLoader } from '../../requests/ads-loader';
import { AdsManager } from '../ads-manager';
import { adsManagers, createAdsManager } from '../create-ads-manager';
import { FakeAdPlayer } from '../video/fake-ad-player';
import { VmapAdsManager } from './vmap-ads-manager';

/**
 * An id that contains "overlay" gets the ad system that hasDelayedOverlay looks for, so the id
 * decides whether an overlay at the start can be delayed.
 */
const makeAd = (id: string, creative: string) => `
  <Ad id="${id}"><InLine><AdSystem>${id.includes('overlay') ? 'ADLUME' : 'Test'}</AdSystem><AdTitle>${id}</AdTitle>
  <Impression>http://ads.test/</Impression><Creatives><Creative>${creative}</Creative></Creatives></InLine></Ad>`;
const video = (id: string, parameters = '') =>
  makeAd(
    id,
    `<Linear><Duration>00:00:20</Duration><AdParameters>${parameters}</AdParameters><MediaFiles>
    <MediaFile delivery="progressive" type="video/mp4" width="640" height="360">http://ads.test/a.mp4</MediaFile>
    </MediaFiles></Linear>`,
  );
/**
 * getOverlayTime takes the 8 seconds from minSuggestedDuration, so the overlay's timer runs for
 * 8000 ms.
 */
const overlay = (id: string) =>
  makeAd(
    id,
    `<NonLinearAds><NonLinear width="300" height="50" minSuggestedDuration="00:00:08">
    <StaticResource creativeType="image/png">http://ads.test/a.png</StaticResource></NonLinear></NonLinearAds>`,
  );

/** A source that returns these ads. */
function source(answer: string, properties: Partial<AdBreakSource> = {}): AdBreakSource {
  const request = Object.assign(new AdsRequest(), { adsResponse: `<VAST version="3.0">${answer}</VAST>` });
  return { request, isBumper: false, showBumper: false, ...properties };
}

/** Stands for the manager of an overlay. Draws nothing, and only raises events. */
class FakeOverlayManager extends AdsManager {
  /**
   * The controller goes by this kind: it lets the content go on before the overlay starts, and
   * sets the timer that closes it.
   */
  override readonly kind = 'overlay';

  override start(): void {
    super.start();
    this.dispatchAdEvent('start');
  }

  /** The ad's servers are told of missing pictures before the overlay closes. */
  override reportLatePictures(): void {
    heard.push('report');
  }
}

let player: FakeAdPlayer;
let container: HTMLElement;
let loader: PlayerAdsLoader;
let manager: VmapAdsManager;
let content: { currentTime: number; duration: number };
/** What the player is told: "pause", "resume", the id of each ad that starts, "close" of an overlay, "error", "end". */
let heard: string[];
/**
 * Keeps the ads themselves, because their podInfo is read after they have played.
 */
let startedAds: VastAd[];

beforeEach(() => {
  // The settings are one shared object, and a test below turns servicePlayerMode off, so they are
  // set again before each test.
  Object.assign(adsSdkSettings, { embeddedInPlayer: true, servicePlayerMode: true, activityMonitorEnabled: false });
  setFlags({});
  // Must come before the loader and the manager are made, so that their timers run on the fake
  // clock.
  vi.useFakeTimers();
  vi.spyOn(HTMLImageElement.prototype, 'src', 'set').mockImplementation(() => {});
  adsManagers.overlay = (ads) => new FakeOverlayManager(ads);
  player = new FakeAdPlayer();
  container = document.body.appendChild(document.createElement('div'));
  loader = new PlayerAdsLoader({
    createAdsManager,
    createScheduleManager: (schedule, adsLoader) => new VmapAdsManager(schedule, adsLoader),
  });
  content = { currentTime: 0, duration: 1000 };
  heard = [];
  startedAds = [];
});

afterEach(() => {
  // One test destroys its manager itself, so destroy has to bear a second call.
  manager.destroy();
  loader.dispose();
  container.remove();
  vi.restoreAllMocks();
  vi.useRealTimers();
});

/** Sets the experiment flags. Missing flags have the number 0, as in the player. */
function setFlags(flags: Record<string, number>): void {
  setAdsSdkFlags({
    isEnabled: (name) => Boolean(flags[name]),
    getNumber: (name) => flags[name] ?? 0,
    getString: () => '',
  });
}

/** Starts a schedule. Each break consists of its time and its sources. */
async function start(breaks: [number, AdBreakSource[]][], settings?: Partial<AdsRenderingSettings>): Promise<void> {
  configure(breaks, settings);
  manager.init();
  manager.start();
  await settle();
}

function configure(breaks: [number, AdBreakSource[]][], settings?: Partial<AdsRenderingSettings>): void {
  const schedule = new CuePointSchedule();
  for (const [offset, sources] of breaks) schedule.addAdsAtTimeOffset(sources, offset);
  manager = new VmapAdsManager(schedule, loader);
  manager.configure(new AdDisplayContainer(container, null, player.api, () => ''), settings, content);
  manager.listen('contentPauseRequested', () => heard.push('pause'));
  manager.listen('contentResumeRequested', () => heard.push('resume'));
  manager.listen('allAdsCompleted', () => heard.push('end'));
  manager.listen('adError', () => heard.push('error'));
  manager.listen('autoClose', () => heard.push('close'));
  manager.listen('start', (event: AdEvent) => {
    startedAds.push(event.getAd()!);
    heard.push(event.getAd()!.id);
  });
}

/** Gives sources time to answer, and ads time to start. */
async function settle(): Promise<void> {
  // Promise callbacks run between the steps, so an answer can lead to the next request within one
  // call. The 10 ms in all are far less than the tracker's poll interval.
  for (let i = 0; i < 10; i++) await vi.advanceTimersByTimeAsync(1);
}

function jumpTo(time: number): void {
  content.currentTime = time;
  // The tracker polls every 250 ms, so it sees the new position once.
  vi.advanceTimersByTime(250);
}

async function takeHeard(): Promise<string> {
  await settle();
  return heard.splice(0).join(' ');
}

/** Plays all ads that have loaded, and returns the events. */
async function watchAds(): Promise<string> {
  await settle();
  let cuedCount = -1;
  // Stops when a round has cued nothing new, or when the last entry has no ad id. The 20 below is
  // the duration that video() gives its ads.
  while (cuedCount !== player.cued.length && player.cued.at(-1)?.ad_id) {
    cuedCount = player.cued.length;
    player.reach(1, 0);
    player.reach(0, 20);
    await settle();
  }
  return takeHeard();
}

test('a break ends with the program that lay over the content', async () => {
  await start([[0, [source(overlay('a'))]]]);
  await takeHeard();
  // The controller takes this event for the end of the current answer. It finds no further one, so
  // it asks for the content to resume and ends the break.
  manager.getCurrentAdBreak()!.manager!.dispatchAdEvent('allAdsCompleted');
  expect(await takeHeard()).toBe('resume end');
});

test('each break plays once, in its place, while the viewer jumps about', async () => {
  const offsets = [0, 300, 600, -1];
  await start(offsets.map((offset) => [offset, [source(video(`at${offset}`))]]));
  expect(manager.getCuePoints()).toEqual(offsets);
  expect(await watchAds()).toBe('pause at0 resume');
  jumpTo(299);
  expect(await watchAds()).toBe('');
  // At 700 the breaks at 300 and 600 have both been passed, but getDueEntries returns only the
  // later one. The other stays unplayed for a jump back.
  jumpTo(700);
  expect(await watchAds()).toBe('pause at600 resume');
  // The break at 300 seconds is due, but the viewer leaves it before its ads have loaded. It plays later.
  jumpTo(350);
  jumpTo(100);
  expect(await watchAds()).toBe('');
  jumpTo(300);
  expect(await watchAds()).toBe('pause at300 resume');
  jumpTo(650);
  expect(await watchAds()).toBe('');

  const clearSession = vi.spyOn(loader, 'resetAdSession');
  // With a known duration, isStillDue accepts the break after the content only in the last 2
  // seconds, here from 998 on.
  jumpTo(1000);
  loader.completeContent();
  expect(clearSession).not.toHaveBeenCalled();
  expect(loader.acceptsPublicRequests).toBe(false);
  expect(await watchAds()).toBe('pause at-1 resume end');
  expect(clearSession).toHaveBeenCalledOnce();
  expect(loader.acceptsPublicRequests).toBe(true);
  // The numbers follow the place in the content, not the order of playing: the break at 600 played
  // before the one at 300.
  expect(startedAds.map(({ podInfo }) => podInfo.podIndex)).toEqual([0, 2, 1, -1]);
});

// An error is raised only if all sources have answered without a single ad. The lone bumper did
// return one, so its break ends without an error once dropLoneBumpers has removed it. Two waiting
// bumpers aren't enough for hasEnough, so the third source is asked before the break is announced.
test.for<[name: string, sources: AdBreakSource[], heard: string]>([
  ['no ads', [source('')], 'error resume end'],
  ['no answer that can be read', [source('<Ad'), source(video('a'))], 'pause a resume end'],
  ['a last one without ads', [source(video('a')), source('')], 'pause a resume end'],
  ['ads that nobody can play', [source(makeAd('a', '<Linear/>')), source(video('b'))], 'pause b resume end'],
  ['a place left empty on purpose', [source(video('a', 'rm=true'))], 'resume end'],
  ['a bumper without ads', [source(video('a'), { isBumper: true }), source('')], 'resume end'],
  ['a bumper for itself', [source(video('a'), { isBumper: true, showBumper: true })], 'pause a resume end'],
  [
    'bumpers and ads',
    [source(video('a'), { isBumper: true }), source(video('b'), { isBumper: true }), source(video('c'))],
    'pause a b c resume end',
  ],
])('a break before the video with %s', async ([, sources, expected]) => {
  await start([[0, sources]]);
  expect(await watchAds()).toBe(expected);
});

test('of an overlay and a video in one answer the video interrupts', async () => {
  await start([[0, [source(overlay('a') + video('b'))]]]);
  // The pause comes before the ad's id, because the fake player starts an ad only when reach is
  // called.
  expect(await takeHeard()).toBe('pause');
  expect(manager.getFirstAd()).toMatchObject({ id: 'b' });
  expect(await watchAds()).toBe('b resume end');
});

test('a video that goes on from the middle doesn’t wait for a break without ads', async () => {
  content.currentTime = 400;
  await start([
    [0, [source(video('a'))]],
    [300, [source('')]],
  ]);
  // At 400 only the break at 300 is due, so "a" isn't requested. No "end" follows, as the break at
  // 0 hasn't played.
  expect(await takeHeard()).toBe('error resume');
});

test.for<[name: string, react: () => unknown]>([
  ['asks for the ad', () => manager.hasCurrentAd() && manager.getCurrentAd()],
  [
    'fails at its end',
    () => {
      // Throws when the player is left without an ad, which is the moment an ad is taken away.
      if (!player.cued.at(-1)!.ad_id) throw new Error('Not my ad');
    },
  ],
])(
  'each ad that can’t be played leaves its place, and the last one the video, when a listener %s',
  async ([, react]) => {
    await start([[0, [source(video('a')), source(video('b')), source(video('c') + video('d'))]]]);
    player.onDataChange = react;
    // Fails "a" and "b" before they start, so their ids are never heard.
    for (const _ of 'ab') {
      manager.failCurrentAd(createAdPlayError(adErrors.mediaFailed));
      await settle();
    }
    player.reach(1, 0);
    manager.failCurrentAd(createAdPlayError(adErrors.mediaFailed));
    await settle();
    // The ads "a" to "c" share one pause, because the controller passes on only the first request.
    // After the failure of "c", "d" from the same answer is next, so no resume is heard yet.
    expect(await takeHeard()).toBe('pause c');
    manager.failCurrentAd(createAdPlayError(adErrors.mediaFailed));
    expect(await takeHeard()).toBe('resume end');
  },
);

test('whoever jumps ahead while an ad shows has had it for the breaks on the way', async () => {
  await start([0, 300, 600].map((offset) => [offset, [source(video(`at${offset}`))]]));
  player.reach(1, 0);
  // Set without jumpTo, so that the position changes while the ad shows and no poll interval
  // passes.
  content.currentTime = 350;
  expect(await watchAds()).toBe('pause at0 resume');
  jumpTo(360);
  expect(await watchAds()).toBe('');
  jumpTo(600);
  expect(await watchAds()).toBe('pause at600 resume end');
});

test('whoever jumps ahead while the ad before the content is asked for gets that one for both breaks', async () => {
  // Swallows the first request only. Later calls reach the real method.
  const answer = vi.spyOn(loader, 'requestAdsForBreak').mockImplementationOnce(() => () => {});
  await start([0, 300].map((offset) => [offset, [source(video(`at${offset}`))]]));
  jumpTo(350);
  expect(manager.hasBreakOnItsWay()).toBe(true);
  const [request, context] = answer.mock.calls[0];
  // Repeats the swallowed request with the same source. AdBreakAnswers compares sources, so it
  // accepts this as the answer it still awaits.
  loader.requestAdsForBreak(request, context);
  expect(await watchAds()).toBe('pause at0 resume end');
});

test('ads that come while the viewer pauses wait until the video goes on', async () => {
  await start([[300, [source(video('a'))]]]);
  jumpTo(310);
  // Without a running timer, isStillDue refuses a break within the content and marks it as not
  // played, so it can play later.
  manager.pauseCueTracker();
  expect(await watchAds()).toBe('resume');
  manager.startCueTracker();
  // The position has to differ from 310, since a poll at an unchanged time does nothing.
  jumpTo(311);
  expect(await watchAds()).toBe('pause a resume end');
});

test('each source is asked once, and no sooner than needed; its ads count through the whole break', async () => {
  const request = vi.spyOn(loader, 'requestAdsForBreak');
  await start([[0, [source(video('a') + video('b')), ...['c', 'd', 'e'].map((id) => source(video(id)))]]]);
  // Two answers are enough to announce the break, and the start of the first asks for a third. The
  // fourth source is asked when "c" begins to play.
  expect(request).toHaveBeenCalledTimes(3);
  expect(await watchAds()).toBe('pause a b c d e resume end');
  expect(request).toHaveBeenCalledTimes(4);
  // When "a" starts, four ads have come and one of four sources is unasked: 4 + 4 - 3 = 5. For
  // "c", two ads lie in the answer before it, so its position is 2 + 1 = 3.
  expect(startedAds.map(({ podInfo }) => `${podInfo.position}/${podInfo.totalAds}`)).toEqual([
    '1/5',
    '2/5',
    '3/5',
    '4/5',
    '5/5',
  ]);
});

test('a break that comes too soon is left out, the next one plays', async () => {
  await start([
    [300, [source(video('a'))]],
    [600, [source(video('b'))]],
  ]);
  const cap = manager.createAdBreakFrequencyCap(content, 60);
  // At 300 the last ad is 30 seconds old, which is within the cap of 60. After the clock moves on
  // by 60 it is about 90 seconds old, and the next break may play.
  cap.lastAdTime = Date.now() / 1000 - 30;
  jumpTo(300);
  expect(await watchAds()).toBe('resume');
  vi.setSystemTime(Date.now() + 60_000);
  jumpTo(600);
  expect(await watchAds()).toBe('pause b resume');
});

test('a break that was too early to be fetched ahead plays when the viewer comes back later', async () => {
  setFlags({ sdk_ad_prefetch_time_seconds: 10 });
  await start([
    [300, [source(video('a'))]],
    [600, [source(video('b'))]],
  ]);
  manager.createAdBreakFrequencyCap(content, 60).lastAdTime = Date.now() / 1000 - 30;
  // The break is 5 seconds away, so the cap counts 30 + 5 = 35 seconds, and the ads aren't
  // fetched.
  jumpTo(295);
  jumpTo(100);
  vi.setSystemTime(Date.now() + 60_000);
  jumpTo(300);
  expect(await watchAds()).toBe('resume pause a resume');
  jumpTo(600);
  expect(await watchAds()).toBe('pause b resume end');
});

test('ads are fetched ahead and announced, unless the viewer goes elsewhere', async () => {
  setFlags({ sdk_ad_prefetch_time_seconds: 10, enable_midroll_notify: 1, midroll_notify_time_seconds: 5 });
  await start([[300, [source(video('a'))]]]);
  const notices: unknown[] = [];
  for (const type of ['prefetched', 'adNotify', 'discardAdNotify'] as const) {
    manager.listen(type, ({ data }: AdEvent) => notices.push(type, data));
  }
  // 289 is too early for the 10 seconds of prefetching, 290 isn't. The notice begins at 295, 296
  // adds nothing, and 100 withdraws it. At 297 it is given again, but the ads aren't requested
  // twice.
  for (const time of [289, 290, 295, 296, 100, 297]) {
    jumpTo(time);
    // The ads must have arrived before the next jump, because only a prefetched break is
    // announced.
    await settle();
  }
  const data = { adBreakTime: 300 };
  expect(notices).toEqual(['prefetched', data, 'adNotify', data, 'discardAdNotify', undefined, 'adNotify', data]);
  jumpTo(300);
  expect(await watchAds()).toBe('resume pause a resume end');
});

test('beside the player, ads load before their break, one at a time, and play only in it', async () => {
  adsSdkSettings.servicePlayerMode = false;
  vi.spyOn(AdDisplayContainer.prototype, 'usesServicePlayer').mockReturnValue(false);
  setFlags({ sdk_ad_prefetch_time_seconds: 10 });
  const takeLoaded = async () => {
    await settle();
    // Empties the list, so each call shows only what was cued since the last. An empty string
    // stands for an entry without an ad.
    return player.cued.splice(0).map((vars) => vars.ad_id ?? '');
  };
  // watchAds can't be used here: it needs the last cued entry, which takeLoaded has removed.
  const play = async () => {
    player.reach(1, 0);
    player.reach(0, 20);
    return takeHeard();
  };
  const offsets = [0, 300, 600];
  configure(
    offsets.map((offset) => [offset, [source(video(`at${offset}`))]]),
    { enablePreloading: true },
  );
  expect(await takeLoaded()).toEqual(['at0']);
  // The file can't be loaded. It gets another try when its break begins.
  player.reach(0);
  expect(await takeLoaded()).toEqual(['']);
  manager.init();
  manager.start();
  expect(await takeLoaded()).toEqual(['at0']);
  expect(await play()).toBe('pause at0 resume');

  player.cued.length = 0;
  jumpTo(295);
  expect(await takeLoaded()).toEqual(['at300']);
  jumpTo(600);
  // The ad for 300 is given up before the one for 600 loads. It plays after the jump back.
  expect(await takeLoaded()).toEqual(['', 'at600']);
  expect(await play()).toBe('pause at600 resume');
  jumpTo(300);
  await settle();
  expect(await play()).toBe('pause at300 resume end');
});

test('an overlay leaves the video playing, waits some seconds at its start, stays in spite of an empty break, and goes by itself', async () => {
  const settings = { delayedOverlaySeconds: 10 };
  await start(
    [
      [0, [source(overlay('overlay'))]],
      [12, [source('')]],
      [30, [source(video('a'))]],
    ],
    settings,
  );
  expect(await takeHeard()).toBe('resume');
  // The overlay has waited for the 10 seconds set in delayedOverlaySeconds.
  jumpTo(10);
  expect(await takeHeard()).toBe('resume overlay');
  jumpTo(12);
  expect(await takeHeard()).toBe('error');
  // The jump to 12 has used up less than a second of the overlay's 8, so it is still there after 7
  // more and gone after another one.
  vi.advanceTimersByTime(7000);
  expect(manager.getCurrentAdBreak()?.timeOffset).toBe(0);
  vi.advanceTimersByTime(1000);
  expect(await takeHeard()).toBe('report close');
  expect(manager.getCurrentAdBreak()).toBeUndefined();
  jumpTo(30);
  expect(await watchAds()).toBe('pause a resume end');
});

test('before the next break replaces an overlay, missing pictures are reported', async () => {
  await start([
    [0, [source(overlay('overlay1'))]],
    [12, [source(overlay('overlay2'))]],
  ]);
  jumpTo(12);
  // No "close" is heard, because autoClose isn't raised when another break takes the overlay's
  // place.
  expect(await takeHeard()).toBe('resume overlay1 report resume overlay2');
});

test('an overlay stays while the viewer reads why it is shown', async () => {
  await start([[0, [source(overlay('overlay'))]]]);
  const shown = manager.getCurrentAdBreak()?.manager;
  shown?.dispatchAdEvent('why_this_ad_url');
  // Far longer than the overlay's 8 seconds, to show that the timer has stopped.
  vi.advanceTimersByTime(20_000);
  expect(await takeHeard()).toBe('resume overlay');
  shown?.dispatchAdEvent('why_this_ad_got_it');
  // The timer starts again with the full 8 seconds, not with the rest.
  vi.advanceTimersByTime(8000);
  expect(await takeHeard()).toBe('report close end');
});

test('a muted ad ends its break; a disposed schedule gives the loader back', async () => {
  // Counted before the schedule starts, so that the last check finds any timer left running.
  const timerCount = vi.getTimerCount();
  await start([
    [0, [source(video('a')), source(video('b'))]],
    [30, [source(video('c'))]],
  ]);
  player.reach(1, 0);
  manager.muteAd();
  // "b" is missing: muting ends the whole break, not just the current ad.
  expect(await takeHeard()).toBe('pause a resume');
  jumpTo(30);
  await settle();
  // Destroys the schedule while the break at 30 is under way, before its ad has started.
  manager.destroy();
  expect(loader.acceptsPublicRequests).toBe(true);
  expect(vi.getTimerCount()).toBe(timerCount);
});

test('an answer with breaks comes with their manager', async () => {
  const adsResponse = `<Playlist><Midroll timeOffset="00:00:05"><Ad>http://ads.test/</Ad></Midroll></Playlist>`;
  // Listens before the request is made, so the event can't be missed.
  const loaded = new Promise<AdsManagerLoadedEvent>((resolve) => loader.listen('adsManagerLoaded', resolve));
  loader.requestPlayerAds(Object.assign(new AdsRequest(), { adsResponse }));
  const display = new AdDisplayContainer(container, null, player.api, () => '');
  // Kept in the shared variable, so that afterEach destroys this manager too.
  manager = (await loaded).getAdsManager(display, manager.renderingSettings, content) as VmapAdsManager;
  expect(manager.getCuePoints()).toEqual([5]);
});
