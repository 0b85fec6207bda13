/*
 * Drives the context menu with real `contextmenu` events in a page and reads back its rows, its
 * position or the text it offers for copying. Before each test, a new menu is handed to the fake
 * application and the player's root becomes the body's only child. The menu itself joins the body
 * when it first opens. Positions and visible rows are measured, so the style sheets are imported
 * and the root has to be in the document.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setMessages } from '../../base/page/message-table';
import { FakeApplication } from '../../player/app/fake-application';
import { defaultMessages } from '../../player/view/messages';
import '../controls.css';
import { bringMenus, makeFakeHost } from '../fake-host';
import { ContextMenu } from './context-menu';
import './menus.css';

let application: FakeApplication;
let host: ReturnType<typeof makeFakeHost>;
let menu: ContextMenu;
let root: HTMLElement;

beforeEach(() => {
  setMessages(defaultMessages);
  application = new FakeApplication({ video_id: 'zvSampleAll' });
  Object.assign(application.players.getVideoData(), { videoId: 'zvSampleAll' });
  host = makeFakeHost(application);
  menu = new ContextMenu(host);
  bringMenus(application, { contextMenu: menu });
  root = application.rootView.element;
  document.body.replaceChildren(root);
});

afterEach(() => {
  vi.restoreAllMocks();
  menu.dispose();
  application.dispose();
});

/** Returns whether the browser's own menu opens. */
function rightClick(target: Element = root, place: MouseEventInit = {}): boolean {
  // `dispatchEvent` returns false once a handler has prevented the default. Without `cancelable`,
  // preventing would have no effect and the result would be true every time.
  return target.dispatchEvent(
    new MouseEvent('contextmenu', { bubbles: true, cancelable: true, composed: true, button: 2, ...place }),
  );
}

/**
 * `offsetParent` is null for a row that isn't rendered, so hidden rows drop out and the indexes
 * below count visible rows.
 */
const getRows = () =>
  Array.from(menu.element.querySelectorAll<HTMLElement>('.zvp-menuitem')).filter((row) => row.offsetParent);
const getLabels = () => getRows().map((row) => row.textContent);

test('the first right click brings this menu, the second the browser’s', () => {
  root.innerHTML = '<a href="#x"><b></b></a>';
  // The target lies inside a link, where the browser's menu is wanted, so this menu stays away.
  expect([rightClick(root.querySelector('b')!), menu.visible]).toEqual([true, false]);
  expect([rightClick(), menu.isPopupShown()]).toEqual([false, true]);
  expect([rightClick(menu.element), menu.isPopupShown()]).toEqual([true, true]);
  expect([rightClick(), menu.isPopupShown()]).toEqual([true, false]);
  menu.dispose();
  // The open menu was a second child of the body. Disposing must take it out and leave the root
  // alone.
  expect(document.body.children).toHaveLength(1);
});

test('the menu stays in the window, also in a page whose body lies elsewhere', () => {
  // The transform makes the body the origin of positioned descendants, so `left: 0` no longer
  // means the window's edge.
  document.body.style.cssText = 'position: relative; margin: 30px; transform: translateX(10px)';
  const { clientWidth, clientHeight } = document.documentElement;
  rightClick(root, { clientX: 20, clientY: 40 });
  const { left, top } = menu.element.getBoundingClientRect();
  menu.close();
  rightClick(root, { clientX: clientWidth - 5, clientY: clientHeight - 5 });
  const { right, bottom } = menu.element.getBoundingClientRect();
  // Reset before the check, so that a failure doesn't leave the shifted body to later tests.
  document.body.style.cssText = '';
  // The menu opens one pixel beyond the pointer, so 20 and 40 become 21 and 41. Near the far
  // corner it is pushed back until its edges meet the window's.
  expect([left, top, right, bottom]).toEqual([21, 41, clientWidth, clientHeight]);
});

test('it offers what the video allows, and the loop as it is', () => {
  const videoData = application.players.getVideoData();
  application.players.mainPlayer.setLoop(true);
  rightClick();
  expect(getLabels()).toEqual([
    'Copy video URL',
    'Copy video URL at current time',
    'Copy embed code',
    'Loop',
    'Troubleshoot playback issue',
    'Copy debug info',
    'Stats for nerds',
  ]);
  expect(getRows()[3].getAttribute('aria-checked')).toBe('true');
  getRows()[3].click();
  expect([application.players.mainPlayer.loop, menu.isPopupShown()]).toEqual([false, false]);
  // A live video loses the row with the current time, and a ban on embedding the row with the
  // embed code, so the loop moves up from fourth to second.
  Object.assign(videoData, { isLivePlayback: true, allowEmbed: false });
  menu.close();
  rightClick();
  expect(getLabels().slice(0, 2)).toEqual(['Copy video URL', 'Loop']);
});

test('a text that the browser won’t copy is shown and selected, from then on at once', () => {
  const copy = vi.spyOn(document, 'execCommand').mockReturnValue(true);
  rightClick();
  getRows()[0].click();
  const url = host.api.getVideoUrl(true, true);
  expect([menu.element.querySelector('textarea')!.value, menu.isPopupShown()]).toEqual([url, false]);
  expect(host.bezel.flashBezel).toHaveBeenCalledOnce();

  menu.close();
  copy.mockImplementation(() => {
    throw new Error('refused');
  });
  for (let i = 0; i < 2; i++) {
    rightClick();
    getRows()[0].click();
    expect([String(getSelection()), menu.isPopupShown()]).toEqual([url, true]);
    menu.close();
  }
  rightClick();
  // Two calls in all: the successful copy and the first refusal. The second round of the loop
  // shows the text without trying to copy.
  expect([getLabels()[0], copy.mock.calls.length]).toEqual(['Get video URL', 2]);
  expect(host.bezel.flashBezel).toHaveBeenCalledOnce();
});
