/*
 * Runs manifests through `StreamManifest` and checks the streams, segment lists and load states
 * that come out. Most tests write a small MPD as text and pass it to `parseManifestResponse` in a
 * made-up response, a second time where a refresh matters. The tests of refresh timing use fake
 * timers and a `send` that does nothing, so requests stay unanswered. Others check the redirects
 * and the time formats on their own, or build manifests from format entries instead of an MPD.
 */
import { afterEach, describe, expect, test, vi } from 'vitest';
import type { RequestOptions } from '../../base/net/requests';
import { MAX_MANIFEST_SEGMENTS } from '../../base/values/list-limits';
import { ManifestlessRepresentation } from '../representations/manifestless';
import type { SegmentListRepresentation } from '../representations/segment-list';
import { SegmentRecord } from '../segments/segment-index';
import type { SegmentListIndex } from '../segments/segment-list-index';
import { createManifestFromFormats } from './adaptive-formats';
import { setManifestReaders } from './manifest-readers';
import { readMpd, readPeriod } from './mpd-parser';
import { fetchFollowingRedirects } from './mpd-request';
import { normalizeUtcTimestamp, parseIsoDuration } from './mpd-values';
import { ManifestLoadState, StreamManifest } from './stream-manifest';

// Registers the MPD readers once for the whole file, before any test parses a manifest.
setManifestReaders({ readMpd, readPeriod });

// Restores the clock and the spied methods here rather than in the tests, so that a failed test
// can't leave them to the next one.
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/**
 * The empty `responseType` makes `getRedirectUrl` read `response` as text.
 */
const makeResponse = (text: string) =>
  ({ status: 200, responseType: '', response: text, responseText: text }) as XMLHttpRequest;

/**
 * Binds two prefixes to one namespace. `readMpd` takes the first, so it looks for
 * `x:earliestMediaSequence`, while the timeline code looks for names that begin with `zv:`. The
 * order of the two matters.
 */
const NAMESPACE = 'xmlns:x="http://zuvio.com/zv/2012/10/10" xmlns:zv="http://zuvio.com/zv/2012/10/10"';

/** Writes a live manifest that lists `count` segments of 5 s, beginning with number `first`. */
function makeLiveMpd(first: number, count: number, segments: string): string {
  // Only the last segment carries the cue point, which begins 2 s after that segment does.
  const ads = 'zv:cuepointTimeOffset="2" zv:cuepointDuration="30" zv:cuepointEvent="start" zv:cuepointIdentifier="ad"';
  // The first `S` stands for `count - 1` segments, because `r` counts repetitions: with 5 segments
  // it is 3, which means 4 segments, and the second `S` is the fifth. The timeline sits directly
  // in the Period, so every stream without a timeline of its own falls back to it.
  return `<MPD ${NAMESPACE} minimumUpdatePeriod="PT5S" x:earliestMediaSequence="101"><Period>
    <${segments} startNumber="${first}" media="sq/$Number$/$$/$RepresentationID$">
      <SegmentTimeline zv:segmentIngestTime="2020-01-01T00:00:00.000"><S t="900" d="5" r="${count - 2}"/><S d="5" ${ads}/>
      </SegmentTimeline>
      ${Array.from({ length: count }, (_, i) => `<SegmentURL media="m${first + i}" mediaRange="${i}-"/>`).join('')}
    </${segments}>
    <AdaptationSet mimeType="video/mp4" codecs="avc1.4d401f" bandwidth="8000"><Representation id="137:x" width="1920"
      height="1080"><BaseURL>https://r1.zuviovideo.com/videoplayback/id/1/</BaseURL></Representation></AdaptationSet>
    </Period></MPD>`;
}

describe('live MPD', () => {
  test.each([
    ['SegmentTemplate', 'sq/105/$/137;x'],
    ['SegmentList', 'm105?range=5-'],
  ])('%s: a refresh adds what is new', (segments, url) => {
    const manifest = new StreamManifest('', null, true);
    manifest.parseManifestResponse(makeResponse(makeLiveMpd(100, 5, segments)));
    // This index is kept across the refresh below, which shows that the new segments go into the
    // same list.
    const { index } = manifest.streams['137;x'] as SegmentListRepresentation;
    expect([manifest.isLive, manifest.loadState, index.getFirstSegmentNumber()]).toEqual([
      true,
      ManifestLoadState.Loaded,
      101,
    ]);
    // Lists 100 to 109, of which 100 to 104 are known, so 105 to 109 are added.
    manifest.parseManifestResponse(makeResponse(makeLiveMpd(100, 10, segments)));
    // Segment 100 starts at 0, not at its `t` of 900, so 105 starts at 5 × 5 = 25 s. In the list
    // variant, its URL is the sixth one, with the range "5-".
    expect([manifest.getNextSequenceNumber(), index.getSegmentStartTime(105), index.getSourceUrl(105)]).toEqual([
      110,
      25,
      url,
    ]);
    // Segment 105 covers 25 to 30 s and was ingested at 00:00:25, so the time 26 lies one second
    // later. The ingestion time in the manifest has no zone and counts as UTC.
    expect(manifest.getIngestionTimeAt(26)).toBe(Date.UTC(2020, 0, 1, 0, 0, 25) / 1000 + 1);
    // The last segment, 109, starts at 45 s, and the offset of 2 s gives 47. The cue point of the
    // first manifest, at 22 s, is not in this result.
    expect(manifest.getCuepoints(1)).toMatchObject([{ start: 47, durationSecs: 30, identifier: 'ad', event: 'start' }]);
    manifest.dispose();
  });

  test('a level inherits what it does not say itself, but nothing from its neighbours', () => {
    const manifest = new StreamManifest('', null, true);
    manifest.parseManifestResponse(
      makeResponse(`<MPD minimumUpdatePeriod="PT5S"><Period><AdaptationSet mimeType="video/mp4" codecs="avc1.4d401f">
        <SegmentTemplate timescale="1000" startNumber="7" media="sq/$Number$" initialization="init/$RepresentationID$"/>
        <Representation id="298" frameRate="60/1"><BaseURL>https://r1.zuviovideo.com/a/</BaseURL>
        <SegmentTemplate media="hd/$Number$"><SegmentTimeline><S d="4000" r="1"/></SegmentTimeline></SegmentTemplate>
        </Representation><Representation id="136" frameRate="60000/2002"><SegmentTemplate>
        <SegmentTimeline><S d="5000"/></SegmentTimeline></SegmentTemplate></Representation></AdaptationSet></Period></MPD>`),
    );
    const [hd, plain] = ['298', '136'].map((id) => manifest.streams[id] as SegmentListRepresentation);
    // The rate 60000/2002 is about 29.97 and is rounded to 30. Both streams take the
    // `initialization` template from the AdaptationSet and fill in their own id.
    expect([hd, plain].map(({ info, initSourceUrl }) => [info.video?.fps, initSourceUrl])).toEqual([
      [60, 'init/298'],
      [30, 'init/136'],
    ]);
    // The first stream has two segments, 7 and 8, of 4000 / 1000 = 4 s each, so it ends at 8 s.
    // Its own `media` wins, while the second stream, whose template has none, uses that of the
    // AdaptationSet.
    expect([hd.index.getEndTime(), hd.index.getSourceUrl(8), plain.index.getSourceUrl(7)]).toEqual([8, 'hd/8', 'sq/7']);
    // The BaseURL inside the neighbouring Representation must not apply here, so there is no host.
    expect(plain.urlFallback.primary.getMediaUrlHost()).toBe('');
    manifest.dispose();
  });

  test('a refresh that is never answered ends nothing while media is left', async () => {
    vi.useFakeTimers();
    const send = vi.spyOn(XMLHttpRequest.prototype, 'send').mockReturnValue();
    const manifest = new StreamManifest('', null, true);
    // The list ends at 25 s, so media is left at 10 s. The function below reads the variable anew
    // at each call, which lets the test move the playback on later.
    let playbackTime = 10;
    manifest.getPlaybackTime = () => playbackTime;
    manifest.parseManifestResponse(makeResponse(makeLiveMpd(100, 5, 'SegmentList')));
    await vi.advanceTimersByTimeAsync(59_500);
    // The first refresh starts after 5 s. Each one fails after 11 s and the next follows a second
    // later, so they start at 5, 17, 29, 41 and 53 s.
    expect([send.mock.calls.length, manifest.loadState]).toEqual([5, ManifestLoadState.Loaded]);
    // With the playback at the end of the list, the next failure counts. The sixth request, at 65
    // s, is sent nevertheless.
    playbackTime = manifest.getEndTime();
    await vi.advanceTimersByTimeAsync(11_000);
    expect([send.mock.calls.length, manifest.loadState]).toEqual([6, ManifestLoadState.Failed]);
    manifest.dispose();
  });

  test('time offline ends nothing, but the same time without an answer does', async () => {
    vi.useFakeTimers();
    vi.spyOn(XMLHttpRequest.prototype, 'send').mockReturnValue();
    const onLine = vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false);
    const manifest = new StreamManifest('', null, true);
    manifest.parseManifestResponse(makeResponse(makeLiveMpd(100, 5, 'SegmentList')));
    // Every 11 s, a refresh fails. The next one begins a second later.
    await vi.advanceTimersByTimeAsync(59_500);
    expect(manifest.loadState).toBe(ManifestLoadState.Loaded);
    // From here on the browser counts as online, but the requests still get no answer.
    onLine.mockReturnValue(true);
    await vi.advanceTimersByTimeAsync(55_000);
    expect(manifest.loadState).toBe(ManifestLoadState.Failed);
    manifest.dispose();
  });

  // The rows cover a time below the minimum, two that are used as they are, and one above the
  // maximum. That last one is replaced by 30 s only if live is allowed. Otherwise it is kept.
  test.each([
    ['PT0.001S', 1, true],
    ['PT5S', 5, true],
    ['PT600S', 600, true],
    ['PT900000S', 30, true],
    ['PT900000S', 900_000, false],
  ])('with an update period of %s, it is refreshed after %d s (live: %s)', async (period, seconds, isLive) => {
    vi.useFakeTimers();
    const send = vi.spyOn(XMLHttpRequest.prototype, 'send').mockReturnValue();
    const manifest = new StreamManifest('', null, isLive);
    manifest.parseManifestResponse(makeResponse(makeLiveMpd(100, 5, 'SegmentList').replace('PT5S', period)));
    // Stops 100 ms before the refresh is due. The next step ends 100 ms after it, so a refresh
    // that comes too early fails the test as well as one that comes too late.
    await vi.advanceTimersByTimeAsync(1000 * seconds - 100);
    expect(send).not.toHaveBeenCalled();
    await vi.advanceTimersByTimeAsync(200);
    expect(send).toHaveBeenCalledOnce();
    manifest.dispose();
  });

  test('without live allowed it is a recording', () => {
    const manifest = new StreamManifest();
    manifest.parseManifestResponse(makeResponse(makeLiveMpd(100, 5, 'SegmentList')));
    // The two flags are independent: the segment list alone makes the manifest dynamic, while live
    // also has to be allowed.
    expect([manifest.isLive, manifest.isDynamic]).toEqual([false, true]);
    manifest.dispose();
  });
});

test('segments that streams share are written down once, and endless lists have an end', () => {
  const list =
    '<SegmentTemplate media="$RepresentationID$/$Number$"><SegmentTimeline><S d="5" r="99999"/></SegmentTimeline>';
  // Each of the 20 sets offers 100,000 segments to two streams. The sets need ids of their own:
  // without them, the MIME type would be the key, and all sets would share one timeline.
  const sets = Array.from({ length: 20 }, (_, i) => {
    const streams = ['a', 'b'].map((id) => `<Representation id="${id}${i}"/>`).join('');
    return `<AdaptationSet id="${i}" mimeType="video/mp4">${list}</SegmentTemplate>${streams}</AdaptationSet>`;
  });
  const manifest = new StreamManifest();
  manifest.parseManifestResponse(makeResponse(`<MPD><Period>${sets.join('')}</Period></MPD>`));
  const [a, b] = ['a0', 'b0'].map((id) => manifest.streams[id].index as SegmentListIndex);
  // The 100,000 segments are cut to 50,000. The URLs differ although the records are shared,
  // because each stream fills its own id into the template.
  expect([a.getSegmentCount(), a.getSourceUrl(7), b.getSourceUrl(7)]).toEqual([50_000, 'a0/7', 'b0/7']);
  expect(a.getSegment(7)).toBe(b.getSegment(7));
  // Counts distinct objects, so a record that two streams share counts once.
  const records = new Set(manifest.getStreamList().flatMap(({ index }) => (index as SegmentListIndex).segments));
  expect(records.size).toBeLessThanOrEqual(MAX_MANIFEST_SEGMENTS);
});

test('on-demand MPD', () => {
  const manifest = new StreamManifest('', null, true);
  // The second Representation has no ranges for its index and headers, so it must be left out.
  manifest.parseManifestResponse(
    makeResponse(`<MPD ${NAMESPACE} mediaPresentationDuration="PT1M40S"><Period><AdaptationSet mimeType="audio/mp4"
      codecs="mp4a.40.2" lang="en"><Role value="main"/><Representation id="140" bandwidth="128000">
      <BaseURL x:contentLength="1000">https://r1.zuviovideo.com/videoplayback</BaseURL>
      <SegmentBase indexRange="100-199"><Initialization range="0-99"/></SegmentBase></Representation>
      <Representation id="141"><SegmentBase/></Representation></AdaptationSet></Period></MPD>`),
  );
  expect([manifest.duration, manifest.isLive, Object.keys(manifest.streams)]).toEqual([100, false, ['140']]);
  // The byte rate is 128000 / 8, and the average is 1000 bytes over 100 s.
  expect(manifest.streams['140'].info).toMatchObject({
    mimeType: 'audio/mp4; codecs="mp4a.40.2"',
    byteRate: 16000,
    averageByteRate: 10,
    languageInfo: { name: 'en - main', id: 'en.4', isDefault: true },
  });
});

test('segments that are parts of one file are fetched by their ranges', () => {
  const manifest = new StreamManifest();
  manifest.parseManifestResponse(
    makeResponse(`<MPD><Period><AdaptationSet mimeType="video/mp4" codecs="av01.0.08M.08">
      <Representation id="399" width="1920" height="1080" bandwidth="80"><SegmentList>
      <Initialization range="0-99"/><SegmentTimeline><S d="5" r="1"/></SegmentTimeline>
      <SegmentURL mediaRange="100-299"/><SegmentURL mediaRange="300-"/>
      </SegmentList></Representation></AdaptationSet></Period></MPD>`),
  );
  const stream = manifest.streams['399'] as SegmentListRepresentation;
  expect(stream.info.video?.quality).toBe('hd1080');
  const requests = [...stream.getHeaderRequests(), stream.buildSegmentRequest(0), stream.buildSegmentRequest(1)];
  // A range without an end can't be sent as a byte range, so it moves into the URL. Its size is
  // then an estimate: a bandwidth of 80 bits is 10 bytes per second, which makes 50 bytes for 5 s.
  expect(requests.map((request) => [String(request.range), request.urlText, request.getExpectedBytes()])).toEqual([
    ['0-99', '', 100],
    ['100-299', '', 200],
    ['null', 'range/300-', 50],
  ]);
});

test.each([
  ['a page', '<html><body>Sorry</body></html>'],
  ['an MPD with entities', `<!DOCTYPE MPD [<!ENTITY e "<Period/>">]>${makeLiveMpd(100, 5, 'SegmentList')}`],
  ['an MPD cut short', makeLiveMpd(100, 5, 'SegmentList').slice(0, -20)],
])('%s is a failed load', async (_, text) => {
  const manifest = new StreamManifest();
  const events: string[] = [];
  manifest.subscribe('loaderror', () => events.push('loaderror'));
  const response = makeResponse(text);
  // The promise is rejected with the response itself, not with an Error.
  await expect(manifest.parseManifestResponse(response)).rejects.toBe(response);
  expect([manifest.loadState, manifest.responseStatus, events]).toEqual([ManifestLoadState.Failed, 200, ['loaderror']]);
});

test('redirects in the body are followed five times', async () => {
  const asked: string[] = [];
  // The first `redirects` answers are addresses, and the one after them is the manifest. Five
  // redirects therefore take six requests. All senders count in `asked`, which is why it is
  // emptied before the second one is used.
  const makeSender = (redirects: number) => async (url: string, _options: RequestOptions) => {
    asked.push(url);
    return makeResponse(asked.length <= redirects ? `https://a.zuvio.com/${asked.length}` : '<MPD/>');
  };
  expect((await fetchFollowingRedirects(makeSender(5), 'first', {})).response).toBe('<MPD/>');
  expect(asked).toHaveLength(6);
  asked.length = 0;
  await expect(fetchFollowingRedirects(makeSender(99), 'first', {})).rejects.toThrow('Too many redirects');
});

// A text without a "P" is read as a plain number, so "12.5" works and "soon" gives NaN. In the
// longest row, one day, one hour and half a second make 86400 + 3600 + 0.5.
test.each([
  ['PT5S', 5],
  ['PT1M30S', 90],
  ['PT1H0.5S', 3600.5],
  ['12.5', 12.5],
  ['', 0],
  ['P0Y0M1DT1H0M0.5S', 90000.5],
  ['soon', Number.NaN],
])('duration %j', (text, seconds) => {
  expect(parseIsoDuration(text)).toBe(seconds);
});

test('a manifest that was cut short is requested once more', async () => {
  const whole = makeLiveMpd(100, 5, 'SegmentTemplate');
  const answers = [whole.slice(0, 500), whole];
  const { open } = XMLHttpRequest.prototype;
  // Swaps the address for a `data:` URL, so that a real request delivers the next answer. It has
  // to be a `function`, because `this` must be the request that is being opened.
  vi.spyOn(XMLHttpRequest.prototype, 'open').mockImplementation(function (this: XMLHttpRequest) {
    open.call(this, 'GET', `data:text/xml,${encodeURIComponent(answers.shift()!)}`, true);
  });
  const manifest = await new StreamManifest('https://www.zuvio.com/manifest').fetchManifest();
  // The empty list of answers shows that both were used: the damaged one and the whole one.
  expect([manifest.getNextSequenceNumber(), answers]).toEqual([105, []]);
  manifest.dispose();
});

test('only a time without a zone is taken as UTC', () => {
  expect(normalizeUtcTimestamp('2020-01-01T00:00:00.000')).toMatch(/Z$/);
  expect(normalizeUtcTimestamp('2020-01-01T00:00:00+01:00')).toMatch(/\+01:00$/);
});

describe('formats from the arguments', () => {
  const video = {
    itag: '137',
    type: 'video/mp4; codecs="avc1.4d401f"',
    init: '0-9',
    index: '10-19',
    url: 'https://x/',
  };
  const audio = { ...video, itag: '258', type: 'audio/mp4; codecs="mp4a.40.2"', clen: '1000', bitrate: '8000' };
  const otf = { ...video, stream_type: '3' };
  const flags = (...names: string[]) => ({ isEnabled: (name: string) => names.includes(name) });

  test('a file per stream', () => {
    const entries = [{ ...audio, xtags: 'a' }, audio, video, { ...video, itag: '999', init: '' }];
    const manifest = createManifestFromFormats(entries, 10, false, flags());
    // Objects list keys that are whole numbers first, in ascending order, so "258;a" comes last
    // although its entry was first. The entry with an empty `init` is missing.
    expect(Object.keys(manifest.streams)).toEqual(['137', '258', '258;a']);
    expect(manifest.streams['258'].info).toMatchObject({ averageByteRate: 100, audio: { numChannels: 6 } });
    expect(manifest.streams['137'].info.video).toMatchObject({ width: 640, height: 360 });
    expect(manifest.streams['137'].urlFallback.primary).toBeDefined();
  });

  // With the flag, the stream isn't handled as a file with an index range. Without it, the same
  // entry is.
  test.each([
    ['html5_manifestless_otf', false],
    ['', true],
  ])('on-the-fly streams with the flag %j', (flag, isFile) => {
    const manifest = createManifestFromFormats([otf, audio], 10, false, flags(flag));
    expect(manifest.streams['137'].isRangeIndexed()).toBe(isFile);
  });

  test('live streams share the segments that the loader reports', () => {
    const manifest = createManifestFromFormats([video, audio], 0, true, flags('html5_manifestless_interpolate'));
    const stream = manifest.streams['137'] as ManifestlessRepresentation;
    expect(stream).toBeInstanceOf(ManifestlessRepresentation);
    const segment = new SegmentRecord(7, 35, 5, 1000, 'sq/7');
    // Adding the same segment again is refused, which the second result reports.
    expect([manifest.addSegmentToStreams(segment, true), manifest.addSegmentToStreams(segment, true)]).toEqual([
      true,
      false,
    ]);
    // The segment starts at 35 s and lasts 5 s, so the end is 40. The time 36 is one second into
    // it, which gives 1000 + 1 as its ingestion time.
    expect([manifest.getEndTime(), manifest.getIngestionTimeAt(36), manifest.getAverageSegmentDuration()]).toEqual([
      40, 1001, 5,
    ]);
    expect(manifest.streams['258'].index.hasSegments()).toBe(false);
    // Sets a damaged number of the newest segment. That must not make the loop endless.
    Object.assign(stream.index, { headSequenceNumber: 1e15 });
    expect(manifest.getAverageSegmentDuration()).toBe(5);
  });

  test('a copy with rewritten streams outlives its source', () => {
    const manifest = createManifestFromFormats([video, audio], 10);
    // If no stream is replaced, there is no copy at all.
    expect(manifest.mapStreams(() => null)).toBeNull();
    const other = createManifestFromFormats([video]).streams['137'];
    // One replaced stream is enough for a copy. Where the callback returns null, the copy keeps
    // the stream of its source.
    const copy = manifest.mapStreams((_, id) => (id === '137' ? other : null))!;
    // The source is disposed of before the checks, so the last one shows that the copy still
    // accepts listeners.
    manifest.dispose();
    expect([copy.duration, copy.streams['137'], copy.streams['258']]).toEqual([10, other, manifest.streams['258']]);
    expect(copy.subscribe('loaded', () => {})).toBeGreaterThan(0);
  });
});
