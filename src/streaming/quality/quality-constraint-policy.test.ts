/*
 * Checks the limits that `QualityConstraintPolicy` computes from stubbed settings, a fixed player
 * size and three formats. `makePolicy` also returns `config`, the same object that the policy
 * holds, so a test can change a setting between two calls. `makePlayer` supplies video data
 * without limits, which a test overrides by field. Some inputs, such as the preset quality and the
 * last activity, are page globals that outlive a test and have to be reset after it.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { pageWindow } from '../../base/page/page-globals';
import { FormatSet } from '../../media/format-set';
import { AudioInfo, MediaFormat, VideoInfo } from '../../media/media-format';
import { createQualityConstraint, unconstrainedQualityConstraint } from '../../media/quality-constraint';
import type { StreamingPlayerConfig, StreamingVideoData } from '../streaming-host';
import { QualityConstraintPolicy } from './quality-constraint-policy';

/**
 * Best first: `getSizeFitConstraint` takes the first format that fits, or the last one if none
 * does.
 */
const formats = [
  [1920, 1080],
  [1280, 720],
  [854, 480],
].map(([width, height]) => new MediaFormat('136', 'video/mp4', { video: new VideoInfo(width, height) }));
const audio = new MediaFormat('140', 'audio/mp4', { audio: new AudioInfo(48_000, 2) });

function makePolicy(numbers: Record<string, number> = {}, isMobile = false) {
  // An experiment number that a test doesn't give is 0, which switches that cap off.
  const config = {
    experiments: { isEnabled: () => false, getNumber: (name: string) => numbers[name] ?? 0, getString: () => '' },
    decoderCapabilities: { isCodecAttributeHonoured: () => false },
    qualityConstraint: unconstrainedQualityConstraint,
    hasLowEngagement: false,
    isMobile,
    isTvClient: () => false,
    isEmbeddedPage: () => false,
    isWatchPagePlayer: () => false,
    isFullscreenOnlyDevice: () => false,
  } as unknown as StreamingPlayerConfig;
  // With a device pixel ratio of 1, 1080p is too wide for this, as 1920 * 0.85 = 1632, while 720p
  // fits with 1088 by 612. So 720 is the limit before other caps.
  const sizeSource = {
    getPlayerSize: () => ({ width: 1280, height: 720 }),
    isFullscreen: () => false,
    isWidescreen: () => false,
  };
  return { config, policy: new QualityConstraintPolicy(config, sizeSource) };
}

function makePlayer(fields: Partial<StreamingVideoData> = {}) {
  const videoData = {
    clientPlaybackNonce: '',
    formatSet: new FormatSet(formats, [audio]),
    userQualityConstraint: unconstrainedQualityConstraint,
    serverQualityConstraint: unconstrainedQualityConstraint,
    acceleratedQualityCap: unconstrainedQualityConstraint,
    ...fields,
  } as StreamingVideoData;
  return { videoData, isPageBackground: () => false };
}

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  localStorage.clear();
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
  delete pageWindow.presetting_video_quality;
  delete pageWindow._lact;
  localStorage.clear();
});

describe('QualityConstraintPolicy', () => {
  test('a preset quality caps playback, and a quality asked for overrides it', () => {
    pageWindow.presetting_video_quality = 'hd720';
    const { policy, config } = makePolicy();
    // This cap is lower than the preset, but `getRequestedQualityConstraint` leaves it out once a
    // quality is preferred.
    config.qualityConstraint = { minHeight: 0, maxHeight: 300, forced: false, reason: 'b' };
    const preset = createQualityConstraint('auto', 'hd720', false, 's');
    expect(policy.computePlayerQualityConstraint(makePlayer())).toEqual(preset);
    const wanted = createQualityConstraint('hd1080', 'hd1080', true, 'm');
    expect(policy.computePlayerQualityConstraint(makePlayer({ userQualityConstraint: wanted }))).toEqual(wanted);
    // Forced but without limits, so the constraints after it count again and the preset returns.
    const automatic = createQualityConstraint('auto', 'auto', true, 'm');
    expect(policy.computePlayerQualityConstraint(makePlayer({ userQualityConstraint: automatic }))).toEqual(preset);
  });

  test('without a preferred quality the caps apply, lowest last', () => {
    const { videoData } = makePlayer();
    expect(makePolicy({ html5_default_quality_cap: 480 }).policy.getUserQualityConstraint(videoData)).toMatchObject({
      maxHeight: 480,
      reason: 'r',
    });
    expect(makePolicy({}, true).policy.getUserQualityConstraint(videoData).maxHeight).toBe(360);
  });

  test('experiments cap hidden pages, and players that have been used for a while', () => {
    const { policy, config } = makePolicy({
      html5_background_quality_cap: 360,
      html5_default_quality_cap: 480,
      html5_quality_cap_min_age_secs: 60,
    });
    const capAfter = (seconds: number) => {
      // `firstUseTime` is read only if a minimum age is set, so the config of `makePolicy` has no
      // schedule.
      Object.assign(config, { schedule: { firstUseTime: Date.now() - 1000 * seconds } });
      return policy.getUserQualityConstraint(makePlayer().videoData).maxHeight;
    };
    pageWindow._lact = Date.now();
    // The required idle time is 0 here, so activity just now doesn't prevent the cap. A
    // `maxHeight` of 0 means no limit.
    const hidden = [true, false].map((isHidden) => policy.getBackgroundQualityConstraint(isHidden).maxHeight);
    expect([...hidden, capAfter(10), capAfter(70)]).toEqual([360, 0, 720, 480]);
  });

  test('VP9 is capped on a slow processor, and nothing on a TV that knows its limits', () => {
    const { policy, config } = makePolicy();
    const videos = formats.map(({ video }) => new MediaFormat('248', 'video/webm; codecs="vp9"', { video: video! }));
    const { videoData } = makePlayer({ formatSet: new FormatSet(videos, [audio]) });
    const getMaxHeight = () => policy.getUserQualityConstraint(videoData).maxHeight;
    vi.spyOn(navigator, 'userAgent', 'get').mockReturnValue('Linux armv7l');
    // Has to be computed before `config` changes, since the policy reads the same object at each
    // call.
    const capped = getMaxHeight();
    Object.assign(config, { isTvClient: () => true, decoderCapabilities: { isCodecAttributeHonoured: () => true } });
    expect([capped, getMaxHeight()]).toEqual([480, unconstrainedQualityConstraint.maxHeight]);
  });

  // None of the formats fits into 100 by 100, so the last one is taken. Without a size, the first
  // one counts as fitting.
  test.each([
    [{ width: 1280, height: 720 }, 720],
    [{ width: 100, height: 100 }, 480],
    [null, 1080],
  ])('an area of %o fits %ip', (size, maxHeight) => {
    expect(makePolicy().policy.getSizeFitConstraint(size, formats).maxHeight).toBe(maxHeight);
  });

  test('the fourth stall within a minute of the last caps the quality, once', () => {
    vi.useFakeTimers({ toFake: ['Date', 'performance'], now: 1_700_000_000_000 });
    const { policy, config } = makePolicy();
    const stall = (seconds: number) => {
      vi.setSystemTime(Date.now() + 1000 * seconds);
      return policy.recordPlaybackStall(formats[1]);
    };
    // The gap of 61 s starts the count anew at 1. Three more stalls, each 50 s after the one
    // before, make it 4 and set the cap, though they span 150 s. At the last stall the count is 5,
    // which no longer equals 4.
    expect([10, 61, 50, 50, 50, 50].map(stall)).toEqual([false, false, false, false, true, false]);
    // One less than the 720 of the format that stalled, so that format itself is ruled out.
    expect(config.qualityConstraint).toEqual({ minHeight: 0, maxHeight: 719, forced: false, reason: 'b' });
  });
});
