/*
 * Drives a real `Tooltip` on a fake player, with one button as the control it describes. Pointer
 * events are dispatched on the button, progress bar calls are made directly, and a fake clock
 * stands in for fades and time limits. `getShown` moves that clock, so each look at the tooltip
 * also uses up time. Several tests depend on real layout and on the imported style sheet.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { FakeApplication } from '../../player/app/fake-application';
import '../controls.css';
import { makeFakeHost } from '../fake-host';
import { Tooltip } from './tooltip';

let application: FakeApplication;
let tooltip: Tooltip;
let button: HTMLElement;
const seekPlace = { time: '0:10', seconds: 10, x: 50, barLeft: 12, lift: 0 };

beforeEach(() => {
  vi.useFakeTimers();
  application = new FakeApplication();
  tooltip = new Tooltip(makeFakeHost(application));
  document.body.innerHTML = '<button title="Mute"><i></i></button>';
  document.body.append(tooltip.element);
  button = document.querySelector('button')!;
});

afterEach(() => {
  // Goes before the application, because hiding a tooltip that is still shown changes a class on
  // the player's root element.
  tooltip.dispose();
  application.dispose();
  vi.useRealTimers();
});

/** Returns the tooltip's text, or null if the tooltip is hidden. */
function getShown(): string | null {
  // Outlasts the fade of 100 ms, so that `visible` has settled.
  vi.advanceTimersByTime(150);
  return tooltip.visible ? tooltip.element.textContent : null;
}

function move(type: string, relatedTarget: Element | null = null): void {
  button.dispatchEvent(new MouseEvent(type, { relatedTarget, bubbles: true }));
}

test('it takes the place of the title while the pointer is on the control', () => {
  const detach = tooltip.attachTooltip(button);
  move('mouseover');
  expect([getShown(), button.title, button.getAttribute('aria-label')]).toEqual(['Mute', '', 'Mute']);
  // The pointer only moves to the icon inside the button, which doesn't count as leaving.
  move('mouseout', button.firstElementChild);
  expect(getShown()).toBe('Mute');

  // Setting the title brings back the attribute that the tooltip removed. Without the attribute,
  // the refresh would do nothing.
  button.title = 'Unmute';
  tooltip.refreshTooltipTitle();
  expect(getShown()).toBe('Unmute');
  move('mouseout', document.body);
  expect([getShown(), button.title, button.hasAttribute('aria-label')]).toEqual([null, 'Unmute', false]);

  detach();
  move('mouseover');
  expect(getShown()).toBeNull();
});

test('a message goes after five seconds, and gives way to the pointer', () => {
  tooltip.showTooltipStatus(button, 'Copied');
  // Replaces the first message and starts the five seconds anew.
  tooltip.showTooltipStatus(button, 'Copied again');
  expect([getShown(), tooltip.element.getAttribute('role'), button.title]).toEqual(['Copied again', 'status', 'Mute']);
  vi.advanceTimersByTime(5000);
  expect(getShown()).toBeNull();

  tooltip.showTooltipStatus(button, 'Copied');
  tooltip.showSeekTooltip(seekPlace);
  // Is ignored, because a message never displaces the progress bar's tooltip.
  tooltip.showTooltipStatus(button, 'Too late');
  expect([getShown(), tooltip.element.hasAttribute('role')]).toEqual(['0:10', false]);
});

test('a control gets its title back when the progress bar takes over', () => {
  tooltip.attachTooltip(button);
  move('mouseover');
  tooltip.showSeekTooltip(seekPlace);
  expect([getShown(), button.title]).toEqual(['0:10', 'Mute']);
  tooltip.hideSeekTooltip();
  move('mouseover');
  expect(getShown()).toBe('Mute');
});

test('in a low player the title makes room for a picture', () => {
  const isTitleCovered = () => application.rootView.element.classList.contains('zvp-top-bar-covered');
  tooltip.showSeekTooltip({ ...seekPlace, lift: 0 });
  tooltip.element.style.cssText = 'position: absolute; top: 100px';
  // The longer time changes the measured shape from 4 to 7 characters, so the new top of 100 is
  // read. 100 - 0 isn't below the title's height of 56.
  tooltip.showSeekTooltip({ ...seekPlace, time: '0:00:10' });
  expect(isTitleCovered()).toBe(false);
  // 100 - 60 = 40, which is below 56.
  tooltip.showSeekTooltip({ ...seekPlace, time: '0:00:10', lift: 60 });
  expect(isTitleCovered()).toBe(true);
  tooltip.hideSeekTooltip();
  expect(isTitleCovered()).toBe(false);
});

test('a long word breaks', () => {
  document.body.className = 'html5-video-player';
  // 150 letters without a space, far wider than the limit of 300 pixels.
  button.title = 'Donau'.repeat(30);
  tooltip.attachTooltip(button);
  move('mouseover');
  expect(tooltip.element.scrollWidth).toBe(tooltip.element.clientWidth);
});

test('while tooltips are not allowed, the tooltip follows the pointer invisibly', () => {
  tooltip.attachTooltip(button);
  tooltip.setTooltipsAllowed(false);
  move('mouseover');
  expect(getShown()).toBeNull();
  // Needs no second "mouseover": the target was recorded while tooltips were forbidden.
  tooltip.setTooltipsAllowed(true);
  expect(getShown()).toBe('Mute');
});

test('a control may ask for a card with a picture', () => {
  const data = { text: 'Five knots', duration: '0:59', preview: 'https://i.zuvioimages.com/a.jpg' };
  button.dataset.tooltipText = data.text;
  button.dataset.duration = data.duration;
  button.dataset.preview = data.preview;
  tooltip.attachTooltip(button);
  move('mouseover');
  expect(getShown()).toBe('0:59MuteFive knots');
  const getPicture = () => tooltip.namedElements['zvp-tooltip-bg'].style.backgroundImage;
  expect(getPicture()).toBe(`url("${data.preview}")`);

  move('mouseout');
  // Below the 312 pixels that a card needs, so the picture and duration are dropped. Takes effect
  // when the tooltip is next rendered.
  tooltip.tooltipMaxWidth = 276;
  move('mouseover');
  expect([getShown(), getPicture()]).toEqual(['MuteFive knots', '']);
});
