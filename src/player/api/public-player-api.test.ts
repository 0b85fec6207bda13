/*
 * Runs the API object against a fake application and checks what other windows can reach through
 * it. The calls go in by method name with an origin, and the results come back as return values,
 * thrown errors or events recorded by the fake. Both API classes are built through one helper,
 * which registers each application so that the hook after each test can dispose of it. The
 * listener tests depend on order: an event raised after a removal must not arrive.
 */
import { afterEach, expect, test, vi } from 'vitest';
import * as errorLog from '../../base/logging/error-log';
import { pageWindow } from '../../base/page/page-globals';
import { FakeApplication } from '../app/fake-application';
import { PlayerApi } from './player-api';
import { PublicPlayerApi } from './public-player-api';

// With the spy option the real functions still run, but their calls are recorded, so a test can
// assert on logWarning.
vi.mock('../../base/logging/error-log', { spy: true });

const SERVICE_PAGE = 'https://www.zuvio.com';
const OTHER_PAGE = 'https://blog.example';

const applications: FakeApplication[] = [];

function createApi<T extends PublicPlayerApi>(
  apiClass: new (application: FakeApplication, type: number) => T,
  args: Record<string, unknown> = {},
): { api: T; application: FakeApplication } {
  const application = new FakeApplication(args);
  applications.push(application);
  return { application, api: new apiClass(application, 1) };
}

afterEach(() => {
  // Splicing from 0 empties the shared list while handing over its items, so no application is
  // disposed of again after a later test.
  for (const application of applications.splice(0)) application.dispose();
  vi.mocked(errorLog.logWarning).mockClear();
});

// A null error means the call must return a defined value. An absent origin appears as "null" in
// the message. The address that merely begins with the service's origin must be refused, so a
// prefix match in the pattern would fail here. Because the methods are kept in maps, "constructor"
// is unknown rather than an inherited function.
test.for<[name: string, origin: string | undefined, error: string | null]>([
  ['getVideoBytesTotal', OTHER_PAGE, null],
  ['getVideoBytesTotal', undefined, null],
  ['getAdState', SERVICE_PAGE, null],
  ['getAdState', undefined, 'API call from an untrusted origin: "null"'],
  ['getAdState', OTHER_PAGE, `API call from an untrusted origin: "${OTHER_PAGE}"`],
  ['getAdState', `${SERVICE_PAGE}.evil.example`, `API call from an untrusted origin: "${SERVICE_PAGE}.evil.example"`],
  ['isQueueEmpty', SERVICE_PAGE, null],
  ['loadVideoByPlayerVars', OTHER_PAGE, `API call from an untrusted origin: "${OTHER_PAGE}"`],
  ['getSphericalProperties', OTHER_PAGE, null],
  ['constructor', SERVICE_PAGE, 'Unknown API method: "constructor".'],
])('%s called from %s', ([name, origin, error]) => {
  const { api } = createApi(PlayerApi);
  const call = () => api.handleExternalCall(name, [], origin);
  if (error) expect(call).toThrow(error);
  else expect(call()).toBeDefined();
});

test('a host page finds 58 methods, a page of the service all of them', () => {
  const { api } = createApi(PublicPlayerApi);
  // Each call builds a new array from the map's keys, so shortening this one must leave the next
  // at 58.
  api.getApiInterface().pop();
  expect(api.getApiInterface()).toHaveLength(58);
  // This list also includes the 58 external names, so 69 - 58 = 11 are internal only.
  expect(api.getInternalApiInterface()).toHaveLength(69);
  expect(api.getInternalApiInterface()).not.toContain('loadVideoByPlayerVars');
  const { api: fullApi } = createApi(PlayerApi);
  expect(fullApi.getApiInterface()).toHaveLength(58);
  expect(fullApi.getInternalApiInterface()).toHaveLength(69 + 65 - 4);
});

test('each called name is logged once, unknown ones too', () => {
  const { api, application } = createApi(PublicPlayerApi, { fflags: 'web_player_api_logging_fraction=1' });
  api.handleExternalCall('getDuration', [], OTHER_PAGE);
  api.handleExternalCall('getDuration', [], OTHER_PAGE);
  // The name is logged before the unknown method throws, which is why it still appears below.
  expect(() => api.handleExternalCall('nonsense', [])).toThrow();
  const logged = application.takeRaised('onLogToGel').map(([event]) => event);
  // Extra payload fields are ignored, but the array length must match, so a second entry for
  // getDuration would fail.
  expect(logged).toMatchObject([
    { payload_name: 'webPlayerApiCalled', payload: { methodName: 'getDuration', origin: OTHER_PAGE } },
    { payload_name: 'webPlayerApiCalled', payload: { methodName: 'nonsense' } },
  ]);
});

test('a script address among the arguments is reported and the call goes ahead', () => {
  const { api } = createApi(PublicPlayerApi);
  // The text is found anywhere in an argument, not just at its start.
  expect(api.handleExternalCall('addCueRange', ['a javascript:b', 1, 2])).toBe(true);
  expect(errorLog.logWarning).toHaveBeenCalledExactlyOnceWith(
    new Error('Dangerous call to "addCueRange" with [a javascript:b,1,2].'),
  );
});

test('a page function given by name hears each event until it is removed there', () => {
  const { api, application } = createApi(PublicPlayerApi);
  const listener = vi.fn();
  pageWindow.testPage = { listener };
  api.addEventListener('onError', 'testPage.listener');
  api.addEventListener('onStateChange', 'testPage.listener');
  // This name resolves to nothing when onError is raised, and the call is then skipped without an
  // error.
  api.addEventListener('onError', 'testPage.missing');
  // One subscriber serves the same name for both events, so removing it here must leave the
  // onError subscription in place.
  api.removeEventListener('onStateChange', 'testPage.listener');
  api.raiseApiEvent('onStateChange', 1);
  api.raiseApiEvent('onError', 5);
  api.removeEventListener('onError', 'testPage.listener');
  api.raiseApiEvent('onError', 2);
  // The 1 came after the removal from onStateChange and the 2 after the removal from onError,
  // which leaves only the 5.
  expect(listener.mock.calls).toEqual([[5]]);
  expect(application.takeRaised('onError')).toEqual([[5], [2]]);
  delete pageWindow.testPage;
});

test('listeners of the plain object get event records, once for each pair', () => {
  const { api } = createApi(PublicPlayerApi);
  const plainObject = api.getPlayerApiObject();
  const listener = vi.fn();
  plainObject.addEventListener('onError', listener);
  // The repeated pair is ignored, so one removal is enough to silence the listener.
  plainObject.addEventListener('onError', listener);
  api.raiseApiEvent('onError', 5);
  plainObject.removeEventListener('onError', listener);
  api.raiseApiEvent('onError', 2);
  expect(listener.mock.calls).toEqual([[{ target: plainObject, data: 5 }]]);
  expect(api.getPlayerApiObject()).toBe(plainObject);
});

test('the element carries the methods until the player is disposed', () => {
  const { api } = createApi(PublicPlayerApi);
  const element: HTMLElement & { getVideoBytesTotal?(): number } = document.createElement('div');
  api.exposeOnElement(element);
  expect(element.getVideoBytesTotal?.()).toBe(1);
  api.dispose();
  expect(element.getVideoBytesTotal).toBeUndefined();
  // Deleting the element's own property uncovers the native method inherited from the prototype,
  // the same function that the body has.
  expect(element.addEventListener).toBe(document.body.addEventListener);
});

test('a video that was given up during a failure does not start when the network is back', () => {
  const { api, application } = createApi(PlayerApi);
  const { mainPlayer } = application.players;
  mainPlayer.networkWait.isPlayWanted = true;
  api.cancelPlayback();
  expect(mainPlayer.networkWait.isPlayWanted).toBe(false);
});
