/*
 * Compares two independent choices of the first formats: `describeFirstMedia`, which works from
 * the service's description, and `selectFormats`, with which the player chooses. Each case goes
 * through both, and they must agree on the same pair of picture and sound. If they differed, the
 * early request would fetch media that the player doesn't use.
 */
import { afterEach, expect, test } from 'vitest';
import { pageWindow } from '../../base/page/page-globals';
import { DecoderCapabilities } from '../../media/decoder-capabilities';
import type { FormatSet } from '../../media/format-set';
import { createManifestFromFormats } from '../../media/manifest/adaptive-formats';
import type { QualityName } from '../../media/quality-names';
import { selectFormats } from '../../streaming/quality/select-formats';
import { type DescribedFormat, describeFirstMedia } from './first-media';

const types: Record<string, string> = {
  h: 'video/mp4; codecs="avc1.640028"',
  '9': 'video/webm; codecs="vp9"',
  '1': 'video/mp4; codecs="av01.0.08M.08"',
  a: 'audio/mp4; codecs="mp4a.40.2"',
  o: 'audio/webm; codecs="opus"',
};

/**
 * Without a height, the itag sets the default bitrate, so sound 251 gets 251000 and beats 250 with
 * 250000. The index starts at 100, right behind the init range's end at 99, as `beginsWithHeaders`
 * demands.
 */
const describeFormat = (family: string, itag: number, height = 0, bitrate = 1000 * (height || itag)) => ({
  itag: String(itag),
  type: types[family],
  bitrate: String(bitrate),
  init: '0-99',
  index: '100-199',
  clen: '9999999',
  url: 'https://r1.zuviovideo.com/videoplayback?id=1',
  ...(height && { size: `${Math.round((height * 16) / 9)}x${height}` }),
});

const h264 = [describeFormat('h', 136, 720), describeFormat('h', 137, 1080)];
const oversized = describeFormat('h', 266, 2160);
const vp9 = [describeFormat('9', 247, 720), describeFormat('9', 248, 1080)];
const av1 = [describeFormat('1', 398, 720), describeFormat('1', 399, 1080)];
const largeVp9 = [...vp9, describeFormat('9', 313, 2160)];
const sound = [describeFormat('a', 140), describeFormat('o', 250), describeFormat('o', 251)];

// The preset is a global of the page, so it would otherwise carry over into later tests.
afterEach(() => {
  pageWindow.presetting_video_quality = undefined;
});

test('without a preset quality, no first media is certain', () => {
  const formats = [h264[0], sound[0]].map((format) => ({ ...format, bitrate: 1000, clen: 9999 }));
  // Shows that these formats suffice with a known preset, so the undefined results below come from
  // the word alone.
  expect(describeFirstMedia(formats, 'hd720', 60)).toBeDefined();
  for (const word of ['auto', '', 'hd999'])
    expect(describeFirstMedia(formats, word as QualityName, 60)).toBeUndefined();
});

// `chosen` holds the itags of picture and sound. For the index elsewhere, 500 isn't 99 + 1, so
// `takeSure` stops at the first picture and nothing is certain.
test.each([
  { offer: 'H.264', formats: [...h264, sound[0]], chosen: '137 140' },
  { offer: 'three codecs', formats: [...h264, ...vp9, ...av1, ...sound], chosen: '399 251' },
  { offer: 'a codec with much larger pictures', formats: [...h264, ...largeVp9, ...av1, ...sound], chosen: '248 251' },
  { offer: 'the preset in one codec only', formats: [...h264, vp9[0], ...sound], chosen: '137 251' },
  { offer: 'only a lower quality', formats: [h264[0], ...sound], chosen: '136 251' },
  { offer: 'a quality that only spherical videos play', formats: [...h264, oversized, ...sound], chosen: '137 251' },
  { offer: 'only a higher quality', formats: [describeFormat('h', 264, 1440), ...sound], chosen: '264 251' },
  { offer: 'an index elsewhere', formats: [{ ...h264[1], index: '500-599' }, ...sound], chosen: undefined },
  { offer: 'no sound', formats: h264, chosen: undefined },
])('a video with $offer: the first media has the formats that the player chooses', ({ formats, chosen }) => {
  const preset: QualityName = 'hd1080';
  const described = formats.map((format) => ({
    ...format,
    bitrate: Number(format.bitrate),
    clen: Number(format.clen),
  }));
  const first = describeFirstMedia(described, preset, 60);
  const getId = ([format]: DescribedFormat[]) => (format as (typeof described)[0]).itag;
  expect(first && `${getId(first.pictures)} ${getId(first.sounds)}`).toBe(chosen);
  if (!chosen) return;

  pageWindow.presetting_video_quality = preset;
  const capabilities = new DecoderCapabilities({ isEnabled: () => false }, true);
  let set: FormatSet | undefined;
  // `set` is read right below without awaiting, so the callback has to run synchronously.
  selectFormats(capabilities, createManifestFromFormats(formats as Record<string, string>[], 60)).then((selected) => {
    set = selected;
  });
  const allowed = set!.videoInfos.filter(({ video }) => video!.qualityHeight <= 1080);
  // Falls back to the whole list if every picture exceeds the preset: with 264 at 1440 lines
  // alone, `allowed` is empty and 264 is still expected.
  const [picture] = allowed.length ? allowed : set!.videoInfos;
  expect(`${picture.id} ${set!.audioInfos[0].id}`).toBe(chosen);
});
