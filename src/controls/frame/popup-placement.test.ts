/*
 * Checks where `PopupPlacement` puts popups and how much of the picture the bars leave free. The
 * elements have fixed sizes and are attached to the document, because the code under test measures
 * anchors and popups in the real layout. Only the player's size and the control bar's margin and
 * width are passed in as numbers.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { PlayerModuleApi } from '../../player/api/module-api';
import type { PlayerArgs } from '../../videodata/argument-parsers';
import { PlayerConfig } from '../../videodata/player-config';
import type { ControlBar } from '../bar/control-bar';
import { PopupPlacement } from './popup-placement';

let root: HTMLElement;

beforeEach(() => {
  root = document.createElement('div');
  // The offset of 50 and 20 pixels shows up in the results unless anchors are measured relative to
  // the root.
  root.style.cssText = 'position: absolute; left: 50px; top: 20px; width: 640px; height: 360px';
  document.body.append(root);
});

afterEach(() => root.remove());

function add(parent: Element, left: number, top: number, width: number, height: number): HTMLElement {
  const element = document.createElement('div');
  element.style.cssText = `position: absolute; left: ${left}px; top: ${top}px; width: ${width}px; height: ${height}px`;
  return parent.appendChild(element);
}

function createPlacement(isFullscreen: boolean, args: PlayerArgs = {}) {
  const application = { config: new PlayerConfig({ el: 'embedded', ...args }) };
  const api = { application, isFullscreen: () => isFullscreen, getRootNode: () => root } as unknown as PlayerModuleApi;
  const topBar = add(root, 0, 0, 640, 0);
  const element = add(root, 12, 310, 616, 50);
  const controlBar = { element, getControlBarMargin: () => 12, getControlBarWidth: () => 616 } as unknown as ControlBar;
  const placement = new PopupPlacement(api, topBar, controlBar, { width: 640, height: 360 });
  return { placement, topBar, controlBar: element };
}

// The popup is 100 pixels wide and high, its anchor 20. In the first case the anchor starts at 12
// + 600 = 612, so centring gives 572, which is clamped to 12 + 616 - 100 = 528; the top is 360 -
// 50 - 100 = 210. In the fourth, 200 is more than (360 - 20) / 2 = 170, so the popup goes above,
// at 200 - 100 - 12 = 88.
test.each([
  ['beside the end of the control bar', 'controlBar', 600, 0, false, { left: 528, top: 210 }],
  ['in fullscreen', 'controlBar', 0, 0, true, { left: 12, top: 188 }],
  ['below the top bar', 'topBar', 600, 4, false, { left: 528, top: 48 }],
  ['above an anchor in the lower half', 'root', 300, 200, false, { left: 260, top: 88 }],
  ['below one in the upper half', 'root', 0, 100, false, { left: 12, top: 132 }],
] as const)('a popup opens %s', (_, place, x, y, isFullscreen, { left, top }) => {
  const { placement, ...parents } = createPlacement(isFullscreen);
  const anchor = add({ root, ...parents }[place], x, y, 20, 20);
  const popup = add(root, 5, 5, 100, 100);
  placement.positionPopup(popup, anchor);
  expect([popup.style.left, popup.style.top]).toEqual([`${left}px`, `${top}px`]);
});

test('the picture is what the bars leave free', () => {
  const { placement } = createPlacement(false);
  expect(placement.getVideoAreaRect(false)).toEqual({ left: 0, top: 0, width: 640, height: 360 });
  expect(placement.getVideoAreaRect(true)).toEqual({ left: 0, top: 48, width: 640, height: 262 });
  // Without the title only the control bar takes room, and in fullscreen it is 72 pixels high: 360
  // - 72 = 288.
  expect(createPlacement(true, { showinfo: '0' }).placement.getVideoAreaRect(true)).toMatchObject({
    top: 0,
    height: 288,
  });
});
