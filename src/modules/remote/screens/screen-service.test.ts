/*
 * Tests the screen service from outside, with the real server API on top of fake requests and a
 * fake clock. Screens are put into storage before a service is made; the tests then answer its
 * requests by path and move the clock to trigger reloads, checks and retries. Results are read
 * from the service, from storage, from the recorded events or from callbacks. The service and the
 * event list are shared variables that each test fills anew through the same helper.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { getStoredText, getStoredValue, setStoredValue } from '../../../base/storage/stored-values';
import { FakeRequest } from '../../../controls/fake-request';
import { PairingServerApi } from './pairing-server-api';
import { RemoteScreen } from './remote-screen';
import { ScreenService } from './screen-service';

const toRecord = (id: string) => ({ name: id, screenId: id, divanixToken: `t-${id}`, dialId: '' });
let service: ScreenService;
let events: string[];

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('XMLHttpRequest', FakeRequest);
  // The list belongs to the class, so requests of an earlier test would otherwise be counted and
  // answered in the next one.
  FakeRequest.sent = [];
  localStorage.clear();
  sessionStorage.clear();
});

afterEach(() => {
  // Comes before the return to real timers, because the service's timers were started on the fake
  // clock.
  service.dispose();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

function makeService(...ids: string[]): void {
  // Has to come before the constructor, which already reads the stored screens. The events are
  // collected only from after it, so loading leaves none in the list.
  setStoredValue('zv-remote-local-screens', ids.map(toRecord), 1000);
  service = new ScreenService(new PairingServerApi('pair.example:8443'));
  events = [];
  for (const event of ['screenChange', 'onlineScreenChange'] as const)
    service.subscribe(event, () => events.push(event));
}

const ids = (screens: RemoteScreen[]) => screens.map(({ id }) => id).join();
const storedIds = () =>
  getStoredValue<{ screenId: string }[]>('zv-remote-local-screens')!.map(({ screenId }) => screenId);

function answer(path: string, reply: unknown, status = 200): void {
  // Takes the latest request for the path, since token and availability requests may be open side
  // by side. Matching the end of the URL keeps "get_screen" apart from "get_screen_availability".
  const request = FakeRequest.sent.filter(({ url }) => url.endsWith(path)).pop()!;
  expect(request.url).toBe(`https://pair.example:8443/api/divanix/pairing/${path}`);
  request.answer(status, JSON.stringify(reply));
}

const answerStatus = (status: Record<string, string>) =>
  answer('get_screen_availability', {
    screens: Object.keys(status).map((id) => ({ divanixToken: `t-${id}`, status: status[id] })),
  });

test('without a paired screen no request goes out', () => {
  // A record without an id is damaged and doesn't count.
  makeService('');
  service.start();
  // A minute spans several rounds of the 10-second timers, so a request sent by a later round
  // would show up, too.
  vi.advanceTimersByTime(60_000);
  expect(FakeRequest.sent).toEqual([]);
});

test('tells which paired screens are on, and asks again when they changed meanwhile', () => {
  makeService('a', 'b');
  service.start();
  answerStatus({ a: 'online', b: 'online' });
  expect([ids(service.getOnlineScreens()), getStoredText('zv-remote-online-screen-ids')]).toEqual(['a,b', 'a,b']);
  // Lets the next check go out with the tokens of a and b. It is still open when c is added.
  vi.advanceTimersByTime(10_000);
  events.length = 0;
  service.add(new RemoteScreen(toRecord('c')));
  // Answers the request for a and b. As the tokens are now those of a, b and c, this answer is
  // dropped and a new request goes out; a is missing from the answer to that one and so counts as
  // offline.
  answerStatus({ a: 'online' });
  answerStatus({ b: 'online', c: 'offline' });
  expect([ids(service.getOnlineScreens()), events]).toEqual(['b', ['screenChange', 'onlineScreenChange']]);
});

test('keeps the five latest, follows other pages, and has their tokens renewed daily', () => {
  // Six records are stored, but loading takes the last five, so "old" is dropped.
  makeService('old', 'a', 'b', 'c', 'd', 'e');
  service.start();
  expect(ids(service.getScreens())).toBe('a,b,c,d,e');
  answer('get_divanix_token_batch', { screens: [{ screenId: 'b', divanixToken: 'new' }] });
  expect(service.get('b')?.token).toBe('new');
  service.add(new RemoteScreen(toRecord('f')));
  // The sixth screen pushes out the first one, a, when the list is saved.
  expect(storedIds()).toEqual(['b', 'c', 'd', 'e', 'f']);
  // Stands for a change by another page. The service notices it when its reload timer fires after
  // 10 seconds.
  setStoredValue('zv-remote-local-screens', [toRecord('x')], 1000);
  vi.advanceTimersByTime(10_000);
  expect(ids(service.getScreens())).toBe('x');
});

test('a paired screen that is found in the network, too, is listed once and stays paired', () => {
  makeService('a');
  const found = new RemoteScreen({ name: 'Found', id: 'a', uuid: 'dial-a' });
  // The found screen has the id of the paired one, so the listed object is returned instead of a
  // second entry.
  expect(service.registerAutomaticScreen(found)).toBe(service.get('a'));
  service.registerAutomaticScreen(new RemoteScreen({ id: 'b', uuid: 'dial-b' }));
  expect([ids(service.getScreens()), ids(service.getScreens(true))]).toEqual(['a,b', 'a']);
  service.updateName(service.get('a')!, 'Renamed');
  service.dispose();
  service = new ScreenService(new PairingServerApi());
  // Stored records with a receiver's id are skipped on loading, so the new service must know from
  // elsewhere that "dial-a" belongs to the paired screen.
  expect(service.get('dial-a')?.name).toBe('Renamed');
});

test('finds the screen of a known receiver, if it is on', () => {
  setStoredValue('zv-remote-device-id-map', { 'dial-a': 'a' }, 1000);
  makeService();
  const onDone = vi.fn();
  // The same mock serves as failure callback, so that an error would become the last call and fail
  // the expectation.
  service.getAutomaticScreenByIds('dial-a', null, 'TV', onDone, onDone);
  answer('get_divanix_token_batch', { screens: [{ screenId: 'a', divanixToken: 't-a' }] });
  answerStatus({ a: 'online' });
  expect(onDone).toHaveBeenLastCalledWith(expect.objectContaining({ name: 'TV', token: 't-a', uuid: 'dial-a' }));
  service.getAutomaticScreenByIds('dial-a', null, 'TV', onDone, onDone);
  // This time an availability answer is enough, without one for the token. A known receiver that
  // is off gives null, not a failure.
  answerStatus({ a: 'offline' });
  expect(onDone).toHaveBeenLastCalledWith(null);
});

test('waits half a minute for an app that was just launched to register its code', () => {
  makeService();
  const [onDone, onFailure] = [vi.fn(), vi.fn()];
  service.getDialScreenByPairingCode('code', 'dial-a', 'TV', onDone, onFailure);
  // The first attempt and ten retries make eleven. Before each answer no failure may have been
  // reported; the eleventh 404 then ends the polling.
  for (let i = 0; i < 11; i++) {
    expect([FakeRequest.sent.length, onFailure.mock.calls.length]).toEqual([i + 1, 0]);
    answer('get_screen', {}, 404);
    vi.advanceTimersToNextTimer();
  }
  expect(onFailure).toHaveBeenCalledWith(new Error('DIAL polling timed out'));
  service.getDialScreenByPairingCode('code', 'dial-a', 'TV', onDone, onFailure);
  answer('get_screen', { screen: toRecord('a') });
  // The name and the receiver's id come from the call, and replace the "a" and the empty id in the
  // server's record.
  expect(onDone).toHaveBeenCalledWith(expect.objectContaining({ id: 'a', name: 'TV', uuid: 'dial-a' }));
});

test('screens of the same name are told apart', () => {
  makeService('TV', 'TV 2');
  const onDone = vi.fn();
  // The callback builds a name from the original and a number. "TV" and "TV 2" are both taken, so
  // the new screen becomes "TV 3".
  service.getScreenByPairingCode('code', (name, i) => `${name} ${i}`, onDone, onDone);
  answer('get_screen', { screen: { name: 'TV', screenId: 'new' } });
  expect(onDone).toHaveBeenCalledWith(expect.objectContaining({ name: 'TV 3' }));
});
