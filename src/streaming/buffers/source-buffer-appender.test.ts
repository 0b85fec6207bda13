/*
 * Runs `SourceBufferAppender` on real tracks, policies and chunks, while the loader, scheduler and
 * source buffer are small fakes. The tests queue chunks in `track.processor.output`, call
 * `appendFromTrack` pass by pass, and check what the fakes were told or what is left. Some change
 * what the fakes report between passes, so the order of those steps matters. In the test stream,
 * media starts at byte 180, and a segment has 1000 bytes and lasts 5 s, so 200 bytes make a
 * second.
 */
import { expect, test, vi } from 'vitest';
import { ByteRange, byteRangeFromLength } from '../../media/segments/byte-range';
import { MediaChunk } from '../../media/segments/media-chunk';
import type { FilePlace, MediaSourceBuffer } from '../../media/source-buffers';
import { box, bytes, uints } from '../../media/test-bytes';
import { createTimeRanges } from '../../media/time-ranges';
import type { LoaderContext } from '../loader-context';
import { LoaderPolicy } from '../loader-policy';
import { readMedia } from '../media-memory';
import type { RequestScheduler } from '../requests/request-scheduler';
import { makeFileStream } from '../test-streams';
import { SourceBufferAppender } from './source-buffer-appender';
import { StreamTrack } from './stream-track';

/**
 * The first number is the version and flags of the `tfdt` box, the second its decode time. There
 * are 100 ticks per second here: 200 ticks must come out as a start of 2 s.
 */
const fragmentAt = (ticks: number) => box('moof', box('traf', box('tfdt', uints(0, ticks))));

// In the first two rows, playback at 1 s is inside the old segment, so nothing is removed and a
// seek is requested. In the last two it is past the end, and the removal runs from the old
// segment's own start for 5 s, such as from 2 to 7.
test.each([
  [1, 0, false, ['seekelementrequired'], []],
  // A seek that began before the replacement may already show the old frames.
  [1, 0, true, ['seekelementrequired'], []],
  // The old segment is removed. If playback came back to it, its frames would keep the new picture from showing.
  [6, 0, false, [], [[0, 5]]],
  [8, 2, false, [], [[2, 7]]],
])('at %i s another format replaces the rest of a segment of 5 s from %i s on, seeking: %s', (...row) => {
  const [currentTime, start, seeking, told, removed] = row;
  const policy = new LoaderPolicy();
  const [old, other] = [makeFileStream(), makeFileStream()];
  const videoTrack = new StreamTrack(policy, other, (timestamp) => timestamp);
  const published: string[] = [];
  // Appending can also publish `initsegment`, so other topics are ignored.
  const publish = (topic: string) => topic === 'seekelementrequired' && published.push(topic);
  // The media source has ended. An append opens it again.
  let isOpen = false;
  const mediaSource = {
    audioBuffer: null as MediaSourceBuffer | null,
    isMediaSourceOpen: () => isOpen,
    isMediaSourceClosed: () => false,
  };
  const loader = { policy, videoTrack, currentTime, seeking, manifest: {}, mediaSource, publish };
  const scheduler = { getTrackReadaheadSeconds: () => 60 };
  const appender = new SourceBufferAppender(
    loader as unknown as LoaderContext,
    scheduler as unknown as RequestScheduler,
  );
  let bufferedEnd = 2;
  const remove = vi.fn();
  const abort = vi.fn();
  const buffer = {
    isUpdating: () => false,
    supports: () => true,
    remove,
    abort,
    getBuffered: () => createTimeRanges([0], [bufferedEnd]),
    // The new format's init segment counts as present throughout, so `appendInitSegment` returns
    // early and adds no append of its own.
    getLastInitSegment: () => other.initData,
    setLastInitSegment() {},
    // `resetBuffer` appends an empty array to the ended source, and calls `abort` only if the
    // source is open after that.
    append() {
      isOpen = true;
    },
  } as unknown as MediaSourceBuffer;

  videoTrack.buffered.attach(buffer);
  // 400 of 1000 bytes are 2 s of picture, which matches `bufferedEnd`. The piece doesn't end its
  // segment, so `closeGap` has something to close.
  const [begun] = old.buildRangeRequest(0, 180, 400).fragments;
  // Lies in the same block, but before the chunk's range. A start read from the beginning of the
  // block would be 99 s, and the removed range would be wrong.
  const before = fragmentAt(9900);
  const received = bytes(before, fragmentAt(100 * start), new Uint8Array(400));
  videoTrack.recordAppended(new MediaChunk(begun, received, byteRangeFromLength(before.length, 400)));
  const data = box('moof', new Uint8Array(992));
  const addPiece = (start: number, end: number) => {
    const [piece] = other.buildRangeRequest(0, 180 + start, end - start).fragments;
    videoTrack.processor.output.push(new MediaChunk(piece, data, new ByteRange(start, end - 1)));
  };
  // 300 bytes reach only to 1.5 s, and the old picture ends at 2 s.
  addPiece(0, 300);
  // The new piece has to wait: it is shorter than the buffered picture, and would cut that off.
  expect(appender.appendFromTrack(videoTrack, buffer)).toBe(false);
  addPiece(300, 1000);
  expect(appender.appendFromTrack(videoTrack, buffer)).toBe(true);
  // The new frames now reach past the old end at 2 s, but without an audio buffer the seek is
  // still held back.
  bufferedEnd = 5;
  appender.appendFromTrack(videoTrack, buffer);
  expect(published).toEqual([]);
  // Audio now reaches beyond the current time of 1 s, so the next pass requests the seek. It also
  // clears `replacedPictureEnd`, so the pass after it must stay silent.
  mediaSource.audioBuffer = buffer;
  appender.appendFromTrack(videoTrack, buffer);
  appender.appendFromTrack(videoTrack, buffer);
  expect(published).toEqual(told);
  expect(remove.mock.calls).toEqual(removed);
  // Without this, the browser would take the new segment for the rest of the old one, and fail.
  expect(abort).toHaveBeenCalledOnce();
});

test('what the page has begun of the picture goes, at once and only once, when playback begins elsewhere', () => {
  const policy = new LoaderPolicy();
  const stream = makeFileStream();
  const videoTrack = new StreamTrack(policy, stream, (timestamp) => timestamp);
  const mediaSource = { isMediaSourceOpen: () => true, isMediaSourceClosed: () => false };
  const loader = { policy, videoTrack, currentTime: 5, seeking: true, manifest: {}, mediaSource, publish() {} };
  const appender = new SourceBufferAppender(
    loader as unknown as LoaderContext,
    { getTrackReadaheadSeconds: () => 60 } as unknown as RequestScheduler,
  );
  const calls: string[] = [];
  const buffer = {
    // Busy from a `remove` until another entry follows it. With no calls yet, this is undefined,
    // which counts as idle.
    isUpdating: () => calls[calls.length - 1]?.startsWith('remove'),
    supports: () => true,
    getBuffered: () => createTimeRanges([0], [2]),
    getLastInitSegment: () => stream.initData,
    abort: () => calls.push('abort'),
    remove: (start: number, end: number) => calls.push(`remove ${start} ${end}`),
    append: () => calls.push('append'),
  } as unknown as MediaSourceBuffer;
  videoTrack.buffered.attach(buffer);
  // This segment starts at 5 s, so its `pieceStart` isn't 0, and `leaveBegunMedia` drops the begun
  // picture.
  const [piece] = stream.buildRangeRequest(1, 1180, 1000).fragments;
  videoTrack.processor.output.push(new MediaChunk(piece, new Uint8Array(1000), new ByteRange(0, 999)));
  // True here means that the removal is still running. The chunk stays queued.
  expect(appender.appendFromTrack(videoTrack, buffer)).toBe(true);
  expect(calls).toEqual(['abort', 'remove 0 2']);
  // Ends the fake update. The removal has set `begunEnd` to 0, so the next pass appends without a
  // second reset.
  calls.push('updateend');
  appender.appendFromTrack(videoTrack, buffer);
  expect(calls.slice(3)).toEqual(['append']);
});

test.each([
  ['the end of a segment', 10],
  ['less than that only by rounding', 10 - 2e-15],
])('if the time limit is %s, exactly that segment is appended', (_, timeLimit) => {
  const stream = makeFileStream();
  const videoTrack = new StreamTrack(new LoaderPolicy(), stream, (timestamp) => timestamp);
  const loader = { policy: new LoaderPolicy(), videoTrack, currentTime: 0, manifest: {}, mediaSource: null };
  const scheduler = { getTrackReadaheadSeconds: () => 60 };
  const appender = new SourceBufferAppender(
    loader as unknown as LoaderContext,
    scheduler as unknown as RequestScheduler,
  );
  const append = vi.fn();
  const buffer = {
    ...{ isUpdating: () => false, supports: () => true, getBuffered: () => createTimeRanges([], []) },
    ...{ getLastInitSegment: () => stream.initData, append },
  } as unknown as MediaSourceBuffer;
  const received = new Uint8Array(2000);
  // These last from 5 to 10 s and from 10 to 15 s. They share one block, so `findSpan` may join
  // them.
  const [piece, next] = [1, 2].map((n) => {
    const [fragment] = stream.buildRangeRequest(n, 180 + 1000 * n, 1000).fragments;
    return new MediaChunk(fragment, received, byteRangeFromLength(1000 * (n - 1), 1000));
  });
  videoTrack.processor.output.push(piece!, next!);
  // At exactly 10, the second chunk joins the span, but `getLastByteBefore` ends it at 1000 + 0 -
  // 1 = 999. Just below 10 it doesn't join, and `ROUNDING` keeps the first chunk whole. Without
  // that, the span would end at byte 998 and leave one byte queued.
  appender.appendFromTrack(videoTrack, buffer, timeLimit);
  expect(append.mock.calls[0]![0]).toHaveLength(1000);
  expect([videoTrack.lastAppended, ...videoTrack.processor.output]).toEqual([piece!.info, next]);
});

test('a full buffer gets what still fits, and playback may always read ahead', () => {
  const policy = new LoaderPolicy();
  const stream = makeFileStream();
  const videoTrack = new StreamTrack(policy, stream, (timestamp) => timestamp);
  const pumpSoonTimer = { startTimerIfIdle: vi.fn() };
  const raiseLoaderError = vi.fn();
  const loader = {
    policy,
    videoTrack,
    currentTime: 1,
    manifest: {},
    mediaSource: null,
    pumpSoonTimer,
    raiseLoaderError,
  };
  const appender = new SourceBufferAppender(
    loader as unknown as LoaderContext,
    { getTrackReadaheadSeconds: () => 60 } as unknown as RequestScheduler,
  );
  let room = 0;
  const [start, end] = [180, 3180];
  let appendedEnd = start;
  const buffer = {
    isUpdating: () => false,
    getBuffered: () => createTimeRanges([0], [1]),
    getLastInitSegment: () => stream.initData,
    supports: () => true,
    append({ length }: Uint8Array, _isInitSegment: boolean, { position }: FilePlace) {
      // A `DOMException` of this name has the code 22, which `classifyException` maps to
      // `QuotaExceeded`.
      if (length > room) throw new DOMException('', 'QuotaExceededError');
      room -= length;
      // Advances only if an append continues where the last one ended. After a gap it would stay
      // put, and the final check would fail.
      if (position === appendedEnd) appendedEnd += length;
    },
  } as unknown as MediaSourceBuffer;
  // With this byte rate, pieces of one second don't end where a segment ends.
  videoTrack.maxAppendedBitrate = 289.5;
  const data = new Uint8Array(end - start);
  for (const piece of stream.buildRangeRequest(0, start, data.length).fragments) {
    // The segments lie in one block, at offsets 0, 1000 and 2000, so a span may cross from one
    // into the next.
    const offset = piece.range!.start - start;
    videoTrack.processor.output.push(
      new MediaChunk(piece, data, new ByteRange(offset, offset + piece.range!.length - 1)),
    );
  }
  // With no room, any append that is tried fails. `relieve` has to absorb this without an error,
  // and without starting the pump timer each time.
  for (let i = 0; i < 100; i++) appender.appendFromTrack(videoTrack, buffer);
  expect(policy.videoBufferBytes).toBeGreaterThan(5 * videoTrack.maxAppendedBitrate);
  expect(pumpSoonTimer.startTimerIfIdle.mock.calls.length).toBeLessThan(10);
  expect(raiseLoaderError).not.toHaveBeenCalled();
  // Once playback has stalled, a buffer that takes nothing is an error.
  Object.assign(loader, { rebuffered: true });
  appender.appendFromTrack(videoTrack, buffer);
  // `QuotaExceeded` has no entry in `ERROR_CODES`, so the fallback code is reported.
  expect(raiseLoaderError).toHaveBeenCalledExactlyOnceWith(true, 'fmt.unplayable', expect.anything());
  room = 1200;
  // The first refused append returns false and ends the loop. By then more than 1000 bytes must
  // have gone in, as the last piece belongs to the segment that starts at 5 s.
  while (appender.appendFromTrack(videoTrack, buffer));
  expect(room).toBeLessThan(videoTrack.maxAppendedBitrate);
  expect(videoTrack.lastAppended!.startTime).toBe(5);
  room = data.length;
  while (appender.appendFromTrack(videoTrack, buffer));
  expect(appendedEnd).toBe(end);
});

test('the memory of an answer is free once its last piece is appended, though others lie between them', async () => {
  const policy = new LoaderPolicy();
  const stream = makeFileStream();
  const videoTrack = new StreamTrack(policy, stream, (timestamp) => timestamp);
  const loader = { policy, videoTrack, currentTime: 0, manifest: {}, mediaSource: null, publish() {} };
  const appender = new SourceBufferAppender(
    loader as unknown as LoaderContext,
    { getTrackReadaheadSeconds: () => 60 } as unknown as RequestScheduler,
  );
  const buffer = {
    isUpdating: () => false,
    supports: () => true,
    getBuffered: () => createTimeRanges([], []),
    getLastInitSegment: () => stream.initData,
    append() {},
  } as unknown as MediaSourceBuffer;
  videoTrack.buffered.attach(buffer);
  const answer = await readMedia(new Blob([new Uint8Array(300_000)]));
  // The first and third pieces share a block, the second has its own. A span stays within one
  // block, so each pass appends one piece.
  [answer, new Uint8Array(1000), answer].forEach((bytes, i) => {
    const [piece] = stream.buildRangeRequest(i, 180 + 1000 * i, 1000).fragments;
    videoTrack.processor.output.push(new MediaChunk(piece, bytes, new ByteRange(0, 999)));
  });
  const lengths = [];
  while (videoTrack.processor.output.length) {
    appender.appendFromTrack(videoTrack, buffer);
    await readMedia(new Blob([new Uint8Array(300_000)]));
    lengths.push(answer.length);
  }
  // A view whose memory was detached has length 0. After the first pass the third piece still
  // needs the block, so `needsMemory` must hold it back until the last pass.
  expect(lengths).toEqual([300_000, 300_000, 0]);
});
