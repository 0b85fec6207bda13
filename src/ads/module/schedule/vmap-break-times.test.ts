/*
 * Checks how the break times of a schedule are read, expanded and filtered. The cases build small
 * XML documents, let the functions change them in place, and then compare the `timeOffset`
 * attributes that are left. One case also covers the limit on how much text the copies of a break
 * may add.
 */
import { expect, test } from 'vitest';
import { parseXmlDocument } from '../../../base/dom/xml-documents';
import { expandVmapBreakTimes, parseVmapTimeOffset, removeSeenBreaks } from './vmap-break-times';

// One to three parts are valid, and the last may have a fraction. Names and a fourth part give
// undefined.
test.for<[text: string, time: number | undefined]>([
  ['01:30', 90_000],
  ['00:00:05.5', 5500],
  ['7', 7000],
  ['end', undefined],
  ['1:2:3:4', undefined],
])('the time "%s" is %s ms', ([text, time]) => {
  expect(parseVmapTimeOffset(text)).toBe(time);
});

/**
 * The prefix `vmap` must be declared because the code looks for the extensions by their full tag
 * name, `vmap:Extensions`.
 */
const parse = (breaks: string) => parseXmlDocument(`<v:VMAP xmlns:v="v" xmlns:vmap="vmap">${breaks}</v:VMAP>`);
const getTimes = ({ documentElement }: XMLDocument) =>
  Array.from(documentElement.children).map((child) => child.getAttribute('timeOffset'));

test('a break that is written down once comes at each of its times', () => {
  // The two listed times give copies with the indexes 1 and 2. Five minutes become 300000 ms, the
  // end becomes -1, and the unknown macro `[OTHER]` stays as it is.
  const vmap = parse(`<a timeOffset="start"/><b timeOffset="#1">
    <VASTAdTagURI>http://a.test/?[INDEX],[POSITION],[START],[VEXAPOS],[OTHER]</VASTAdTagURI>
    <vmap:Extensions><e type="ZVBreakTime"><t timeOffset="00:05:00"/><t timeOffset="end"/></e></vmap:Extensions>
    </b><c timeOffset="01:00:00"/>`);
  expandVmapBreakTimes(vmap);
  expect(getTimes(vmap)).toEqual(['start', '00:05:00', 'end', '01:00:00']);
  expect(Array.from(vmap.querySelectorAll('VASTAdTagURI')).map(({ textContent }) => textContent)).toEqual([
    'http://a.test/?1,mid,300000,midroll,[OTHER]',
    'http://a.test/?2,post,-1,postroll,[OTHER]',
  ]);
});

test('a large break is only copied a few times', () => {
  // The 150,000 elements of four characters make 600,000 characters, and the tags around them a
  // few more. The limit of 3,000,000 divided by that is just under 5, so 4 of the 300 copies
  // remain.
  const times = '<t timeOffset="00:05:00"/>'.repeat(300);
  const vmap = parse(`<b timeOffset="#1">${'<x/>'.repeat(150_000)}<vmap:Extensions><e type="ZVBreakTime">${times}</e>
    </vmap:Extensions></b>`);
  expandVmapBreakTimes(vmap);
  expect(getTimes(vmap)).toHaveLength(4);
});

// With -1 nothing is removed, as the earliest time is 0. With 30,000 the linear breaks at "Start"
// and at exactly 30 seconds go, while "0" stays because it is nonlinear, and "end" because it has
// no time.
test.for<[seenUntil: number, times: string[]]>([
  [-1, ['Start', '0', '00:00:30', '00:01:00', 'end']],
  [30_000, ['0', '00:01:00', 'end']],
])('a video that has had its ads up to %i ms keeps those at %o', ([seenUntil, times]) => {
  const vmap = parse(`<a timeOffset="Start" breakType="linear"/><b timeOffset="0" breakType="nonlinear"/>
    <c timeOffset="00:00:30" breakType="linear,nonlinear"/><d timeOffset="00:01:00" breakType="linear"/>
    <e timeOffset="end" breakType="linear"/>`);
  removeSeenBreaks(vmap, seenUntil);
  expect(getTimes(vmap)).toEqual(times);
});
