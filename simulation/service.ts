/*
 * Simulates the media servers of a visit: a request's URL and arrival time go in, and a complete
 * answer comes out with the moment at which it begins. No timer runs here, so delays, silence and
 * the wait for an unfinished live segment are all expressed through that time. A request first
 * passes the fault check, then leads to the manifest, a byte range of a recorded file or a live
 * segment built on demand. Segment numbers, timestamps and the manifest's list derive from the
 * stream's age and the segment length, so their formulas must change together.
 */
import { box } from '../service/ladders/mp4-file';
import { mediaDomain } from '../src/base/page/service-settings';
import { pictureFormats, type SimulatedFormat, type SimulatedMedia, soundFormat, TIMESCALE, u32 } from './media';
import { RecordedFile } from './recorded-file';

/**
 * `recorded`: a video whose formats are files. `live`: a live stream that can't be wound back. `dvr`: one that can.
 * `manifest`: a live stream whose manifest lists the segments.
 */
export type VideoKind = 'recorded' | 'live' | 'dvr' | 'manifest';

/** In these seconds of the visit, the servers fail. */
export interface Fault {
  /** `refusing`: status 503. `silent`: no answer. `late`: the answers begin 3 s late. */
  kind: 'refusing' | 'silent' | 'late';
  /**
   * The start is included and the end is not: 10 to 12 covers 10,000 ms up to just before 12,000
   * ms.
   */
  from: number;
  to: number;
  /** Whether only the first of the two servers fails. */
  isFirstOnly: boolean;
}

export interface ServiceSettings {
  kind: VideoKind;
  /** Seconds of a recorded video. */
  length: number;
  /** For how many seconds a live stream has been running when the visit begins. */
  age: number;
  /** Numbers of the live segments whose picture is missing for good. */
  lost: readonly number[];
  /**
   * Where faults overlap, the first match in this order decides alone.
   */
  faults: readonly Fault[];
}

export interface ServiceAnswer {
  status: number;
  headers: Record<string, string>;
  body: Uint8Array;
  /** When the server begins to answer, in milliseconds. Infinity if it never does. */
  time: number;
}

/** Bytes before the metadata in an "emsg" box. */
const EMSG_FIELDS = 22;
const LATE_MS = 3000;
/** The start of the simulated time, in milliseconds since 1970. */
export const EPOCH = 1.8e12;

/** Answers the requests for media and manifests. */
export class SimulatedService {
  /**
   * Filled on first use, by itag. Only recorded videos need it, as live segments are built anew
   * for each request.
   */
  private readonly files = new Map<number, RecordedFile>();

  constructor(
    readonly media: SimulatedMedia,
    readonly settings: ServiceSettings,
  ) {}

  /** Returns what the service tells about the video. */
  describeVideo(): Record<string, string | number> {
    const { kind, length } = this.settings;
    const isLive = kind !== 'recorded';
    const player_response = JSON.stringify({
      playabilityStatus: { status: 'OK' },
      videoDetails: { videoId: 'simulated', title: 'Simulated' },
    });
    return {
      status: 'ok',
      video_id: 'simulated',
      title: 'Simulated',
      length_seconds: isLive ? 0 : length,
      player_response,
      ...(kind === 'manifest' ? { dashmpd: `https://${manifestHost}/api/manifest/dash/id/simulated` } : {}),
      ...(kind !== 'manifest' && { adaptive_fmts: this.describeFormats() }),
      ...(isLive && { live_playback: 1 }),
      ...(kind === 'dvr' || kind === 'manifest' ? { hlsdvr: 1 } : {}),
      ...(kind !== 'manifest' && isLive && { dashmpd: '/manifest' }),
    };
  }

  private describeFormats(): string {
    const { kind } = this.settings;
    // The copy is needed because reverse() works in place and would turn round the shared list.
    return [...pictureFormats]
      .reverse()
      .concat(soundFormat)
      .map((format) => {
        const file = kind === 'recorded' ? this.getFile(format) : undefined;
        const initLength = this.media.makeInit(format).length;
        const { itag, height, kbps } = format;
        // Both ends of a byte range count: 700 bytes of metadata give init 0-699. Without a file,
        // the index is given one byte, here 700-700. Values are encoded, so the commas that join
        // the formats can't occur within them.
        return toQuery({
          itag,
          url: getMediaUrl(format),
          type: getType(format),
          bitrate: 1000 * kbps,
          lmt: '1500000000000000',
          clen: file?.length ?? 0,
          init: `0-${initLength - 1}`,
          index: `${initLength}-${initLength + (file?.index.length ?? 1) - 1}`,
          ...(height
            ? { size: `${Math.round((height * 16) / 9)}x${height}`, fps: 25, quality_label: `${height}p` }
            : { name: 'English', audio_track_id: 'en.0', isDefault: 1 }),
          ...(kind !== 'recorded' && { target_duration_sec: this.media.settings.segmentSeconds }),
        });
      })
      .join(',');
  }

  private getFile(format: SimulatedFormat): RecordedFile {
    let file = this.files.get(format.itag);
    if (!file) this.files.set(format.itag, (file = new RecordedFile(this.media, format, this.settings.length)));
    return file;
  }

  /** Answers a request that reaches the service at this time. */
  answer(url: URL, now: number): ServiceAnswer {
    // A host that starts with "redirector" is the second server, which faults with isFirstOnly
    // spare.
    const isFirst = !url.host.startsWith('redirector');
    const fault = this.settings.faults.find(
      ({ from, to, isFirstOnly }) => 1000 * from <= now && now < 1000 * to && (isFirst || !isFirstOnly),
    );
    if (fault?.kind === 'refusing') return fail(503, now);
    // Infinity passes through the sums and comparisons below, so a silent server needs no branch
    // of its own.
    const time = fault?.kind === 'silent' ? Number.POSITIVE_INFINITY : now + (fault ? LATE_MS : 0);
    // The manifest is written for the time of arrival, and only its answer time is replaced. With
    // Infinity, toISOString() would throw.
    if (url.pathname.startsWith('/api/manifest')) return { ...this.answerManifest(url, now), time };
    const { searchParams } = url;
    const format = [...pictureFormats, soundFormat].find(({ itag }) => itag === Number(searchParams.get('itag')));
    if (!format) return fail(404, time);
    const range = searchParams.get('range')?.split('-').map(Number);
    if (this.settings.kind === 'recorded') return this.answerRange(format, range, time);
    // In a live stream, a range without a segment number asks for the metadata, whatever its
    // bounds. With "sq", the range is ignored and the whole segment is sent.
    if (range && !searchParams.has('sq')) return succeed(format, this.media.makeInit(format), time);
    return this.answerSegment(format, searchParams, time);
  }

  private answerRange(format: SimulatedFormat, range: number[] | undefined, time: number): ServiceAnswer {
    const file = this.getFile(format);
    // Without a range, the whole file is sent. A range that starts at or after the end gets 416.
    const [first = 0, last = file.length - 1] = range ?? [];
    return first < file.length ? succeed(format, file.read(first, last), time) : fail(416, time);
  }

  // Live streams

  /** Returns the number of the newest segment; -1 before the first one is complete. */
  getHead(now: number): number {
    // With segments of 5 s and an age of 100 s, the head at time 0 is 100 / 5 - 1 = 19. The 1 is
    // taken off because the segment in progress doesn't count.
    return Math.floor((now / 1000 + this.settings.age) / this.media.settings.segmentSeconds) - 1;
  }

  private answerSegment(format: SimulatedFormat, query: URLSearchParams, now: number): ServiceAnswer {
    const { age, lost } = this.settings;
    const { segmentSeconds } = this.media.settings;
    // Without "sq", the number is counted back from the head: head 19 and headm=2 give 17. A
    // missing "headm" counts as 0 and gives the head itself.
    const n = query.has('sq') ? Number(query.get('sq')) : this.getHead(now) - Number(query.get('headm'));
    if (!Number.isInteger(n)) return fail(400, now);
    // Sound has no height, so a lost segment is missing only as picture.
    if (n < 0 || (format.height && lost.includes(n))) return fail(404, now);
    // A segment that is requested too early is held back until it is complete. With segments of 5
    // s and an age of 100 s, number 20 is complete at 1000 * (21 * 5 - 100) = 5000 ms, so a
    // request at 2000 ms is answered then.
    const completeTime = 1000 * ((n + 1) * segmentSeconds - age);
    const time = Math.max(now, completeTime);
    const answer = succeed(format, this.makeSegment(format, n), time);
    // Counted at the time of the answer, not of the request: in the example above, the head has
    // become 20 by then.
    answer.headers['x-head-seqnum'] = String(this.getHead(time));
    answer.headers['x-walltime-ms'] = String(Math.round(EPOCH + time));
    return answer;
  }

  private makeSegment(format: SimulatedFormat, n: number): Uint8Array {
    const { media } = this;
    const { segmentSeconds, surplus = 0 } = media.settings;
    // Negative offsets are normal: segments from before the visit start before EPOCH.
    const startTime = EPOCH + 1000 * (n * segmentSeconds - this.settings.age);
    const metadata = [
      `Sequence-Number: ${n}`,
      `Target-Duration-Us: ${segmentSeconds * 1e6}`,
      `Ingestion-Walltime-Us: ${Math.round(startTime * 1000)}`,
    ];
    const header = media.makeSegmentHeader(format, n);
    // The size that "sidx" states covers the header and the media, but not the boxes before them.
    const length = header.length + media.getBytes(format, n);
    // The header must directly follow "sidx", whose first offset is 0. Any surplus lengthens only
    // the duration stated there, not the one in the metadata.
    const parts = [
      media.makeInit(format),
      box('emsg', Buffer.alloc(EMSG_FIELDS), Buffer.from(`${metadata.join('\r\n')}\r\n\r\n`)),
      box('sidx', u32(0, 1, TIMESCALE, 0, 0, 1, length, (segmentSeconds + surplus) * TIMESCALE, 0)),
      header,
    ];
    const start = parts.reduce((sum, part) => sum + part.length, 0);
    // The media bytes are never written and stay zero; they only give the segment its size.
    const segment = new Uint8Array(start + media.getBytes(format, n));
    let position = 0;
    for (const part of parts) {
      segment.set(part, position);
      position += part.length;
    }
    return segment;
  }

  private answerManifest(url: URL, now: number): ServiceAnswer {
    const { segmentSeconds } = this.media.settings;
    const head = this.getHead(now);
    // A missing or unreadable number counts as 0, so the list then begins with the stream's first
    // segment.
    const start = Number(url.searchParams.get('start_seq')) || 0;
    const time = new Date(EPOCH + 1000 * (start * segmentSeconds - this.settings.age)).toISOString();
    // "r" counts the repeats after the first segment: start 18 and head 20 give r="2", which is
    // three segments. Without the check, a head just before the start would give -1, which DASH
    // reads as an open-ended repeat. Lost segments are listed too.
    const segments = head < start ? '' : `<S t="${start * segmentSeconds}" d="${segmentSeconds}" r="${head - start}"/>`;
    const sets = [...pictureFormats, soundFormat].map((format) => this.describeStream(format));
    const text = `<MPD xmlns:zv="http://zuvio.com/zv/2012/10/10" minimumUpdatePeriod="PT${segmentSeconds}S"
      zv:mpdResponseTime="${new Date(EPOCH + now).toISOString()}"><Period>
      <SegmentTemplate startNumber="${start}" media="sq/$Number$"><SegmentTimeline zv:segmentIngestTime="${time}">
      ${segments}</SegmentTimeline></SegmentTemplate>${sets.join('')}</Period></MPD>`;
    return { status: 200, headers: { 'content-type': 'application/dash+xml' }, body: Buffer.from(text), time: now };
  }

  private describeStream(format: SimulatedFormat): string {
    const { itag, height, kbps } = format;
    // Splits at the text before the codecs and at the closing quote, which leaves "video/mp4" and
    // "avc1.4d401f".
    const [mimeType, codecs] = getType(format).split(/; codecs="|"/);
    const picture = `width="${Math.round((height * 16) / 9)}" height="${height}" frameRate="25"`;
    const template = `<SegmentTemplate initialization="range/0-${this.media.makeInit(format).length - 1}"/>`;
    // The URL's ampersands must be escaped, or the manifest wouldn't be valid XML.
    return `<AdaptationSet mimeType="${mimeType}" codecs="${codecs}" ${height ? picture : 'lang="en" zv:langName="English"'}>
      <Role value="main"/><Representation id="${itag}" bandwidth="${1000 * kbps}">
      <BaseURL zv:contentLength="0">${getMediaUrl(format).replace(/&/g, '&amp;')}</BaseURL>${template}
      </Representation></AdaptationSet>`;
  }
}

const manifestHost = 'manifest.zuvio.com';

const getMediaUrl = ({ itag }: SimulatedFormat) =>
  `https://r1---sn-simulated.${mediaDomain}/videoplayback?id=simulated&itag=${itag}&lmt=1500000000000000`;

const getType = ({ height }: SimulatedFormat) =>
  height ? 'video/mp4; codecs="avc1.4d401f"' : 'audio/mp4; codecs="mp4a.40.2"';

const fail = (status: number, time: number): ServiceAnswer => ({
  status,
  headers: { 'content-type': 'text/html' },
  body: Buffer.from('Refused'),
  time,
});

function succeed(format: SimulatedFormat, body: Uint8Array, time: number): ServiceAnswer {
  // The header carries the bare type, such as "video/mp4", without the codecs.
  const headers = { 'content-type': getType(format).split(';')[0]!, 'content-length': String(body.length) };
  return { status: 200, headers, body, time };
}

/**
 * Only the values are encoded, so keys must be plain names.
 */
const toQuery = (record: object) =>
  Object.entries(record)
    .map(([key, value]) => `${key}=${encodeURIComponent(value)}`)
    .join('&');
