/*
 * Checks which video and audio formats a player ends up with under viewer limits, server limits
 * and buffered media, and what it tells its subscribers about them. The players come from
 * `makePlayer`, whose formats are progressive, so `applyQualityConstraint` picks a source by
 * itself instead of passing the limit to a streaming loader. What gets published is collected in
 * lists and compared with the state in `videoData` or `shown`. Two tests put in a bare loader
 * whose appended formats say which format was buffered for which seconds.
 */
import { afterEach, describe, expect, test, vi } from 'vitest';
import { FormatSet } from '../../media/format-set';
import { PlainUrlFormatSource } from '../../media/format-sources';
import { AudioInfo, createFormatFromMimeType, MediaFormat } from '../../media/media-format';
import { createQualityConstraint } from '../../media/quality-constraint';
import { AppendedFormats } from '../../streaming/buffers/appended-formats';
import type { StreamingLoader } from '../../streaming/streaming-loader';
import { makeTestPlayer, type TestPlayer } from './test-player';

let made: TestPlayer;

/** A player with progressive formats of these qualities, best first. */
function makePlayer(...qualities: string[]) {
  made = makeTestPlayer();
  const { player } = made;
  const formats = qualities.map((quality, i) => createFormatFromMimeType('video/mp4', quality, String(i)));
  player.videoData.formatSet = new FormatSet(formats);
  player.videoData.formatSources = formats.map((format) => new PlainUrlFormatSource(format, 'data:,'));
  const changes: unknown[] = [];
  // Subscribes before a format is set, so the first choice is recorded too. The second value of an
  // entry is true when the format was set with reason "m", and false for other reasons.
  player.subscribe('internalvideoformatchange', ({ videoFormat }, manual) =>
    changes.push([videoFormat?.video?.quality, manual]),
  );
  return { player, changes };
}

afterEach(() => {
  // Relies on the shared `made`: a test that doesn't call `makePlayer` would dispose the player of
  // the test before it a second time.
  made.player.dispose();
  vi.restoreAllMocks();
});

describe('a limit', () => {
  // The second row skips hd1440, which is above 1080, and takes hd720 as the first source that
  // fits. In the third row nothing fits under "small", so the last and lowest source is taken,
  // although it exceeds the limit.
  test.each([
    ['hd1080', ['hd1080', 'hd720', 'medium'], 'hd1080'],
    ['hd1080', ['hd1440', 'hd720', 'medium'], 'hd720'],
    ['small', ['hd1080', 'medium'], 'medium'],
  ])('of %s picks from %s', (limit, qualities, expected) => {
    const { player, changes } = makePlayer(...qualities);
    player.videoData.userQualityConstraint = createQualityConstraint('auto', limit, true, 'm');
    // Makes the viewer's limit the whole constraint, so that the result depends on nothing but the
    // values of the row.
    vi.spyOn(player.quality, 'computeQualityConstraint').mockReturnValue(player.videoData.userQualityConstraint);
    player.quality.applyQualityConstraint('m');
    expect(changes).toEqual([[expected, true]]);
    expect(player.videoData.currentFormatSource?.format).toBe(player.videoData.videoFormat);
  });

  test('that is taken back leaves the choice to the player', () => {
    const { player, changes } = makePlayer('medium');
    // The viewer's constraint is automatic here, so `applyQualityConstraint` turns the trigger "m"
    // into "a", and the change isn't reported as manual.
    player.quality.applyQualityConstraint('m');
    expect(changes).toEqual([['medium', false]]);
  });

  test('of the server holds from then on', () => {
    const { player, changes } = makePlayer('hd1080', 'hd720', 'small');
    player.quality.onLoaderConstraint('small');
    expect(player.videoData.serverQualityConstraint).toMatchObject({ maxHeight: 240, reason: 'u' });
    expect(changes).toEqual([['small', false]]);
  });
});

test('another file goes on where the last one was, also in the first seconds', () => {
  const { player } = makePlayer('medium');
  // The player has no current source yet, so the chosen one counts as another file and
  // `keepPosition` has to store the 3 seconds.
  made.page.set({ currentTime: 3, readyState: 4 });
  player.quality.applyQualityConstraint('m');
  expect(player.videoData.startSeconds).toBe(3);
});

test.each([
  ['before its element has anything', { readyState: 0 }],
  ['on the way to its start', { readyState: 1, seeking: true, currentTime: 420 }],
])('a live stream whose next segment is lower keeps the quality of its first: %s', (_, element) => {
  const { player, changes } = makePlayer('hd1080', 'large');
  const [first, second] = player.videoData.formatSet!.videoInfos;
  vi.spyOn(player.statsReporter!.qoe, 'recordVideoFormat').mockReturnValue();
  player.videoData.isLivePlayback = true;
  player.quality.setVideoFormat('i', first);
  const appendedFormats = new AppendedFormats();
  // The buffer begins with the first format, from 420 to 424. The lower format is chosen later,
  // for media that comes after it.
  appendedFormats.addStretch(first, 420, 424);
  player.resources.loader = { videoTrack: { appendedFormats }, dispose() {} } as unknown as StreamingLoader;
  made.page.set(element);
  // `setVideoFormat` looks at the screen before it stores the new format. In the opposite order,
  // the lower format would be taken for the one being shown, and announced too early.
  player.quality.setVideoFormat('a', second);
  expect([changes, player.quality.shown.get()]).toEqual([[['hd1080', false]], first]);
});

test('the picture on the screen counts, even if its media has been replaced by a better format', () => {
  const { player } = makePlayer('hd720', 'large', 'medium');
  const { shown } = player.quality;
  const [best, middle, low] = player.videoData.formatSet!.videoInfos;
  const appendedFormats = new AppendedFormats();
  player.resources.loader = { videoTrack: { appendedFormats }, dispose() {} } as unknown as StreamingLoader;
  appendedFormats.addStretch(low, 0, 5);
  appendedFormats.addStretch(middle, 5, 10);
  // Covers the middle format's stretch completely. At 5 seconds the buffer therefore speaks for
  // the best format, while the element still shows a picture of the middle one's size.
  appendedFormats.addStretch(best, 5, 15);
  // Visits 0, 5 and 10 seconds, each with the picture size of the format expected there. At 5
  // seconds it is this size that has to decide.
  const found = [low, middle, best].map(({ video }, i) => {
    made.page.set({ currentTime: 5 * i, videoWidth: video!.width, videoHeight: video!.height });
    shown.follow(true);
    return shown.get();
  });
  expect(found).toEqual([low, middle, best]);
});

test('each quality is offered once', () => {
  const { player } = makePlayer('hd1080', 'hd1080', 'hd720');
  expect(player.quality.getAvailableQualities().map(({ quality }) => quality)).toEqual(['hd1080', 'hd720']);
});

test('only another audio format than the first is news', () => {
  const { player } = makePlayer('medium');
  const changed = vi.fn();
  player.subscribe('internalaudioformatchange', changed);
  const makeAudio = (id: string) => new MediaFormat(id, 'audio/mp4', { audio: new AudioInfo() });
  const first = makeAudio('140');
  player.quality.setAudioFormat('i', first);
  // The same object again makes `setAudioFormat` return early. The call before it published
  // nothing either, because there was no previous format to change from.
  player.quality.setAudioFormat('m', first);
  expect(changed).not.toHaveBeenCalled();
  player.quality.setAudioFormat('m', makeAudio('141'));
  expect(changed).toHaveBeenCalledExactlyOnceWith(player.videoData, true);
});
