/*
 * Checks that an empty piece noted at the start of a segment isn't returned along with the queued
 * audio that follows.
 */
import { expect, test } from 'vitest';
import { ByteRange } from '../../media/segments/byte-range';
import { FragmentInfo, type FragmentStream, FragmentType } from '../../media/segments/fragment-info';
import { MediaChunk } from '../../media/segments/media-chunk';
import { DroppedAudio } from './dropped-audio';

/**
 * Without `video` in its info, the stream's chunks pass as audio and are kept.
 */
const stream = { info: {} } as FragmentStream;

/** Makes audio with the first `length` bytes of a segment of 10 bytes and 4 seconds. */
const makeAudio = (segment: number, length: number) => {
  const range = new ByteRange(10 * segment, 10 * segment + 9);
  const info = new FragmentInfo(FragmentType.Media, stream, range, segment, 4 * segment, 4, 0, length);
  return new MediaChunk(info, new Uint8Array(length));
};

test('audio that was cut exactly between two segments comes back without an empty chunk', () => {
  const dropped = new DroppedAudio();
  const rest = makeAudio(1, 10);
  dropped.noteAppended(makeAudio(1, 0));
  dropped.keep([rest]);
  // `keep` stores copies of the chunks, so the infos they share are compared.
  expect(dropped.findAfter(makeAudio(0, 10).info).map(({ info }) => info)).toEqual([rest.info]);
});
