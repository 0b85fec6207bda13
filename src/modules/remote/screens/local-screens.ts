import { getStoredValue, setStoredValue } from '../../../base/storage/stored-values';
import { OneShotTimer } from '../../../base/timing/timers';
import { ONE_DAY, ONE_YEAR } from '../client/stored-session';
import type { FailureCallback, PairingServerApi } from './pairing-server-api';
import { describeScreens, type RemoteScreen, readScreens } from './remote-screen';
import { ScreenList } from './screen-list';

const STORED_SCREENS = 'zv-remote-local-screens';
/** Storage key that is set while the screens' tokens are fresh. */
const TOKEN_MARKER = 'zv-remote-divanix-token-expiration';
const MAX_SCREENS = 5;
const RELOAD_INTERVAL = 10_000;

export type ScreenCallback = (screen: RemoteScreen) => void;

/**
 * The screens that the viewer has paired himself. They are in storage, where the browser's other pages may change them.
 */
export class LocalScreenService extends ScreenList {
  private readonly timer = this.registerDisposable(new OneShotTimer(() => this.start(), RELOAD_INTERVAL));

  constructor(private readonly api: PairingServerApi) {
    super('LocalScreenService');
    this.load();
    this.info(`Initializing with ${describeScreens(this.screens)}`);
  }

  start(): void {
    if (this.load()) this.publish('screenChange');
    if (!getStoredValue(TOKEN_MARKER)) this.refreshTokens();
    this.timer.start();
  }

  add(screen: RemoteScreen, onDone?: ScreenCallback): void {
    this.load();
    this.merge(screen);
    this.save();
    this.publish('screenChange');
    onDone?.(screen);
    if (!screen.token) this.refreshTokens();
  }

  remove(screen: RemoteScreen, onDone?: ScreenCallback): void {
    const hasChanged = this.load();
    const isListed = this.contains(screen);
    if (isListed) {
      this.keep(({ id }) => id !== screen.id);
      this.save();
    }
    onDone?.(screen);
    if (hasChanged || isListed) this.publish('screenChange');
  }

  updateName(screen: RemoteScreen, name: string, onDone?: ScreenCallback, onFailure?: FailureCallback): void {
    const hasChanged = this.load();
    const listed = this.screens.find(({ id }) => id === screen.id);
    const isRenamed = listed !== undefined && listed.name !== name;
    if (isRenamed) {
      listed.name = name;
      this.save();
    }
    if (listed) onDone?.(screen);
    else onFailure?.(new Error('no such local screen.'));
    if (hasChanged || isRenamed) this.publish('screenChange');
  }

  /** Reads the screens from storage. Returns whether the list has changed. */
  private load(): boolean {
    // Ignores stored screens without an id: they would match none in the list, and be added again each time.
    const stored = readScreens(getStoredValue(STORED_SCREENS))
      .filter(({ id, uuid }) => id && !uuid)
      .slice(-MAX_SCREENS);
    const hasOtherCount = stored.length !== this.screens.length;
    this.keep((screen) => stored.some(({ id }) => id === screen.id));
    const changes = stored.map((screen) => this.merge(screen));
    return hasOtherCount || changes.includes(true);
  }

  /**
   * Keeps only the screens for which `isKept` returns true. Changes the array itself, because the screen service uses
   * the same one.
   */
  private keep(isKept: (screen: RemoteScreen) => boolean): void {
    this.screens.splice(0, this.screens.length, ...this.screens.filter(isKept));
  }

  /** Adds or updates a screen. Returns whether the list looks different to the viewer now. */
  private merge(screen: RemoteScreen): boolean {
    const listed = this.get(screen.id);
    if (!listed) {
      this.screens.push(screen);
      return true;
    }
    const isRenamed = listed.name !== screen.name;
    listed.id = screen.id || listed.id;
    listed.name = screen.name;
    listed.token = screen.token;
    listed.uuid = screen.uuid || listed.uuid;
    return isRenamed;
  }

  private save(hasFreshTokens = false): void {
    const screens = this.screens.slice(-MAX_SCREENS);
    const storedTokens = readScreens(getStoredValue(STORED_SCREENS)).map(({ token }) => token);
    const hasNewToken = screens.some(({ token }) => token && !storedTokens.includes(token));
    if (hasNewToken || hasFreshTokens) setStoredValue(TOKEN_MARKER, true, ONE_DAY);
    // Leaves out the receivers' ids: screens with such an id count as found in the network, and wouldn't be loaded
    // again.
    const records = screens.map((screen) => ({ ...screen.toRecord(), dialId: '' }));
    setStoredValue(STORED_SCREENS, records, ONE_YEAR);
  }

  private refreshTokens(): void {
    if (!this.screens.length) return;
    this.api.requestTokens(
      this.screens,
      (tokens) => this.takeTokens(tokens),
      (error) => this.info(`Requesting divanix tokens failed: ${error}`),
    );
  }

  private takeTokens(tokens: ReadonlyMap<string, string>): void {
    const hasChanged = this.load();
    const known = this.screens.filter(({ id }) => tokens.has(id));
    for (const screen of known) screen.token = tokens.get(screen.id)!;
    const missed = this.screens.length - known.length;
    this.save(!missed);
    if (missed) this.info(`Missed ${missed} divanix tokens.`);
    if (hasChanged) this.publish('screenChange');
  }
}
