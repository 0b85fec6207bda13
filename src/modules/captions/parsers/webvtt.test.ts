/*
 * Runs the WebVTT parser on small files and compares the resulting texts, times and window
 * settings with written-out values. One group instead lets the browser's own track parser read the
 * same file and expects equal cues. In the expected strings, a plus sign marks a piece that
 * follows the first one of its cue.
 */
import { expect, test } from 'vitest';
import { describeTexts, listWindows, TestTrack } from './test-cues';

/**
 * The parser drops whatever stands before the first block end, so the header and the empty line
 * keep `text` from being lost.
 */
const parse = (text: string, startOffset = 0) => new TestTrack().parse(`WEBVTT\n\n${text}`, startOffset);

// In the fourth row, three blocks give no cue: one has a wrong arrow, one ends before it starts,
// and one has no line feed left after its timing line. In the row with "three", 9000 is past the
// cue's end at 4000, so the time stays 2000.
test.each([
  ['00:01.000 --> 00:04.000\nHello', ['1000-4000 Hello']],
  ['id\n01:00:01.500\t-->  01:00:04.000 \nTwo\nlines\n', ['3601500-3604000 Two\nlines']],
  ['00:01.000 --> 00:02.000\r\nA\r\nB\r\n\r\n00:02.000 --> 00:03.000\r\nC', ['1000-2000 A\nB', '2000-3000 C']],
  [
    'NOTE\nNo\n\nSTYLE\n::cue {}\n\n00:01.000 -> 00:04.000\nNo\n\n00:04.000 --> 00:01.000\nNo' +
      '\n\n00:01.000 --> 00:04.000\n\n00:01.000 --> 00:04.000\nYes',
    ['1000-4000 Yes'],
  ],
  [
    '00:01.000 --> 00:04.000\n<b>A<i>B</i></b><c.loud>C</c></b>',
    ['1000-4000 A {"bold":true}', '1000-4000 +B {"bold":true,"italic":true}', '1000-4000 +C'],
  ],
  [
    '00:01.000 --> 00:04.000\n<b>One <00:02.000>two</b><00:09.000>three',
    ['1000-4000 One  {"bold":true}', '2000-4000 +two {"bold":true}', '2000-4000 +three'],
  ],
  ['00:01.000 --> 00:04.000\nA\tB --> C & D < E', ['1000-4000 A B --> C & D < E']],
])('%j', (text, texts) => {
  expect(describeTexts(parse(text))).toEqual(texts);
});

/** Returns the cues that the browser's own parser finds. */
async function readInBrowser(text: string): Promise<string[]> {
  const track = document.createElement('track');
  document.createElement('video').append(track);
  // A track is disabled by default, and a browser doesn't load it then, so `load` would never
  // come.
  track.track.mode = 'hidden';
  track.src = `data:text/vtt,${encodeURIComponent(text)}`;
  await new Promise((resolve) => track.addEventListener('load', resolve));
  const cues = Array.from(track.track.cues!) as VTTCue[];
  return cues.map((cue) => `${cue.startTime * 1000}-${cue.endTime * 1000} ${cue.getCueAsHTML().textContent}`);
}

test.each([
  ['one digit of hours', '\n1:00:01.000 --> 1:00:04.000\nA'],
  ['three digits of hours', '\n100:00:01.000 --> 100:00:04.000\nA'],
  ['white space before the time, and none within', '\n \t00:01.000-->00:04.000\nA'],
  ['a name like a comment', '\nNOTES\n00:01.000 --> 00:04.000\nA'],
  ['a cue right below the first line', '00:01.000 --> 00:04.000\nA'],
  [
    'cues without a line between them',
    '\n1\n00:01.000 --> 00:02.000\nA\n00:02.000 --> 00:03.000\nB\n00:03 --> 00:04\nC',
  ],
  [
    'tags and references',
    '\n00:01.000 --> 00:04.000\n<v Roger>Hi&nbsp;you &lt;i&gt; &#9834;</v> <lang en>R&D</lang> <FONT>!</FONT>',
  ],
])('like the browser: %s', async (_what, text) => {
  // Adds one line feed, not two as `parse` does, so that each row decides whether an empty line
  // follows the header.
  const file = `WEBVTT\n${text}`;
  const cues = listWindows(new TestTrack().parse(file)).map(
    ({ start, end, segments }) => `${start}-${end} ${segments.map((segment) => segment.text).join('')}`,
  );
  expect(cues).toEqual(await readInBrowser(file));
  // Two empty lists would be equal too, so this makes sure that each row yields a cue.
  expect(cues).not.toEqual([]);
});

test('times count from the start of the piece', () => {
  expect(describeTexts(parse('00:01.000 --> 00:04.000\nOne <00:02.000>two', 10_000))).toEqual([
    '11000-14000 One',
    '12000-14000 +two',
  ]);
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
  // The anchor point is 3 * row + column. For "line:50.5%,center position:30,line-right", row 1
  // and column 2 give 5, and the fraction of 50.5 is dropped.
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
