/*
 * Checks the table of state transitions one event at a time, with no player or media element. Each
 * row gives the flags before an event and the exact flags expected after it. The row's few special
 * conditions are laid over a default element that is playing normally, and the result of a single
 * call is compared. Rows share no state, so their order doesn't matter.
 */
import { expect, test } from 'vitest';
import { type ElementCondition, getFlagsAfterEvent, type TransitionSwitches } from './element-transitions';

interface Case {
  event: string;
  /**
   * Bits added together: 9 is playing (8) plus buffering (1), and 14 is playing, paused (4) and
   * ended (2).
   */
  from: number;
  /**
   * The complete result, so flags that must survive the event are listed too.
   */
  to: number;
  element?: Partial<ElementCondition>;
  switches?: Partial<TransitionSwitches>;
}

/**
 * On "timeupdate" this drops every other flag: 8 | 1 | 16 becomes 8. On "playing" it clears only
 * the buffering.
 */
const near = { isNearLast: true };
/**
 * "timeupdate" adds buffering for this, 8 to 9, but "playing" only keeps buffering that was there
 * before.
 */
const stalled = { isStalled: () => true };
const paused = { isPaused: true };
/**
 * Both are needed, because "pause" ends playback on `isEnded`, while "ended" looks at `isAtEnd`.
 */
const atEnd = { isAtEnd: true, isEnded: true };

test.each<[string, Case]>([
  ['playing ends the buffering once the position moves', { event: 'playing', from: 9, to: 8, element: near }],
  ['playing keeps buffering while the position stands', { event: 'playing', from: 9, to: 9, element: stalled }],
  ['playing told in mid-seek', { event: 'playing', from: 4 | 16, to: 8 | 16 | 1, element: { isSeeking: true } }],
  ['playing takes back a pause by the page', { event: 'playing', from: 4 | 1024, to: 8 }],
  ['a time update settles the state', { event: 'timeupdate', from: 8 | 1 | 16, to: 8, element: near }],
  ['a time update leaves a pause alone', { event: 'timeupdate', from: 4, to: 4, element: { ...near, ...stalled } }],
  ['a standing position buffers', { event: 'timeupdate', from: 8, to: 9, element: stalled }],
  ['a pause for a seek was no pause', { event: 'pause', from: 8 | 32 | 256, to: 8 | 32 }],
  ['a pause for a seek alone', { event: 'pause', from: 256, to: 64 }],
  ['a pause while buffering', { event: 'pause', from: 9, to: 5, element: paused }],
  ['a pause that was taken back', { event: 'pause', from: 9, to: 9 }],
  ['playing that was taken back', { event: 'playing', from: 4, to: 4, element: paused }],
  ['a pause before the start', { event: 'pause', from: 64 | 8, to: 64 | 8 }],
  ['waiting', { event: 'waiting', from: 8, to: 9 }],
  ['waiting before a pause', { event: 'waiting', from: 4, to: 4, element: paused }],
  ['waiting after the end', { event: 'waiting', from: 14, to: 14 }],
  ['seeking leaves the end', { event: 'seeking', from: 14, to: 8 | 4 | 16 | 1 }],
  [
    'seeking while paused, under its switch',
    { event: 'seeking', from: 4, to: 20, switches: { buffersOnlyWhilePlaying: true } },
  ],
  ['seeked', { event: 'seeked', from: 8 | 16, to: 8 }],
  ['the end', { event: 'ended', from: 8, to: 14, element: atEnd }],
  ['a pause at the end', { event: 'pause', from: 8, to: 14, element: atEnd }],
  ['the end of an element without media', { event: 'ended', from: 8, to: 8, element: { ...atEnd, hasMedia: false } }],
  ['the end before the start', { event: 'ended', from: 64, to: 64, element: atEnd }],
  ['waiting at the end', { event: 'waiting', from: 8, to: 9, element: { isAtEnd: true } }],
  [
    'waiting at the end, under its switch',
    { event: 'waiting', from: 8, to: 14, element: { isAtEnd: true }, switches: { endsOnWaiting: true } },
  ],
  ['an error', { event: 'error', from: 8, to: 136, element: { hasError: true } }],
  ['an error without a code', { event: 'error', from: 8, to: 8 }],
  ['anything after an error', { event: 'playing', from: 132, to: 132 }],
  ['an event that says nothing', { event: 'progress', from: 9, to: 9 }],
])('%s', (_, { event, from, to, element, switches }) => {
  // Without `hasMedia`, the rows that reach the end would keep their old flags instead of becoming
  // 14.
  const condition: ElementCondition = {
    isAtEnd: false,
    isEnded: false,
    isPaused: false,
    isSeeking: false,
    hasMedia: true,
    hasError: false,
    isNearLast: false,
    isStalled: () => false,
    ...element,
  };
  // The row's switches come last, so that they override the defaults.
  const allSwitches = { endsOnWaiting: false, buffersOnlyWhilePlaying: false, settlesWhileSeeking: false, ...switches };
  expect(getFlagsAfterEvent(event, from, condition, allSwitches)).toBe(to);
});
