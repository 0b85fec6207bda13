import { type Answer, badRequest, noContent, notFound } from './answers';
import { writeLiveText } from './caption-files';

export const SEGMENT_SECONDS = 4;
const SEGMENT_MS = 1000 * SEGMENT_SECONDS;
/** Whole ones. */
const CLIP_SEGMENTS = 14;
/** There is something to go back to from the start. */
const FIRST_SEGMENTS = 100;
/** There is an ad break in every minute, announced so many milliseconds ahead, in several segments. */
const BREAK_INTERVAL = 60_000;
const BREAK_NOTICE = 8000;
const BREAK_NOTICES = 2;
/** Bytes before the message, which say nothing here. */
const EMSG_FIELDS = 22;

/** Hands out the sample clip over and over as a live stream whose segments are asked for by number. */
export class LiveSource {
  /** Milliseconds of the clock. Tests make the stream older. */
  startTime = Date.now() - FIRST_SEGMENTS * SEGMENT_MS;
  /** Milliseconds of the clock, of any of the ad breaks. Tests needn't wait a minute. */
  breakTime = this.startTime;
  /** Milliseconds of the clock. Tests end the broadcast, and no segment follows. */
  endTime = Number.POSITIVE_INFINITY;
  /** Milliseconds of the clock. Tests let the encoder fall silent. To have it go on they move `startTime` on, too. */
  silentTime = Number.POSITIVE_INFINITY;

  /**
   * Without a number the answer is the live head, less the segments that the player wants to stay behind. Who asks too
   * early waits for the segment to be made, and for `openTime`. A stream without a file is that of the captions.
   */
  answer({ type }: { type: string }, file: Buffer | undefined, { searchParams }: URL, openTime = 0): Answer {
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
      type: type.split(';')[0],
      headers: { 'X-Head-Seqnum': String(this.getHead(sendTime)), 'X-Walltime-Ms': String(sendTime) },
      body: file ? this.makeSegment(file, n) : makeTextSegment(n),
      delayMs: sendTime - now,
    };
  }

  /** Seconds of the stream so far. */
  getTime(): number {
    return (Date.now() - this.startTime) / 1000;
  }

  /** Number of the newest segment. */
  getHead(time = Date.now()): number {
    return Math.floor((Math.min(time, this.endTime, this.silentTime) - this.startTime) / SEGMENT_MS) - 1;
  }

  /** Infinite while the broadcast goes on. */
  private getLast(): number {
    return Number.isFinite(this.endTime) ? this.getHead(this.endTime) : Number.POSITIVE_INFINITY;
  }

  private announceBreak(segmentTime: number): string[] {
    const distance = (this.breakTime - segmentTime) % BREAK_INTERVAL;
    const offset = distance < 0 ? distance + BREAK_INTERVAL : distance;
    if (offset < BREAK_NOTICE || offset >= BREAK_NOTICE + BREAK_NOTICES * SEGMENT_MS) return [];
    return ['Cuepoint-Type: AD', 'Cuepoint-Event: EVENT_START', `Cuepoint-Playhead-Time-Sec: ${offset / 1000}`];
  }

  private makeSegment(file: Buffer, n: number): Buffer {
    const sidx = file.indexOf('sidx') - 4;
    const timescale = file.readUInt32BE(sidx + 16);
    const entries = Array.from({ length: CLIP_SEGMENTS }, (_, i) => sidx + 40 + 12 * i);
    const entry = entries[n % CLIP_SEGMENTS]!;
    const earlierBytes = entries.filter((each) => each < entry).reduce((sum, each) => sum + file.readUInt32BE(each), 0);
    const start = sidx + file.readUInt32BE(sidx) + earlierBytes;
    const size = file.readUInt32BE(entry);
    const segment = Buffer.from(file.subarray(start, start + size));
    // Behind the box's name stand its version, and then the time at which the segment starts.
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
      makeBox('sidx', toUint32s(0, 1, timescale, 0, 0, 1, size, file.readUInt32BE(entry + 4), 0)),
      segment,
    ]);
  }
}

/** Says what the clip's clock shows. */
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
