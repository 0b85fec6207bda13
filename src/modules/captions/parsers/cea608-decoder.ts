import { Cea608Channel, type Cea608Output } from './cea608-channel';
import { getBasicCharacter, getExtendedCharacter, getSpecialCharacter } from './cea608-characters';
import type { Cea608Run } from './cea608-memory';

/** Two bytes of captions from line 21 of a TV picture, parity bits included. */
interface Cea608Pair {
  /** In microseconds. */
  time: number;
  /** 0 for the first field of the picture, 1 for the second. */
  field: number;
  first: number;
  second: number;
  order: number;
}

/** The caption services that can be selected, as bits: the first service in each field of the TV picture. */
export enum Cea608Service {
  CC1 = 1,
  CC3 = 16,
}

/** After this many pairs of bytes without data, the screens are cleared. */
const MAX_FILLERS = 45;
const DAMAGED = 0x7f;

/**
 * The screen row for each row code in a command. The code is made of the first byte's three low bits, then bit 5 of the
 * second byte.
 */
const ADDRESS_ROWS = [11, 11, 1, 2, 3, 4, 12, 13, 14, 15, 5, 6, 7, 8, 9, 10];

const COMMANDS: Partial<Record<number, (channel: Cea608Channel) => void>> = {
  32: (channel) => channel.resumeLoading(),
  33: (channel) => channel.current.backspace(),
  36: (channel) => channel.current.eraseToEndOfRow(),
  37: (channel) => channel.rollUp(2),
  38: (channel) => channel.rollUp(3),
  39: (channel) => channel.rollUp(4),
  // Flashing isn't supported, but its command takes up one character.
  40: (channel) => channel.write(' '),
  41: (channel) => channel.resumeDirectCaptioning(),
  42: (channel) => channel.restartText(),
  43: (channel) => channel.resumeText(),
  44: (channel) => channel.eraseDisplayed(),
  45: (channel) => channel.carriageReturn(),
  46: (channel) => channel.eraseHidden(),
  47: (channel) => channel.endCaption(),
};

/** Turns the bytes of line 21 (the captions of TV broadcasts) into the texts of the selected service. */
export class Cea608Decoder {
  private readonly output: Cea608Output = { time: 0, runs: [] };
  private readonly fields = [
    new Cea608Field(Cea608Service.CC1, this.output),
    new Cea608Field(Cea608Service.CC3, this.output),
  ];
  private queue: Cea608Pair[] = [];
  private fillerCount = 0;
  /** The service that the next characters belong to; 0 until a command names one. */
  private mode = 0;

  constructor(private readonly selection: Cea608Service) {}

  clear(): void {
    this.queue = [];
    this.fillerCount = 0;
    this.reset();
  }

  queuePair(time: number, field: number, first: number, second: number): void {
    this.queue.push({ time, field, first, second, order: this.queue.length });
  }

  /** Decodes the queued pairs. Returns the texts that have left the screen or changed since the last call. */
  flush(): Cea608Run[] {
    const pairs = this.queue.sort((a, b) => a.time - b.time || a.order - b.order);
    this.queue = [];
    this.output.runs = [];
    for (const { time, field, first, second } of pairs) {
      this.output.time = time;
      if (field === 0) this.decodeFirstField(first, second);
      else if (this.selection === Cea608Service.CC3) this.decodeFieldPair(this.fields[1], first, second);
    }
    return this.output.runs;
  }

  private reset(): void {
    this.mode = 0;
    for (const field of this.fields) field.reset();
  }

  private decodeFirstField(first: number, second: number): void {
    if (!isFiller(first, second)) {
      this.fillerCount = 0;
      this.decodeFieldPair(this.fields[0], first, second);
      return;
    }
    if (++this.fillerCount === MAX_FILLERS) this.reset();
    for (const { record } of this.fields) record.clear();
  }

  private decodeFieldPair(field: Cea608Field, firstByte: number, secondByte: number): void {
    const { record } = field;
    record.update();
    if (isFiller(firstByte, secondByte)) return;
    const isFirstGood = hasOddParity(firstByte);
    const isSecondGood = hasOddParity(secondByte);
    const first = firstByte & 0x7f;
    const second = secondByte & 0x7f;
    if (!isFirstGood && isSecondGood && record.isRepeatedBy(second)) return;
    if (!isSecondGood && first > 0 && first < 0x20) return;
    if (!isFirstGood || first === 0 || first >= 0x20) {
      this.writePair(field.channel, isFirstGood ? first : DAMAGED, isSecondGood ? second : DAMAGED);
    } else if (first >= 0x10 && !record.matches(first, second)) {
      record.set(first, second);
      this.runCommand(field, first, second);
    }
  }

  private writePair(channel: Cea608Channel, first: number, second: number): void {
    if (!(this.mode & this.selection)) return;
    for (const code of [first, second]) if (code >= 0x20) channel.write(getBasicCharacter(code));
    if (first && second && channel.isRollingUp) channel.extract();
  }

  private runCommand(field: Cea608Field, first: number, second: number): void {
    const channel = field.channels[(first >> 3) & 1];
    field.channel = channel;
    if (this.selection & channel.services) {
      if (second < 0x40) runCode(channel, first & 7, second);
      else channel.moveTo(ADDRESS_ROWS[2 * (first & 7) + ((second >> 5) & 1)], getIndent(second) + 1);
    }
    this.mode = channel.currentService;
  }
}

/** The last command of a field. Each command is sent twice, and the second one is ignored unless the first was lost. */
class Cea608ControlRecord {
  /** For how many pairs of bytes the command is still remembered, including the current pair. */
  private age = 0;
  private first = 0;
  private second = 0;

  clear(): void {
    this.age = 0;
  }

  /** Called at the start of every pair of bytes. Forgets the command after the pair that could repeat it. */
  update(): void {
    this.age = this.age === 2 ? 1 : 0;
  }

  set(first: number, second: number): void {
    this.age = 2;
    this.first = first;
    this.second = second;
  }

  matches(first: number, second: number): boolean {
    return this.first === first && this.isRepeatedBy(second);
  }

  /**
   * Whether a command with this second byte repeats the last one. The first byte may be damaged, so it isn't compared.
   */
  isRepeatedBy(second: number): boolean {
    return this.age > 0 && this.second === second;
  }
}

class Cea608Field {
  readonly record = new Cea608ControlRecord();
  readonly channels: readonly Cea608Channel[];
  /** The channel that the last command was for. */
  channel: Cea608Channel;

  /**
   * `service`: the bit for the captions of the field's first channel. The bits of the second channel follow from it.
   */
  constructor(service: number, output: Cea608Output) {
    this.channels = [new Cea608Channel(service, output), new Cea608Channel(4 * service, output)];
    this.channel = this.channels[0];
  }

  reset(): void {
    this.record.clear();
    this.channel = this.channels[0];
    for (const channel of this.channels) channel.reset();
  }
}

function runCode(channel: Cea608Channel, group: number, code: number): void {
  const { current } = channel;
  if (code < 0x20) return;
  if (group === 1) {
    // Changes of colour and style aren't supported, but take up one character.
    if (code < 0x30) channel.write(' ');
    else if (code === 0x39) current.skip();
    else channel.write(getSpecialCharacter(code));
  } else if (group === 2 || group === 3) {
    // An extended character replaces the plain one before it, which is meant for decoders that don't know it.
    current.backspace();
    channel.write(getExtendedCharacter(group - 2, code));
  } else if (group === 4 || group === 5) {
    COMMANDS[code]?.(channel);
  } else if (group === 7 && code > 0x20 && code < 0x24) {
    current.moveRight(code - 0x20);
  }
}

function getIndent(code: number): number {
  return code & 0x10 ? 2 * (code & 0x0e) : 0;
}

function isFiller(first: number, second: number): boolean {
  return first === second && (first === 0 || first === 0xff);
}

function hasOddParity(byte: number): boolean {
  const half = byte ^ (byte >> 4);
  return ((0x6996 >> (half & 15)) & 1) === 1;
}
