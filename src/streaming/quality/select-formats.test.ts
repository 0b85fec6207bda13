/*
 * Runs the format selection on small made-up format lists and compares the ids it picks for
 * picture, sound and fallback. One group builds media formats directly and varies preferences,
 * live streams and user agents. Another starts from text entries, which are parsed into a manifest
 * first, and varies the preset quality held on the page's window. The last test calls the frame
 * rate filter by itself. User agent and preset are global state, so they are put back after use.
 */
import { afterEach, describe, expect, test, vi } from 'vitest';
import { pageWindow } from '../../base/page/page-globals';
import type { DecoderCapabilities } from '../../media/decoder-capabilities';
import type { FormatSet } from '../../media/format-set';
import { createManifestFromFormats } from '../../media/manifest/adaptive-formats';
import type { StreamManifest } from '../../media/manifest/stream-manifest';
import { AudioInfo, MediaFormat, ProjectionType, VideoInfo } from '../../media/media-format';
import { type FormatPreferences, filterHighFrameRateFormats, selectFormats } from './select-formats';

/**
 * With no codec attribute honoured, surround sound isn't put first, and `allowHighFrameRate` alone
 * decides about high frame rates. `hasExperiments` answers for whichever experiment is asked
 * about.
 */
function makeCapabilities(allowHighFrameRate = true, hasExperiments = false): DecoderCapabilities {
  return {
    allowHighFrameRate,
    experiments: { isEnabled: () => hasExperiments },
    isCodecAttributeHonoured: () => false,
    isFormatSupported: () => true,
  } as unknown as DecoderCapabilities;
}

/**
 * The width follows from 16:9, so 480 gives 853, which stays within the 854 up to which standard
 * frame rates are kept. With equal byte rates, only the picture's area decides the order.
 */
function makeVideo(id: string, height: number, fps = 30, byteRate = 0): MediaFormat {
  return new MediaFormat(id, 'video/mp4', {
    video: new VideoInfo(Math.round((height * 16) / 9), height, { fps }),
    byteRate,
  });
}
const makeAudio = (id: string) => new MediaFormat(id, 'audio/mp4', { audio: new AudioInfo(48_000, 2) });

function select(
  formats: MediaFormat[],
  preferences?: FormatPreferences,
  isLive = false,
  capabilities = makeCapabilities(),
): FormatSet | null {
  // The selection reads only these two members of the manifest.
  const manifest = {
    getStreamList: () => formats.map((info) => ({ info })),
    isLive,
  } as unknown as StreamManifest;
  let chosen: FormatSet | null = null;
  // The callback must run before `then` returns, as it does with an already settled `SyncPromise`;
  // otherwise `chosen` would still be null below. A rejection leaves it null too.
  selectFormats(capabilities, manifest, preferences).then((formatSet) => {
    chosen = formatSet;
  });
  return chosen;
}
const ids = (formats: readonly MediaFormat[] | undefined) => formats?.map((format) => format.id).join(' ');

describe('selectFormats', () => {
  const aac = makeAudio('140');
  const opus = makeAudio('251');
  const h264 = [makeVideo('134', 360), makeVideo('136', 720), makeVideo('137', 1080)];
  const vp9 = [makeVideo('243', 360), makeVideo('244', 480), makeVideo('248', 1080)];

  // The last column is the fallback's video. It is undefined where H.264 and AAC are chosen
  // already, since the fallback would then be the same lists.
  test.each<[string, MediaFormat[], FormatPreferences, string, string, string | undefined]>([
    ['VP9 before H.264', [...h264, ...vp9, aac, opus], {}, '248 244 243', '251', '137 136 134'],
    ['H.264 with much larger pictures', [...h264, ...vp9.slice(0, 2), aac], {}, '137 136 134', '140', undefined],
    ['H.264 on demand', [...h264, ...vp9, aac, opus], { preferH264: true }, '137 136 134', '140', undefined],
    ['no oversized format', [...h264, makeVideo('266', 2160), aac], {}, '137 136 134', '140', undefined],
    [
      'more data before less in equally large pictures',
      [makeVideo('136', 720, 30, 1), makeVideo('298', 720, 30, 2), aac],
      {},
      '298 136',
      '140',
      undefined,
    ],
  ])('%s', (_, formats, preferences, video, audio, fallback) => {
    const formatSet = select(formats, preferences);
    expect(ids(formatSet?.videoInfos)).toBe(video);
    expect(ids(formatSet?.audioInfos)).toBe(audio);
    expect(ids(formatSet?.fallback?.videoInfos)).toBe(fallback);
  });

  // VP9 ranks first in both rows. The experiment puts H.264 in front of it, but only for a live
  // stream in Edge.
  test.each([
    ['VP9', false, '248 244 243'],
    ['H.264 if an experiment wants that', true, '137 136 134'],
  ])('live in Edge: %s', (_, hasExperiments, expected) => {
    vi.spyOn(navigator, 'userAgent', 'get').mockReturnValue('Edge/18.17763');
    const formatSet = select([...h264, ...vp9, aac], {}, true, makeCapabilities(true, hasExperiments));
    // Restored before the expectation, so that a failing one doesn't leave the false user agent to
    // later tests.
    vi.restoreAllMocks();
    expect(ids(formatSet?.videoInfos)).toBe(expected);
  });

  test.each([
    ['an old phone: H.264', 'Android 6.0', '137 136 134'],
    ['a newer one: VP9', 'Android 12', '248 244 243'],
  ])('spherical on %s', (_, userAgent, expected) => {
    vi.spyOn(navigator, 'userAgent', 'get').mockReturnValue(`Mozilla/5.0 (Linux; ${userAgent})`);
    // A single spherical format makes the whole manifest count as spherical. It keeps its id and
    // the size 640x360, so the expected order stays the same.
    const { id, mimeType } = h264[0];
    const video = new VideoInfo(640, 360, { projectionType: ProjectionType.EQUIRECTANGULAR });
    const formatSet = select([new MediaFormat(id, mimeType, { video }), ...h264.slice(1), ...vp9, aac]);
    vi.restoreAllMocks();
    expect(ids(formatSet?.videoInfos)).toBe(expected);
  });

  // H.264 alone gives a video family but no audio family, so the selection rejects.
  test('gives nothing without playable sound', () => {
    expect(select(h264)).toBeNull();
  });
});

describe('lists as services send them', () => {
  afterEach(() => {
    delete pageWindow.presetting_video_quality;
  });

  const files = { init: '0-99', index: '100-199', url: 'https://r1.zuviovideo.com/videoplayback' };
  /**
   * Makes an entry of a format list from "itag height codec". A frame rate above 30 follows the height: "299 1080/60
   * avc1.64002a".
   */
  const makeEntry = (text: string) => {
    // "1080/60" gives the size 1920x1080 and 60 frames, while "360" gives 640x360 and the default
    // of 30.
    const [itag, picture, codec] = text.split(' ');
    const [height, fps = '30'] = picture.split('/');
    const size = `${Math.round((Number(height) * 16) / 9)}x${height}`;
    return { ...files, itag, type: `video/mp4; codecs="${codec}"`, size, fps };
  };
  const aac = { ...files, itag: '140', type: 'audio/mp4; codecs="mp4a.40.2"' };
  const h264 = ['134 360 avc1.4d401e', '135 480 avc1.4d401e', '136 720 avc1.4d401f', '137 1080 avc1.640028'];

  // The preset decides between families: 399 wins for hd1080, which it offers, but H.264 wins for
  // hd720, which AV1 lacks here. In the last row, 299 displaces only 137, because the lower
  // qualities have no fast version.
  test.each<[string, string[], string | undefined, string]>([
    ['AV1 in the preset quality', [...h264, '399 1080 av01.0.08M.08'], 'hd1080', '399'],
    ['AV1 in another quality', [...h264, '399 1080 av01.0.08M.08'], 'hd720', '137 136 135 134'],
    ['AV1 in low quality, without a preset', [...h264, '397 480 av01.0.04M.08'], undefined, '137 136 135 134'],
    ['VP9 in full', [...h264, '248 1080 vp09.00.40.08', '247 720 vp09.00.31.08'], 'hd720', '248 247'],
    ['VP9 without the preset quality', [...h264, '247 720 vp9'], 'hd1080', '137 136 135 134'],
    ['only qualities above the preset', ['136 720 avc1.4d401f', '399 1080 av01.0.08M.08'], 'large', '136'],
    ['a type that says nothing', [...h264, '399 1080 vvc1.1.L51'], 'hd1080', '137 136 135 134'],
    ['sound under the number of a picture', [...h264, '399 1080 mp4a.40.2'], 'hd1080', '137 136 135 134'],
    ['one quality in 60 frames', [...h264, '299 1080/60 avc1.64002a'], 'hd720', '299 136 135 134'],
  ])('%s', (_, entries, preset, expected) => {
    pageWindow.presetting_video_quality = preset;
    // This entry has the itag of audio, but the type of a picture. It must not be chosen as audio.
    const pictures = [...entries, '251 1080 avc1.640028'].map(makeEntry);
    const manifest = createManifestFromFormats([...pictures, aac], 60);
    // Only the parsed formats are passed on; `select` wraps them in its own manifest, which isn't
    // live.
    const formatSet = select(manifest.getStreamList().map(({ info }) => info));
    expect([ids(formatSet?.videoInfos), ids(formatSet?.audioInfos)]).toEqual([expected, '140']);
  });
});

test('keeps the frame rates that the device plays, and something in any case', () => {
  const formats = [
    makeVideo('1080p60', 1080, 60),
    makeVideo('1080p', 1080),
    makeVideo('720p60', 720, 60),
    makeVideo('480p', 480),
  ];
  // 1080p is dropped because its quality also exists in 60 frames; 480p has no such rival.
  expect(ids(filterHighFrameRateFormats(makeCapabilities(true), formats))).toBe('1080p60 720p60 480p');
  expect(ids(filterHighFrameRateFormats(makeCapabilities(false), formats))).toBe('1080p 480p');
  // The filter would remove the only format, so it returns the list unfiltered.
  expect(ids(filterHighFrameRateFormats(makeCapabilities(false), [formats[0]]))).toBe('1080p60');
});
