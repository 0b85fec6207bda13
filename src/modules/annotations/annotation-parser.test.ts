/*
 * Runs parseAnnotation on small XML documents and checks single fields of the result. The helpers
 * wrap a fragment in an annotation that is valid by default, so each case shows only the part it
 * is about.
 */
import { describe, expect, test } from 'vitest';
import { firstRegion } from './annotation';
import { parseAnnotation } from './annotation-parser';

const parse = (content: string, attributes = 'type="text" style="popup"') =>
  parseAnnotation(
    new DOMParser().parseFromString(`<annotation id="a" ${attributes}>${content}</annotation>`, 'text/xml')
      .documentElement,
  )!;

/**
 * The time goes through a whole segment, because a region's "t" is where the parser reads times.
 */
const parseTime = (t: string) =>
  firstRegion(parse(`<segment><movingRegion><rectRegion t="${t}"/></movingRegion></segment>`))!.t;

// A minus sign applies to the whole time: "-1:30" is -(60 + 30).
test.each([
  ['1:02:03.5', 3723.5],
  ['0:04', 4],
  ['never', -1],
  ['-1:30', -90],
  ['1:2:3:4', 0],
  ['soon', 0],
])('the time %s is %d seconds', (text, seconds) => {
  expect(parseTime(text)).toBe(seconds);
});

// 4095 is 0xfff, padded to six digits. An alpha of 1.5 is out of range and gives way to the
// default 0.8, whereas a text size of 50 is cut to the limit 30.1.
test.each([
  ['fgColor="4095"', { fgColor: '#000fff' }],
  ['fgColor="0xFF00"', { fgColor: '#00ff00' }],
  ['fgColor="none"', { fgColor: '#1A1A1A' }],
  ['bgAlpha="1.5" borderWidth="2px"', { bgAlpha: 0.8, borderWidth: 2 }],
  ['textSize="50" cornerRadius="-3"', { textSize: 30.1, cornerRadius: 0 }],
  ['effects=" bevel  glow"', { effects: ['bevel', 'glow'] }],
])('an appearance with %s', (attributes, expected) => {
  expect(parse(`<appearance ${attributes}/>`).appearance).toMatchObject(expected);
});

test('a padding counts only with all of its sides', () => {
  const parsePadding = (sides: string) => parse(`<appearance><padding ${sides}/></appearance>`).appearance.padding;
  expect(parsePadding('top="1" left="2" right="3"')).toBeNull();
  expect(parsePadding('top="1" left="2" right="3" bottom="0"')).toEqual({ top: 1, right: 3, bottom: 0, left: 2 });
});

describe('what is malformed costs only itself', () => {
  test('elements with names that every object has', () => {
    expect(parse('<constructor/><TEXT>a &lt;b></TEXT><toString/>').text).toBe('a <b>');
  });

  test('unknown actions and conditions', () => {
    // An unknown type drops the action, but an unknown trigger only becomes empty. The second
    // trigger stays although "bored" is dropped, because it has condition elements.
    const { actions, triggers } = parse(`
      <action type="explode"/><action type="openUrl" trigger="wink"><url value="javascript:alert(1)" target="blank"/></action>
      <trigger/><trigger><condition state="bored"/><notCondition state="shown" ref="b"/></trigger>`);
    expect(actions).toMatchObject([{ trigger: '', link: { value: 'about:invalid#zv', target: 'current' } }]);
    expect(triggers).toMatchObject([{ conditions: [], notConditions: [{ state: 'shown', ref: 'b' }] }]);
  });

  // The type is required. A style alone doesn't make an annotation.
  test.each(['type="hologram"', 'style="popup"'])('an annotation with only %s is none', (attributes) => {
    expect(parse('', attributes)).toBeNull();
  });
});
