/*
 * Tests three small notices on a shared fake application: paid promotion, skipping the intro and
 * restoring the sound. Each test makes its own control, feeds it video data, player states or
 * raised events, and moves the fake clock to see when it comes and goes. Calls that would seek or
 * log are replaced by spies, whose arguments are then checked.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { PlayerTypes } from '../../base/values/player-numbers';
import { PlayerModuleApi } from '../../player/api/module-api';
import { FakeApplication } from '../../player/app/fake-application';
import { PlayerState, StateFlag } from '../../player/state/player-state';
import { PaidPromotionOverlay } from './paid-promotion-notice';
import { SkipIntroButton } from './skip-intro-button';
import { UnmuteButton } from './unmute-button';

let application: FakeApplication;
let api: PlayerModuleApi;

beforeEach(() => {
  vi.useFakeTimers();
  application = new FakeApplication();
  api = new PlayerModuleApi(application);
});

afterEach(() => {
  application.dispose();
  vi.useRealTimers();
});

function setState(flags: number): void {
  application.players.mainPlayer.states.setPlayerState(new PlayerState(flags));
}

/**
 * Cues the video and then raises the data event by hand. One test cues without this helper to see
 * what happens between the two steps.
 */
function load(args: Record<string, string>): void {
  const { loading, players, events } = application;
  loading.cueVideoFromVars(args);
  events.raiseInternalEvent('videodatachange', 'dataloaded', players.getMainVideoData(), 1);
}

test('each video shows its own notice of paid promotion, a second time only if it was hardly seen', () => {
  const overlay = new PaidPromotionOverlay(api);
  const notice = overlay.element.querySelector<HTMLElement>('.zvp-paid-content-overlay-text')!;
  // The text stays in the element after the notice has faded out, so the display style decides
  // whether it counts.
  const getShownText = () => (notice.style.display === 'none' ? '' : notice.textContent);
  /** Plays a video for `ms` milliseconds. Returns the notice that is visible then. */
  const play = (videoId: string, text: string, ms: number) => {
    load({ video_id: videoId, paid_content_overlay_text: text, paid_content_overlay_duration_ms: '5000' });
    setState(StateFlag.Playing);
    vi.advanceTimersByTime(ms);
    return getShownText();
  };
  // A is cut off after 2000 ms, below the limit of 3000, and so returns once, which brings it to
  // 6000. B has 4000 ms after its first turn and doesn't return. C has no text and shows nothing.
  expect([
    play('a', 'Ad A', 2000),
    play('b', 'Ad B', 4000),
    play('c', '', 500),
    play('a', 'Ad A', 4000),
    play('b', 'Ad B', 500),
    play('a', 'Ad A', 500),
  ]).toEqual(['Ad A', 'Ad B', '', 'Ad A', '', '']);
  // The notice lasts 5000 ms and fades for another 100, so it is gone after 5200.
  expect(play('d', 'Ad D', 5200)).toBe('');
  overlay.dispose();
});

test('the intro can be skipped when it begins and whenever the controls are called in it', () => {
  const button = new SkipIntroButton(api);
  const { mainPlayer } = application.players;
  const seekTo = vi.spyOn(api, 'seekTo').mockImplementation(() => {});
  // Places playback at 20 seconds, inside the intro from 5 to 65.
  const getTime = vi.spyOn(api, 'getCurrentTime').mockReturnValue(20);
  load({ video_id: 'a', intro_start_ms: '5000', intro_end_ms: '65000' });
  const ranges = mainPlayer.cueRanges.getCueRanges().map(({ start, end }) => [start, end]);
  expect([ranges, button.isPopupShown()]).toEqual([[[5000, 65_000]], false]);

  // Stands for playback reaching the start of the cue range.
  application.raise('crn_intro');
  expect(button.isPopupShown()).toBe(true);
  // The button leaves by itself after a while, although the intro goes on.
  vi.advanceTimersByTime(5000);
  expect(button.isPopupShown()).toBe(false);
  application.events.raiseInternalEvent('onShowControls');
  expect(button.isPopupShown()).toBe(true);
  button.element.click();
  // The range is in milliseconds but `seekTo` takes seconds: the end at 65,000 becomes 65.
  expect([seekTo.mock.calls, button.isPopupShown()]).toEqual([[[65]], false]);
  // An ad hides the button, which doesn't return when the controls appear during the ad.
  const { events, players } = application;
  application.raise('crn_intro');
  players.setPresentingPlayer(PlayerTypes.Ad);
  events.raiseInternalEvent('videodatachange', 'dataloaded', players.getVideoData(), PlayerTypes.Ad);
  expect(button.isPopupShown()).toBe(false);
  // The reported time is still 20, which lies inside the intro. The button has to stay away
  // because an ad is presented, not because of the time.
  events.raiseInternalEvent('onShowControls');
  expect(button.isPopupShown()).toBe(false);
  players.setPresentingPlayer(PlayerTypes.Main);
  // Now the main video is back but past the end of its intro, so calling the controls has no
  // effect.
  getTime.mockReturnValue(70);
  application.events.raiseInternalEvent('onShowControls');
  expect(button.isPopupShown()).toBe(false);

  // The button disappears even before the data of the next video is loaded.
  application.raise('crn_intro');
  // Cued directly, without the data event that `load` raises.
  application.loading.cueVideoFromVars({ video_id: 'b' });
  expect(button.isPopupShown()).toBe(false);
  // An intro with a start but no end gets no range, and the range of the former video must be gone
  // too.
  load({ video_id: 'b', intro_start_ms: '5000' });
  expect(mainPlayer.cueRanges.getCueRanges()).toEqual([]);
  button.dispose();
});

test('a silent start offers its sound, and tells the service once', () => {
  const logEvent = vi.spyOn(application.players.mainPlayer.diagnostics, 'logEvent').mockImplementation(() => {});
  // The fake application needs these methods for the button's own reports, which don't matter
  // here.
  Object.assign(application.visualElements, { registerVisualElement() {}, setVisualElementShown() {}, click() {} });
  const button = new UnmuteButton(api);
  expect(button.isPopupShown()).toBe(false);
  // The second round shows and clicks the button again, yet the log below holds each event just
  // once.
  for (let i = 0; i < 2; i++) {
    api.mute();
    application.volume.setMutedAutoplay(true);
    expect(button.isPopupShown()).toBe(true);
    button.element.click();
    expect([button.isPopupShown(), api.isMuted()]).toEqual([false, false]);
  }
  const events = logEvent.mock.calls.map(([{ event }]) => event);
  expect(events).toEqual(['mutedAutoplayImpression', 'mutedAutoplayClick']);
  button.dispose();
});
