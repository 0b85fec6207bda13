import { expect, test } from 'vitest';
import { ByteRange } from '../../media/segments/byte-range';
import { MediaChunk } from '../../media/segments/media-chunk';
import type { MediaSourceBuffer } from '../../media/source-buffers';
import { box } from '../../media/test-bytes';
import { createTimeRanges } from '../../media/time-ranges';
import type { LoaderContext } from '../loader-context';
import { LoaderPolicy } from '../loader-policy';
import type { RequestScheduler } from '../requests/request-scheduler';
import { makeFileStream } from '../test-streams';
import { SourceBufferAppender } from './source-buffer-appender';
import { StreamTrack } from './stream-track';

test.each([
  [1, ['seekelementrequired']],
  [6, []],
])('at %i s another format replaces the rest of a segment from 0 to 5 s', (currentTime, expected) => {
  const policy = new LoaderPolicy();
  const [old, other] = [makeFileStream(), makeFileStream()];
  const videoTrack = new StreamTrack(policy, other, (timestamp) => timestamp);
  const published: string[] = [];
  const publish = (topic: string) => topic === 'seekelementrequired' && published.push(topic);
  const mediaSource = {
    audioBuffer: null as MediaSourceBuffer | null,
    isMediaSourceOpen: () => false,
    isMediaSourceClosed: () => false,
  };
  const loader = { policy, videoTrack, currentTime, manifest: {}, mediaSource, publish };
  const scheduler = { getTrackReadaheadSeconds: () => 60 };
  const appender = new SourceBufferAppender(
    loader as unknown as LoaderContext,
    scheduler as unknown as RequestScheduler,
  );
  let bufferedEnd = 2;
  const buffer = {
    isUpdating: () => false,
    getBuffered: () => createTimeRanges([0], [bufferedEnd]),
    getLastInitSegment: () => other.initData,
    setLastInitSegment() {},
    append() {},
  } as unknown as MediaSourceBuffer;

  [videoTrack.lastAppended] = old.buildRangeRequest(0, 180, 400).fragments;
  const data = box('moof', new Uint8Array(992));
  const addPiece = (start: number, end: number) => {
    const [piece] = other.buildRangeRequest(0, 180 + start, end - start).fragments;
    videoTrack.processor.output.push(new MediaChunk(piece, data, new ByteRange(start, end - 1)));
  };
  addPiece(0, 300);
  // Less than is there already would end the picture sooner.
  expect(appender.appendFromTrack(videoTrack, buffer)).toBe(false);
  addPiece(300, 1000);
  expect(appender.appendFromTrack(videoTrack, buffer)).toBe(true);
  bufferedEnd = 5;
  appender.appendFromTrack(videoTrack, buffer);
  expect(published).toEqual([]);
  mediaSource.audioBuffer = buffer;
  appender.appendFromTrack(videoTrack, buffer);
  appender.appendFromTrack(videoTrack, buffer);
  expect(published).toEqual(expected);
});
