/*
 * Builds policies for made-up combinations of flags, device and video, then checks the resulting
 * fields and the settings left in the bandwidth estimator. The last test bypasses the builder and
 * feeds formats of different sizes straight to a policy. Expected numbers rest on the defaults of
 * `LoaderPolicy`, so a change there can fail a test here.
 */
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { pageWindow } from '../base/page/page-globals';
import { MediaFormat, VideoInfo } from '../media/media-format';
import { BandwidthEstimator, BandwidthEstimatorPolicy } from './bandwidth/bandwidth-estimator';
import { buildLoaderPolicy } from './build-loader-policy';
import { LoaderPolicy } from './loader-policy';
import type { StreamingPlayerConfig, StreamingVideoData } from './streaming-host';

const MIB = 1024 * 1024;

/**
 * The casts hide missing members from the type checker, so a member that the builder newly reads
 * has to be added to these stubs. A flag given as a number isn't enabled, and an absent one reads
 * as 0. Each call gets its own estimator, which keeps the live window of one test out of the next.
 */
function build(flags: Record<string, number | true>, video: Partial<StreamingVideoData> = {}, isTv = false) {
  const schedule = new BandwidthEstimator(new BandwidthEstimatorPolicy());
  const config = {
    experiments: {
      isEnabled: (name: string) => flags[name] === true,
      getNumber: (name: string) => Number(flags[name] ?? 0),
    },
    decoderCapabilities: { isCodecAttributeHonoured: () => false },
    schedule,
    clientInfo: {},
    isMobile: false,
    isTvClient: () => isTv,
  } as unknown as StreamingPlayerConfig;
  const no = () => false;
  const videoData = {
    clientPlaybackNonce: 'abc',
    latencyClass: 'UNKNOWN',
    highResLogging: false,
    isLivePlayback: false,
    isAd: no,
    isManifestless: no,
    hasMeshStream: no,
    hasLeftRightStereoStream: no,
    canUseStreamingResponses: no,
    canParseIncrementally: no,
    ...video,
  } as unknown as StreamingVideoData;
  return { policy: buildLoaderPolicy(config, videoData), schedule };
}

beforeEach(() => localStorage.clear());
afterEach(() => {
  // The preset is a global of the page and would otherwise count as a chosen quality in later
  // tests.
  delete pageWindow.presetting_video_quality;
  localStorage.clear();
});

describe('buildLoaderPolicy', () => {
  test('without flags the defaults hold, but a loader begins carefully', () => {
    expect(build({}).policy).toEqual(Object.assign(new LoaderPolicy(), { initialReadaheadSeconds: 10 }));
  });

  test('a preferred quality is fetched with less headroom', () => {
    pageWindow.presetting_video_quality = 'hd1080';
    const { policy } = build({ html5_sticky_reduces_discount_by: 0.2 });
    // The absent multiplier counts as 1, so both factors are scaled by 1 - 0.2 = 0.8: 1.15 becomes
    // 0.92, and 1.05 becomes 0.84.
    expect(policy.upSwitchFactor).toBeCloseTo(0.92);
    expect(policy.downSwitchFactor).toBeCloseTo(0.84);
    expect(policy.stallDiscount).toBe(0);
  });

  test('flags have the last word over the limits of a TV', () => {
    expect(build({}, {}, true).policy).toMatchObject({ maxRequestSeconds: 15, lockedVideoBufferBytes: 8 * MIB });
    expect(build({ html5_request_size_max_secs: 20 }, {}, true).policy.maxRequestSeconds).toBe(20);
  });

  test('fits policy and estimator to a live stream', () => {
    const { policy, schedule } = build(
      {
        html5_live_abr_head_miss_fraction: 0.5,
        html5_live_use_alternate_bandwidth_window_sizes: true,
        html5_live_ultra_low_latency_bandwidth_window: 5,
      },
      {
        isLivePlayback: true,
        latencyClass: 'ULTRALOW',
        isManifestless: () => true,
        manifest: { getAverageSegmentDuration: () => 2 } as StreamingVideoData['manifest'],
      },
    );
    // Segments of 2 s times the fraction 0.5 give the timeout of 1 s.
    expect(policy).toMatchObject({ maxPendingRequests: 4, requestNoDataTimeoutSeconds: 1, isLiveStream: true });
    expect(schedule.policy.maxWholeRequestSeconds).toBe(0.5);
    expect(schedule.byteRateEstimator).toMatchObject({ slotCount: 100 });
  });
});

test('limits rise with the top format and never fall back', () => {
  const policy = new LoaderPolicy();
  const raiseFor = (width: number, height: number, byteRate: number) =>
    policy.raiseLimitsForFormat(new MediaFormat('1', 'video/mp4', { video: new VideoInfo(width, height), byteRate }));
  raiseFor(1920, 1080, 250_000);
  expect(policy).toMatchObject({ videoBufferBytes: 20 * MIB, latencyDiscountBytes: 1_250_000 });
  raiseFor(2560, 1440, 250_000);
  expect(policy).toMatchObject({ videoBufferBytes: 35 * MIB, audioBufferBytes: 5 * MIB });
  // The buffer keeps its 35 MiB, but the discount follows the smaller format: 5 * 10,000 = 50,000
  // bytes is too little, so the minimum of 65,536 applies.
  raiseFor(1280, 720, 10_000);
  expect(policy).toMatchObject({ videoBufferBytes: 35 * MIB, latencyDiscountBytes: 65_536 });
});
