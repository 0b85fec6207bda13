/*
 * Checks focus, the button's expanded mark, and which clicks close a popup. Fake timers hold each
 * fade until a test advances them, so the state in the middle of a fade can be examined.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { PlayerModuleApi } from '../player/api/module-api';
import { FakeApplication } from '../player/app/fake-application';
import { PopupMenu } from './popup-menu';

let application: FakeApplication;
let popup: PopupMenu;
let button: HTMLButtonElement;
let shown: boolean[];

beforeEach(() => {
  vi.useFakeTimers();
  application = new FakeApplication();
  // The `tabindex` lets a plain `div` take the focus. The last argument turns on closing by
  // outside clicks.
  popup = new PopupMenu(new PlayerModuleApi(application), { tag: 'div', attributes: { tabindex: '0' } }, 100, true);
  // Done before the subscription below, so that `shown` starts empty.
  popup.hide();
  button = document.createElement('button');
  document.body.append(button, popup.element);
  shown = [];
  popup.subscribe('show', (isShown) => shown.push(isShown));
});

afterEach(() => {
  popup.dispose();
  application.dispose();
  button.remove();
  vi.useRealTimers();
});

test('a popup opened by keyboard takes the focus and gives it back', () => {
  button.focus();
  popup.toggle(button);
  expect([document.activeElement, button.getAttribute('aria-expanded')]).toEqual([popup.element, 'true']);
  vi.advanceTimersByTime(100);
  // The button is hidden while the popup is open, as the share button is while the share panel is open.
  button.hidden = true;
  popup.subscribe('show', (isShown) => {
    button.hidden = isShown;
  });
  popup.toggle(button);
  // The popup is still visible because its fade has only begun, yet focus and mark are already
  // back at the button.
  expect([document.activeElement, button.hasAttribute('aria-expanded'), popup.visible]).toEqual([button, false, true]);
  vi.advanceTimersByTime(100);
  expect([popup.visible, shown]).toEqual([false, [true, false]]);
});

test('a popup that opens again while it fades out still belongs to its button', () => {
  popup.toggle(button);
  popup.toggle(button);
  // Reopens during the fade. If the anchor were set before the old fade is ended, it would be
  // lost, and `close` would leave 'aria-expanded' on the button.
  popup.toggle(button);
  popup.close();
  expect([button.hasAttribute('aria-expanded'), shown]).toEqual([false, [true, false, true, false]]);
});

test.each([
  ['beside it', () => document.body.click(), false],
  ['into it', () => popup.element.click(), true],
  ['on a row that goes', () => clickVanishingRow(), true],
  ['on its button', () => button.click(), true],
  [
    'that asks for a new tab',
    () => document.body.dispatchEvent(new MouseEvent('click', { ctrlKey: true, bubbles: true })),
    true,
  ],
  ['into another window', () => window.dispatchEvent(new Event('blur')), false],
])('a click %s leaves the popup open: %s', (_, click, staysOpen) => {
  popup.showAnchored(button);
  click();
  expect(popup.isPopupShown()).toBe(staysOpen);
});

/**
 * The row is gone before the click reaches the document, so only the event's path still shows that
 * it was inside.
 */
function clickVanishingRow(): void {
  const row = popup.element.appendChild(document.createElement('div'));
  row.addEventListener('click', () => row.remove());
  row.click();
}
