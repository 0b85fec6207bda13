/*
 * Checks how FormatSelector builds its ladder of video formats, picks a position on it and chooses
 * the sound. A helper makes a selector from a few invented formats and replaces the measured
 * bandwidth with a fixed number, which a test can change later. Tests then call the selector
 * directly and read its ladder, its position on it or its target format. The clock stands still
 * unless a test moves it, so rules that depend on elapsed time can be checked exactly. A last
 * table covers the size limits of RequestSizer.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { pageWindow } from '../../base/page/page-globals';
import { FormatSet } from '../../media/format-set';
import { LanguageInfo } from '../../media/language-tracks';
import type { StreamManifest } from '../../media/manifest/stream-manifest';
import { AudioInfo, MediaFormat, VideoInfo } from '../../media/media-format';
import { createQualityConstraint, unconstrainedQualityConstraint } from '../../media/quality-constraint';
import type { Representation } from '../../media/representations/representation';
import { ArrivalMeter } from '../bandwidth/arrival-meter';
import { BandwidthEstimator, BandwidthEstimatorPolicy } from '../bandwidth/bandwidth-estimator';
import { LoaderPolicy } from '../loader-policy';
import { RequestSizer } from '../requests/request-sizer';
import { FormatSelector } from './format-selector';

/**
 * A video format's id is its index here, so format "3" has 480 lines and "5" has 1080.
 */
const heights = [144, 240, 360, 480, 720, 1080, 1440];
/**
 * Its rate of 16 comes on top of the picture's: format "1" at 200 needs 216 together with the
 * sound.
 */
const audio = new MediaFormat('250', 'audio/webm; codecs="opus"', { audio: new AudioInfo(48_000, 2), byteRate: 16 });

/** Makes a selector with the video formats "0", "1", ... They have these rates in KB/s, lowest first. */
function makeSelector(rates: number[], usableRate: number, sounds = [audio]) {
  const videos = rates.map((byteRate, i) => {
    const video = new VideoInfo(Math.round((heights[i] * 16) / 9), heights[i]);
    return new MediaFormat(String(i), 'video/mp4; codecs="avc1.4d401f"', { video, byteRate });
  });
  const streams: Record<string, Representation> = {};
  for (const info of [...videos, ...sounds]) {
    // A peak of 0 makes FormatRates fall back on the declared rate. The time serves as the segment
    // number, so time 10 means segment 10.
    const index = { hasSegments: () => true, getPeakByteRate: () => 0, getSegmentNumberAt: (time: number) => time };
    // No failures at first. Tests overwrite these marks, or have the selector do so, to make a
    // format fail.
    const marks = { errorCode: '', lastFailureTime: 0, restartCount: 0, urlFallback: { failureCount: 0 } };
    streams[info.id] = { info, index, ...marks } as unknown as Representation;
  }
  const policy = new LoaderPolicy();
  const sizer = new RequestSizer(new BandwidthEstimator(new BandwidthEstimatorPolicy()), policy);
  // Stands in for the measurement, so that a test sets the bandwidth directly and needs no
  // simulated downloads.
  const rate = vi.spyOn(sizer, 'getUsableByteRate').mockReturnValue(usableRate);
  const getStreamList = () => Object.values(streams);
  const getAverageSegmentDuration = () => 5;
  const allVideoHeaderRangesAdjacent = () => true;
  const manifest = {
    streams,
    getStreamList,
    getAverageSegmentDuration,
    allVideoHeaderRangesAdjacent,
  } as unknown as StreamManifest;
  // The format set gets the videos best first, while the selector's ladder runs from the lowest
  // up. reverse() changes the array in place, which does no harm as the streams are already
  // filled.
  const selector = new FormatSelector(sizer, policy, manifest, new FormatSet(videos.reverse(), sounds));
  selector.buildFormatLadder(unconstrainedQualityConstraint);
  selector.selectAudioTrack();
  // As if the chosen sound were playing already.
  selector.currentAudio = selector.targetAudio;
  return { selector, streams, policy, manifest, setRate: (value: number) => rate.mockReturnValue(value) };
}

const ladderIds = (selector: FormatSelector) => selector.ladder.map((format) => format.id);

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  // Only the clocks are faked. Tests move the date by hand with setSystemTime.
  vi.useFakeTimers({ toFake: ['Date', 'performance'], now: 1_700_000_000_000 });
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
  // The preset is a global of the page and would otherwise leak into the next test.
  delete pageWindow.presetting_video_quality;
});

describe('FormatSelector', () => {
  // At 500, the best picture and the better sound fit: 200 + 64 = 264. At 150, even the lowest
  // picture with that sound would need 164, but only 116 with the smaller one.
  test.each([
    ['251', 500],
    ['250', 150],
  ])('chooses sound %s for %i kB/s: it must not cost the picture its quality', (id, usableRate) => {
    const better = new MediaFormat('251', 'audio/webm; codecs="opus"', {
      audio: new AudioInfo(48_000, 2),
      byteRate: 64,
    });
    const { selector } = makeSelector([100, 200], usableRate, [better, audio]);
    expect(selector.targetAudio?.info.id).toBe(id);
  });

  test('sound is in the default language until the viewer chooses another', () => {
    const sounds = ['de', 'en', 'fr'].map((language) => {
      // The default language is second in the list, so taking the first sound would fail the test.
      const languageInfo = new LanguageInfo(language, language, language === 'en');
      return new MediaFormat(`250;${language}`, 'audio/webm; codecs="opus"', { audio: new AudioInfo(), languageInfo });
    });
    const { selector } = makeSelector([100], 500, sounds);
    expect(selector.targetAudio?.info.id).toBe('250;en');
    selector.selectAudioTrack('250;fr');
    expect(selector.targetAudio?.info.id).toBe('250;fr');
  });

  test('climbs only with headroom, steps down early and does not climb back at once', () => {
    const { selector, setRate } = makeSelector([100, 200, 400, 800], 500);
    selector.ladderIndex = 1;
    selector.chooseVideoFormat();
    expect(selector.ladderIndex).toBe(2);
    // Format "2" and the sound need 416, which still fits into 420, but so narrowly that the
    // selector already steps down.
    setRate(420);
    selector.chooseVideoFormat();
    expect(selector.ladderIndex).toBe(1);
    // The same bandwidth again: the selector must neither climb back nor sink further.
    selector.chooseVideoFormat();
    expect(selector.ladderIndex).toBe(1);
  });

  test('a better picture needs less of the network once all of the sound is there', () => {
    // With the sound, format "1" needs 216 of 245, which fits but leaves too little headroom.
    // Without the sound it needs 200, and the margin is enough.
    const { selector } = makeSelector([100, 200], 245);
    selector.chooseVideoFormat();
    expect(selector.ladderIndex).toBe(0);
    selector.isSoundFetched = true;
    selector.chooseVideoFormat();
    expect(selector.ladderIndex).toBe(1);
  });

  test('what is buffered beyond the reserve can be used up for a better picture', () => {
    // Format "1" and the sound need 216, more than the 200 available. Only affordableShare changes
    // between the two choices, so the climb is due to it.
    const { selector } = makeSelector([100, 200], 200);
    selector.chooseVideoFormat();
    expect(selector.ladderIndex).toBe(0);
    selector.affordableShare = 2;
    selector.chooseVideoFormat();
    expect(selector.ladderIndex).toBe(1);
  });

  test('leaves out formats that hardly differ and follows the constraint', () => {
    // 300 and 330 are only a tenth apart, and the better of the two stays. The cap 'medium' stands
    // for 360 lines, so it then removes format "3" with 480.
    const { selector } = makeSelector([100, 300, 330, 800], 500);
    expect(ladderIds(selector)).toEqual(['0', '2', '3']);
    selector.buildFormatLadder(createQualityConstraint('auto', 'medium', false, 's'));
    expect(ladderIds(selector)).toEqual(['0', '2']);
  });

  test('a picture above 1080p gets a larger buffer and larger requests', () => {
    const rates = [100, 200, 400, 800, 1600, 3200, 6400];
    // Six formats end at 1080 lines; the seventh adds 1440.
    const [full, above] = [6, 7].map((count) => makeSelector(rates.slice(0, count), 500).policy);
    expect(above.videoBufferBytes).toBeGreaterThan(full.videoBufferBytes);
    expect(above.maxRequestBytes).toBeGreaterThan(full.maxRequestBytes);
  });

  test('leaves out a format while its segments are almost as large as those of the next better one', () => {
    const { selector, streams } = makeSelector([100, 200, 400], 500);
    // From segment 10 on, format "1" needs 380 of the 400 that format "2" needs, so it saves
    // hardly anything. Before that it needs half as much and is worth keeping.
    Object.assign(streams['1'].index, { getPeakByteRate: (segment: number) => (segment < 10 ? 200 : 380) });
    Object.assign(streams['2'].index, { getPeakByteRate: () => 400 });
    const getLadder = (time: number) => {
      selector.reevaluate(time);
      return ladderIds(selector);
    };
    expect([0, 10].map(getLadder)).toEqual([
      ['0', '1', '2'],
      ['0', '2'],
    ]);
  });

  // The four formats have 144 to 480 lines, so neither range contains one of them. The ladder must
  // still not be empty.
  test.each([
    ['a cap below all formats plays the lowest', { minHeight: 0, maxHeight: 100 }, '0'],
    ['a quality above all formats plays the best', { minHeight: 1080, maxHeight: 1080 }, '3'],
  ])('%s', (_, heights, id) => {
    const { selector } = makeSelector([100, 200, 400, 800], 500);
    selector.buildFormatLadder({ ...unconstrainedQualityConstraint, ...heights });
    expect(ladderIds(selector)).toEqual([id]);
  });

  // Without a valid preset, a bandwidth of 300 leads to position 1, since 216 fits and 416
  // doesn't. A preset above the ladder's top takes the best format there is. 'constructor' is a
  // name that plain objects inherit, so a careless lookup would find something for it.
  test.each([
    ['hd1080', 7, 5],
    ['hd1080', 5, 4],
    ['large', 7, 3],
    ['medium', 7, 2],
    ['tiny', 7, 0],
    ['highres', 7, 6],
    ['auto', 7, 1],
    ['constructor', 7, 1],
    [undefined, 7, 1],
  ])('preset %s starts a ladder of %i at position %i', (preset, length, position) => {
    pageWindow.presetting_video_quality = preset;
    const { selector } = makeSelector([100, 200, 400, 800, 1600, 3200, 6400].slice(0, length), 300);
    selector.chooseInitialVideoFormat(1);
    expect(selector.ladderIndex).toBe(position);
    expect(selector.targetVideo!.info.id).toBe(String(position));
  });

  // The usable rate stays at 300, so only the script rate differs. At 2000 the preset holds,
  // although format "5" declares 3200. At 400 the selector begins with format "1", as it would
  // without a preset.
  test.each([
    [400, '1'],
    [2000, '5'],
  ])('where scripts came with %i kB/s, preset hd1080 begins with format %s', (scriptRate, id) => {
    pageWindow.presetting_video_quality = 'hd1080';
    // Set on the prototype, so that it applies to whichever meter the selector reads. afterEach
    // restores it.
    vi.spyOn(ArrivalMeter.prototype, 'getScriptRate').mockReturnValue(scriptRate);
    const { selector } = makeSelector([100, 200, 400, 800, 1600, 3200], 300);
    selector.chooseInitialVideoFormat(1);
    expect(selector.targetVideo!.info.id).toBe(id);
  });

  test('a preset quality is found above one that the ladder holds twice', () => {
    pageWindow.presetting_video_quality = 'hd1080';
    const { selector } = makeSelector([100, 200, 400, 800, 1600, 3200, 6400], 300);
    // The duplicate shifts the higher formats up by one, so hd1080 is now at position 6 rather
    // than 5. A position worked out without the duplicate would give 720 lines.
    selector.ladder.splice(2, 0, selector.ladder[2]);
    selector.chooseInitialVideoFormat(1);
    expect(selector.targetVideo!.info.video!.quality).toBe('hd1080');
  });

  test('holds a choice for some seconds unless the bandwidth is ample', () => {
    const { selector, setRate } = makeSelector([100, 200, 400, 800], 500);
    selector.chooseInitialVideoFormat(1);
    selector.noteRequestedFormat(selector.targetVideo!);
    setRate(150);
    // No time has passed since the request, so the choice holds although 150 is far too little for
    // format "2".
    selector.reevaluate(3);
    expect(selector.ladderIndex).toBe(2);
    vi.setSystemTime(Date.now() + 8000);
    selector.reevaluate(3);
    expect(selector.ladderIndex).toBe(0);
    expect(selector.noteRequestedFormat(selector.targetVideo!)).toMatchObject({ reason: 'a' });
    // This choice was also requested just now, but so much bandwidth overrides the hold.
    setRate(5000);
    selector.reevaluate(3);
    expect(selector.ladderIndex).toBe(3);
  });

  test.each([
    ['stays while only one short segment was requested, even twice', 5, 2],
    ['may change after two short segments', 6, 0],
  ])('a live format %s', (_, secondNumber, index) => {
    const { selector, manifest, setRate } = makeSelector([100, 200, 400, 800], 500);
    vi.spyOn(manifest, 'getAverageSegmentDuration').mockReturnValue(1);
    selector.chooseInitialVideoFormat(1);
    // The same segment number twice counts as one segment; 5 and 6 count as two.
    for (const number of [5, secondNumber]) selector.noteRequestedFormat(selector.targetVideo!, number);
    setRate(150);
    // The same wait is enough for a change in the test above, so what still holds the format here
    // is the single one-second segment.
    vi.setSystemTime(Date.now() + 8000);
    selector.reevaluate(3);
    expect(selector.ladderIndex).toBe(index);
  });

  test('a better picture is fetched at once when the player is enlarged, but not when it shrinks', () => {
    // Far more bandwidth than any format needs, so that only the constraint decides.
    const { selector } = makeSelector([100, 200, 400, 800], 10_000);
    const resize = (quality: string) => {
      selector.setQualityConstraint(createQualityConstraint('auto', quality, false, 'r'), 'r');
      return selector.upgradePending;
    };
    resize('medium');
    selector.noteRequestedFormat(selector.targetVideo!);
    expect(['small', 'large'].map(resize)).toEqual([false, true]);
  });

  test('a quality asked for by the viewer switches at once and stays', () => {
    const { selector, setRate } = makeSelector([100, 200, 400, 800], 10_000);
    selector.chooseInitialVideoFormat(1);
    selector.noteRequestedFormat(selector.targetVideo!);
    const choose = (quality: string) =>
      selector.setQualityConstraint(createQualityConstraint(quality, quality, true, 'm'), 'm');
    choose('large');
    // Already at the best format, 480 lines, which is what 'large' asks for, so there is nothing
    // to switch.
    expect(selector.switchChosen).toBe(false);
    expect(choose('small')).toMatchObject({ reason: 'm', video: { info: { id: '1' } } });
    expect(selector.switchChosen).toBe(true);
    // Far too little for any format, yet the viewer's choice must not give way.
    setRate(1);
    selector.reevaluate(5);
    expect(selector.targetVideo!.info.id).toBe('1');
    // Lifting the limit gives back the whole ladder but causes no switch by itself.
    expect(selector.setQualityConstraint(unconstrainedQualityConstraint, 'm')).toBeNull();
    expect(ladderIds(selector)).toHaveLength(4);
  });

  test('a failed format is left out for a minute, but never all of them', () => {
    const { selector, streams } = makeSelector([100, 200], 10_000);
    selector.markFormatFailed(streams['1']);
    expect(ladderIds(selector)).toEqual(['0']);
    // Now both have failed. An empty ladder would leave nothing to play, so both come back.
    selector.markFormatFailed(streams['0']);
    expect(ladderIds(selector)).toEqual(['0', '1']);
    vi.setSystemTime(Date.now() + 60_000);
    expect(selector.hasRecentFormatFailure()).toBe(false);
  });

  test('a format with which playback had to restart five times is left out for good', () => {
    const { selector, streams } = makeSelector([100, 200], 10_000);
    const getLadder = (restartCount: number) => {
      // The count is set before the ladder is built again, since the test looks at the ladder that
      // results. Four restarts are still tolerated.
      Object.assign(streams['1'], { restartCount });
      selector.buildFormatLadder(unconstrainedQualityConstraint);
      return ladderIds(selector);
    };
    expect([4, 5].map(getLadder)).toEqual([['0', '1'], ['0']]);
  });

  test('an unreadable format gives way at once, even right after it was chosen', () => {
    const { selector, streams } = makeSelector([100, 200, 400, 800], 500);
    selector.chooseInitialVideoFormat(1);
    selector.reevaluate(0);
    selector.noteRequestedFormat(selector.targetVideo!);
    // The clock hasn't moved since the request, so the usual hold would still apply. An error code
    // must override it.
    selector.targetVideo!.errorCode = 'fmt.unparseable';
    selector.reevaluate(0);
    expect(selector.targetVideo).toBe(streams['1']);
  });

  test('no failure leads above the cap while the video has anything below it', () => {
    const { selector, streams } = makeSelector([100, 200, 400, 800], 10_000);
    const getLadder = (minimum: string, maximum: string) => {
      selector.buildFormatLadder(createQualityConstraint(minimum, maximum, false, 's'));
      return ladderIds(selector);
    };
    for (const id of ['0', '1']) selector.markFormatFailed(streams[id]);
    // Formats "2" and "3" work, but they are above the cap of 240 lines. The failed ones below it
    // are preferred.
    expect(getLadder('auto', 'small')).toEqual(['0', '1']);
    // Updates the ladder and the target itself, without another call to build them. Format "0"
    // remains marked as failed.
    selector.restoreFormat(streams['1']);
    expect([ladderIds(selector), selector.targetVideo]).toEqual([['1'], streams['1']]);
    // Nothing has 720 lines here, so the best format, with 480, is taken.
    expect(getLadder('hd720', 'hd720')).toEqual(['3']);
  });

  test.each([
    ['the next two lower formats', 'p', false, ['5', '4']],
    ['one below HD, too, if the policy asks for it', 'p', true, ['5', '4', '3']],
    ['nothing else if the page has preset the quality', 's', false, []],
    ['nothing else if the viewer has chosen the quality', 'm', false, []],
  ] as const)('a busy server may send %s', (_, reason, peakShaveAlwaysIncludeSd, itags) => {
    const { selector, policy } = makeSelector([100, 200, 400, 800, 1600, 3200, 6400], 10_000);
    Object.assign(policy, { peakShaveAlwaysIncludeSd });
    selector.buildFormatLadder({ ...unconstrainedQualityConstraint, reason });
    // The bandwidth allows format "6", so the alternatives start at "5" with 1080 lines and "4"
    // with 720. Format "3", with 480, is the first below HD.
    selector.chooseVideoFormat();
    expect(selector.getAlternativeItags()).toEqual(itags);
  });

  test('an unknown format named by the server is reported and ignored', () => {
    const { selector, streams } = makeSelector([100], 100);
    expect(selector.findRepresentationByItag('250')).toBe(streams['250']);
    expect(selector.findRepresentationByItag('999')).toBeNull();
  });
});

// The first product, 10,000,000, is cut to 2 MiB, and the second, 100, is raised to 65,536. The
// third stays as it is. The last would be 1,000,000 but becomes two seconds' worth at its rate,
// which may exceed 2 MiB.
test.each([
  [10, 1_000_000, 2 * 1024 * 1024],
  [0.01, 10_000, 65_536],
  [5, 100_000, 500_000],
  [0.5, 2_000_000, 4_000_000],
])('a request for %d s at %d B/s takes %d bytes', (seconds, byteRate, bytes) => {
  const sizer = new RequestSizer(new BandwidthEstimator(new BandwidthEstimatorPolicy()), new LoaderPolicy());
  expect(sizer.clampRequestBytes(seconds, byteRate)).toBe(bytes);
});
