import { type Answer, badRequest, noContent, notFound } from './answers';
import { writeLiveText } from './caption-files';
import type { AdaptiveFormat } from './catalogue';
import { growPicture, growSound } from './ladders/grown-segment';

export const SEGMENT_SECONDS = 4;
const SEGMENT_MS = 1000 * SEGMENT_SECONDS;
/** Milliseconds for which the service still says "live" after a broadcast has ended. */
const LATE_WORD = 10_000;
/** How many of the clip's segments are used. The last one isn't, because its sound is too short. */
const CLIP_SEGMENTS = 14;
/** This many segments exist when the service starts, so that viewers can seek back at once. */
const FIRST_SEGMENTS = 100;
/** An ad break comes every minute. Two segments announce it, the last at least 8 seconds ahead. */
const BREAK_INTERVAL = 60_000;
const BREAK_NOTICE = 8000;
const BREAK_NOTICES = 2;
/** Bytes in an "emsg" box before its message. They are all 0 here. */
const EMSG_FIELDS = 22;

type LiveFormat = Pick<AdaptiveFormat, 'type' | 'bitrate'>;

/** A live stream that repeats the sample clip for ever. Its segments are requested by number. */
export class LiveSource {
  /** When the stream began, in milliseconds since 1970. Tests set it back, for a stream that has been live for long. */
  startTime = Date.now() - FIRST_SEGMENTS * SEGMENT_MS;
  /** When one of the ad breaks begins, in milliseconds since 1970. Tests set this time, so as not to wait a minute. */
  breakTime = this.startTime;
  /** When the broadcast ends, in milliseconds since 1970: no segment follows. Only tests set this time. */
  endTime = Number.POSITIVE_INFINITY;
  /**
   * When the encoder stops, in milliseconds since 1970: no new segments come, but the broadcast isn't over. Set by
   * tests.
   */
  silentTime = Number.POSITIVE_INFINITY;

  /**
   * Returns the segment with the number `sq` or, without that parameter, the one that lies `headm` segments before the
   * newest. The answer waits until the segment is complete, and until `openTime`. Without a `file`, the segment holds
   * captions.
   */
  answer(format: LiveFormat, file: Buffer | undefined, { searchParams }: URL, openTime = 0): Answer {
    const now = Date.now();
    const answerTime = Math.max(now, openTime);
    const n = Number(searchParams.get('sq') ?? this.getHead(answerTime) - Number(searchParams.get('headm')));
    if (!Number.isInteger(n)) return badRequest;
    if (n < 0 || n > this.getLast()) return notFound;
    if (n > this.getHead(this.silentTime)) return noContent;
    const endTime = this.startTime + (n + 1) * SEGMENT_MS;
    const sendTime = Math.max(answerTime, endTime);
    return {
      status: 200,
      type: format.type.split(';')[0],
      headers: {
        'X-Head-Seqnum': String(this.getHead(sendTime)),
        'X-Walltime-Ms': String(sendTime),
        // The next request for the newest segment gets another one.
        ...(!searchParams.has('sq') && { 'Cache-Control': 'no-store' }),
      },
      body: file ? this.makeSegment(format, file, n) : makeTextSegment(n),
      delayMs: sendTime - now,
      // The encoder is still writing the newest segment when the service begins to send it.
      isUnsized: true,
    };
  }

  /** Returns for how many seconds the stream has been live. */
  getTime(): number {
    return (Date.now() - this.startTime) / 1000;
  }

  /** Whether the answers about its videos say that the broadcast is over. */
  isKnownToBeOver(): boolean {
    return Date.now() > this.endTime + LATE_WORD;
  }

  /** Returns the number of the newest segment. */
  getHead(time = Date.now()): number {
    return Math.floor((Math.min(time, this.endTime, this.silentTime) - this.startTime) / SEGMENT_MS) - 1;
  }

  /** Returns the number of the stream's last segment, which is infinite while the broadcast goes on. */
  private getLast(): number {
    return Number.isFinite(this.endTime) ? this.getHead(this.endTime) : Number.POSITIVE_INFINITY;
  }

  private announceBreak(segmentTime: number): string[] {
    const distance = (this.breakTime - segmentTime) % BREAK_INTERVAL;
    const offset = distance < 0 ? distance + BREAK_INTERVAL : distance;
    if (offset < BREAK_NOTICE || offset >= BREAK_NOTICE + BREAK_NOTICES * SEGMENT_MS) return [];
    return ['Cuepoint-Type: AD', 'Cuepoint-Event: EVENT_START', `Cuepoint-Playhead-Time-Sec: ${offset / 1000}`];
  }

  /** Makes a segment as large as the format's bitrate says. */
  private makeSegment({ type, bitrate }: LiveFormat, file: Buffer, n: number): Buffer {
    const sidx = file.indexOf('sidx') - 4;
    const timescale = file.readUInt32BE(sidx + 16);
    const entries = Array.from({ length: CLIP_SEGMENTS }, (_, i) => sidx + 40 + 12 * i);
    const entry = entries[n % CLIP_SEGMENTS]!;
    const earlierBytes = entries.filter((each) => each < entry).reduce((sum, each) => sum + file.readUInt32BE(each), 0);
    const start = sidx + file.readUInt32BE(sidx) + earlierBytes;
    const grow = type.startsWith('video') ? growPicture : growSound;
    const clipSegment = file.subarray(start, start + file.readUInt32BE(entry));
    const segment = grow(clipSegment, (SEGMENT_SECONDS * bitrate) / 8);
    // The box's name is followed by 4 bytes of version and flags, then by the segment's start time.
    segment.writeBigUInt64BE(BigInt(n * SEGMENT_SECONDS * timescale), segment.indexOf('tfdt') + 8);

    const metadata = [
      `Sequence-Number: ${n}`,
      `Target-Duration-Us: ${SEGMENT_MS * 1000}`,
      `Ingestion-Walltime-Us: ${(this.startTime + n * SEGMENT_MS) * 1000}`,
      ...(n === this.getLast() ? ['Stream-Finished: T'] : []),
      ...this.announceBreak(this.startTime + n * SEGMENT_MS),
    ];
    return Buffer.concat([
      file.subarray(0, sidx),
      makeBox('emsg', Buffer.concat([Buffer.alloc(EMSG_FIELDS), Buffer.from(`${metadata.join('\r\n')}\r\n\r\n`)])),
      makeBox('sidx', toUint32s(0, 1, timescale, 0, 0, 1, segment.length, file.readUInt32BE(entry + 4), 0)),
      segment,
    ]);
  }
}

/** Makes a segment of captions. They say what the clip's clock shows. */
function makeTextSegment(n: number): Buffer {
  const text = writeLiveText((n % CLIP_SEGMENTS) * SEGMENT_SECONDS, SEGMENT_SECONDS);
  return Buffer.concat([makeBox('ftyp', Buffer.from('iso6')), makeBox('mdat', Buffer.from(text))]);
}

function toUint32s(...values: number[]): Buffer {
  const bytes = Buffer.alloc(4 * values.length);
  values.forEach((value, i) => {
    bytes.writeUInt32BE(value, 4 * i);
  });
  return bytes;
}

function makeBox(type: string, payload: Buffer): Buffer {
  return Buffer.concat([toUint32s(payload.length + 8), Buffer.from(type), payload]);
}
