/*
 * Tests what happens between a request for a menu and the arrival of the menus' script. The tests
 * ask for a menu first, then act as an impatient viewer would, and only then let the script arrive
 * through `bringMenus`. Time is faked, so the patience limits pass at once.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { FakeApplication } from '../../player/app/fake-application';
import { bringMenus, makeFakeHost } from '../fake-host';
import type { LateMenus } from './late-menus';

let application: FakeApplication;
let menus: LateMenus;
let button: HTMLElement;

beforeEach(() => {
  vi.useFakeTimers();
  application = new FakeApplication();
  menus = makeFakeHost(application).menus;
  button = application.rootView.element.appendChild(document.createElement('button'));
  // The button must be in the document: a detached one has no `offsetParent`, and its menu would
  // not open.
  document.body.replaceChildren(application.rootView.element);
});

afterEach(() => {
  menus.dispose();
  application.dispose();
  vi.useRealTimers();
  // All tests share this mock, so its calls must not carry over into the next count.
  open.mockClear();
});

const open = vi.fn();

const click = (target: Element, init: MouseEventInit = {}) =>
  target.dispatchEvent(new MouseEvent('click', { bubbles: true, composed: true, ...init }));

// The second click replaces the first request, so the menu still opens once, not twice. The long
// wait cancels nothing, because the limit of 5 seconds applies only to requests without a button.
// Removing the button is noticed only when the menus arrive.
test.each<[what: string, opens: boolean, act: () => void]>([
  ['the click that asked for it', true, () => click(button)],
  ['an impatient second click', true, () => menus.use(button, open)],
  ['a click that asks for a new tab', true, () => click(document.body, { ctrlKey: true })],
  ['a click on something else', false, () => click(document.body)],
  ['a turn to another window', false, () => window.dispatchEvent(new Event('blur'))],
  ['a long time', true, () => vi.advanceTimersByTime(30_000)],
  ['a change of size that hides its button', false, () => button.remove()],
])('after %s a menu that comes late opens: %s', (_, opens, act) => {
  menus.use(button, open);
  act();
  if (opens) expect(button.ariaBusy).toBe('true');
  bringMenus(application, { dispose() {} });
  expect([open.mock.calls.length, button.ariaBusy]).toEqual([opens ? 1 : 0, null]);
});

test('an impatient second click on the button does nothing in the menu that is just opening', () => {
  const onClick = vi.fn();
  application.rootView.element.addEventListener('click', onClick);
  const { left, top } = button.getBoundingClientRect();
  // A `detail` of 1 marks a real mouse click; with 0 it would count as made by keyboard and never
  // be dropped.
  const press = (clientX = left + 1) => click(button, { detail: 1, clientX, clientY: top + 1 });
  const row = application.rootView.element.appendChild(document.createElement('button'));
  menus.use(button, () => row.focus());
  bringMenus(application, { dispose() {} });
  press();
  expect(onClick).not.toHaveBeenCalled();
  // Enter is ignored, because the viewer may have pressed it for the button. An arrow key can only be meant for the
  // menu.
  const isHeard = (keyCode: number) =>
    row.dispatchEvent(new KeyboardEvent('keydown', { keyCode, bubbles: true, cancelable: true }));
  // `dispatchEvent` returns false when a listener has prevented the default action, so false means
  // that the key was dropped.
  expect([isHeard(13), isHeard(39)]).toEqual([false, true]);
  press(left + 300);
  expect(onClick).toHaveBeenCalledTimes(1);
  // Longer than the 300 ms during which presses on the button's place are dropped.
  vi.advanceTimersByTime(500);
  press();
  expect(onClick).toHaveBeenCalledTimes(2);
});

test('right clicks bring the browser’s menu for as long as the script may be lost', () => {
  const rightClick = () => {
    const event = new MouseEvent('contextmenu', { bubbles: true, cancelable: true });
    return button.dispatchEvent(event) ? 'browser' : 'player';
  };
  const seen = [rightClick()];
  vi.advanceTimersByTime(6000);
  // The first request was given up after 5 seconds. At 6 seconds the script is later than the 1
  // second allowed for right clicks, so neither click leaves a new request behind.
  seen.push(rightClick(), rightClick());
  const contextMenu = { isPopupShown: () => false, onPlayerContextMenu: vi.fn() };
  bringMenus(application, { dispose() {}, contextMenu: contextMenu as never });
  expect(contextMenu.onPlayerContextMenu).not.toHaveBeenCalled();
  seen.push(rightClick());
  expect(seen).toEqual(['player', 'browser', 'browser', 'player']);
});
