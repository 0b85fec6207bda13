/*
 * Runs the playlist button and the playlist menu together on a fake player with a list of 200
 * videos. The tests change the list or raise player events, then compare what both show: the
 * position, the marked row, the focus and the links. They rely on real layout, because the menu
 * fills its rows according to scroll position and height.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setMessages } from '../../base/page/message-table';
import { PlayerTypes } from '../../base/values/player-numbers';
import { FakeApplication } from '../../player/app/fake-application';
import { defaultMessages } from '../../player/view/messages';
import '../controls.css';
import { bringMenus, makeFakeHost } from '../fake-host';
import { Tooltip } from '../progress/tooltip';
import { PlaylistButton } from './playlist-button';
import { PlaylistMenu } from './playlist-menu';
import './menus.css';
import './playlist.css';

let application: FakeApplication;
let host: ReturnType<typeof makeFakeHost>;
let menu: PlaylistMenu;
let button: PlaylistButton;

beforeEach(() => {
  // Must come first, because the menu and the button read their labels while they are constructed.
  setMessages(defaultMessages);
  application = new FakeApplication();
  host = makeFakeHost(application);
  // The tooltip is built from the host, so it can be added only once the host exists.
  Object.assign(host, { tooltip: new Tooltip(host) });
  menu = new PlaylistMenu(host);
  bringMenus(application, { playlist: menu });
  button = new PlaylistButton(host);
  const root = application.rootView.element;
  root.className = 'html5-video-player';
  // The fixed size limits how many rows are in view, and so how many get filled.
  root.style.cssText = 'position: relative; width: 640px; height: 360px';
  root.append(button.element, menu.element);
  document.body.replaceChildren(root);
  // The braces look like a template placeholder. The titles must still appear unchanged.
  const video = Array.from({ length: 200 }, (_, i) => ({ video_id: `v${i}`, title: `{{Video ${i}}}` }));
  // The author's name looks like a variable of the subtitle's message and must stay plain text,
  // too.
  openPlaylist({ list: 'PLsample', playlist_title: 'Clocks', author: '$PLAYLIST_LENGTH', index: 2, video });
});

afterEach(() => {
  button.dispose();
  menu.dispose();
  application.dispose();
});

/**
 * The button and the menu pick up the new list on this event. Without `vars`, the player is left
 * with no playlist.
 */
function openPlaylist(vars?: Record<string, unknown>): void {
  application.playlists.replacePlaylist(vars);
  application.events.raiseApiEvent('onPlaylistUpdate');
}

/**
 * Queries the rows anew on each call, because a shuffle replaces their elements.
 */
const getRows = () => [...menu.element.querySelectorAll<HTMLElement>('[role=menuitemradio]')];
const getCurrent = () => getRows().filter((row) => row.getAttribute('aria-checked') === 'true');
const getSubtitle = () => menu.element.querySelector('.zvp-playlist-menu-subtitle')!.textContent;

test('only rows near the view are filled, and a shuffle under the open menu keeps video and focus', async () => {
  button.focus();
  button.element.click();
  // An unfilled row has no child nodes. Filled are the rows within about one view's height of the
  // visible part, plus the first and last.
  expect(getRows().filter((row) => row.firstChild).length).toBeLessThan(20);
  expect(getCurrent().map((row) => row.getAttribute('aria-label'))).toEqual(['{{Video 2}}']);
  expect(document.activeElement).toBe(getCurrent()[0]);

  // Makes the shuffle give the same order in each run.
  vi.spyOn(Math, 'random').mockReturnValue(0);
  application.playlists.playlist!.setShuffle(true);
  // Read after the shuffle, since the current video may have moved to another place.
  const { index } = application.playlists.playlist!;
  expect([getRows().indexOf(getCurrent()[0]), getRows().length]).toEqual([index, 200]);
  expect(document.activeElement!.getAttribute('aria-label')).toBe('{{Video 2}}');
  expect(getSubtitle()).toContain(`$PLAYLIST_LENGTH\u2069 • ${index + 1}/200`);

  // Focuses the last row, as the "End" key does.
  getRows()[199].focus();
  expect(document.activeElement).toBe(getRows()[199]);
  // Focusing the last row scrolls the list, and the scroll event that fills its neighbours comes
  // later. Row 195 then begins with its number, 196.
  await expect.poll(() => getRows()[195].textContent).toMatch(/^196/);
});

test('a click on a row plays it; the browser opens it when asked for a new tab', () => {
  const play = vi.spyOn(host.api, 'playVideoAt').mockImplementation(() => {});
  const pause = vi.spyOn(host.api, 'pauseVideo').mockImplementation(() => {});
  menu.showAnchored(null);
  const click = (init: MouseEventInit) => {
    const event = new MouseEvent('click', { cancelable: true, ...init });
    // This row is close to the current one, index 2, so it is filled. Rows get their click
    // listener only then.
    getRows()[4].dispatchEvent(event);
    const isLeftToBrowser = !event.defaultPrevented;
    return isLeftToBrowser;
  };
  expect([click({}), play.mock.calls, pause.mock.calls.length]).toEqual([false, [[4]], 0]);
  // With Ctrl, the link is left to the browser and the player pauses. The play count stays at 1
  // from the plain click.
  expect([click({ ctrlKey: true }), play.mock.calls.length, pause.mock.calls.length]).toEqual([true, 1, 1]);
  expect(getRows()[4].getAttribute('href')).toMatch(/\/watch\?list=PLsample&v=v4$/);
});

test('the button tells the place, and leaves for an ad; a list that goes takes the menu with it', () => {
  expect([button.element.textContent, button.element.title]).toEqual(['3/200', 'Playlist: Clocks']);
  menu.showAnchored(null);
  application.playlists.playlist!.setPlaylistIndex(7);
  // Both read the new index on this event: 7 becomes 8/200.
  application.raise('videodatachange');
  // The subtitle starts with the author, so only its last five characters are compared.
  expect([button.element.textContent, getSubtitle()!.slice(-5)]).toEqual(['8/200', '8/200']);

  const presenting = vi.spyOn(application.players, 'computePresentingPlayerType').mockReturnValue(PlayerTypes.Ad);
  application.raise('presentingplayerstatechange');
  expect(button.visible).toBe(false);
  presenting.mockRestore();
  application.raise('presentingplayerstatechange');
  expect(button.visible).toBe(true);
  // This list has no videos yet. With a length of 0, the button and the menu stay but show no
  // position.
  openPlaylist({ list: 'PLslow', fetch: 0 });
  expect([button.element.textContent, getSubtitle()]).toEqual(['', '']);
  // With no playlist at all, the button hides and the menu closes itself.
  openPlaylist();
  expect([button.visible, menu.isPopupShown()]).toEqual([false, false]);
});
