/*
 * Feeds small documents to the parser of format 3 and compares the cues, often as strings from
 * `describeTexts`, which leaves out windows. The `parse` helper makes a new track per call, so
 * nothing carries over between its calls. The last two tests keep one `TestTrack` across pieces,
 * because they check what the parser remembers and forgets.
 */
import { expect, test } from 'vitest';
import { describeTexts, listWindows, TestTrack } from './test-cues';

const parse = (body: string, head = '', startOffset = 0) =>
  new TestTrack({ languageCode: 'en' }).parse(
    `<timedtext format="3"><head>${head}</head><body>${body}</body></timedtext>`,
    startOffset,
  );

// A paragraph without `d` lasts 5000 ms, and a word's delay is taken off that: B starts at 1400
// and still ends at 6000. The next paragraph cuts just the last text, so in the second case A
// stays until 5000 while B ends at 2000. A lone line break is emptied once a text that doesn't
// append follows, hence the bare plus.
test.each([
  ['words come one by one', '<p t="1000"><s>A</s><s t="400">B</s></p>', ['1000-6000 A', '1400-6000 +B']],
  [
    'a text without duration ends with the next one',
    '<p t="0"><s>A</s><s>B</s></p><p t="2000" d="500">C</p>',
    ['0-5000 A', '0-2000 +B', '2000-2500 C'],
  ],
  ['one with a duration stays', '<p t="0" d="5000">A</p><p t="2000">B</p>', ['0-5000 A', '2000-7000 B']],
  ['so does one that the next continues', '<p t="0">A</p><p t="2000" a="1">B</p>', ['0-5000 A', '2000-7000 +B']],
  [
    'no line stays empty between two texts',
    '<p t="0" d="9">A</p><p t="1" d="8" a="1">\n</p><p t="2" d="7">B</p>',
    ['0-9 A', '1-9 +', '2-9 B'],
  ],
  ['comments and empty paragraphs show nothing', '<p t="0"/><p t="0" d="9"><!-- A -->B</p>', ['0-9 B']],
])('%s', (_name, body, texts) => {
  expect(describeTexts(parse(body))).toEqual(texts);
});

test('times count from the start of the piece', () => {
  expect(describeTexts(parse('<p t="500" d="1">A</p>', '', 2000))).toEqual(['2500-2501 A']);
});

test('pens inherit from each other, words only from their own', () => {
  // Plain objects inherit `toString` and `valueOf`, so these ids check that a lookup finds
  // declared pens alone. A `sz` of 150 gives 150 / 100 - 1 = 0.5, the huge one is capped at 80,
  // and `fo` gives 51 / 255 = 0.2. The colour names have no effect, so the second pen keeps #f00.
  const head = `<pen id="toString" b="1" i="1" sz="150" bo="255" fs="0" fc="#f00" bc="red"/>
    <pen id="2" p="toString" b="0" fo="51" fc="blue" ec="#00f" et="3" sz="99999999"/>`;
  const cues = parse('<p p="2" d="9">A<s>B</s><s p="toString">C</s><s p="valueOf">D</s></p>', head);
  const pen = { bold: true, italic: true, fontSizeIncrement: 0.5, backgroundOpacity: 1, color: '#f00' };
  expect(cues.slice(1).map((cue) => 'penStyle' in cue && cue.penStyle)).toEqual([
    { ...pen, bold: false, fontSizeIncrement: 80, textOpacity: 0.2, edgeColor: '#00f', charEdgeStyle: 3 },
    null,
    pen,
    null,
  ]);
});

test('a window takes its place and its style from the head, and its own attributes on top', () => {
  const head = `<wp id="1" ap="7" ah="50" av="90"/><wp id="2" wp="1" ah="20"/>
    <ws id="1" mh="2" ju="0" wfc="#123456" wfo="51"/><ws id="2" ws="1" ju="1"/>`;
  const [window] = parse('<w id="a" wp="2" ws="2" rc="3" pd="1"/>', head);
  expect(window).toMatchObject({
    id: 'a',
    params: {
      ...{ anchorPoint: 7, anchorHorizontal: 20, anchorVertical: 90, rowCount: 3 },
      ...{ windowType: 2, textAlign: 1, printDirection: 1, windowColor: '#123456', windowOpacity: 0.2 },
    },
  });
});

test('texts go into the window that they name, else into the latest, else into one of their own', () => {
  // When 0 comes, no window is open, so it gets its own. Nothing is named x, so 2 goes into b, the
  // latest. Paragraph 4 has no `d`: 5 ends its text at 40, and then its window ends with that
  // text.
  const cues = parse(`<p w="a" t="0" d="9">0</p>
    <w id="a" t="10"/><w id="b" t="10"/><p w="a" t="10" d="9">1</p><p w="x" t="10" d="9">2</p>
    <w id="a" t="20"/><p w="a" t="20" d="9">3</p>
    <p t="30">4</p><p t="40" d="9">5</p><p t="50" d="9" ah="10">6</p>`);
  const windows = listWindows(cues).map(({ id, start, end, segments }) => [
    id.replace(/^_\d+/, '_'),
    ...[start, end < 1000 ? end : '...', segments.map(({ text }) => text).join()],
  ]);
  expect(windows).toEqual([
    ['_', 0, 9, '0'],
    ['a', 10, 20, '1'],
    ['b', 10, '...', '2'],
    ['a', 20, '...', '3'],
    ['_', 30, 40, '4'],
    ['_', 40, 49, '5'],
    ['_', 50, 59, '6'],
  ]);
  const [ownWindow, , , , , secondOwn, movedWindow] = listWindows(cues);
  // Windows in the same place share their id and parameters. So if the viewer drags one, the other follows.
  expect(secondOwn.id).toBe(ownWindow.id);
  expect(secondOwn.params).toBe(ownWindow.params);
  expect(movedWindow.id).not.toBe(ownWindow.id);
});

test('a window of a live stream holds only its latest texts', () => {
  const track = new TestTrack();
  const piece = (body: string) => `<timedtext format="3"><body>${body}</body></timedtext>`;
  const [window] = listWindows(track.parse(piece('<w id="a"/><p w="a" d="2000">0</p>')));
  // The last piece starts at 198000, so texts that ended before 138000 are dropped. Text i ends at
  // 2000 * (i + 1), which leaves the 32 texts from 68 to 99.
  for (let i = 1; i < 100; i++) track.parse(piece(`<p w="a" d="2000">${i}</p>`), i * 2000);
  expect(window.segments.length).toBeLessThan(40);
  expect(window.segments[window.segments.length - 1].text).toBe('99');
});

test('after a jump only the head is remembered', () => {
  const track = new TestTrack();
  track.parse(
    '<timedtext format="3"><head><pen id="1" b="1"/></head><body><w id="a"/><p w="a">A</p></body></timedtext>',
  );
  track.parser?.reset();
  // Window a is forgotten, so the paragraph opens one for itself at 9, but pen 1 is still found.
  const [window, text] = track.parse('<timedtext><body><p w="a" p="1" t="9">B</p></body></timedtext>');
  expect(window).toMatchObject({ start: 9, params: {} });
  expect(text).toMatchObject({ windowId: window.id, penStyle: { bold: true } });
});
