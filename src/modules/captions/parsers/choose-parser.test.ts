/*
 * Feeds small inline caption files through the choice of a parser and compares the cues with short
 * strings such as "1000-2000 Hello": start and end in milliseconds, then the text, with "+" before
 * a text that continues the one before it. A `TestTrack` keeps its parser between calls, so the
 * tests that read twice with one track check what an earlier file leaves behind. The later groups
 * cover the details of formats 1 and 2.
 */
import { describe, expect, test, vi } from 'vitest';
import { box, bytes } from '../../../media/test-bytes';
import type { CaptionTextCue } from '../windows/caption-cues';
import { listWindows, TestTrack } from './test-cues';

/**
 * The header and the empty line take 8 characters. A test below relies on this when it appends a
 * second cue with `slice(8)`.
 */
const vtt = 'WEBVTT\n\n00:01.000 --> 00:02.000\nHello\n';
const format1 = '<transcript><text start="1" dur="1">One</text></transcript>';
const format2 = '<timedtext format="2"><text t="1000" d="1000">Two</text></timedtext>';
const format3 = '<timedtext format="3"><body><p t="1000" d="1000">Three</p></body></timedtext>';
/**
 * Text in bytes is only read from an `mdat` box. The `ftyp` box in front makes the search pass
 * over another box first.
 */
const segment = (...payload: string[]) =>
  bytes(box('ftyp', 'iso6'), box('mdat', new TextEncoder().encode(payload.join(''))));

describe('the content chooses the parser', () => {
  // The leading space in "no WebVTT" defeats `startsWith`, and the text isn't valid XML either.
  // The format "x" parses to NaN, which isn't 3, so format 2 is the fallback.
  test.each([
    ['WebVTT', vtt, ['1000-2000 Hello']],
    ['WebVTT, whatever follows its name', vtt.replace('VTT', 'VTTx'), ['1000-2000 Hello']],
    ['no WebVTT', ` ${vtt}`, []],
    ['format 1', format1, ['1000-2000 One']],
    ['format 2', format2, ['1000-2000 Two']],
    ['format 2, without its number', format2.replace('"2"', '"x"'), ['1000-2000 Two']],
    ['format 3', format3, ['1000-2000 Three']],
    ['format 3 behind a comment', `<!-- made by hand -->${format3}`, ['1000-2000 Three']],
    ['WebVTT in a segment', segment(vtt.replace('Hello', 'Grüße')), ['1000-2000 Grüße']],
    ['format 3 in a segment', segment(format3), ['1000-2000 Three']],
  ])('%s', (_name, data, texts) => {
    expect(new TestTrack().read(data)).toEqual(texts);
  });

  test('and it stays for the whole track', () => {
    const track = new TestTrack();
    expect(track.read(format2)).toEqual(['1000-2000 Two']);
    // The parser for format 2 is already set, so the number 3 is never looked at: 5 + 5 gives the
    // end 10.
    expect(track.read('<timedtext format="3"><text t="5" d="5">Two</text></timedtext>')).toEqual(['5-10 Two']);
    expect(track.read(vtt)).toEqual([]);
  });
});

test.each([
  ['nothing', ''],
  ['no bytes', new Uint8Array(0)],
  ['a plain text', 'Not found'],
  ['a page', '<!DOCTYPE html><html><p>Sign in<br></html>'],
  ['a cut file', format1.slice(0, -3)],
  ['a segment without media', box('ftyp', 'iso6')],
  ['an empty segment', segment('')],
  ['a cut segment', segment(vtt).slice(0, -5)],
  ['a text sent as bytes', bytes(vtt)],
])('%s gives no cues and chooses no parser', (_name, data) => {
  // The same track must still accept WebVTT afterwards. A parser kept from the unusable content
  // would make the second read fail.
  const track = new TestTrack();
  expect(track.parse(data)).toEqual([]);
  expect(track.read(vtt)).toEqual(['1000-2000 Hello']);
});

test("senseless values never reach the cues, whose order is the player's", () => {
  const texts = [
    '<a><text start="x" dur="1e999">1</text><text>2</text><!-- 3 --></a>',
    '<timedtext><window id="w" t="" start="?"/><window id="v" t="0" d="x" cc="999999999999"/><text w="v">1</text></timedtext>',
    '<timedtext format="3"><body><w t="x" d="-1e999"/><p t="1e999" d="">1</p><p/></body></timedtext>',
  ];
  const cues = texts.flatMap((text) => new TestTrack().parse(text));
  expect(cues).toHaveLength(9);
  // The sum is infinite or NaN as soon as one of the two times is, so one check covers both.
  expect(cues.filter(({ start, end }) => !Number.isFinite(start + end))).toEqual([]);
  // Index 2 is window "v", after the shared window of format 1 and window "w". `readCount` limits
  // its huge `cc` to 100.
  expect(listWindows(cues)[2].params.columnCount).toBe(100);
});

// A language code must end at a separator or at the end of the tag, so "arn" doesn't count as
// "ar". A Latin script overrules the language, even in the middle of a tag.
test.each([
  ['ar', 1],
  ['fa_IR', 1],
  ['ks-Arab', 1],
  ['IW', 1],
  ['arn', undefined],
  ['ar-Latn', undefined],
  ['sd-Latn-PK', undefined],
  ['de', undefined],
])('texts in %s have the print direction %s', (languageCode, printDirection) => {
  for (const file of [format1, format2, format3, vtt]) {
    const [{ params }] = listWindows(new TestTrack({ languageCode }).parse(file));
    expect([params.lang, params.printDirection]).toEqual([languageCode, printDirection]);
  }
});

// `&amp;amp;` is decoded twice, first to `&amp;` by the XML parser, then to `&`. Each file has two
// cues, so a run for each cue would raise the count above 1.
test.each([
  [
    'format 1',
    '<a><text>&lt;b&gt;A&lt;/b&gt;</text><text>B &amp;amp; C</text></a>',
    ['0-0 A {"bold":true}', '0-0 B & C'],
  ],
  [
    'WebVTT',
    `${vtt.replace('Hello', '&lt;A')}\n${vtt.slice(8).replace('Hello', 'B&nbsp;C')}`,
    ['1000-2000 <A', '1000-2000 B\xa0C'],
  ],
])('%s: the whole file takes a single run of the slow parser of the browser', (_name, file, texts) => {
  const parse = vi.spyOn(DOMParser.prototype, 'parseFromString');
  expect(new TestTrack().read(file)).toEqual(texts);
  expect(parse).toHaveBeenCalledTimes(1);
  parse.mockRestore();
});

describe('formats 1 and 2', () => {
  // Here `t` and `d` win over `start` and `dur`: 1500 + 20 = 1520. The latter are seconds, so 1.25
  // and 2 give 1250 and 3250.
  test.each([
    ['t="1500" start="9" d="20" dur="9"', 'A', ['1500-1520 A']],
    ['start="1.25" dur="2"', 'A', ['1250-3250 A']],
    ['', 'A', ['0-0 A']],
    ['append="1"', 'A\nB', ['0-0 +A\nB']],
    ['', '', []],
    ['', 'One &lt;b&gt;two&lt;/b&gt; three', ['0-0 One', '0-0 +two {"bold":true}', '0-0 + three']],
    [
      '',
      '&lt;font color="#ff0"&gt;&lt;i&gt;A&lt;/i&gt;&lt;/font&gt;&lt;font color="red"&gt;B&lt;/font&gt;',
      ['0-0 A {"color":"#ff0","italic":true}', '0-0 +B'],
    ],
    ['', 'Salt &amp; pepper', ['0-0 Salt & pepper']],
    ['', '&lt;p id="1"&gt;A&lt;br/&gt;B&lt;/p &gt;', ['0-0 A', '0-0 +B']],
    ['', 'I &amp;lt;3 &lt;b&gt;you&lt;/b&gt;', ['0-0 I <3', '0-0 +you {"bold":true}']],
  ])('a text with %s and the content %j', (attributes, text, texts) => {
    expect(new TestTrack().read(`<a>\n<text ${attributes}>${text}</text>\n</a>`)).toEqual(texts);
  });

  // CDATA brings the text through the XML parser unchanged. Unbalanced tags, or an entity that XML
  // doesn't define, must leave it as literal text.
  test.each(['I <3 you', '<b>A', 'A</b>', '<b><i>A</b></i>', 'A&nbsp;B'])('%s is no markup', (text) => {
    expect(new TestTrack().read(`<a><text><![CDATA[${text}]]></text></a>`)).toEqual([`0-0 ${text}`]);
  });

  test('a long tag that never ends is read at once', () => {
    const text = `&lt;a${'\xa0'.repeat(5000)}`;
    expect(new TestTrack().read(`<a><text>${text}</text></a>`)).toHaveLength(1);
  });

  test('all texts of format 1 share one window', () => {
    const track = new TestTrack();
    const [window, text] = track.parse(format1);
    expect(text).toMatchObject({ windowId: window.id, priority: 5 });
    // The array must match in length too, so the second call returns the text alone, without its
    // window.
    expect(track.parse(format1)).toMatchObject([{ windowId: window.id }]);
  });

  // In the last case only the earlier content defines window "w", so its definition has to survive
  // the reset.
  test.each([
    ['1', format1, format1],
    ['2', format2, format2],
    ['2, named earlier', '<timedtext><window id="w" t="0"/></timedtext>', format2.replace('<text', '<text w="w"')],
  ])('after a jump in a stream the texts of format %s have their window again', (_name, before, after) => {
    const track = new TestTrack();
    track.parse(before);
    track.parser!.reset();
    const cues = track.parse(after);
    const { windowId } = cues[cues.length - 1] as CaptionTextCue;
    expect(listWindows(cues).map(({ id }) => id)).toContain(windowId);
  });

  // Without `op`, the second window inherits the parameters of the first; "define" starts from
  // empty ones. "kill" opens no window, and one text fewer comes out. The invalid anchor point 9
  // becomes 7.
  test.each([
    ['', { anchorPoint: 7, printDirection: 1, penStyle: { color: '#f00', backgroundOpacity: 0.5 } }, 2],
    ['op="define"', { penStyle: {} }, 2],
    ['op="kill"', undefined, 1],
    [
      'ap="0" pd="0" fc="#0f0"',
      { anchorPoint: 0, printDirection: 0, penStyle: { color: '#0f0', backgroundOpacity: 0.5 } },
      2,
    ],
  ])('in format 2 a second window %s takes the place of the first', (attributes, params, textCount) => {
    const cues = new TestTrack().parse(`<timedtext>
      <text w="w">too early</text>
      <window id="w" t="1000" ap="9" pd="2" bo="50" fc="#f00"/><text t="1000" d="9000" w="w">A</text>
      <window id="w" start="4" t="99" d="0" dur="2" ${attributes}/><text t="4000" d="1" w="w">B</text>
    </timedtext>`);
    const [, first, second] = listWindows(cues);
    // The first window has no duration. The second element ends it at 4000, even if that element
    // is a "kill".
    expect(first).toMatchObject({ start: 1000, end: 4000 });
    expect(second?.params).toEqual(params);
    // For windows, `start` and `dur` win over `t` and `d`: 4 s plus 2 s gives 6000.
    if (second) expect(second).toMatchObject({ id: 'w', start: 4000, end: 6000 });
    expect(cues.length - listWindows(cues).length).toBe(textCount);
  });
});
