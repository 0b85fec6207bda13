/*
 * Checks which codec families are chosen, in which order their formats come, and which frame rates
 * remain. Stubs stand in for the device and the manifest, offering just the members that the
 * selection reads. Formats are compared by their ids, joined in order, so a wrong order fails as
 * surely as a wrong choice.
 */
import { describe, expect, test } from 'vitest';
import type { DecoderCapabilities } from '../media/decoder-capabilities';
import type { FormatSet } from '../media/format-set';
import type { StreamManifest } from '../media/manifest/stream-manifest';
import { AudioInfo, MediaFormat, VideoInfo } from '../media/media-format';
import { type FormatPreferences, filterHighFrameRateFormats, selectFormats } from './select-formats';

/**
 * Every format counts as supported, so only the preference order and the picture sizes decide.
 */
function makeCapabilities(allowHighFrameRate = false): DecoderCapabilities {
  return {
    allowHighFrameRate,
    experiments: { isEnabled: () => false },
    isCodecAttributeHonoured: () => false,
    isFormatSupported: () => true,
  } as unknown as DecoderCapabilities;
}

/**
 * The width follows from 16:9: a height of 480 gives 853, just within the 854 that the frame rate
 * filter allows.
 */
function makeVideo(id: string, height: number, fps = 30, byteRate = 0): MediaFormat {
  return new MediaFormat(id, 'video/mp4', {
    video: new VideoInfo(Math.round((height * 16) / 9), height, { fps }),
    byteRate,
  });
}
const makeAudio = (id: string) => new MediaFormat(id, 'audio/mp4', { audio: new AudioInfo(48_000, 2) });

function select(formats: MediaFormat[], preferences?: FormatPreferences): FormatSet | null {
  const manifest = {
    getStreamList: () => formats.map((info) => ({ info })),
    isLive: false,
  } as unknown as StreamManifest;
  let chosen: FormatSet | null = null;
  // The promise calls back synchronously, so `chosen` is set before the return. A rejection leaves
  // it null.
  selectFormats(makeCapabilities(), manifest, preferences).then((formatSet) => {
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

  // The inputs rise in height and the expected ids fall, which shows the sorting. In the second
  // row 1080 exceeds 1.5 × 480 = 720, so H.264 wins; it is then its own fallback, hence none.
  test.each<[string, MediaFormat[], FormatPreferences, string, string, string | undefined]>([
    ['VP9 before H.264', [...h264, ...vp9, aac, opus], {}, '248 244 243', '251', '137 136 134'],
    ['H.264 with much larger pictures', [...h264, ...vp9.slice(0, 2), aac], {}, '137 136 134', '140', undefined],
    ['H.264 on demand', [...h264, ...vp9, aac, opus], { preferH264: true }, '137 136 134', '140', undefined],
  ])('%s', (_, formats, preferences, video, audio, fallback) => {
    const formatSet = select(formats, preferences);
    expect(ids(formatSet?.videoInfos)).toBe(video);
    expect(ids(formatSet?.audioInfos)).toBe(audio);
    expect(ids(formatSet?.fallback?.videoInfos)).toBe(fallback);
  });

  test('gives nothing without playable sound', () => {
    expect(select(h264)).toBeNull();
  });
});

test('keeps the frame rates that the device plays, and something in any case', () => {
  const formats = [
    makeVideo('1080p60', 1080, 60),
    makeVideo('1080p', 1080),
    makeVideo('720p60', 720, 60),
    makeVideo('480p', 480),
  ];
  // 1080p is dropped because a high frame rate exists above 480p, while 480p stays as the small
  // choice.
  expect(ids(filterHighFrameRateFormats(makeCapabilities(true), formats))).toBe('1080p60 720p60 480p');
  expect(ids(filterHighFrameRateFormats(makeCapabilities(false), formats))).toBe('1080p 480p');
  // The filter would leave nothing here, so the whole list comes back.
  expect(ids(filterHighFrameRateFormats(makeCapabilities(false), [formats[0]]))).toBe('1080p60');
});
