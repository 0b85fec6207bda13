/*
 * Drives the three kinds of overlay frame with fake timers and dispatched DOM events, so long
 * waits pass at once. Plain paragraphs serve as overlays. A frame's countdown starts in
 * `getElement`, so a test calls that before it moves the clock.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { OverlayFrame, RotatingOverlayFrame, StackedOverlayFrame } from './overlay-frames';

beforeEach(() => {
  vi.useFakeTimers();
});

afterEach(() => {
  vi.useRealTimers();
});

const makeOverlays = (count: number) => Array.from({ length: count }, () => document.createElement('p'));
const isDimmed = (frame: OverlayFrame) => frame.getElement().className.includes('dimmed');
const point = (frame: OverlayFrame, type: 'mouseover' | 'mouseout') =>
  frame.getElement().dispatchEvent(new Event(type));

test('an overlay fades and closes, unless a pointer rests on it', () => {
  const close = vi.fn();
  const frame = new OverlayFrame(makeOverlays(1), close);
  frame.getElement();
  vi.advanceTimersByTime(40_000);
  point(frame, 'mouseover');
  vi.advanceTimersByTime(60_000);
  expect(isDimmed(frame)).toBe(false);
  point(frame, 'mouseout');
  // The pointer rested longer than 1000 ms, which stopped the first countdown. Leaving starts a
  // full 45,000 ms again, since the frame hasn't faded yet.
  vi.advanceTimersByTime(45_000);
  expect(isDimmed(frame)).toBe(true);
  // Moving the pointer over a faded frame shows it again, and a new countdown starts.
  vi.advanceTimersByTime(399);
  point(frame, 'mouseover');
  point(frame, 'mouseout');
  expect(isDimmed(frame)).toBe(false);
  // A fade after 15,000 ms and the close 400 ms later make 15,400.
  vi.advanceTimersByTime(15_399);
  expect(close).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1);
  expect(close).toHaveBeenCalledOnce();
  frame.dispose();
});

test('several overlays take turns, and each is told that it is seen', () => {
  const overlays = makeOverlays(3);
  const seen: number[] = [];
  for (const overlay of overlays) overlay.addEventListener('creativeview', () => seen.push(overlays.indexOf(overlay)));
  const frame = new RotatingOverlayFrame(overlays);
  const selectors = frame.getElement().querySelectorAll<HTMLElement>('.vak-container-selector');
  expect(Array.from(selectors, ({ style }) => style.top)).toEqual(['5.5px', '26.5px', '47.5px']);
  // Turns at 15, 30 and 45 s show overlays 1, 2 and 0.
  vi.advanceTimersByTime(45_000);
  selectors[2].click();
  expect(seen).toEqual([0, 1, 2, 0, 2]);
  expect(Array.from(frame.getElement().querySelectorAll('p'))).toEqual([overlays[2]]);
  frame.dispose();
  vi.advanceTimersByTime(60_000);
  expect(seen).toHaveLength(5);
});

test('a stack shows all at once, and stays', () => {
  const frame = new StackedOverlayFrame(makeOverlays(2));
  expect(frame.getElement().querySelectorAll('p')).toHaveLength(2);
  // The hide timer does fire at 45 s, but `hide` does nothing in a stack.
  vi.advanceTimersByTime(90_000);
  expect(isDimmed(frame)).toBe(false);
  frame.dispose();
});
