/*
 * Runs the facade, the client and the controller together against a fake cast sender, with faked
 * timers and screen look-ups. `viewer` acts as the person at the list of devices, and `wait` lets
 * the resulting timers and promises run. The tests then compare the client's connection with
 * `changes`, the names published so far. The controller lives in a page global, so each test has
 * to dispose it before the next one starts.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { CastViewer } from '../../../../test/fixtures/cast-sender';
import { clearGlobalTopics, subscribeGlobalTopic, unsubscribeGlobalKeys } from '../../../base/events/global-topics';
import { parseQueryString } from '../../../base/net/query-strings';
import { getPageGlobal, setPageGlobal } from '../../../base/page/page-globals';
import { setStoredValue } from '../../../base/storage/stored-values';
import { FakeChannelServer } from '../channel/fake-channel-server';
import { SecondScreenClient } from '../client/second-screen-client';
import { sharedState } from '../client/shared-state';
import { RemoteScreen } from '../screens/remote-screen';
import { ScreenService } from '../screens/screen-service';
import type { CastController } from './cast-controller';
import { CastFacade } from './cast-facade';
import type { CastPlatform } from './cast-platform';

const { installCastSender } = await import('../../../../test/fixtures/cast-sender');

const paired = new RemoteScreen({ name: 'Paired', id: 'paired', token: 't-paired' });
/**
 * The `uuid` is the label that the fake cast device has, see the first test.
 */
const found = new RemoteScreen({ name: 'Found', id: 'found', token: 't-found', uuid: 'cast-device' });
const launchParams = { videoIds: ['v'], videoId: 'v', index: 0, currentTime: 12 };
/**
 * Path to the facade's shared state, for reaching the controller itself.
 */
const controllerName = 'zv.qrx.remote.nimbrel.instance_';

let facade: CastFacade;
let client: SecondScreenClient;
let viewer: CastViewer;
let platform: CastPlatform;
/** The screen's name after each change of the session. */
let changes: (string | undefined)[];

beforeEach(async () => {
  vi.useFakeTimers();
  vi.stubGlobal('fetch', async () => new Response());
  new FakeChannelServer();
  localStorage.clear();
  sessionStorage.clear();
  setStoredValue('zv-remote-local-screens', [paired.toRecord()], 1000);
  vi.spyOn(ScreenService.prototype, 'getOnlineScreens').mockReturnValue([paired]);
  // A `function`, not an arrow, because it needs the service as `this`. It calls the callback, the
  // fourth argument, at once, so a picked cast device gets the screen `Found`.
  vi.spyOn(ScreenService.prototype, 'getAutomaticScreenByIds').mockImplementation(function (
    this: ScreenService,
    ...args
  ) {
    args[3](this.registerAutomaticScreen(found));
  });
  // Has to run before the two look-ups below, which expect its globals.
  installCastSender();
  viewer = getPageGlobal('castViewer')!;
  platform = getPageGlobal('brisa.cast')!;
  changes = [];
  // Subscribed before the client starts, so `changes` also has events from the setup.
  subscribeGlobalTopic('zv-remote-cast2-session-change', (screen) => changes.push(screen?.name));
  facade = new CastFacade();
  client = new SecondScreenClient(facade);
  client.initialize(true);
  await wait();
});

afterEach(() => {
  client.stopConnection();
  client.dispose();
  // Clears the shared controller. Otherwise `initializeCast` would return early in the next test.
  facade.disposeCast();
  for (const key of Object.keys(sharedState)) {
    // The facade reads its state object only once, when its module loads, so this entry has to
    // outlast the tests.
    if (key !== 'nimbrel') delete sharedState[key as keyof typeof sharedState];
  }
  clearGlobalTopics();
  setPageGlobal('brisa', undefined);
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

const wait = (milliseconds = 200) => vi.advanceTimersByTimeAsync(milliseconds);

test('a device picked in place of another one keeps its session until it is lost', async () => {
  expect(client.getReceivers().map(({ name }) => name)).toEqual(['Paired', 'Cast...']);
  vi.spyOn(ScreenService.prototype, 'getDialScreenByPairingCode').mockImplementation((...args) => {
    // Finds the screen at once. The function returned below stands for cancelling the search.
    args[3](paired);
    return () => {};
  });
  viewer.pick('dial');
  await wait();
  expect(client.getCurrentScreen()?.id).toBe('paired');
  // Leaves a request open, which the next pick answers while the first device is still in use.
  facade.requestCastSelector();
  viewer.pick('cast');
  await wait();
  expect([client.getCurrentScreen()?.id, changes.pop()]).toEqual(['found', 'Found']);
  expect(facade.getCastSession()?.receiver.label).toBe('cast-device');
  // This name comes from the session storage, not from the controller, and shows that it was
  // decoded.
  expect(facade.getCastReceiverName()).toBe('Living room & kitchen');
  viewer.lose();
  await wait();
  expect([client.hasConnection(), facade.getCastSession(), facade.getCastReceiverName()]).toEqual([
    false,
    null,
    undefined,
  ]);
});

test('a closed list changes nothing, a failed one ends the session', async () => {
  viewer.pick('cast');
  await wait();
  facade.requestCastSelector();
  viewer.cancel();
  await wait();
  expect(client.hasConnection()).toBe(true);
  // Fails at once, so the check below needs no `wait`. Unlike the cancelled request above, this
  // code ends the session.
  vi.spyOn(platform, 'requestSession').mockImplementation((_, onError) => onError({ code: 'TIMEOUT' }));
  facade.requestCastSelector();
  expect(client.hasConnection()).toBe(false);
});

test('a device of the local network is launched with the video and a code, and found by the code', async () => {
  // Never reports a screen by itself. The test calls `onFound` later, after checking the launch.
  const pair = vi.spyOn(ScreenService.prototype, 'getDialScreenByPairingCode').mockReturnValue(() => {});
  const key = subscribeGlobalTopic('zv-remote-auto-connect', () => facade.setLaunchParams(launchParams));
  viewer.pick('dial');
  await wait();
  unsubscribeGlobalKeys(key);
  const [pairingCode, label, , onFound] = pair.mock.calls[0];
  // `t` is `currentTime`, 12, as text, and `v` is the `videoId`.
  expect(parseQueryString(viewer.launchData!)).toEqual({ pairingCode, theme: 'cl', v: 'v', t: '12' });
  expect([pairingCode.length > 10, label]).toEqual([true, 'dial-device']);
  onFound(found);
  expect([client.hasConnection(), changes]).toEqual([true, ['Found']]);
});

test('nothing is launched that the viewer has not picked, or has stopped since', async () => {
  viewer.pick('dial');
  // Short enough to stop the session before anything has been launched.
  await wait(50);
  facade.stopCastSession();
  await wait();
  expect([viewer.launchData, changes]).toEqual([undefined, [undefined]]);

  // Makes room for a new controller, which has no session and so must refuse the launch.
  facade.disposeCast();
  const initialize = vi.spyOn(platform, 'initialize');
  facade.initializeCast(true, new ScreenService({} as never), () => {}, false);
  const receiver = { label: 'dial-device', friendlyName: 'TV', receiverType: 'DIAL' };
  // The first argument of `initialize` is the config, which holds the callback that the platform
  // would call.
  const launch = initialize.mock.calls[0][0].customDialLaunchCallback!({ receiver, appState: 'STOPPED' });
  await expect(launch).rejects.toThrow('illegal DIAL launch');
});

test('a device whose screen stays offline is given up', async () => {
  const lookUp = vi.spyOn(ScreenService.prototype, 'getAutomaticScreenByIds');
  // Forgets calls from the setup, so that the count below starts at 0.
  lookUp.mockClear();
  lookUp.mockImplementation((_label, _id, _name, onDone) => onDone(null));
  viewer.pick('cast');
  await wait(1000);
  expect(changes).toEqual([]);
  // Now 2500 ms have passed since the pick. After 7 failed look-ups the session ends, with a
  // single event without a screen.
  await wait(1500);
  expect([lookUp.mock.calls.length, changes]).toEqual([7, [undefined]]);
  // The controller itself remains; only its session is gone.
  expect(getPageGlobal<CastController>(controllerName)!.getCastSession()).toBe(null);
});
