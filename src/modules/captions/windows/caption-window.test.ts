/*
 * Builds caption windows in a page and checks the geometry, styles and text nodes that the browser
 * makes of them. `open` creates a cue and a window of the wanted class and attaches it to
 * `player`, which is new for each test. The tests then call `layout` with the texts active at one
 * moment, often several times in a row, and read the result from the DOM. Sizes and places need
 * real layout and the imported style sheet, which the margins for the bars come from.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { type CaptionPenStyle, CaptionTextCue, CaptionWindowCue, type CaptionWindowParams } from './caption-cues';
import { CaptionWindow } from './caption-window';
import './captions.css';
import { DisplaySettings } from './display-settings';
import { PaintOnCaptionWindow } from './paint-on-window';
import { RollUpCaptionWindow } from './roll-up-window';

/**
 * The content height equals the reference height of 360, so the base font size is exactly 16
 * pixels, which the expected font sizes below rely on.
 */
const view = { player: { width: 640, height: 360 }, contentHeight: 360 };
let player: HTMLElement;

// The size must match `view`, because the window calculates from `view` while the browser lays it
// out in this element. `relative` makes the element the origin of the absolutely positioned
// window.
beforeEach(() => {
  player = document.body.appendChild(document.createElement('div'));
  player.style.cssText = 'position: relative; width: 640px; height: 360px';
});
afterEach(() => {
  player.remove();
  vi.useRealTimers();
});

/**
 * Returns a window that is attached but has no text yet. `segments` go only into the cue, where
 * `PaintOnCaptionWindow` looks for words to come; a plain window shows just what `layout` is
 * given.
 */
function open(params: CaptionWindowParams = {}, windowClass = CaptionWindow, segments: CaptionTextCue[] = []) {
  const cue = new CaptionWindowCue(0, 1000, 0, 'w', params);
  cue.segments.push(...segments);
  const window = new windowClass(cue, new DisplaySettings().layers, view);
  window.attachTo(player);
  return window;
}

const line = (text: string, penStyle?: CaptionPenStyle) => new CaptionTextCue(0, 1000, 5, 'w', text, false, penStyle);
const word = (text: string, penStyle?: CaptionPenStyle) => new CaptionTextCue(0, 1000, 5, 'w', text, true, penStyle);
/** Each line begins and ends with a no-break space. */
const getLines = ({ element }: CaptionWindow) => element.textContent.split('\xa0\xa0').map((text) => text.trim());

/**
 * Matches the whole text node, spaces included, and throws if there is none, so that a missing
 * text fails the test by name.
 */
function findText({ element }: CaptionWindow, text: string): Text {
  const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
  while (walker.nextNode()) if (walker.currentNode.nodeValue === text) return walker.currentNode as Text;
  throw new Error(`No text "${text}"`);
}

test('text grows in place, and ended lines leave the others alone', () => {
  const window = open();
  const [first, second, third] = [line('one'), word(' two'), line('three\nfour')];
  window.layout([first]);
  const node = findText(window, 'one');
  window.layout([first, second, third]);
  expect(getLines(window)).toEqual(['one two', 'three', 'four']);
  // `toBe` compares identity: the node of "one" must survive the second layout, not be replaced by
  // an equal one.
  expect(findText(window, 'one')).toBe(node);
  const lastNode = findText(window, 'four');
  window.layout([third]);
  expect(getLines(window)).toEqual(['three', 'four']);
  expect(findText(window, 'four')).toBe(lastNode);
  window.layout([line('new')]);
  expect(getLines(window)).toEqual(['new']);
});

test('a line stops neither the way through the controls nor what a screen reader says', () => {
  const { element } = open();
  element.focus();
  expect(document.activeElement).not.toBe(element);
  expect(element.closest('[aria-live]')).toBeNull();
});

test('a word has its own look, and leaves none of it to the next one', () => {
  const window = open();
  const styles: CaptionPenStyle[] = [
    { bold: true, underline: true, color: '#f00' },
    {},
    { italic: true, background: '#00f' },
    { fontSizeIncrement: 4 },
  ];
  window.layout(styles.map((style, i) => word(`word ${i}`, style)));
  const seen = styles.map((_, i) => {
    const { parentElement } = findText(window, `word ${i}`);
    const { color, fontSize, fontStyle, fontWeight } = getComputedStyle(parentElement!);
    // `text-decoration` isn't inherited, so the computed style of a nested span wouldn't tell. The
    // inline styles of the span and its ancestors are searched instead.
    const isUnderlined = parentElement!.closest('[style*="underline"]') !== null;
    return [color, fontSize, fontStyle, fontWeight, isUnderlined].join(' ');
  });
  expect(seen).toEqual([
    'rgb(255, 0, 0) 16px normal 700 true',
    'rgb(255, 255, 255) 16px normal 400 false',
    'rgb(255, 255, 255) 16px italic 400 false',
    'rgb(255, 255, 255) 32px normal 400 false',
  ]);
});

// A full stop has no direction of its own, so its side shows which direction the text was given.
// In "Hello." index 5 is compared with index 0: it lies to the right, but to the left if
// `printDirection` is 1. The Hebrew text must end on the left although its window is `ltr`.
test.each<[text: string, params: CaptionWindowParams, windowClass: typeof CaptionWindow, end: string]>([
  ['Hello.', { lang: 'en' }, CaptionWindow, 'right'],
  ['שלום.', { lang: 'en' }, CaptionWindow, 'left'],
  ['שלום.', { lang: 'en' }, RollUpCaptionWindow, 'left'],
  ['Hello.', { lang: 'he', printDirection: 1 }, CaptionWindow, 'left'],
])('%s with %o in a %o ends on the %s', (text, params, windowClass, end) => {
  const window = open(params, windowClass);
  window.layout([line(text)]);
  const measure = (index: number) => {
    const range = document.createRange();
    range.setStart(findText(window, text), index);
    range.setEnd(findText(window, text), index + 1);
    return range.getBoundingClientRect().left;
  };
  expect(measure(text.length - 1) < measure(0) ? 'left' : 'right').toBe(end);
});

test('a word that is longer than the player breaks', () => {
  const window = open();
  window.layout([line('x'.repeat(200))]);
  const { width } = window.element.querySelector('.captions-text')!.getBoundingClientRect();
  expect(width).toBeLessThan(view.player.width);
});

describe('place', () => {
  /** `x` and `y` are the window's middle in percent of the player. `side` is the bar that it makes room for. */
  test.each<[CaptionWindowParams, x: number, y: number, side: string]>([
    [{}, 50, 95, 'bottom'],
    [{ anchorPoint: 0, anchorHorizontal: 0, anchorVertical: 0 }, 9, 5, 'top'],
    [{ anchorPoint: 5, anchorHorizontal: 100, anchorVertical: 50 }, 91, 50, ''],
    // These anchor points alone would put the window outside the player.
    [{ anchorPoint: 0, anchorHorizontal: 100, anchorVertical: 100 }, 91, 95, 'bottom'],
    [{ anchorPoint: 8, anchorHorizontal: 0, anchorVertical: 0 }, 9, 5, 'top'],
  ])('%o', (params, x, y, side) => {
    const window = open(params);
    window.layout([line('where am I?')]);
    const { left, top, width, height } = window.element.getBoundingClientRect();
    const origin = player.getBoundingClientRect();
    const margins = getComputedStyle(window.element);
    // The style sheet's margins push the window away from a bar. They are taken off again, so that
    // `y` describes the place without that shift.
    const barOffset = Number.parseFloat(margins.marginTop) - Number.parseFloat(margins.marginBottom);
    // A precision of -0.7 allows a difference of 10^0.7 / 2, about 2.5 percent of the player: 16
    // pixels across and 9 down.
    expect(((left - origin.left + width / 2) / 640) * 100).toBeCloseTo(x, -0.7);
    expect(((top - barOffset - origin.top + height / 2) / 360) * 100).toBeCloseTo(y, -0.7);
    expect(/zvp-caption-window-(\w+)/.exec(window.element.className)?.[1] ?? '').toBe(side);
  });

  // With its left edge at 90 percent, the window would have only 64 pixels for its text. It is
  // measured in the top left corner instead and then moved back inside the player.
  test('a long text has the width of the player, wherever it stands', () => {
    const window = open({ anchorPoint: 0, anchorHorizontal: 90, anchorVertical: 0 });
    window.layout([line('so long that it needs more than one row '.repeat(4))]);
    expect(window.element.offsetWidth).toBeGreaterThan(560);
    expect(window.element.offsetLeft + window.element.offsetWidth).toBeLessThanOrEqual(640);
  });

  test('a press leaves the window where it is, a drag takes it along', () => {
    const window = open();
    window.layout([line('text')]);
    const { offsetTop } = window.element;
    const point = (type: string, x: number, y: number, target: EventTarget = document) =>
      target.dispatchEvent(new MouseEvent(type, { clientX: x, clientY: y, bubbles: true }));
    point('mousedown', 320, 340, window.element);
    point('mouseup', 321, 340);
    // Clicks after a press reach the picture, but not those after a drag.
    const onClick = vi.fn();
    player.addEventListener('click', onClick);
    player.click();
    expect([window.element.offsetTop, onClick.mock.calls.length]).toEqual([offsetTop, 1]);
    point('mousedown', 320, 340, window.element);
    point('mousemove', 40, 60);
    point('mouseup', 40, 60);
    // This click has to follow in the same task, because the listener that swallows it is removed
    // by a timeout right after the drag.
    player.click();
    expect(onClick).toHaveBeenCalledOnce();
    // `open` got no anchor point here, so the 0 shows that the drag has written the new place into
    // the cue itself.
    expect(window.cue.params.anchorPoint).toBe(0);
    expect(window.element.classList.contains('zvp-dragging')).toBe(false);
  });
});

test('words that are painted on have their places from the start', () => {
  const segments = [word('one'), word(' two'), word(' three')];
  const window = open({}, PaintOnCaptionWindow, segments);
  const describeWords = () =>
    segments.map(({ text }) => {
      const { parentElement } = findText(window, String(text));
      return [parentElement!.getBoundingClientRect().right, getComputedStyle(parentElement!).visibility];
    });
  window.layout(segments.slice(0, 1));
  const firstNode = findText(window, 'one');
  // Keeps the right edge of the third word while it is still hidden. The same number after the
  // last layout proves that nothing has moved.
  const [, [, second], [end, third]] = describeWords();
  expect([second, third]).toEqual(['hidden', 'hidden']);
  window.layout(segments.slice(0, 2));
  expect(describeWords().map(([, visibility]) => visibility)).toEqual(['visible', 'visible', 'hidden']);
  window.layout(segments);
  expect(describeWords()[2]).toEqual([end, 'visible']);
  expect(findText(window, 'one')).toBe(firstNode);
});

test('lines that follow one another in a window take no place before or after their time', () => {
  const lines = [0, 1, 2].map((i) => new CaptionTextCue(1000 * i, 1000, 5, 'w', `line ${i}`));
  const window = open({}, PaintOnCaptionWindow, lines);
  for (const current of lines) {
    window.layout([current]);
    expect(getLines(window)).toEqual([current.text]);
  }
});

test('a word of an earlier paragraph, in between, repeats nothing', () => {
  // Starts that are multiples of 2000 begin a new line, the others continue one; hence 4001
  // instead of 4000. "four" starts while "three" is still shown (3000 to 8000), so it is added as
  // hidden text, whereas "two" starts before "three" and must not be added again.
  const at = (start: number, text: string) => new CaptionTextCue(start, 5000, 5, 'w', text, start % 2000 > 0);
  const [first, second, third, last] = [at(0, 'one'), at(2000, 'two'), at(3000, ' three'), at(4001, ' four')];
  const window = open({}, PaintOnCaptionWindow, [second, last]);
  window.layout([first, second, third]);
  expect(getLines(window)).toEqual(['one', 'two three four']);
});

test('a new line pushes the oldest one out', () => {
  // Has to come before the layouts, so that the timer that ends the scrolling is a fake one.
  vi.useFakeTimers();
  const lines = ['one', 'two', 'three'].map((text) => line(text));
  const window = open({ rowCount: 2 }, RollUpCaptionWindow);
  const text = window.namedElements['captions-text'];
  const isScrolling = () => window.element.classList.contains('zvp-rollup-mode');
  window.layout(lines.slice(0, 2));
  const { offsetHeight, offsetWidth } = window.element;
  expect([getLines(window), isScrolling(), text.style.transform]).toEqual([['one', 'two'], false, '']);
  window.layout(lines.slice(1));
  expect([getLines(window), isScrolling()]).toEqual([['one', 'two', 'three'], true]);
  // The window is two rows high, so half its height is one row. "one" stays in the text until the
  // scrolling is over.
  expect(text.style.transform).toBe(`translateY(-${offsetHeight / 2}px)`);
  vi.advanceTimersByTime(500);
  expect([getLines(window), isScrolling(), text.style.transform]).toEqual([['two', 'three'], false, '']);
  expect(window.element.offsetHeight).toBe(offsetHeight);
  window.layout(lines.slice(2));
  // The remaining line goes to the last row without scrolling.
  expect([isScrolling(), text.style.transform]).toEqual([false, `translateY(${offsetHeight / 2}px)`]);
  expect(window.element.offsetWidth).toBeGreaterThanOrEqual(offsetWidth);
});

test('a line that needs more rows than there are is seen whole, and nothing above it', () => {
  const window = open({ rowCount: 2 }, RollUpCaptionWindow);
  const text = window.namedElements['captions-text'];
  const first = line('one');
  window.layout([first]);
  const { offsetHeight: rowHeight } = text;
  window.layout([first, line('so long that it needs more than one row '.repeat(5))]);
  expect(window.element.offsetHeight).toBeGreaterThan(2 * rowHeight);
  // The text is higher than the window by exactly the row of "one", which is thus still there but
  // outside the window.
  expect(text.offsetHeight - window.element.offsetHeight).toBe(rowHeight);
});
