/*
 * Drives a cue range manager by hand: tests set position and state flags in shared variables,
 * which the manager reads through its sources, then evaluate directly or let fake timers do it.
 * Events land in `events` with the range's id, so one comparison checks both content and order.
 * The manager is already started, so adding ranges raises due enters at once.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { PlayerState } from '../state/player-state';
import { AFTER_MEDIA_END, CueRange, MEDIA_END } from './cue-range';
import { CueRangeManager } from './cue-range-manager';

const PLAYING = 8;
const PAUSED = 4;
const ENDED = 14;

let manager: CueRangeManager;
let events: string[];
let onEvent: (name: string, range: CueRange) => void;
let flags: number;
let seconds: number;

beforeEach(() => {
  vi.useFakeTimers();
  events = [];
  onEvent = () => {};
  flags = PLAYING;
  seconds = 0;
  manager = new CueRangeManager({
    getCurrentTime: () => seconds,
    getPlaybackRate: () => 2,
    getState: () => new PlayerState(flags),
    raiseCueRangeEvent: (name, range) => {
      events.push(`${name} ${range.id}`);
      onEvent(name, range);
    },
  });
  manager.start();
});

afterEach(() => {
  manager.dispose();
  vi.useRealTimers();
});

const cue = (id: string, start: number, end: number, priority?: number) =>
  new CueRange(start, end, { id, priority, namespace: 'n' });

/** Moves the player to a time, and returns the events that this raises. */
function moveTo(time: number, newFlags = flags): string[] {
  events = [];
  seconds = time;
  flags = newFlags;
  manager.evaluateCueRanges();
  return events;
}

describe('enters and exits', () => {
  test('exits come first, then enters by priority and age', () => {
    manager.addCueRanges([
      cue('late', 5000, 6000),
      cue('point', 5000, 5000, 1),
      cue('old', 0, 5000),
      cue('end', 5000, 6000),
    ]);
    expect(events).toEqual(['crn_n old']);
    // At 5000 ms `old` is left, because a range doesn't contain its end. `point` has priority 1;
    // the other two share the default 7, so the older comes first.
    expect(moveTo(5, PAUSED)).toEqual(['crx_n old', 'crn_n point', 'crn_n late', 'crn_n end']);
    expect(moveTo(5.5)).toEqual(['crx_n point']);
    expect(moveTo(6)).toEqual(['crx_n late', 'crx_n end']);
  });

  test('a range that playback ran over is entered late, one that a seek skipped is not', () => {
    manager.addCueRanges([cue('a', 1000, 1100)]);
    // Playback went from 0 to 2000 ms between two evaluations, so `a` is entered although it ended
    // at 1100. Its exit waits for the next evaluation.
    expect(moveTo(2)).toEqual(['crn_n a']);
    expect(moveTo(3)).toEqual(['crx_n a']);
    moveTo(0.5, PLAYING + 16);
    expect(moveTo(2, PLAYING)).toEqual(['crn_n a']);
    moveTo(0.5, PLAYING + 16);
    // The flags still include the added 16, so only ranges that contain 2000 ms could be entered.
    expect(moveTo(2)).toEqual([]);
  });

  test('the end leaves what lies in the media and enters what lies after it, once', () => {
    manager.addCueRanges([
      cue('whole', 0, MEDIA_END),
      cue('beyond', 0, AFTER_MEDIA_END),
      cue('last', MEDIA_END, MEDIA_END),
      cue('after', AFTER_MEDIA_END, AFTER_MEDIA_END),
    ]);
    // `beyond` was entered at 0 and stays active, because it ends no earlier than
    // `AFTER_MEDIA_END`. `last` contains `MEDIA_END`, so evaluating again doesn't leave it.
    expect(moveTo(9, ENDED)).toEqual(['crx_n whole', 'crn_n last', 'crn_n after']);
    expect(moveTo(9)).toEqual([]);
  });

  test('subscribers of the range hear of it before the others', () => {
    const range = cue('a', 0, 1000);
    range.subscribe('onEnter', (entered) => events.push(`onEnter ${entered.id}`));
    manager.addCueRanges([range]);
    expect(events).toEqual(['onEnter a', 'crn_n a']);
  });
});

describe('changes of the list', () => {
  test('removing and resetting raise no exits', () => {
    const [a, b] = [cue('a', 0, 1000), cue('b', 0, 1000)];
    manager.addCueRanges([a, b]);
    manager.addCueRanges([a, b, a]);
    expect(manager.getCueRanges()).toEqual([a, b]);
    manager.removeCueRanges(null, a);
    manager.reset();
    expect(events).toEqual(['crn_n a', 'crn_n b']);
    expect(manager.getCueRanges()).toEqual([]);
  });

  test('a subscriber that always adds a range gets three passes, one that throws stops nobody else', () => {
    onEvent = () => manager.addCueRanges([cue('more', 0, 1000)]);
    manager.addCueRanges([cue('a', 0, 1000)]);
    // Each pass enters one range, whose event adds another: `a`, then two named `more`. The third
    // `more` is listed but not entered, because three passes are the limit.
    expect(events).toHaveLength(3);
    onEvent = () => {
      throw new Error('in a subscriber');
    };
    expect(() => moveTo(2)).toThrow('in a subscriber');
    onEvent = () => {};
    // Needs the failed pass to have reset `evaluating`; otherwise later evaluations would return
    // at once and `next` would never be entered.
    manager.addCueRanges([cue('next', 2000, 3000)]);
    expect(events).toContain('crn_n next');
  });
});

test('while playing the next boundary wakes the manager at the playback rate, and a standing time does not', () => {
  manager.addCueRanges([cue('point', 0, 0), cue('a', 3000, 4000), cue('far', 1e13, 2e13)]);
  // At rate 2, the 3000 ms to `a` take 1500 ms of real time. `point` has no length, so its end
  // doesn't count as a boundary.
  expect(vi.getTimerCount()).toBe(1);
  seconds = 3;
  vi.advanceTimersByTime(1499);
  expect(events).toEqual(['crn_n point']);
  vi.advanceTimersByTime(1);
  expect(events).toEqual(['crn_n point', 'crx_n point', 'crn_n a']);
  // The far boundary is beyond what a browser's timer can hold.
  const evaluate = vi.spyOn(manager, 'evaluateCueRanges');
  moveTo(5);
  vi.advanceTimersByTime(60000);
  // The one call comes from `moveTo`. An uncapped delay would overflow the browser's timer and
  // fire at once, which would add calls.
  expect(evaluate).toHaveBeenCalledTimes(1);
});

test('a range reads well in logs and takes its marker from the options', () => {
  const icons = ['https://i.zuvioimages.com/a.png', 'javascript:alert(1)'];
  const range = new CueRange(0, MEDIA_END, { id: 'x', namespace: 'ad', color: 255, icons });
  expect(String(range)).toBe('CueRange{ad:x}[MEDIA_START, MEDIA_END]');
  // 255 is "ff" in hexadecimal, padded to six digits.
  expect([range.color, range.icons]).toEqual(['#0000ff', icons.slice(0, 1)]);
});
