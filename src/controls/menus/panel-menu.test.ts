/*
 * Drives a menu of sliding panels through the DOM, with faked timers instead of real waiting. A
 * closed menu gets a root panel before each test, and its Speed row pushes a second panel. The
 * tests open the menu from a button, use keys or clicks, and then read the focus, the attached
 * panels and the pixel sizes. The last tests check the row lists and the switch on their own
 * terms.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { PlayerModuleApi } from '../../player/api/module-api';
import { FakeApplication } from '../../player/app/fake-application';
import '../controls.css';
import { SubmenuItem, ToggleMenuItem } from './menu-items';
import { MenuListPanel } from './menu-list-panel';
import { PanelMenu } from './panel-menu';
import './menus.css';

let application: FakeApplication;
let menu: PanelMenu;
let rootPanel: MenuListPanel;
let speedPanel: MenuListPanel;
let speedRow: SubmenuItem;
let button: HTMLButtonElement;

beforeEach(() => {
  vi.useFakeTimers();
  application = new FakeApplication();
  menu = new PanelMenu(new PlayerModuleApi(application));
  // A hidden menu takes the root panel below without a slide and without moving the focus.
  menu.hide();
  speedPanel = new MenuListPanel({ title: 'Speed' });
  speedPanel.appendMenuItem(new ToggleMenuItem('Normal', 0));
  speedRow = new SubmenuItem(4);
  speedRow.setMenuLabel('Speed');
  speedRow.listen('click', () => menu.pushPanel(speedPanel));
  rootPanel = new MenuListPanel();
  rootPanel.addMenuItem(speedRow);
  // Priority 5 puts this row above Speed with its 4, so `items[0]` is not the Speed row.
  rootPanel.addMenuItem(new ToggleMenuItem('Annotations', 5));
  menu.pushPanel(rootPanel);
  button = document.createElement('button');
  document.body.replaceChildren(button, menu.element);
});

afterEach(() => {
  menu.dispose();
  application.dispose();
  vi.useRealTimers();
});

/**
 * Sends the key to whatever has the focus. It reaches the menu's listener only by bubbling, so the
 * focus must be inside the menu.
 */
const press = (keyCode: number) =>
  document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { keyCode, bubbles: true, cancelable: true }));

/**
 * Holds two panels during a slide and one after it.
 */
const getPanels = () => Array.from(menu.element.children);

test('the keyboard goes through the panels and back to where it came from', () => {
  button.focus();
  menu.toggle(button);
  expect(document.activeElement).toBe(rootPanel.items[0].element);
  // The pushed panel remembers the focused element as its opener. That is why the Left key (37)
  // can return the focus to this row.
  speedRow.focus();
  press(39);
  expect([document.activeElement, getPanels().length]).toEqual([speedPanel.items[0].element, 2]);
  vi.advanceTimersByTime(250);
  expect(getPanels()).toEqual([speedPanel.element]);
  press(37);
  expect(document.activeElement).toBe(speedRow.element);
  // Only the root panel is left, so this second Left does nothing and the menu stays open for
  // Escape (27).
  press(37);
  press(27);
  expect([document.activeElement, menu.isPopupShown()]).toEqual([button, false]);
});

test('a closed menu opens at its first panel again, also when it closed on the way to another', () => {
  menu.showAnchored(button);
  speedRow.element.click();
  // No time has passed since the click, so this comes in mid-slide. Hiding must end the slide at
  // once, or the animation class and the second panel would remain.
  menu.hide();
  menu.showAnchored(button);
  expect([menu.getCurrentPanel(), getPanels(), menu.element.className]).toEqual([
    rootPanel,
    [rootPanel.element],
    'zvp-popup',
  ]);
});

test('the popup has the size of its panel, which follows its rows but never changes in a slide', () => {
  const getHeight = () => Number.parseInt(menu.element.style.height, 10);
  menu.showAnchored(button);
  const height = getHeight();
  const rowHeight = speedRow.element.offsetHeight;
  // Both priorities are still free; a row with 4 or 5 would be left out as a duplicate.
  for (const priority of [3, 2]) rootPanel.addMenuItem(new ToggleMenuItem('More', priority));
  // Measuring waits for the next frame, and one measurement covers both new rows.
  vi.advanceTimersToNextFrame();
  expect(getHeight()).toBe(height + 2 * rowHeight);

  speedRow.element.click();
  const slidingHeight = getHeight();
  // This row arrives during the slide, so its measurement is held back until the slide ends at 200
  // + 50 = 250 ms.
  speedPanel.appendMenuItem(new ToggleMenuItem('Fast', 0));
  vi.advanceTimersByTime(200);
  expect(getHeight()).toBe(slidingHeight);
  vi.advanceTimersByTime(50);
  expect(getHeight()).toBe(slidingHeight + rowHeight);
});

test('rows stand by priority, and the second of two equal ones is left out', () => {
  const panel = new MenuListPanel();
  const onSizeChange = vi.fn();
  panel.subscribe('size-change', onSizeChange);
  // The first and third rows share priority 3, so the third is refused and the text reads 543.
  const items = [3, 5, 3, 4].map((priority) => new ToggleMenuItem(String(priority), priority));
  for (const item of items) panel.addMenuItem(item);
  expect(panel.element.textContent).toBe('543');
  panel.removeMenuItem(items[1]);
  // Appending ignores priority: 43 becomes 435.
  panel.appendMenuItem(items[1]);
  expect(panel.element.textContent).toBe('435');
  panel.setMenuItems([items[2]]);
  // Drops the calls made so far. `items[0]` has left the panel, so its new label must not count as
  // a size change.
  onSizeChange.mockClear();
  items[0].setMenuLabel('x');
  expect([panel.element.textContent, onSizeChange.mock.calls.length]).toEqual(['3', 0]);
});

test('rows that change under the focus leave it in the menu', () => {
  menu.showAnchored(button);
  const [first, second] = rootPanel.items;
  second.focus();
  // Reordering moves the focused row in the DOM, which can cost it the focus.
  rootPanel.setMenuItems([second, first]);
  expect(document.activeElement).toBe(second.element);
  rootPanel.removeMenuItem(second);
  expect(document.activeElement).toBe(first.element);
});

test('a switch tells only what the viewer does', () => {
  const toggle = new ToggleMenuItem('Autoplay', 0);
  const onSelect = vi.fn();
  toggle.subscribe('select', onSelect);
  // Setting the state from code must stay silent. The click then turns true into false, which is
  // the one call expected.
  toggle.setToggleChecked(true);
  toggle.element.click();
  expect([onSelect.mock.calls, toggle.element.getAttribute('aria-checked')]).toEqual([[[false]], 'false']);
});
