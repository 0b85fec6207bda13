/*
 * Pins down how picture sizes, frame rates, projections and MIME types turn into the quality
 * names, labels and codec families of media formats. The tables feed plain values to
 * `qualityFromSize` and `VideoInfo`, and the last group builds whole formats. `toMatchObject`
 * compares just the listed properties, so others may change unnoticed.
 */
import { describe, expect, test } from 'vitest';
import { createFormatFromMimeType, MediaFormat, VideoInfo } from './media-format';
import { qualityFromSize } from './quality-names';

// Rows one pixel apart fix the limits: 1664 wide is enough for hd1080 even at a height of 100,
// while 1663 x 935 stays hd720. Swapping width and height changes nothing.
test.each([
  [1920, 1080, 'hd1080'],
  [1080, 1920, 'hd1080'],
  [854, 480, 'large'],
  [1664, 100, 'hd1080'],
  [1663, 935, 'hd720'],
  [1109, 623, 'hd720'],
  [1108, 623, 'large'],
  [9000, 9000, 'highres'],
  [0, 0, 'tiny'],
])('a picture of %i x %i is "%s"', (width, height, quality) => {
  expect(qualityFromSize(width, height)).toBe(quality);
});

describe('VideoInfo', () => {
  // Frame rates are lowered to a step, so 55 gives 50 and 49 gives 48, but 59.94 still counts as
  // 60 and 39 adds no suffix. An explicit label replaces the computed one.
  test.each([
    [1920, 800, { fps: 59.94 }, '1080p60'],
    [3840, 1920, { fps: 30, projectionType: 2 }, '2160s'],
    [1280, 720, { fps: 55 }, '720p50'],
    [1280, 720, { fps: 49 }, '720p48'],
    [1280, 720, { fps: 39 }, '720p'],
    [1280, 720, { qualityLabel: 'HD' }, 'HD'],
  ])('labels %i x %i with %o as %s', (width, height, options, label) => {
    expect(new VideoInfo(width, height, options).qualityLabel).toBe(label);
  });

  // A missing projection keeps layout 1, whereas NaN resets the layout too.
  test.each([
    [2, 2, 3, 0],
    [2, 1, 2, 0],
    [1, 2, 1, 2],
    [undefined, 1, 0, 1],
    [NaN, 1, 0, 0],
  ])('projection %s with layout %s becomes %i and %i', (projectionType, stereoLayout, projection, layout) => {
    expect(new VideoInfo(640, 360, { projectionType, stereoLayout })).toMatchObject({
      projectionType: projection,
      stereoLayout: layout,
    });
  });
});

describe('MediaFormat', () => {
  test('finds its codec family by the itag before the extra tags', () => {
    expect(new MediaFormat('251;lang=en', 'audio/webm; codecs="opus"')).toMatchObject({
      codecFamily: 'o',
      containerType: 2,
    });
    expect(new MediaFormat('9999', 'application/x-mpegURL')).toMatchObject({ codecFamily: '', containerType: 0 });
  });

  test('is made from a stream entry with escapes and an unknown quality', () => {
    // `%zz` is no valid escape and must survive without an exception, which `decodeURIComponent`
    // would throw.
    const format = createFormatFromMimeType('video/mp4;%20codecs=&quot;avc1%u002E42001E&quot;%zz', 'superb', '18');
    expect(format.mimeType).toBe('video/mp4; codecs="avc1.42001E"%zz');
    expect(format.video).toMatchObject({ quality: 'small', width: 427, height: 240, qualityLabel: '240p' });
  });

  test('keeps the named quality beside a size of its own', () => {
    // By size alone, 1920 x 1080 would be hd1080; the label follows the name, not the height.
    const { video } = createFormatFromMimeType('video/mp4', 'hd720', '22', { width: '1920', height: '1080' });
    expect(video).toMatchObject({ quality: 'hd720', height: 1080, qualityLabel: '720p' });
  });
});
