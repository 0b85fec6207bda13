/*
 * Plays through a simulated minute of settings: the position is mocked, and each change of speed
 * or audio track happens before the position moves on.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { FormatSet } from '../../media/format-set';
import { AudioTrack, LanguageInfo } from '../../media/language-tracks';
import { makeTestPlayer } from './test-player';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test('watched time is reported with the speed and the audio track at which it was watched', () => {
  const { player } = makeTestPlayer();
  const getCurrentTime = vi.spyOn(player.seeking, 'getCurrentTime').mockReturnValue(0);
  const [english, german] = ['en', 'de'].map((id) => new AudioTrack(id, new LanguageInfo(id, id, id === 'en')));
  player.videoData.formatSet = new FormatSet([]);
  player.videoData.formatSet.audioTracks.push(english, german);
  player.quality.setAudioTrack(english);
  const { watchTime } = player.statsReporter!;
  watchTime.start();
  // The change at index i happens at position i. Speed 2 set at 1 starts a new segment there, and
  // so does the German track at 3. The repeated calls at 2 and 4 change nothing, so they must not
  // split a segment.
  const changes = [
    () => {},
    () => player.setRate(2),
    () => player.setRate(2),
    () => player.quality.setAudioTrack(german),
    () => player.quality.setAudioTrack(german),
  ];
  for (const [i, change] of changes.entries()) {
    change();
    getCurrentTime.mockReturnValue(i + 1);
    vi.advanceTimersByTime(100);
  }
  const segments = watchTime.takeWatchTimeSegments();
  player.dispose();
  expect(segments.map(({ startTime, playbackRate, audioTrackId }) => [startTime, playbackRate, audioTrackId])).toEqual([
    [0, 1, 'en'],
    [1, 2, 'en'],
    [3, 2, 'de'],
  ]);
});
