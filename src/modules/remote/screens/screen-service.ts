/*
 * Keeps two lists of screens, the paired ones and the automatically found ones, and answers
 * lookups, pairing requests and online queries from them. A change in the local service rebuilds
 * the paired list, is passed on to subscribers and then updates the online service. Screens
 * obtained by code or by device id go through `registerAutomaticScreen`, which merges them with
 * known ones and stores a map from device id to screen id. Paired screens get their `uuid` from
 * that map. Subscribers should be in place before `start`, because it announces the screens that
 * are already loaded.
 */
import { getStoredValue, setStoredValue } from '../../../base/storage/stored-values';
import { hasOwn } from '../../../base/values/own-properties';
import { ONE_YEAR } from '../client/stored-session';
import { DialPairingPoller } from './dial-pairing-poller';
import { LocalScreenService, type ScreenCallback } from './local-screens';
import { OnlineScreenService } from './online-screens';
import type { FailureCallback, PairingServerApi } from './pairing-server-api';
import { describeScreens, RemoteScreen, readScreens } from './remote-screen';
import { ScreenList } from './screen-list';

const AUTOMATIC_SCREENS = 'zv-remote-automatic-screen-cache';
const DEVICE_IDS = 'zv-remote-device-id-map';
/**
 * The highest number that `chooseName` tries. Numbering begins at 2, so a name gets at most 19
 * numbered variants.
 */
const MAX_NAME_NUMBER = 20;

/**
 * All screens that the page knows. `screens` has those that the viewer has paired himself, `automaticScreens` those
 * that were found in the local network.
 */
export class ScreenService extends ScreenList {
  private readonly local: LocalScreenService;
  private readonly online: OnlineScreenService;
  private readonly automaticScreens: RemoteScreen[];
  /** Keys are ids of devices in the local network, values are ids of their screens. */
  private deviceIds = readDeviceIds();

  constructor(private readonly api: PairingServerApi) {
    super('ScreenService');
    this.local = this.registerDisposable(new LocalScreenService(api));
    this.local.subscribe('screenChange', this.onLocalChange, this);
    this.refreshManualScreens();
    this.automaticScreens = readScreens(getStoredValue(AUTOMATIC_SCREENS));
    this.info(`Initializing automatic screens: ${describeScreens(this.automaticScreens)}`);
    // Gets a function instead of the array, because `refreshManualScreens` replaces `screens` on
    // each change and a stored array would go stale.
    this.online = this.registerDisposable(new OnlineScreenService(api, () => this.screens));
    this.online.subscribe('screenChange', () => this.publish('onlineScreenChange'));
  }

  /**
   * The order matters: the list is rebuilt first, so that subscribers and the online service both
   * see the new screens.
   */
  private onLocalChange(): void {
    this.refreshManualScreens();
    this.publish('screenChange');
    this.online.update();
  }

  /**
   * Takes the paired screens from the local service and looks up the device of each one by
   * searching the map backwards, from screen id to device id. A screen without an entry gets an
   * empty `uuid`, and if several devices point to the same screen, the first key wins.
   */
  private refreshManualScreens(): void {
    this.screens = this.local.getScreens();
    const receivers = Object.keys(this.deviceIds);
    for (const screen of this.screens) {
      screen.uuid = receivers.find((receiver) => this.deviceIds[receiver] === screen.id) ?? '';
    }
    this.info(`Updated manual screens: ${describeScreens(this.screens)}`);
  }

  start(): void {
    this.local.start();
    this.online.start();
    // Without paired screens there is nothing to announce. The online list is a part of the paired
    // one, so its event can be skipped too.
    if (!this.screens.length) return;
    this.publish('screenChange');
    if (!this.online.isEmpty()) this.publish('onlineScreenChange');
  }

  add(screen: RemoteScreen, onDone?: ScreenCallback, _onFailure?: FailureCallback): void {
    this.local.add(screen, onDone);
  }

  remove(screen: RemoteScreen, onDone?: ScreenCallback, _onFailure?: FailureCallback): void {
    this.local.remove(screen, onDone);
    this.online.update();
  }

  /**
   * Renames a screen that the local service contains. For any other screen the failure callback
   * gets an error synchronously, and nothing is changed.
   */
  updateName(screen: RemoteScreen, name: string, onDone?: ScreenCallback, onFailure?: FailureCallback): void {
    if (this.local.contains(screen)) {
      this.local.updateName(screen, name, onDone, onFailure);
      return;
    }
    const message = `Updating name of unknown screen: ${screen.name}`;
    this.info(message);
    onFailure?.(new Error(message));
  }

  /**
   * With `manualOnly` the caller gets the internal array itself, so it must not modify it.
   * Otherwise the result is a new array with the paired screens first, and an automatic screen
   * that is also paired is left out to avoid showing it twice.
   */
  override getScreens(manualOnly = false): RemoteScreen[] {
    if (manualOnly) return this.screens;
    return [...this.screens, ...this.automaticScreens.filter((screen) => !this.contains(screen))];
  }

  getOnlineScreens(): RemoteScreen[] {
    return this.screens.filter((screen) => this.online.isOnline(screen));
  }

  /** Adds a screen that was found in the network. If the service already knows it, returns the known one. */
  registerAutomaticScreen(screen: RemoteScreen): RemoteScreen {
    const kept = this.adopt(screen);
    // Reads the map again before changing it, so that entries stored since the last read aren't
    // overwritten with an older copy.
    this.deviceIds = readDeviceIds();
    if (kept.uuid) this.deviceIds[kept.uuid] = kept.id;
    setStoredValue(DEVICE_IDS, this.deviceIds, ONE_YEAR);
    return kept;
  }

  /**
   * Finds the object that stands for this screen from now on. A paired screen wins and takes over
   * just the `uuid`; its name and token stay, and the automatic list isn't touched.
   */
  private adopt(screen: RemoteScreen): RemoteScreen {
    const manual = this.get(screen.id);
    if (manual) {
      manual.uuid = screen.uuid;
      return manual;
    }
    // Matches by device as well as by screen id, because a device may come back with a new screen
    // id. The existing entry is then updated in place, so objects that callers already hold stay
    // current.
    const automatic = this.automaticScreens.find((known) => known.matches(screen.uuid) || known.matches(screen.id));
    if (automatic) {
      automatic.id = screen.id;
      automatic.token = screen.token;
      // A screen that was paired by code may come without a device id, and then the known one is
      // kept.
      automatic.uuid = screen.uuid || automatic.uuid;
    } else {
      this.automaticScreens.push(screen);
    }
    setStoredValue(
      AUTOMATIC_SCREENS,
      this.automaticScreens.map((known) => known.toRecord()),
    );
    return automatic ?? screen;
  }

  /** Pairs the screen that shows the code. `formatName` adds a number if another screen has the same name. */
  getScreenByPairingCode(
    code: string,
    formatName: (name: string, number: number) => string,
    onDone: ScreenCallback,
    onFailure: FailureCallback,
  ): void {
    this.api.getScreenByCode(
      code,
      (record) => {
        const screen = new RemoteScreen(record);
        // The name must be chosen before registering, which may store the record. If the screen is
        // already known, `onDone` gets the known object with its old name.
        screen.name = this.chooseName(screen.name, formatName);
        onDone(this.registerAutomaticScreen(screen));
      },
      (status) => onFailure(new Error(`pairing request failed: ${status}`)),
      () => onFailure(new Error('pairing request timed out.')),
    );
  }

  /**
   * Tries the plain name, then the numbers from 2 on, and compares with paired screens only. If
   * "TV" is taken, `formatName("TV", 2)` is tried next. When all numbers up to the limit are
   * taken, the plain name is returned although it is a duplicate.
   */
  private chooseName(name: string, formatName: (name: string, number: number) => string): string {
    const isFree = (candidate: string) => candidate && !this.screens.some((screen) => screen.name === candidate);
    let candidate = name;
    for (let i = 2; !isFree(candidate) && i <= MAX_NAME_NUMBER; i++) candidate = formatName(name, i);
    return isFree(candidate) ? candidate : name;
  }

  /** Waits for a screen that was launched with the code. Returns a function that stops waiting. */
  getDialScreenByPairingCode(
    pairingCode: string,
    dialId: string,
    name: string,
    onDone: ScreenCallback,
    onFailure: FailureCallback,
  ): () => void {
    // The code isn't logged, because anybody who reads it there could join the screen.
    this.info(`getDialScreenByPairingCode / ${dialId}`);
    // Either outcome disposes of the poller before the callback runs. Both listeners are attached
    // before `start`, so no result can be missed.
    const poller = new DialPairingPoller(this.api, pairingCode, dialId, name);
    poller.subscribe('pairingComplete', (screen) => {
      poller.dispose();
      onDone(this.registerAutomaticScreen(screen));
    });
    poller.subscribe('pairingFailed', (error) => {
      poller.dispose();
      onFailure(error);
    });
    poller.start();
    return () => poller.stop();
  }

  /** Finds the screen of a device in the local network. `onDone` gets null if the screen isn't switched on. */
  getAutomaticScreenByIds(
    dialId: string,
    screenId: string | null | undefined,
    name: string,
    onDone: (screen: RemoteScreen | null) => void,
    onFailure: FailureCallback,
  ): void {
    this.info(`getAutomaticScreenByIds ${screenId} / ${dialId}`);
    // A screen id from the caller takes precedence over the remembered one. The own-property check
    // keeps a device id such as "constructor" from finding a member that plain objects inherit.
    const id = screenId || (hasOwn(this.deviceIds, dialId) ? this.deviceIds[dialId] : '');
    const screens = this.getScreens();
    const known = screens.find((screen) => screen.matches(id)) ?? screens.find((screen) => screen.matches(dialId));
    const register = (screen: RemoteScreen) => {
      const kept = this.registerAutomaticScreen(screen);
      this.checkScreenOnline(kept, (isOnline) => onDone(isOnline ? kept : null));
    };
    if (known) {
      // Set before registering, so that the map gets an entry for this device and a later call
      // without a screen id can find the screen.
      known.uuid = dialId;
      register(known);
    } else if (id) {
      const registerWith = (token: string) => register(new RemoteScreen({ name, id, token, uuid: dialId }));
      // An id without a known screen lacks a token, so one is requested first. Only a failure of
      // this request reaches `onFailure`.
      this.api.requestDivanixToken(id, registerWith, onFailure);
    } else {
      onDone(null);
    }
  }

  /**
   * A failed request counts as offline, and so does a token that the answer doesn't mention,
   * because its value is `undefined` and not `true`.
   */
  private checkScreenOnline({ token }: RemoteScreen, onDone: (isOnline: boolean) => void): void {
    this.api.requestAvailability(
      [token],
      (status) => onDone(status.get(token) === true),
      () => onDone(false),
    );
  }
}

function readDeviceIds(): Record<string, string> {
  return getStoredValue<Record<string, string>>(DEVICE_IDS) ?? {};
}

/** The names by which scripts of other builds call the page's screen service. */
const exportedNames = {
  start: '$_st',
  getScreenByPairingCode: '$_gspc',
  getDialScreenByPairingCode: '$_gsppc',
  contains: '$_c',
  get: '$_g',
  add: '$_a',
  updateName: '$_un',
  remove: '$_r',
  getScreens: '$_gs',
  getOnlineScreens: '$_gos',
  subscribe: '$_s',
  unsubscribeByKey: '$_ubk',
} as const;

type ExportedNames = typeof exportedNames;

/** The page's screen service as scripts of any build can use it. */
export type SharedScreenService = { [Name in keyof ExportedNames as ExportedNames[Name]]: ScreenService[Name] } & {
  dispose(): void;
};

/**
 * Adds the short names to the service object itself and returns that same object. The functions
 * aren't bound, so callers must call them on the object for `this` to be right.
 */
export function exportScreenService(service: ScreenService): SharedScreenService {
  const shared = service as unknown as Record<string, unknown>;
  for (const name of Object.keys(exportedNames) as (keyof ExportedNames)[]) shared[exportedNames[name]] = service[name];
  return service as unknown as SharedScreenService;
}
