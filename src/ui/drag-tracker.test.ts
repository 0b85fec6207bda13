/*
 * Sends synthetic mouse and touch events to a draggable tracker and compares the gestures it
 * publishes, in order. Each test starts with a new page, tracker and list. An entry holds the
 * topic and the x coordinate, so it also shows which event caused it.
 */
import { beforeEach, expect, test } from 'vitest';
import { DragTracker, type DragTrackerTopics } from './drag-tracker';

const TOPICS: (keyof DragTrackerTopics)[] = ['hoverstart', 'hovermove', 'hoverend', 'dragstart', 'dragmove', 'dragend'];

let element: HTMLElement;
let tracker: DragTracker;
let published: string[];

beforeEach(() => {
  // The `<i>` is a child to move into. Events on `#outside` bubble to the document but never pass
  // `#bar`.
  document.body.innerHTML = '<div id="bar"><i></i></div><div id="outside"></div>';
  element = document.getElementById('bar')!;
  tracker = new DragTracker(element, true);
  published = [];
  for (const topic of TOPICS) tracker.subscribe(topic, (x) => published.push(`${topic} ${x}`));
});

/**
 * `buttons` stays 0 in these events, so the tracker's check for a button that is no longer held
 * doesn't end a drag.
 */
function mouse(type: string, target: Element, clientX: number, relatedTarget?: Element | null, button = 0): void {
  target.dispatchEvent(new MouseEvent(type, { bubbles: true, cancelable: true, clientX, relatedTarget, button }));
}

function touch(type: string, identifier: number, clientX: number): void {
  const changedTouches = [new Touch({ identifier, target: element, clientX, pageX: clientX })];
  element.dispatchEvent(new TouchEvent(type, { bubbles: true, cancelable: true, changedTouches }));
}

test('moving into a child goes on hovering; leaving the element ends it', () => {
  const child = element.firstElementChild!;
  mouse('mouseover', element, 1);
  mouse('mouseout', element, 2, child);
  // Same point and same child as in the "mouseout" before, so this is dropped as an echo. The
  // "hovermove 2" comes from the "mouseout" itself.
  mouse('mousemove', child, 2);
  mouse('mouseout', element, 3, document.body);
  expect(published).toEqual(['hoverstart 1', 'hovermove 1', 'hovermove 2', 'hoverend 3']);
});

test('a drag goes on outside the element and ends with the hover there', () => {
  const outside = document.getElementById('outside')!;
  mouse('mouseover', element, 1);
  // Button 2 starts no drag; only the next press, with button 0, does.
  mouse('mousedown', element, 1, null, 2);
  mouse('mousedown', element, 1);
  mouse('mousemove', outside, 5);
  mouse('mouseup', outside, 6);
  // Skips the "hoverstart" and "hovermove" of the first event.
  expect(published.slice(2)).toEqual([
    'dragstart 1',
    'dragmove 1',
    'hovermove 5',
    'dragmove 5',
    'dragend 6',
    'hoverend 6',
  ]);
});

test('a button that was released unheard ends the drag when the pointer comes back', () => {
  const send = (type: string, clientX: number, buttons: number) =>
    element.dispatchEvent(new MouseEvent(type, { bubbles: true, clientX, buttons }));
  send('mousedown', 1, 1);
  send('mousemove', 5, 1);
  published.length = 0;
  // `buttons` falls from 1 to 0, so this move counts as the release. It happens over the element,
  // so hovering goes on and the next move is a plain "hovermove".
  send('mousemove', 9, 0);
  send('mousemove', 10, 0);
  expect(published).toEqual(['dragend 9', 'hovermove 10']);
});

test('a second finger does not disturb the tracked one', () => {
  touch('touchstart', 1, 10);
  // Not heard, since the first touch replaced the "touchstart" listener. The move of finger 2 is
  // heard but dropped, as its identifier isn't the tracked one.
  touch('touchstart', 2, 90);
  touch('touchmove', 2, 95);
  touch('touchmove', 1, 20);
  touch('touchend', 1, 20);
  expect(published).toEqual([
    ...['hoverstart 10', 'hovermove 10', 'dragstart 10', 'dragmove 10'],
    ...['hovermove 20', 'dragmove 20', 'dragend 20', 'hoverend 20'],
  ]);
});

test('cancelling ends drag and hover; disposal leaves the element as it was', () => {
  mouse('mousedown', element, 4);
  published.length = 0;
  tracker.cancel();
  // `cancel` has no event to take a point from, so it reports 0.
  expect(published).toEqual(['dragend 0', 'hoverend 0']);
  tracker.dispose();
  expect(element.hasAttribute('draggable')).toBe(false);
  expect(element.style.touchAction).toBe('');
});
