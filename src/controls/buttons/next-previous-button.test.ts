/*
 * Tests the "next" and "previous" buttons together on a fake player: where they lead, when they
 * are shown, and which player command a click sends. The player's commands are replaced by empty
 * mocks, and the playback time comes from a variable that the tests set. State is changed first
 * and the matching event raised after it, because the buttons read the player again only when an
 * event tells them to.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setMessages } from '../../base/page/message-table';
import { FakeApplication } from '../../player/app/fake-application';
import { defaultMessages } from '../../player/view/messages';
import { makeFakeHost } from '../fake-host';
import { KeyCode } from '../keyboard/key-codes';
import { Tooltip } from '../progress/tooltip';
import { NextPreviousButton } from './next-previous-button';

let application: FakeApplication;
let host: ReturnType<typeof makeFakeHost>;
let next: NextPreviousButton;
let previous: NextPreviousButton;
/**
 * Playback time in seconds. The mock reads it at each call, so a test only has to assign it.
 */
let time: number;

beforeEach(() => {
  // Must come before the buttons are built, since their constructors already look up the titles.
  setMessages(defaultMessages);
  application = new FakeApplication({ video_id: 'first', autonav: '0', el: 'embedded', is_embed: '1' });
  host = makeFakeHost(application);
  // The tooltip needs the host itself, so it can be added only after the host exists.
  Object.assign(host, { tooltip: new Tooltip(host) });
  for (const name of ['nextVideo', 'previousVideo', 'seekTo', 'pauseVideo'] as const) {
    vi.spyOn(host.api, name).mockImplementation(() => {});
  }
  time = 0;
  vi.spyOn(host.api, 'getCurrentTime').mockImplementation(() => time);
  next = new NextPreviousButton(host, true);
  previous = new NextPreviousButton(host, false);
  document.body.replaceChildren(next.element, previous.element);
});

afterEach(() => {
  next.dispose();
  previous.dispose();
  application.dispose();
});

/**
 * Gives the videos lengths of 0, 70 and 140 seconds, which the buttons show as "1:10" for the
 * second and "2:20" for the third. The titles have double braces to check that a title which looks
 * like a template placeholder is shown as it stands.
 */
function openPlaylist(): void {
  const video = ['first', 'second', 'third'].map((id, i) => ({
    video_id: id,
    title: `{{${id}}}`,
    length_seconds: i * 70,
  }));
  application.playlists.replacePlaylist({ list: 'PLsample', video });
  application.events.raiseApiEvent('onPlaylistUpdate');
}

/**
 * Keeps only the query of the link. Without an `href` that entry is undefined, while the other
 * missing attributes are null.
 */
const read = ({ element }: NextPreviousButton) => [
  element.title,
  element.getAttribute('href')?.replace(/^.*\?/, ''),
  element.getAttribute('data-tooltip-text'),
  element.getAttribute('data-duration'),
];

test('a playlist goes round, and tells where each button leads', () => {
  expect([next.visible, previous.visible]).toEqual([false, false]);
  openPlaylist();
  expect([next.visible, previous.visible]).toEqual([true, true]);
  expect(read(next)).toEqual(['Next', 'list=PLsample&v=second', '{{second}}', '1:10']);
  expect(read(previous)).toEqual(['Previous', 'list=PLsample&v=third', '{{third}}', '2:20']);
  // 399 is one pixel below the minimum width of "previous"; "next" has no minimum. The playlist
  // event after it checks that a refresh doesn't bring the narrow player's hidden button back.
  application.events.raiseInternalEvent('appresize', { width: 399, height: 225 });
  application.events.raiseApiEvent('onPlaylistUpdate');
  expect([next.visible, previous.visible]).toEqual([true, false]);
  application.events.raiseInternalEvent('appresize', { width: 400, height: 225 });
  expect([next.visible, previous.visible]).toEqual([true, true]);
});

test('as long as the list is on its way, the button tells no video, and shows that it was pressed', () => {
  application.playlists.replacePlaylist({ list: 'PLsample', fetch: 0, video_id: 'first' });
  application.events.raiseApiEvent('onPlaylistUpdate');
  // The click comes before the list has loaded, so it marks the button as busy. The refresh after
  // `openPlaylist` takes the mark away.
  next.element.click();
  expect([...read(next), next.element.ariaBusy]).toEqual(['Next', undefined, null, null, 'true']);
  openPlaylist();
  expect(next.element.ariaBusy).toBeNull();
});

test('after some seconds "previous" starts the video anew', () => {
  openPlaylist();
  // Exactly the limit: at 3 seconds "previous" restarts the video, at 2.9 it goes back to the
  // previous one.
  time = 3;
  // The button works out whether it restarts on this event, not at the click, so the new time
  // counts only after it.
  application.events.raiseInternalEvent('progresssync');
  expect(read(previous)).toEqual(['Replay', undefined, null, null]);
  previous.element.click();
  expect(host.api.seekTo).toHaveBeenLastCalledWith(0);
  // While it restarts the video the button has no `href`, so it has to turn Enter into a click
  // itself. That makes the second `seekTo`.
  previous.element.dispatchEvent(new KeyboardEvent('keydown', { keyCode: KeyCode.Enter } as KeyboardEventInit));
  expect(host.api.seekTo).toHaveBeenCalledTimes(2);
  time = 2.9;
  application.events.raiseInternalEvent('progresssync');
  previous.element.click();
  expect(host.api.previousVideo).toHaveBeenCalledTimes(1);
});

test('a click moves on, unless it opens the link beside the page', () => {
  openPlaylist();
  next.element.click();
  expect(host.api.nextVideo).toHaveBeenCalledTimes(1);
  const click = new MouseEvent('click', { ctrlKey: true, cancelable: true });
  // Cancels the default action, so that the test page doesn't try to follow the link.
  next.element.addEventListener('click', (event) => event.preventDefault(), { once: true });
  next.element.dispatchEvent(click);
  expect(host.api.nextVideo).toHaveBeenCalledTimes(1);
  expect(host.api.pauseVideo).toHaveBeenCalledTimes(1);
});

test('after the last video comes the first one, as the button tells', () => {
  openPlaylist();
  // Brings back the real command, because this test is about where the playlist ends up and not
  // about the call.
  vi.mocked(host.api.nextVideo).mockRestore();
  const playlist = application.playlists.playlist!;
  // The last of three videos, as indexes start at 0. Moving on from it must lead to index 0.
  playlist.setPlaylistIndex(2);
  next.element.click();
  expect(playlist.index).toBe(0);
});

test('the queue of a second screen gives the buttons their names, too', () => {
  // There is no playlist here, so only the answers of this module can make the buttons visible.
  Object.assign(application.modules.slots, { remote: { hasNext: () => true, hasPrevious: () => true } });
  application.events.raiseInternalEvent('qrxpreviousnextchange');
  expect([next.visible, previous.visible]).toEqual([true, true]);
  expect([next.element.title, previous.element.title]).toEqual(['Next', 'Previous']);
});
