import { expect, test } from 'vitest';
import { describeTexts, listWindows, TestTrack } from './test-cues';

const parse = (text: string, startOffset = 0) => new TestTrack().parse(`WEBVTT\n\n${text}`, startOffset);

test.each([
  ['00:01.000 --> 00:04.000\nHello', ['1000-4000 Hello']],
  ['id\n01:00:01.500\t-->  01:00:04.000 \nTwo\nlines\n', ['3601500-3604000 Two\nlines']],
  ['00:01.000 --> 00:02.000\r\nA\r\nB\r\n\r\n00:02.000 --> 00:03.000\r\nC', ['1000-2000 A\nB', '2000-3000 C']],
  [
    'NOTE\n00:01.000 --> 00:04.000\nNo\n\nSTYLE\n::cue {}\n\n0:00:01.000 --> 00:04.000\nNo\n\n00:01.000 -> 00:04.000\nNo' +
      '\n\n00:01.000 --> 00:04.000\n\n00:01.000 --> 00:04.000\nYes',
    ['1000-4000 Yes'],
  ],
  [
    '00:01.000 --> 00:04.000\n<b>A<i>B</i></b><c>C</c>',
    ['1000-4000 A {"bold":true}', '1000-4000 +B {"bold":true,"italic":true}', '1000-4000 +C'],
  ],
  ['00:01.000 --> 00:04.000\nA &amp; B', ['1000-4000 A & B']],
  ['00:01.000 --> 00:04.000\nA & B', ['1000-4000 A & B']],
  ['00:01.000 --> 00:04.000\nOne <00:02.000>two', ['1000-4000 One', '2000-4000 +two']],
])('%j', (text, texts) => {
  expect(describeTexts(parse(text))).toEqual(texts);
});

test('times count from the start of the piece', () => {
  expect(describeTexts(parse('00:01.000 --> 00:04.000\nOne <00:02.000>two', 10_000))).toEqual([
    '11000-14000 One',
    '12000-14000 +two',
  ]);
});

test('what stands right below the header belongs to it', () => {
  expect(new TestTrack().parse('WEBVTT\n00:01.000 --> 00:04.000\nHello')).toEqual([]);
});

test.each([
  ['', [2, 7, 50, 100]],
  ['line:10% position:20%,line-left align:start', [0, 0, 20, 10]],
  ['line:90%,end', [2, 7, 50, 90]],
  ['line:50.5%,center position:30,line-right', [2, 5, 30, 50]],
  ['line:-1', [2, 7, 50, 100]],
  ['line:5,start', [2, 7, 50, 100]],
  ['align:end', [1, 8, 100, 100]],
  ['align:left', [2, 7, 50, 100]],
  ['align:constructor position:x line:%', [2, 7, 50, 100]],
])('the settings %j place the window', (settings, [textAlign, anchorPoint, anchorHorizontal, anchorVertical]) => {
  const [window] = parse(`00:01.000 --> 00:04.000 ${settings}\nHello`);
  const place = { textAlign, anchorPoint, anchorHorizontal, anchorVertical, windowType: 0 };
  expect(window).toMatchObject({ start: 1000, end: 4000, priority: 5, params: place });
});

test('words that come one by one leave the kind of window open', () => {
  const [window] = listWindows(parse('00:01.000 --> 00:04.000\nOne <00:02.000>two'));
  expect(window).toMatchObject({ priority: 6, segments: [{ text: 'One ' }, { text: 'two' }] });
  expect(window.params).toMatchObject({ columnCount: 32 });
  expect(window.params).not.toHaveProperty('windowType');
});
