/*
 * Drives a DivanixChannel through its life against a scripted server, on a fake clock. Before each
 * test the channel connects and its first request is left unanswered, so the test decides whether
 * to open, refuse or resume the session. Tests then send commands, end requests with chosen
 * statuses and advance the clock, because commands and retries leave on timers. Outcomes are read
 * from the recorded requests, the collected actions and the error codes. A reconnect is recognized
 * by a new request whose MODE is init.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type ChannelMessage, type ChannelParams, DivanixChannel } from './divanix-channel';
import { FakeChannelServer } from './fake-channel-server';

let server: FakeChannelServer;
let channel: DivanixChannel;
let params: ChannelParams;
let messages: string[];
const errors: number[] = [];

beforeEach(() => {
  vi.useFakeTimers();
  // With 0 for every random number, request ids start from 0 and getRetryDelay gives exactly 0,
  // 5000 and 10,000 ms for retries 0, 1 and 2.
  vi.spyOn(Math, 'random').mockReturnValue(0);
  // Stubs XMLHttpRequest, so it has to exist before connect() sends the first request.
  server = new FakeChannelServer();
  params = { device: 'REMOTE_CONTROL', id: 'me', name: 'Desktop', app: 'app', qrxVersion: 3 };
  channel = new DivanixChannel('/bc', params);
  messages = [];
  errors.length = 0;
  channel.subscribe('handlerMessage', ({ action }: ChannelMessage) => {
    if (action === 'broken') throw new Error('A broken message');
    messages.push(action);
  });
  channel.subscribe('handlerError', (code) => errors.push(code));
  channel.connect({ method: 'setPlaylist' }, 1);
});

afterEach(() => {
  // Must run while the fake clock is still installed, since that clock holds the channel's timers.
  channel.dispose();
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

const forwardBodies = () =>
  FakeChannelServer.requests.filter(({ method }) => method === 'POST').map(({ body }) => body);

test('commands go out in order, one request at a time, numbered on from one to the next', () => {
  server.open();
  expect(forwardBodies()).toEqual(['count=0']);
  channel.sendMessage('play');
  channel.sendMessage('seekTo', { newTime: 1.5, left: undefined });
  vi.advanceTimersByTime(0);
  const request = server.last;
  // The connect parameters are dropped once the channel opens, so method is gone, while the id
  // from the S message is now sent along.
  expect([request.get('method'), request.get('gsessionid')]).toEqual([null, 'server-session']);
  // A request is still running, so this command waits for its end. Two commands went before it
  // with ids 0 and 1, hence ofs=2 in the next body.
  channel.sendMessage('say', { text: 'a&b=ü' });
  vi.advanceTimersByTime(0);
  request.writeFrame([1, 1, 0]);
  request.end();
  vi.advanceTimersByTime(0);
  expect(forwardBodies().slice(1)).toEqual([
    'count=2&ofs=0&req0__sc=play&req1__sc=seekTo&req1_newTime=1.5',
    'count=1&ofs=2&req0__sc=say&req0_text=a%26b%3D%C3%BC',
  ]);
});

test('an old server gets messages numbered anew in every request', () => {
  server.last.end(200, '["",""]');
  server.last.end(200, '111112');
  // A null version becomes 6, and up to version 6 the body has no ofs and restarts at req0.
  server.bind('session', null);
  expect(server.backChannel.get('CI')).toBe('1');
  for (const command of ['play', 'pause']) {
    channel.sendMessage(command);
    server.acknowledge();
  }
  expect(forwardBodies().slice(1)).toEqual(['count=1&req0__sc=play', 'count=1&req0__sc=pause']);
});

test('messages are heard as soon as they are whole; a broken one takes no other along', () => {
  server.open();
  const { backChannel } = server;
  const text = JSON.stringify([
    [2, ['broken']],
    [3, ['ü', {}]],
    [4, ['noop']],
  ]);
  backChannel.write(`${text.length}\n${text.slice(0, 20)}`);
  expect(messages).toEqual([]);
  // The trailing 1 is the first digit of the next frame's length, 11, which is completed by the
  // next write.
  backChannel.write(`${text.slice(20)}1`);
  expect(messages).toEqual(['ü']);
  // The spy can come this late because the handler's error is reported only when the timers run.
  const report = vi.spyOn(window, 'reportError').mockImplementation(() => {});
  vi.advanceTimersByTime(0);
  expect(report).toHaveBeenCalledOnce();
  backChannel.write('1\n[[5,["x"]]]');
  backChannel.end();
  vi.advanceTimersByTime(0);
  expect(messages).toEqual(['ü', 'x']);
  expect([server.backChannel === backChannel, server.backChannel.get('AID')]).toEqual([false, '5']);
});

test.each([
  ['a lost connection is tried again three times', 0, '', [2], 4],
  ['a session that the server does not know', 400, '<b>Unknown SID</b>', [6], 1],
  ['a refusal', 503, '', [2], 1],
  ['an answer of something else', 200, '<html>', [10], 4],
])('%s, and then opened anew', (_case, status, text, codes, count) => {
  server.open();
  for (let i = 0; i < count; i++) {
    expect(errors).toEqual([]);
    // The steps of 0, 5000, 10,000 and 15,000 ms are long enough for each retry delay to pass.
    vi.advanceTimersByTime(5000 * i);
    server.backChannel.end(status, text);
  }
  expect(errors).toEqual(codes);
  channel.sendMessage('play');
  vi.advanceTimersByTime(5000);
  expect(server.last.get('MODE')).toBe('init');
  // The channel writes the old session into the record it was given. The id is 1 because the
  // opening reply ended with message 1.
  expect(params).toMatchObject({ OSID: 'session', OAID: '1' });
  server.open('next');
  vi.advanceTimersByTime(0);
  expect(forwardBodies().pop()).toBe('count=1&ofs=0&req0__sc=play');
});

test('the network or the page that comes back ends every wait', () => {
  server.open();
  // The first retry has no delay, so advancing by 0 sends it. The second waits 5000 ms, so after 1
  // ms it is still pending when the page comes back.
  for (const delay of [0, 1]) {
    server.backChannel.end(0);
    vi.advanceTimersByTime(delay);
  }
  const waiting = server.backChannel;
  window.dispatchEvent(new Event('pageshow'));
  expect(server.backChannel).not.toBe(waiting);
  server.backChannel.end(503);
  window.dispatchEvent(new Event('online'));
  expect(server.last.get('MODE')).toBe('init');
});

test('a refused test is none, whatever the refusal says', () => {
  server.last.end(503, '["",""]');
  expect([errors, FakeChannelServer.requests.length]).toEqual([[2], 1]);
});

test('waits longer after each attempt that fails, and not at all when the viewer has to sign in', () => {
  for (const delay of [5000, 10_000, 20_000]) {
    server.last.end(500);
    const { last } = server;
    vi.advanceTimersByTime(delay - 1);
    expect(server.last).toBe(last);
    vi.advanceTimersByTime(1);
    expect(server.last).not.toBe(last);
  }
  server.last.end(401);
  expect(channel.reconnectTimer.isActive()).toBe(false);
});

test('a channel that has worked is opened again after one refusal', () => {
  server.open();
  // Only a message other than S and gracefulReconnect marks the channel as having worked. The 401
  // clears that mark, and the next session gets no such message, so its refusal is final.
  server.tell('a');
  server.backChannel.end(401);
  vi.advanceTimersByTime(5000);
  expect(server.last.get('MODE')).toBe('init');
  server.open('next');
  server.backChannel.end(401);
  expect(channel.reconnectTimer.isActive()).toBe(false);
});

test('the channel of an earlier page is opened again after one refusal, too', () => {
  const resumed = new DivanixChannel('/bc', params);
  // A session passed with reason 0 counts as having worked, which allows one reconnect after a
  // 401.
  resumed.connect(undefined, 0, { firstTestResults: [''], secondTestResults: false, sessionId: 'old', arrayId: 3 });
  server.last.end(401);
  expect(resumed.reconnectTimer.isActive()).toBe(true);
  resumed.reconnectTimer.fireIfActive();
  server.last.end(401);
  expect(resumed.reconnectTimer.isActive()).toBe(false);
  resumed.dispose();
});

test('of the commands that were lost with their channel, those that still matter are sent again', () => {
  server.open();
  // Both commands travel in the request that fails, so both may be lost. Just setPlaylist is on
  // the list of commands to repeat; a late pause is dropped.
  for (const command of ['setPlaylist', 'pause']) channel.sendMessage(command);
  vi.advanceTimersByTime(0);
  server.last.end(503);
  vi.advanceTimersByTime(5000);
  server.open('next');
  vi.advanceTimersByTime(0);
  expect(forwardBodies().pop()).toBe('count=1&ofs=0&req0__sc=setPlaylist');
});

test('the server asks for a new channel: what was not sent comes before what follows', () => {
  server.open();
  channel.sendMessage('first');
  // The reconnect timer starts before the old channel terminates, so the unsent first command is
  // put in the queue instead of being dropped. The second joins while the timer runs, the third
  // while the new channel is being tested.
  server.tell('gracefulReconnect');
  channel.sendMessage('second');
  vi.advanceTimersByTime(5000);
  channel.sendMessage('third');
  server.open('next');
  vi.advanceTimersByTime(0);
  expect(forwardBodies().pop()).toBe('count=3&ofs=0&req0__sc=first&req1__sc=second&req2__sc=third');
});

test.each([
  ['the server has written what does not arrive', [1, 9, 500], 6000, true],
  ['much is still to come', [1, 9, 40_000], 6000, false],
  ['the server has nothing to write on', [0, 1, 0], 0, true],
])('replaces the back channel when it is dead: %s', (_case, reply, delay, isReplaced) => {
  server.open();
  const { backChannel } = server;
  // Makes the back channel 4000 ms older than the command's request, whose start time is passed on
  // when the server reports no back channel.
  vi.advanceTimersByTime(4000);
  channel.sendMessage('play');
  vi.advanceTimersByTime(0);
  server.last.writeFrame(reply);
  vi.advanceTimersByTime(delay + 1);
  expect([backChannel.isAborted, server.backChannel !== backChannel]).toEqual([isReplaced, isReplaced]);
});
