/*
 * Builds caption data byte by byte and checks which texts come out and when. `toPairs` turns
 * commands and characters into byte pairs, `pack` puts them into timed packets behind a header,
 * and `TestTrack` reads the result. A text becomes a cue when it leaves the screen, so a case that
 * expects texts needs an EDM at its end.
 */
import { describe, expect, test } from 'vitest';
import { bytes, uint } from '../../../media/test-bytes';
import { TestTrack } from './test-cues';

/** Commands of the first channel, as pairs of bytes without parity. */
const [RCL, BS, DER, RU2, RU3, RDC, TR, EDM, CR, ENM, EOC, TO2] = [
  0x1420, 0x1421, 0x1424, 0x1425, 0x1426, 0x1429, 0x142a, 0x142c, 0x142d, 0x142e, 0x142f, 0x1722,
];
const [ROW_1, ROW_2, ROW_14, ROW_15, ROW_15_INDENT_28] = [0x1140, 0x1160, 0x1440, 0x1460, 0x147e];
const SECOND_CHANNEL = 0x0800;
const FILLER = [0xff, 0xff];

/** A number is a command, a text stands for its characters, and a list has two bytes as they are. */
type Part = number | string | number[];

/**
 * Makes the number of ones odd: 0x41 has two and becomes 0xc1, 0x43 has three and stays. The byte
 * must be below 0x80, because the top bit holds the parity.
 */
function withParity(byte: number): number {
  const ones = byte.toString(2).replace(/0/g, '').length;
  return ones % 2 ? byte : byte | 0x80;
}

function toPairs(part: Part): number[][] {
  if (typeof part === 'number') return [[withParity(part >> 8), withParity(part & 0xff)]];
  if (typeof part !== 'string') return [part];
  // A text of odd length is filled up with a zero: `charCodeAt` past the end gives NaN, which
  // becomes 0.
  return (part.match(/..?/g) ?? []).map((pair) => [0, 1].map((i) => withParity(pair.charCodeAt(i) || 0)));
}

/** Makes one packet for each time. Times are in milliseconds. */
function pack(packets: [time: number, ...parts: Part[]][], flags = 4, version = 0): Uint8Array {
  const data = packets.map(([time, ...parts]) => {
    const pairs = parts.flatMap(toPairs);
    // Version 0 counts 45 ticks per millisecond in four bytes, so 1000 ms is stored as 45000.
    // Version 1 counts microseconds in eight.
    const stamp = version ? uint(time * 1000, 8) : uint(time * 45);
    return bytes(stamp, pairs.length, ...pairs.flatMap((pair) => [flags, ...pair]));
  });
  return bytes('RCC', 1, version, 0, 0, 0, ...data);
}

/**
 * The text is written out of sight at 500, shown by EOC at 1000 and erased at 2000, so its cue
 * runs from 1000 to 2000.
 */
const popOn: [number, ...Part[]][] = [
  [500, RCL, RCL, ENM, ROW_15, 'HELLO'],
  [1000, EOC],
  [2000, EDM],
];

describe('the container', () => {
  // In the flags, the value 4 marks a valid pair and the lowest two bits give the field. So 0xfc
  // is still a valid pair of field 0, 5 belongs to field 1, and 6 fits neither.
  test.each([
    ['version 0', pack(popOn), ['1000-2000 HELLO']],
    ['version 1', pack(popOn, 4, 1), ['1000-2000 HELLO']],
    ['unknown version', pack(popOn, 4, 2), []],
    ['other bits set', pack(popOn, 0xfc), ['1000-2000 HELLO']],
    ['invalid data', pack(popOn, 0), []],
    ['the second field', pack(popOn, 5), []],
    ['data of another kind', pack(popOn, 6), []],
    ['cut within a packet', pack(popOn).slice(0, -1), []],
  ])('%s', (_name, data, texts) => {
    expect(new TestTrack({ languageName: 'CC1' }).read(data)).toEqual(texts);
  });

  test('the second field has a track of its own', () => {
    expect(new TestTrack({ languageName: 'CC3' }).read(pack(popOn, 5))).toEqual(['1000-2000 HELLO']);
    expect(new TestTrack({ languageName: 'CC3' }).read(pack(popOn))).toEqual([]);
  });

  test('the first piece sets the time base; texts stay on the screen from piece to piece', () => {
    const track = new TestTrack();
    expect(track.read(pack(popOn.slice(0, 2)), 0, 500)).toEqual([]);
    // The parser keeps the time base of the first call, so 1000 becomes 1000 - 500 = 500, and the
    // 900 has no effect.
    expect(track.read(pack(popOn.slice(2)), 0, 900)).toEqual(['500-1500 HELLO']);
    track.read(pack(popOn.slice(0, 2)));
    track.parser?.reset();
    expect(track.read(pack(popOn.slice(2)))).toEqual([]);
  });

  // Rows and columns count from 1: row 15 gives 15 * 5.33 = 79.95, and an indent of 28 puts the
  // text in column 29, at 29 * 2.5 = 72.5.
  test.each([
    [ROW_15, 79.95, 2.5],
    [ROW_1, 5.33, 2.5],
    [ROW_15_INDENT_28, 79.95, 72.5],
  ])('a text after the address %i stands at %f, %f percent', (address, anchorVertical, anchorHorizontal) => {
    const cues = new TestTrack().parse(
      pack([
        [0, RDC, address, 'A'],
        [1000, EDM],
      ]),
    );
    expect(cues[0]).toMatchObject({
      priority: 5,
      params: { textAlign: 0, anchorPoint: 0, anchorVertical, anchorHorizontal },
    });
    expect(cues[1]).toMatchObject({ priority: 5, windowId: cues[0].id });
  });
});

// The second of two equal commands is skipped as a repeat, but a third counts again, so four BS
// delete two letters. An extended character replaces the letter before it, which is why `e` and
// `n` don't show. In the case of the last column, A stands in column 31, and B, C and D are
// written to 32 in turn.
test.each<[string, Part[], string[]]>([
  ['special, extended and accented characters', [0x1137, 'e', 0x1221, 'n', 0x1332, '*{'], ['♪ÉÖáç']],
  ['a transparent space parts the text', ['AB', 0x1139, 'CD'], ['AB', 'CD']],
  ['a change of colour takes a place', ['AB', 0x1122, 'CD'], ['AB CD']],
  ['a command sent twice counts once', ['ABC', BS, BS, 'D', 0], ['ABD']],
  ['a command sent again counts again', ['ABCD', BS, BS, BS, BS, 'E'], ['ABE']],
  ['commands that nobody knows', ['AB', 0x1101, 0x1201, 0x1510], ['AB']],
  ['erasing the rest of a row', ['ABCD', ROW_15, 'X', DER], ['X']],
  ['the last column is written over', [ROW_15_INDENT_28, TO2, 'ABC', TO2, 'D'], ['AD']],
  ['a damaged character', ['AB', [0x41, 0xc2]], ['AB■B']],
  ['a damaged command', ['AB', [0x94, 0x2c | 0x80]], ['AB']],
  ['a command whose repeat is damaged', ['ABC', BS, [0x14, withParity(0x21)]], ['AB']],
  ['the second channel', ['AB', RDC + SECOND_CHANNEL, 'CD', RDC, 'EF'], ['ABEF']],
  ['44 pairs without a signal', ['AB', ...Array(44).fill(FILLER), 'CD'], ['ABCD']],
  ['45 pairs without a signal', ['AB', ...Array(45).fill(FILLER), 'CD'], []],
  ['the text service', ['AB', TR, 'CD', RDC, 'EF'], ['ABEF']],
])('%s', (_name, parts, texts) => {
  const read = new TestTrack().read(
    pack([
      [0, RDC, ROW_15, ...parts],
      [1000, RDC, EDM],
    ]),
  );
  expect(read).toEqual(texts.map((text) => `0-1000 ${text}`));
});

describe('text that rolls up', () => {
  // RU2 keeps two rows, so in the first case the CR at 4000 pushes ABCD out and EF remains. In the
  // third, the rows move along with each address, so EF lands on the row of CD and replaces it.
  test.each<[string, [number, ...Part[]][], string[]]>([
    [
      'grows and moves up',
      [
        [0, RU2, 'AB'],
        [1000, 'CD'],
        [2000, CR],
        [3000, 'EF'],
        [4000, CR],
        [5000, EDM],
      ],
      ['0-1000 ABCD', '1000-2000 ABCD', '2000-3000 ABCD\nEF', '3000-4000 ABCD\nEF', '4000-5000 EF'],
    ],
    [
      'keeps its gaps and indents apart',
      [
        [0, RU3, ROW_15 + 0x12, 'AB', CR, ROW_15, CR, ROW_15, 'CD'],
        [1000, EDM],
      ],
      ['0-1000     AB\n\nCD'],
    ],
    [
      'moves as a block',
      [
        [0, RU2, 'AB', CR, 'CD', ROW_2, ROW_14, 'EF'],
        [1000, EDM],
      ],
      ['0-1000 AB\nEF'],
    ],
    [
      'loses the rows of a smaller window',
      [
        [0, RU3, 'AB', CR, 'CD', CR, 'EF', RU2],
        [1000, EDM],
      ],
      ['0-1000 CD\nEF'],
    ],
    [
      'gives way to other styles',
      [
        [0, RU2, 'AB'],
        [1000, RCL, 'CD', EOC],
        [2000, EDM],
      ],
      ['0-1000 AB', '1000-2000 CD'],
    ],
  ])('%s', (_name, packets, texts) => {
    expect(new TestTrack().read(pack(packets))).toEqual(texts);
  });
});
