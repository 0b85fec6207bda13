/*
 * Tests the watch that takes the screen from an ad without signs of life and lets the video go on.
 * Before each test, under fake timers, an ad with a stubbed manager interrupts a playing video.
 * The tests then let the ad fail or show life, advance the clock, and look at the presenting
 * player and the number of reported errors. The last one covers the wait for ads before the video.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { getConfigValue, setConfigValues } from '../../base/page/config-registry';
import { PlayerTypes } from '../../base/values/player-numbers';
import { PlayerModuleApi } from '../../player/api/module-api';
import { FakeApplication } from '../../player/app/fake-application';
import { PlayerState, StateFlag } from '../../player/state/player-state';
import { VideoData } from '../../videodata/video-data';
import { AdsManager } from '../toolkit/managers/ads-manager';
import { LinearCreative } from '../toolkit/model/creatives';
import { VastAd } from '../toolkit/model/vast-ad';
import { AdModule } from './ad-module';
import { InstreamVideoAd } from './ads/instream-video-ad';

/** Ignores the request to give up its ad. */
class DeafManager extends AdsManager {
  override readonly kind = 'video';
  override start = vi.fn();
  /**
   * The stub does nothing, so asking the ad to fail does not end it, and the watch itself must
   * bring the video back.
   */
  override failCurrentAd = vi.fn();
}

let application: FakeApplication;
let module: AdModule;
let manager: DeafManager;
let ad: InstreamVideoAd;
const getReports = () => getConfigValue<unknown[]>('ERRORS', []).length;

beforeEach(() => {
  vi.useFakeTimers();
  setConfigValues('ERRORS', []);
  application = new FakeApplication({});
  const { mainPlayer } = application.players;
  mainPlayer.videoData = new VideoData({ video_id: 'video' });
  mainPlayer.states.setPlayerState(new PlayerState(StateFlag.Playing));
  module = new AdModule(application, new PlayerModuleApi(application, 1));
  module.create();
  showAd();
});

/**
 * Replaces manager and ad. The caller must dispose an earlier ad first, because afterEach reaches
 * only the latest.
 */
function showAd(): void {
  const vastAd = new VastAd();
  vastAd.setSelectedCreative(new LinearCreative());
  manager = new DeafManager([vastAd]);
  manager.configure(module.displayContainer);
  module.interruptContent();
  ad = new InstreamVideoAd(module, 1, manager, 2);
  ad.show();
}

afterEach(() => {
  ad.dispose();
  module.dispose();
  application.dispose();
  vi.restoreAllMocks();
  vi.useRealTimers();
});

// The cases are functions because manager and ad do not exist until beforeEach has run.
test.for<[what: string, seconds: number, befall: () => void]>([
  ['falls silent', 15, () => {}],
  ['is gone', 2, () => vi.spyOn(manager, 'peekCurrentAd').mockReturnValue(undefined)],
  ['has left the video paused', 2, () => ad.dispose()],
])('the video goes on, and the fault is reported, when an ad %s', ([, seconds, befall]) => {
  const start = vi.spyOn(application.commands, 'startPlayback');
  befall();
  // With a limit of 15 seconds, nothing may have happened at 14,999 ms, and by 17,000 ms the video
  // must have been started once and one report made.
  vi.advanceTimersByTime(1000 * seconds - 1);
  expect([start.mock.calls, getReports()]).toEqual([[], 0]);
  vi.advanceTimersByTime(2001);
  expect([start.mock.calls, getReports()]).toEqual([[[PlayerTypes.Main]], 1]);
  expect(application.players.presentingPlayer).toBe(application.players.mainPlayer);
});

test('the ad of the next break has the screen after one that is given up', () => {
  vi.spyOn(module.scheduler!, 'giveUpBreak').mockImplementation(() => {
    ad.dispose();
    showAd();
  });
  // The first ad lasts until about 15 seconds, so the second is at most some 2 seconds old here
  // and still within its own time.
  vi.advanceTimersByTime(17_000);
  expect(getReports()).toBe(1);
  expect(application.players.presentingPlayer?.playerType).toBe(PlayerTypes.Ad);
});

test.for<[what: string, live: (second: number) => void]>([
  ['moves', (second) => vi.spyOn(manager, 'getCurrentTime').mockReturnValue(second)],
  [
    'is a picture that counts down',
    (second) => {
      module.adsContainer.adContainer.textContent = `Ad will close in ${60 - second}`;
    },
  ],
  ['was paused', () => module.publish('control_pause')],
  [
    'may not play yet',
    () => {
      const { states } = application.players.getOrCreatePlayer(PlayerTypes.Ad);
      states.setPlayerState(new PlayerState(StateFlag.Paused | StateFlag.PausedByPage));
    },
  ],
  [
    'is a program that speaks',
    () => {
      // A frame has a window only while it is in a document, so the container is attached before
      // contentWindow is read.
      document.body.append(module.adsContainer.element);
      const frame = module.adsContainer.adContainer.querySelector('iframe') ?? document.createElement('iframe');
      module.adsContainer.adContainer.append(frame);
      window.dispatchEvent(new MessageEvent('message', { source: frame.contentWindow }));
    },
  ],
])('an ad keeps the screen while it %s', ([, live]) => {
  // Sixty seconds are four times the silence that ends an ad, and a sign of life precedes each
  // second.
  for (let second = 0; second < 60; second++) {
    live(second);
    vi.advanceTimersByTime(1000);
  }
  expect(application.players.presentingPlayer?.playerType).toBe(PlayerTypes.Ad);
  expect([manager.failCurrentAd.mock.calls, getReports()]).toEqual([[], 0]);
});

test('before the video, each answer of an ad server counts, and silence ends the wait', () => {
  const { loading, states } = application.players.mainPlayer;
  ad.dispose();
  // Disposing the ad alone would leave the video paused, which the watch reports, as an earlier
  // case shows.
  module.onInterruptionEnded();
  // The module's own breaks have no ads, so the watch stops after its next check.
  vi.advanceTimersByTime(1000);
  Object.assign(loading, { capabilitiesKnown: true, playbackRequested: true, playbackHolds: ['ad'] });
  states.setPlayerState(new PlayerState(StateFlag.Unstarted | StateFlag.Playing));
  module.watch.start();
  // The error counts as an answer and restarts the wait: the hold survives 28 seconds in all, but
  // not 16 seconds of silence after the error.
  vi.advanceTimersByTime(14_000);
  module.adsLoader.dispatchEvent('adError');
  vi.advanceTimersByTime(14_000);
  expect([loading.playbackHolds, getReports()]).toEqual([['ad'], 0]);
  vi.advanceTimersByTime(2000);
  expect([loading.playbackHolds, getReports()]).toEqual([[], 1]);
});
