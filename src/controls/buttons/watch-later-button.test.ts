/*
 * Tests the watch later button with a fake `XMLHttpRequest` that collects requests until a test
 * answers them. This leaves room to click again, or to open another video, between a request and
 * its answer. Each test builds the button itself, because the config and any stored video id must
 * be in place before the constructor runs.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setMessages } from '../../base/page/message-table';
import { getWatchLaterPending, storeWatchLaterPending } from '../../base/storage/player-settings';
import { FakeApplication } from '../../player/app/fake-application';
import { defaultMessages } from '../../player/view/messages';
import { makeFakeHost } from '../fake-host';
import { FakeRequest } from '../fake-request';
import { Tooltip } from '../progress/tooltip';
import { WatchLaterButton } from './watch-later-button';

let application: FakeApplication;
let button: WatchLaterButton;

function makeButton(args = {}): void {
  application = new FakeApplication({ video_id: 'video', ...args });
  // The button compares this id with the requested one to decide whether an answer concerns the
  // video on display.
  application.players.getVideoData().videoId = 'video';
  const host = makeFakeHost(application);
  Object.assign(host, { tooltip: new Tooltip(host) });
  button = new WatchLaterButton(host, document.createElement('div'));
}

beforeEach(() => {
  setMessages(defaultMessages);
  FakeRequest.sent = [];
  vi.stubGlobal('XMLHttpRequest', FakeRequest);
});

afterEach(() => {
  button.dispose();
  application.dispose();
  // Without an argument this clears the stored id. If it stayed, the next embedded button would
  // send a request as soon as it is built.
  storeWatchLaterPending();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

/**
 * Takes the first word of the action from the address: `action_add_to_watch_later_list` gives
 * "add".
 */
const getActions = () => FakeRequest.sent.map(({ url }) => /action_(\w+?)_/.exec(url)?.[1]);

test('a signed-in viewer puts the video on the list and takes it off again', () => {
  makeButton({ authuser: '0', user_display_name: 'Ann' });
  expect(button.element.title).toBe('Watch later as Ann');
  button.element.click();
  // This click comes before the first answer and is dropped, so only one "add" is sent.
  button.element.click();
  expect([getActions(), FakeRequest.sent[0].body]).toEqual([['add'], 'video_ids=video']);
  FakeRequest.sent[0].answer(200, '{}');
  expect(button.element.title).toBe('Added as Ann');
  button.element.click();
  FakeRequest.sent[1].answer(200, '{}');
  expect([getActions(), button.element.title]).toEqual([['add', 'delete'], 'Watch later as Ann']);
});

test.each([
  { status: 200, reply: '{"errors": ["Your list is full."]}', title: 'Your list is full.' },
  { status: 400, reply: '{"error_message": "No such video."}', title: 'No such video.' },
  { status: 500, reply: '', title: 'An error occurred. Please try again later.' },
])('a refusal with status $status is told, and the next click tries again', ({ status, reply, title }) => {
  makeButton({ authuser: '0' });
  button.element.click();
  FakeRequest.sent[0].answer(status, reply);
  expect(button.element.title).toBe(title);
  button.element.click();
  // A failed "add" leaves the video marked as not added, so the second click asks for "add" again,
  // not "delete".
  expect(getActions()).toEqual(['add', 'add']);
});

test('whoever isn’t signed in does that first; the page that comes after it sends the request', () => {
  makeButton({ is_embed: '1' });
  const open = vi.spyOn(window, 'open').mockReturnValue({ moveTo() {} } as unknown as Window);
  button.element.click();
  expect([open.mock.calls[0][0], getActions()]).toEqual([expect.stringContaining('feature=wl_button'), []]);
  // Plays through the reload that follows a sign-in: the old button goes, the id is stored, and a
  // new button is built.
  button.dispose();
  application.dispose();

  storeWatchLaterPending({ videoId: 'video' });
  makeButton({ is_embed: '1' });
  expect([getActions(), getWatchLaterPending()]).toEqual([['add'], null]);
});

test.each([
  { wanted: 'video', title: 'Added as Ann' },
  { wanted: 'another', title: 'Watch later as Ann' },
])('after the sign-in the answer for "$wanted" ends the wait', ({ wanted, title }) => {
  // For "another" the request succeeds too, but the button must not claim that the video on
  // display was added.
  storeWatchLaterPending({ videoId: wanted });
  makeButton({ is_embed: '1', authuser: '0', user_display_name: 'Ann' });
  const isWaiting = () => button.element.querySelector('.zvp-spinner-container') !== null;
  expect(isWaiting()).toBe(true);
  FakeRequest.sent[0].answer(200, '{}');
  expect([isWaiting(), button.element.title]).toEqual([false, title]);
});

test('an answer that comes late says nothing about the next video', () => {
  makeButton({ authuser: '0', user_display_name: 'Ann' });
  button.element.click();
  application.players.getVideoData().videoId = 'next';
  // The reset clears the pending id, so the answer below no longer matches and is ignored.
  application.events.raiseInternalEvent('videoplayerreset', application.players.mainPlayer);
  FakeRequest.sent[0].answer(200, '{}');
  expect(button.element.title).toBe('Watch later as Ann');
});
