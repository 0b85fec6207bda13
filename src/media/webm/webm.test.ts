/*
 * Checks how EbmlReader decodes integers, sizes and floats, and how the projection functions read
 * and blank the header of a WebM video track. The first group works on raw bytes. The second
 * builds whole headers from nested elements and passes them to readWebmSphericalMetadata or
 * voidProjectionElements. The latter writes into the array it gets, so the tests look at that same
 * array afterwards.
 */
import { describe, expect, test } from 'vitest';
import { bytes, element, uint, viewOf } from '../test-bytes';
import { EbmlReader, WebmId } from './ebml-reader';
import { readWebmSphericalMetadata, voidProjectionElements } from './video-track-edits';

const readerOf = (...data: number[]) => new EbmlReader(viewOf(bytes(...data)));

describe('elements', () => {
  // The leading zero bits of the first byte tell how many bytes follow. A size drops the marker
  // bit after them, an id keeps it: 0x40 0x02 is the size 2 but the id 0x4002.
  test.each([
    [[0x81], 1, 129],
    [[0x40, 0x02], 2, 0x4002],
    [[0x1a, 0x45, 0xdf, 0xa3], 0x0a45dfa3, WebmId.EbmlHeader],
    [[1, 0, 0, 0, 0, 0, 0, 5], 5, 5],
    [[0xff], 127, 255],
  ])('reads %j as the size %i and the id %i', (data, size, id) => {
    // Reading moves the position, so each of the two reads needs a new reader.
    expect(readerOf(...data).readVint(true)).toBe(size);
    expect(readerOf(...data).readVint(false)).toBe(id);
  });

  test('an element larger than the data ends with the data', () => {
    // 0xff announces 127 bytes, but only two follow it.
    expect(readerOf(0xff, 1, 2).enterElement().view.byteLength).toBe(2);
  });

  test('a float of an odd size is 0 and skipped', () => {
    // 0x82 announces two bytes, which is no float size. The second read finds 0x84 and the bits of
    // 1.5 only if the first has passed both nines.
    const reader = readerOf(0x82, 9, 9, 0x84, 0x3f, 0xc0, 0, 0);
    expect([reader.readFloatElement(), reader.readFloatElement()]).toEqual([0, 1.5]);
  });

  test('a piece that begins with a cluster is entered there', () => {
    const reader = new EbmlReader(viewOf(element(WebmId.Cluster, element(WebmId.Timecode, 7))));
    expect(reader.isWebmHeaderStart()).toBe(false);
    // Each step leaves the position where the next one starts, and a step that fails makes the
    // whole chain falsy instead of 7.
    expect(reader.enterFirstCluster() && reader.findElement(WebmId.Timecode) && reader.readUintElement()).toBe(7);
  });
});

describe('projection', () => {
  // 0x3fc00000 holds the bits of the float 1.5, the pitch expected below. Yaw and roll are left
  // out and must read as 0.
  const mesh = [element(WebmId.ProjectionPosePitch, uint(0x3fc00000)), element(WebmId.ProjectionPrivate, 'mesh')];
  const makeHeader = (...video: Uint8Array[]) =>
    bytes(
      element(WebmId.EbmlHeader),
      element(WebmId.Segment, element(WebmId.Tracks, element(WebmId.TrackEntry, element(WebmId.Video, ...video)))),
    );
  const readVideoIds = (header: Uint8Array) => {
    const reader = new EbmlReader(viewOf(header));
    reader.findElementPath(WebmId.Segment, WebmId.Tracks, WebmId.TrackEntry, WebmId.Video);
    const video = reader.enterElement();
    const ids: number[] = [];
    while (!video.isAtEnd()) {
      // The id must be read first: skipElement then starts at the size and passes the content.
      ids.push(video.readVint(false));
      video.skipElement();
    }
    return ids;
  };

  test.each([
    [3, 15, { stereoMode: 255, pitch: 1.5, yaw: 0, roll: 0 }],
    [3, 11, { stereoMode: 0 }],
    [1, 1, null],
  ])('of type %i with stereo mode %i', (type, stereo, expected) => {
    const projection = element(WebmId.Projection, element(WebmId.ProjectionType, type), ...mesh);
    const metadata = readWebmSphericalMetadata(viewOf(makeHeader(element(WebmId.StereoMode, stereo), projection)));
    if (expected) expect(metadata).toMatchObject(expected);
    else expect(metadata).toBeNull();
  });

  // Without a projection, the header must keep every byte, its stereo mode included.
  test('is blanked in place, and the stereo mode only with it', () => {
    const stereo = element(WebmId.StereoMode, 1);
    const colour = element(WebmId.Colour, 5);
    const header = makeHeader(stereo, element(WebmId.Projection, ...mesh), colour);
    voidProjectionElements(viewOf(header));
    expect(readVideoIds(header)).toEqual([WebmId.Void, WebmId.Void, WebmId.Colour]);
    const flat = makeHeader(stereo, colour);
    voidProjectionElements(viewOf(flat));
    expect(flat).toEqual(makeHeader(stereo, colour));
  });

  // The id of a Projection takes two bytes and that of a Void one, so the byte left over has to go
  // into the content.
  test('that a Void of the same length cannot cover stays', () => {
    // 126 is the largest size that fits into one byte, but the Void element would need 127.
    const projection = bytes(uint(WebmId.Projection, 2), 0x80 + 126, new Uint8Array(126));
    const header = makeHeader(projection);
    voidProjectionElements(viewOf(header));
    expect(header).toEqual(makeHeader(projection));
  });
});
