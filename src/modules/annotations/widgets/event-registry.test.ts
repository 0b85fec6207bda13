/*
 * Checks which widget handlers hear an event, depending on how far the element with the class is
 * above the event's target. A recording widget is registered, real DOM events are sent through
 * nested elements, and the recorded texts are compared. The document's listeners are added once
 * for the file, while the widget is registered in each test and unregistered after it.
 */
import { afterEach, beforeAll, expect, test } from 'vitest';
import { startWidgetEvents } from './event-registry';
import { WidgetBehavior } from './widget-behavior';

class Recorder extends WidgetBehavior {
  readonly heard: string[] = [];

  register(): void {
    for (const type of ['click', 'mouseover', 'mouseenter']) this.addBehavior(type, this.record);
    this.addBehavior('click', this.record, 'part');
  }

  private record(element: Element, type: string): void {
    this.heard.push(`${type} ${element.className}`);
  }
}

const widget = new Recorder('sample');

beforeAll(startWidgetEvents);
afterEach(() => widget.unregister());

/** Makes nested elements. Only the outermost has the widget's class. Returns them from the inside out. */
function nest(depth: number): Element[] {
  let html = '';
  for (let i = 0; i < depth; i++) html = `<div>${html}</div>`;
  document.body.innerHTML = `<div class="zv-uix-sample">${html}</div>`;
  // `nest(2)` gives three elements: index 0 is the innermost and index 2 has the class, so the
  // index is the number of levels above the target.
  return Array.from(document.querySelectorAll('body div')).reverse();
}

function send(type: string, target: Element, relatedTarget: Element | null = null): string[] {
  widget.heard.length = 0;
  // The event must bubble, because the registry listens on the document.
  target.dispatchEvent(new MouseEvent(type, { bubbles: true, relatedTarget }));
  return [...widget.heard];
}

test('events reach the nearest element of each class, those of moves only from near', () => {
  widget.register();
  // The second call must not double the handlers: each event below is expected once.
  widget.register();
  const over = 'mouseover zv-uix-sample';
  const enter = 'mouseenter zv-uix-sample';
  // The class is searched 3 levels up for "mouseover" and 9 for "mouseenter". Depth 3 is within
  // both limits, 4 only within the second, and 10 is beyond both.
  for (const [depth, heard] of [
    [3, [enter, over]],
    [4, [enter]],
    [10, []],
  ] as const) {
    expect(send('mouseover', nest(depth)[0]), String(depth)).toEqual(heard);
  }
  // Clicks have no limit, so 12 levels are no obstacle.
  const elements = nest(12);
  expect(send('click', elements[0])).toEqual(['click zv-uix-sample']);
  elements[5].className = 'zv-uix-sample-part';
  // The order follows the registration of the classes, not the nesting: the part is nearer but
  // comes second.
  expect(send('click', elements[0])).toEqual(['click zv-uix-sample', 'click zv-uix-sample-part']);
  // A move within the element doesn't enter it again.
  const [inner, middle] = nest(2);
  expect(send('mouseover', inner, middle)).toEqual([over]);
});

test('a behaviour is silent once it is unregistered, also in the middle of an event', () => {
  widget.register();
  const [inner, part] = nest(2);
  part.className = 'zv-uix-sample-part';
  const other = new Recorder('sample');
  // This handler is called after the widget's own one for the same class, but before the class of
  // the part is handled. The part's handler must then stay silent within the same click.
  other.addBehavior('click', () => widget.unregister());
  expect(send('click', inner)).toEqual(['click zv-uix-sample']);
  other.unregister();
  expect(send('click', inner)).toEqual([]);
});
