/*
 * Feeds damaged MP4, WebM and MPD bytes to the media readers and checks that they neither throw,
 * run for long nor return an outsized result. The constants build one small sample of each format,
 * `damage` spoils a copy of it, and `readAsMedia` or `readAsMpd` passes the copy through the
 * readers. Each case has its own seed, so a repeated try reads the very same bytes. A synchronous
 * exception from a reader isn't caught and fails the test at once, while errors that the readers
 * report are counted through a page global.
 */
import { expect, test } from 'vitest';
import { setPageGlobal } from '../base/page/page-globals';
import { setManifestReaders } from './manifest/manifest-readers';
import { readMpd, readPeriod } from './manifest/mpd-parser';
import { StreamManifest } from './manifest/stream-manifest';
import { MediaFormat } from './media-format';
import { getMoofEnd, renameBoxesToSkip } from './mp4/box-reader';
import { Mp4BoxType } from './mp4/box-types';
import { rewriteMoofSampleTiming } from './mp4/fragment-rewrite';
import { readMp4SphericalMetadata } from './mp4/spherical';
import { OtfRepresentation } from './representations/on-the-fly';
import type { Representation } from './representations/representation';
import { SegmentBaseRepresentation } from './representations/single-file';
import { ByteRange } from './segments/byte-range';
import { getChunkDuration, getChunkStartTime, setChunkStartTime } from './segments/chunk-timing';
import { FragmentType } from './segments/fragment-info';
import { SEGMENT_DURATIONS_URI } from './segments/live-metadata';
import { box, bytes, element, makeChunk, testUrl, uint, uints, viewOf } from './test-bytes';
import { WebmId } from './webm/ebml-reader';
import { readWebmSphericalMetadata, voidProjectionElements } from './webm/video-track-edits';

setManifestReaders({ readMpd, readPeriod });

const CASES = 3000;
const MAX_MS = 250;

/**
 * Both media samples carry this text, the MP4 in its `emsg` box and the WebM in a `TagString`, so
 * a change here alters both.
 */
const block = 'Sequence-Number: 4\r\nSegment-Count: 4\r\nSegment-Durations-Ms: 5000(r=2),4000\r\n\r\n';
const emsg = box('emsg', uint(0), SEGMENT_DURATIONS_URI, 0, 0, uints(1, 0, 0, 1), block);
const mvhd = box('mvhd', uints(0, 0, 0, 1000, 0));
/**
 * Two references at a timescale of 1000: 500 bytes lasting 5 seconds, then 700 bytes lasting 4
 * seconds.
 */
const sidx = box('sidx', uints(0, 1, 1000, 0, 0, 2, 500, 5000, 0, 700, 4000, 0));
/**
 * The 78 bytes are the fixed fields of a video sample entry. Child boxes start only after them, so
 * with another length `st3d` and `sv3d` wouldn't be found.
 */
const avc1 = box(
  'avc1',
  new Uint8Array(78),
  box('st3d', uint(0), 1),
  box('sv3d', box('proj', box('prhd', uints(0, 65536, 0, 0)), box('mshp', uints(0, 1)))),
);
const moov = box('moov', mvhd, box('trak', box('mdia', box('minf', box('stbl', box('stsd', uints(0, 1), avc1))))));
const tfhd = box('tfhd', uints(0x20000, 1));
/**
 * The flags 0x301 announce a data offset (0x1), then a duration (0x100) and a size (0x200) for
 * each sample. So 3 samples follow the offset 100, each with duration 1000 and size 5.
 */
const trun = box('trun', uints(0x301, 3, 100, 1000, 5, 1000, 5, 1000, 5));
const moof = box('moof', box('mfhd', uints(0, 1)), box('traf', tfhd, box('tfdt', uints(0, 0)), trun));
const mp4 = bytes(box('ftyp', 'isom'), moov, emsg, sidx, moof, box('mdat', 'media'));

const video = element(
  WebmId.Video,
  element(WebmId.StereoMode, 1),
  element(WebmId.Projection, element(WebmId.ProjectionType, 3), element(WebmId.ProjectionPrivate, 'mesh')),
);
const cue = (time: number, position: number) =>
  element(
    WebmId.CuePoint,
    element(WebmId.CueTime, time),
    element(WebmId.CueTrackPositions, element(WebmId.CueClusterPosition, position)),
  );
/**
 * 0x81 is track number 1 as an EBML variable-length number. The next two bytes are the time
 * relative to the cluster, here 9, and the last byte holds the flags.
 */
const group = element(WebmId.BlockGroup, element(WebmId.Block, 0x81, 0, 9, 0), element(WebmId.BlockDuration, 9));
const webm = bytes(
  element(WebmId.EbmlHeader),
  element(
    WebmId.Segment,
    element(WebmId.Info, element(WebmId.TimecodeScale, uint(1_000_000, 3)), element(WebmId.Duration, uint(0))),
    element(WebmId.Tracks, element(WebmId.TrackEntry, video)),
    element(WebmId.Cues, cue(0, 100), cue(9, 200)),
    element(WebmId.Tags, element(WebmId.Tag, element(WebmId.SimpleTag, element(WebmId.TagString, block)))),
    element(WebmId.Cluster, element(WebmId.Timecode, 0, 9), group),
  ),
);

/**
 * In DASH, `r` counts the repeats after the first segment. So `r="3"` gives four segments of 5000
 * units, at 1000 units a second, which start at 9, 5009, 10009 and 15009.
 */
const mpd =
  bytes(`<MPD xmlns:zv="http://zuvio.com/zv/2012/10/10" minimumUpdatePeriod="PT5S" mediaPresentationDuration="PT9S">
<Period><AdaptationSet id="1" mimeType="video/mp4" codecs="avc1"><SegmentList timescale="1000" startNumber="4">
<SegmentTimeline><S t="9" d="5000" r="3" zv:sid="2" zv:cuepointTimeOffset="1" zv:cuepointDuration="1"/></SegmentTimeline>
<SegmentURL media="sq/4" mediaRange="0-9"/><SegmentURL media="sq/5" mediaRange="9-"/></SegmentList>
<Representation id="137" bandwidth="8000" width="640" height="360"><BaseURL>https://a.zuviovideo.com/</BaseURL>
</Representation></AdaptationSet></Period></MPD>`);

/** Returns a random number function. It gives the same numbers in each run, so that a failing case can be repeated. */
function makeRandom(seed: number): (limit: number) => number {
  let state = seed;
  return (limit) => {
    // `Math.imul` keeps the low 32 bits of the product, and `>>> 0` makes the sum unsigned. The
    // state thus stays below 2 ** 32 and the result below `limit`: from seed 0, a limit of 8 gives
    // 1.
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return Math.floor((state / 2 ** 32) * limit);
  };
}

/**
 * Kind 0 ignores the source and returns up to 63 random bytes. Kind 1 only cuts the end off, kind
 * 2 also flips bits, kinds 3 to 5 flip bits at full length, and 6 and 7 overwrite short runs.
 * `slice` copies, so the shared sample stays intact for later cases.
 */
function damage(source: Uint8Array, random: (limit: number) => number): Uint8Array {
  const kind = random(8);
  if (kind === 0) return new Uint8Array(random(64)).map(() => random(256));
  const data = source.slice(0, kind < 3 ? random(source.length + 1) : source.length);
  for (let i = kind === 1 ? 0 : 1 + random(8); i > 0 && data.length; i--) {
    const at = random(data.length);
    // The fill values are extremes for size and count fields: nothing, one, and bytes with all or
    // all but the top bit set. A run that reaches past the end is clipped by `fill`.
    if (kind < 6) data[at] ^= 1 << random(8);
    else data.fill([0, 1, 0x7f, 0xff][random(4)], at, at + 1 + random(8));
  }
  return data;
}

function readAsMedia(mimeType: string, data: Uint8Array, random: (limit: number) => number): void {
  const format = new MediaFormat('1', mimeType);
  const half = new ByteRange(0, 99);
  const streams: Representation[] = [
    new SegmentBaseRepresentation(testUrl(), format, half, half, data.length, 0),
    new OtfRepresentation(testUrl(), format, '', half, half),
  ];
  for (const stream of streams) {
    for (const type of [FragmentType.Init, FragmentType.Index, FragmentType.Data, FragmentType.Media]) {
      // Each chunk gets its own copy, so that a change made while one is handled, as by
      // `setChunkStartTime`, can't reach the next reading.
      const chunk = makeChunk(stream, data.slice(), type, random(2) === 0);
      chunk.verify();
      chunk.readChunkLiveMetadata();
      chunk.carriesNewInitSegment();
      stream.processHeaderChunk(chunk);
      for (const piece of stream.splitChunk(chunk)) expect(piece.info.length).toBeGreaterThanOrEqual(0);
      getChunkDuration(chunk);
      getChunkStartTime(chunk);
      setChunkStartTime(chunk, 9);
    }
    // A damaged count or repeat must not grow the index without bound.
    expect(stream.index.getSegmentCount()).toBeLessThanOrEqual(50_000);
  }
  const view = viewOf(data);
  getMoofEnd(view);
  const rewritten = rewriteMoofSampleTiming(view, 3000, () => {});
  // The rewrite may return nothing, which counts as length 0. Otherwise its output may exceed the
  // input by less than 200,000 bytes, whatever sample count the damaged data claims.
  expect(rewritten?.length ?? 0).toBeLessThan(data.length + 200_000);
  readMp4SphericalMetadata(view);
  readWebmSphericalMetadata(view);
  voidProjectionElements(view);
  renameBoxesToSkip(view, Mp4BoxType.emsg);
}

function readAsMpd(data: Uint8Array): void {
  const request = { status: 200, responseText: String.fromCharCode(...data) } as XMLHttpRequest;
  const manifest = new StreamManifest('', null, true);
  const result = manifest.parseManifestResponse(request);
  // A rejected promise is an accepted outcome here. Without this handler, Vitest would report it
  // as an unhandled rejection and fail the run.
  if (result instanceof Promise) result.catch(() => {});
  manifest.dispose();
}

/**
 * Returns how many milliseconds the fastest of several tries has taken. A busy machine slows down one of them, a real
 * fault slows down all.
 */
function measureFastest(read: () => void): number {
  let fastest = Infinity;
  // Stops at the first try within the limit, so a quick case is read only once. Tries of 400 and
  // 30 ms return 30, and only five slow tries return more than `MAX_MS`.
  for (let tries = 0; tries < 5 && fastest > MAX_MS; tries++) {
    const start = performance.now();
    read();
    fastest = Math.min(fastest, performance.now() - start);
  }
  return fastest;
}

test('damaged data gives a result or a reported error, quickly', () => {
  // Reads the undamaged manifest first, so that a sample which makes the reader throw fails here
  // and not in some random case.
  readMpd(new StreamManifest(), String.fromCharCode(...mpd));
  let reports = 0;
  setPageGlobal('zv.logging.errors.log', () => reports++);
  const chooseSeed = makeRandom(7);
  let slowest = 0;
  for (let i = 0; i < CASES; i++) {
    const seed = chooseSeed(2 ** 32);
    const time = measureFastest(() => {
      // Created inside the measured function, so that each try starts from the same seed and
      // repeats the same damage.
      const random = makeRandom(seed);
      if (i % 3 === 0) readAsMedia('video/mp4', damage(mp4, random), random);
      else if (i % 3 === 1) readAsMedia('video/webm', damage(webm, random), random);
      else readAsMpd(damage(mpd, random));
    });
    slowest = Math.max(slowest, time);
  }
  // Removed before the expectations, so that the counter doesn't stay behind when one of them
  // fails.
  setPageGlobal('zv.logging.errors.log', undefined);
  expect(reports).toBeGreaterThan(0);
  expect(slowest).toBeLessThan(MAX_MS);
});
