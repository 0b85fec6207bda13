/*
 * Checks how frame channels and the router treat messages, by dispatching hand-made message events
 * on the test's own window. A mock stands for the other frame and records what is posted to it.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { SdkFrameChannel, type SdkFrameMessageEvent } from './frame-channel';
import { SdkFrameMessageRouter, type SdkFrameRoutedEvent } from './frame-message-router';

const disposables: { dispose(): void }[] = [];
const keep = <T extends { dispose(): void }>(item: T): T => {
  disposables.push(item);
  return item;
};
// The channels all listen on the same window, so one left over would also hear the next test's
// messages.
afterEach(() => {
  for (const item of disposables.splice(0)) item.dispose();
});

const other = { postMessage: vi.fn() } as unknown as Window;

/**
 * Objects get the prefix and are serialized, while strings go out unchanged so that malformed text
 * can be tried. The mock is no real window, so `source` is defined on the finished event.
 */
function receive(message: object | string, source: Window = other): void {
  const data = typeof message === 'string' ? message : `vak://${JSON.stringify(message)}`;
  const event = new MessageEvent('message', { data, origin: 'https://a.example' });
  Object.defineProperty(event, 'source', { value: source });
  window.dispatchEvent(event);
}

test('the first window that speaks in the session is heard, and gets what has waited', () => {
  const channel = keep(new SdkFrameChannel('ads', 's'));
  const heard: unknown[] = [];
  channel.listen('mouse', ({ data, messageType }: SdkFrameMessageEvent) => heard.push([messageType, data]));
  channel.send('mouse', 'first', { x: 1 });
  channel.send('mouse', 'second');
  const message = { name: 'mouse', type: 'down', sid: 's', channel: 'ads' };
  // `JSON.stringify` leaves out undefined values, so the second case is a message without any
  // session id.
  for (const wrong of [{ sid: 'other' }, { sid: undefined }, { channel: 'other' }]) receive({ ...message, ...wrong });
  for (const text of ['vak://{', ' vak://{}', 'vak://null']) receive(text);
  // Rejected messages must not select their sender as the partner, since that would release the
  // queue.
  expect(other.postMessage).not.toHaveBeenCalled();
  receive(message);
  // Session and channel are right here, but the partner is already fixed, so another window is
  // ignored.
  receive({ ...message, type: 'foreign' }, window);
  expect(heard).toEqual([['down', {}]]);
  expect(vi.mocked(other.postMessage).mock.calls).toEqual([
    ['vak://{"name":"mouse","type":"first","data":{"x":1},"sid":"s","channel":"ads"}', '*'],
    ['vak://{"name":"mouse","type":"second","sid":"s","channel":"ads"}', '*'],
  ]);
});

// The second message from "a" arrives through the channel that the first one opened, so this would
// reveal double delivery.
test('a router opens one channel for each name, and tells each message once', () => {
  const router = keep(new SdkFrameMessageRouter('mouse', true));
  const heard: unknown[] = [];
  router.listen('mouse', ({ channelName, messageType }: SdkFrameRoutedEvent) => heard.push([channelName, messageType]));
  for (const [channel, type] of [
    ['a', '1'],
    ['a', '2'],
    ['b', '3'],
  ])
    receive({ name: 'mouse', type, sid: 's', channel });
  expect(heard).toEqual([
    ['a', '1'],
    ['a', '2'],
    ['b', '3'],
  ]);
});
