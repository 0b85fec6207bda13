/*
 * Plays the part of the other frame: messages with a fake source are dispatched on the window, and
 * the replies are read from that source's `postMessage` mock. The tests cover who is accepted as
 * the peer, what is kept until the channel opens, and what happens to listeners when the media
 * element changes.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { adsSdkSession } from '../core/session';
import { RemoteVideoProxy } from './remote-video-proxy';

let proxy: RemoteVideoProxy;
let element: HTMLVideoElement;
const makePeer = () => ({ top: window.top, postMessage: vi.fn() }) as unknown as Window;

beforeEach(() => {
  element = document.createElement('video');
  proxy = new RemoteVideoProxy(element);
});
afterEach(() => proxy.dispose());

function receive(source: Window, message: object, origin = 'https://a.example'): void {
  // The message is spread last, so a test can override the id or the channel.
  const data = JSON.stringify({ id: adsSdkSession.remoteVideoElement, channel: 'remoteplayer', ...message });
  const event = new MessageEvent('message', { data, origin });
  Object.defineProperty(event, 'source', { value: source });
  window.dispatchEvent(event);
}

const command = (func: string, ...args: unknown[]) => ({ event: 'command', func, args });
const getSent = (peer: Window) =>
  vi.mocked(peer.postMessage).mock.calls.map(([text, origin]) => {
    const { args, event } = JSON.parse(text);
    return [event, args?.[0], origin];
  });

test('only the frame that has opened the channel is heard, and gets what has waited', () => {
  const [peer, other] = [makePeer(), makePeer()];
  // A command is accepted even before "syn", as long as the sender belongs to the same page and
  // knows the id.
  receive(peer, command('listen', 'volumechange'));
  for (let i = 0; i < 101; i++) element.dispatchEvent(new Event('volumechange'));
  // Neither sender may become the peer: the first has a wrong id, as real ids start at 1, and the
  // second has another top window.
  receive(other, { event: 'syn', id: 0 });
  receive({ ...other, top: other } as Window, { event: 'syn' });
  receive(peer, { event: 'syn' });
  const sent = getSent(peer);
  // Of the 101 events, 100 fit into the queue. They are sent on connecting, followed by the "ack",
  // which makes 101 messages.
  expect(sent).toHaveLength(101);
  expect(sent[0]).toEqual(['command', 'volumechange', 'https://a.example']);
  expect(sent[100][0]).toBe('ack');

  receive(other, command('setVolume', 0.1));
  receive(peer, command('setVolume', 0.2), 'https://b.example');
  // `toString` is inherited by the command table, not its own property, so it isn't called.
  receive(peer, command('toString'));
  receive(peer, command('setVolume', 0.5));
  expect(element.volume).toBe(0.5);
  expect(other.postMessage).not.toHaveBeenCalled();
});

test('what the other frame listens to goes on with another element', () => {
  const peer = makePeer();
  receive(peer, { event: 'syn' }, 'null');
  receive(peer, command('listen', 'seeked'), 'null');
  proxy.setElement(document.createElement('video'));
  element.dispatchEvent(new Event('seeked'));
  // The replaced element is no longer heard, so only the "ack" was sent. The origin "null" can't
  // be a target, so the target stays "*".
  expect(getSent(peer)).toEqual([['ack', undefined, '*']]);
});
