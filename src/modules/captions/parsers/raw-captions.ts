import type { CaptionTrack } from '../../../media/language-tracks';
import { type CaptionCue, CaptionTextCue, CaptionWindowCue, makeWindowId, TextAlign } from '../windows/caption-cues';
import { type CaptionContent, CaptionParser } from './caption-parser';
import { Cea608Decoder, Cea608Service } from './cea608-decoder';
import type { Cea608Run } from './cea608-memory';

/** The first four bytes of the data: "RCC" and the number 1. */
const MAGIC = 0x52434301;
const HEADER_SIZE = 8;
const PRIORITY = 5;
/** Size of a row and a column in percent of the player. The screen has 15 rows of 32 columns. */
const ROW_PERCENT = 5.33;
const COLUMN_PERCENT = 2.5;

/** Whether this is a container of line-21 data as the service packs it. */
export function isRawCaptionData(data: DataView): boolean {
  return data.byteLength >= HEADER_SIZE && data.getUint32(0) === MAGIC && data.getUint8(4) <= 1;
}

/** Reads the captions of one service from line-21 data. Each text becomes a cue when it leaves the screen. */
export class RawCaptionParser extends CaptionParser {
  private readonly field: number;
  private readonly decoder: Cea608Decoder;

  /** `timeBase`: the time in the data, in milliseconds, at which the video starts. */
  constructor(
    private readonly timeBase: number,
    track: CaptionTrack,
  ) {
    super();
    this.field = track.languageName === 'CC3' ? 1 : 0;
    this.decoder = new Cea608Decoder(this.field ? Cea608Service.CC3 : Cea608Service.CC1);
  }

  override reset(): void {
    this.decoder.clear();
  }

  /** Reads all texts of the data. Throws an error if the data end within a packet. */
  override parse(data: CaptionContent): CaptionCue[] {
    if (!(data instanceof DataView) || !isRawCaptionData(data)) return [];
    this.queuePairs(data);
    const cues: CaptionCue[] = [];
    for (const run of this.decoder.flush()) if (run.startTime < run.endTime) cues.push(...this.makeCues(run));
    return cues;
  }

  private queuePairs(data: DataView): void {
    const isMicroseconds = data.getUint8(4) === 1;
    let position = HEADER_SIZE;
    while (position < data.byteLength) {
      const word = data.getUint32(position);
      const time = isMicroseconds ? word * 2 ** 32 + data.getUint32(position + 4) : (word * 1000) / 45;
      position += isMicroseconds ? 8 : 4;
      const count = data.getUint8(position++);
      for (const end = position + 3 * count; position < end; position += 3) {
        const [flags, first, second] = [0, 1, 2].map((i) => data.getUint8(position + i));
        const isValid = flags & 4;
        if (isValid && (flags & 3) === this.field) this.decoder.queuePair(time, this.field, first, second);
      }
    }
  }

  private makeCues({ row, column, startTime, endTime, text }: Cea608Run): CaptionCue[] {
    const start = startTime / 1000 - this.timeBase;
    const duration = (endTime - startTime) / 1000;
    const window = new CaptionWindowCue(start, duration, PRIORITY, makeWindowId(), {
      textAlign: TextAlign.Left,
      anchorPoint: 0,
      anchorHorizontal: COLUMN_PERCENT * column,
      anchorVertical: ROW_PERCENT * row,
    });
    return [window, new CaptionTextCue(start, duration, PRIORITY, window.id, text)];
  }
}
