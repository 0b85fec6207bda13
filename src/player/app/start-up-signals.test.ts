/*
 * Starts a playback in a fake application, built anew for each test, and checks how the start-up
 * code reacts. The events are sent by hand: media events through the main player, the latency
 * report through its page topic. Spies on the outgoing calls show whether a repeated event has a
 * second effect.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { publishPubSub2, TIMING_SENT, TimingSentData } from '../../base/events/typed-topics';
import { setPageGlobal } from '../../base/page/page-globals';
import { MediaEvent } from '../../media/element/media-element';
import { FakeApplication } from './fake-application';

let application: FakeApplication;

function start(args: Record<string, unknown> = {}): FakeApplication {
  application = new FakeApplication(args);
  application.loading.loadVideoFromVars({ video_id: 'a', autoplay: '1' });
  return application;
}

afterEach(() => {
  application.dispose();
  setPageGlobal('zvcsi', undefined);
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

test('a picture that stays hidden gets another element, once', () => {
  const { elements, loading, players } = start();
  const { mediaElement } = elements;
  const replace = vi.spyOn(loading, 'replaceElement');
  const { playback, states } = players.mainPlayer;
  // Leaves the player state paused while the element claims to play, the mismatch that must be
  // resolved before the element is replaced.
  playback.pauseVideo();
  vi.spyOn(mediaElement!, 'isPaused').mockReturnValue(false);
  // An element shown picture-in-picture counts as hidden on purpose, so the first event must not
  // replace it.
  const inWindow = vi.spyOn(document, 'pictureInPictureElement', 'get').mockReturnValue(mediaElement!.getElement());
  players.mainPlayer.publish('videoelementevent', new MediaEvent('playing'));
  expect(replace).not.toHaveBeenCalled();
  inWindow.mockReturnValue(null);
  players.mainPlayer.publish('videoelementevent', new MediaEvent('playing'));
  expect(replace).toHaveBeenCalledOnce();
  expect(elements.mediaElement).not.toBe(mediaElement);
  expect(states.state.isEffectivelyPlaying()).toBe(true);
  players.mainPlayer.publish('videoelementevent', new MediaEvent('playing'));
  expect(replace).toHaveBeenCalledOnce();
});

test('one playback reports its start once, and an abandoned one not at all', () => {
  const { hostApi, players, startUp } = start({ is_embed: '1', el: 'embedded' });
  // Zero is below the sampling fraction of 0.01, so the first playback is certain to log.
  vi.spyOn(Math, 'random').mockReturnValue(0);
  const record = vi.spyOn(players.mainPlayer.statsReporter!.qoe, 'recordAboveFoldTime');
  const finishReport = () => publishPubSub2(TIMING_SENT, new TimingSentData(1200));
  startUp.onPlaybackStarted();
  // This call keeps the open subscription, so the first report uses it up and the second finds no
  // listener.
  startUp.onPlaybackStarted();
  finishReport();
  finishReport();
  expect(record).toHaveBeenCalledExactlyOnceWith(1200);
  expect(hostApi.logToGel).toHaveBeenCalledExactlyOnceWith('autoplayTriggered', { intentional: false });

  // Subscribes again, because the first report reset the subscription to 0.
  startUp.onPlaybackStarted();
  application.loading.abortPlayback();
  finishReport();
  expect(record).toHaveBeenCalledOnce();
});

test('the statistics tell how the player is shown', () => {
  vi.stubGlobal('devicePixelRatio', 2);
  start({ is_embed: '1', el: 'embedded', fflags: 'html5_enable_embedded_player_visibility_signals=true' });
  application.volume.setVolumeState({ volume: 49.6, muted: true });
  expect(application.getPlaybackStatsArgs()).toEqual({ fs: false, volume: 50, mos: 1, size: '360:640:2' });
});
