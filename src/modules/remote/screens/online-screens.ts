/*
 * Tracks which of the screens supplied by a callback are switched on. A check sends their tokens,
 * turns the answer into a list of ids, stores it, publishes an event if it differs from the last
 * one, and sets the timer for the next check. The callback is asked afresh each time, so the set
 * of screens may change while a request is under way. Starting another check or disposing aborts
 * the current request.
 */
import { getStoredText, getStoredValue, removeStoredValue, setStoredValue } from '../../../base/storage/stored-values';
import { OneShotTimer } from '../../../base/timing/timers';
import type { PairingServerApi } from './pairing-server-api';
import type { RemoteScreen } from './remote-screen';
import { ScreenList } from './screen-list';

const STORED_IDS = 'zv-remote-online-screen-ids';
const STORED_WINDOW_END = 'zv-remote-fast-check-period';
const FAST_WINDOW = 300_000;
const FAST_INTERVAL = 10_000;
const SLOW_INTERVAL = 20_000;
/** In milliseconds. If the last period of frequent checks ended longer ago than this, no new one starts. */
const MAX_WINDOW_AGE = 14_400_000;

/** Asks the pairing server which screens are switched on: frequently at first, later less often. */
export class OnlineScreenService extends ScreenList {
  private onlineIds: string[];
  /** End of the period of frequent checks, in milliseconds since 1970. */
  private fastWindowEnd = 0;
  private request: XMLHttpRequest | undefined;
  private readonly timer = this.registerDisposable(new OneShotTimer(() => this.check()));

  constructor(
    private readonly api: PairingServerApi,
    private readonly getScreensToCheck: () => RemoteScreen[],
  ) {
    super('OnlineScreenService');
    const storedIds = getStoredText(STORED_IDS)?.split(',') ?? [];
    // Gives a first state before any answer is there, without the ids of screens that have left
    // the list since they were stored.
    this.onlineIds = this.getKnownIds().filter((id) => storedIds.includes(id));
    this.info(`Initialized with ${JSON.stringify(this.onlineIds)}`);
    this.addDisposeCallback(() => this.abortRequest());
  }

  isOnline({ id }: RemoteScreen): boolean {
    return this.onlineIds.includes(id);
  }

  isEmpty(): boolean {
    return !this.onlineIds.length;
  }

  start(): void {
    const now = Date.now();
    this.fastWindowEnd = Number(getStoredValue(STORED_WINDOW_END)) || 0;
    // If the stored period ended four hours ago or earlier, it stays as it is, and the first check
    // comes only after 20 seconds. Otherwise, also when nothing is stored (0), a new period of
    // five minutes starts and the check runs at once.
    if (this.fastWindowEnd && this.fastWindowEnd <= now - MAX_WINDOW_AGE) {
      this.schedule();
      return;
    }
    this.fastWindowEnd = now + FAST_WINDOW;
    setStoredValue(STORED_WINDOW_END, this.fastWindowEnd);
    this.check();
  }

  /** Forgets screens that aren't in the list any more. Called when the list has changed. */
  update(): void {
    this.info('Updating availability on schedule.');
    const knownIds = this.getKnownIds();
    this.apply(this.onlineIds.filter((id) => knownIds.includes(id)));
  }

  private getKnownIds(): string[] {
    return this.getScreensToCheck().map(({ id }) => id);
  }

  private schedule(): void {
    // With a period that ends at 300 s, a check finished at 290 s is followed by the next 10 s
    // later, one finished at 301 s by the next 20 s later.
    const isSlow = this.fastWindowEnd > 0 && this.fastWindowEnd < Date.now();
    this.timer.start(isSlow ? SLOW_INTERVAL : FAST_INTERVAL);
  }

  private check(): void {
    this.timer.stop();
    this.abortRequest();
    const tokens = this.collectTokens();
    // Without tokens no request goes out, but the timer runs on, so that a screen paired later is
    // found by the next check.
    if (!tokens.length) {
      this.apply([]);
      this.schedule();
      return;
    }
    const request = this.api.requestAvailability(
      tokens,
      (status) => {
        this.request = undefined;
        this.takeStatus(tokens, status);
      },
      (error) => {
        // Ignores the error of an aborted request.
        if (this.request !== request) return;
        this.request = undefined;
        this.info(`Screen availability failed: ${error}`);
        this.schedule();
      },
    );
    this.request = request;
  }

  private collectTokens(): string[] {
    const screens = this.getScreensToCheck();
    for (const { token } of screens) if (!token) this.info('Requesting availability of screen w/o divanix token.');
    // A screen without a token can't be asked about, and so counts as offline until it has one.
    return screens.map(({ token }) => token).filter(Boolean);
  }

  private takeStatus(askedTokens: readonly string[], status: ReadonlyMap<string, boolean>): void {
    // Compares the tokens as comma-joined text, so their order counts, too. If a third screen came
    // in while two were asked about, the answer says nothing of it; it is dropped, and the check
    // starts over with all three.
    if (String(this.collectTokens()) !== String(askedTokens)) {
      this.info('Changing Screen set during request.');
      this.check();
      return;
    }
    const online = this.getScreensToCheck().filter(({ token }) => status.get(token));
    this.apply(online.map(({ id }) => id));
    this.schedule();
  }

  private apply(ids: string[]): void {
    const before = this.onlineIds;
    // Order doesn't matter here: "a,b" and "b,a" are the same. Storage is still written in that
    // case, but no event goes out.
    const isSame = ids.length === before.length && ids.every((id) => before.includes(id));
    this.onlineIds = ids;
    if (ids.length) setStoredValue(STORED_IDS, ids.slice().sort().join(','), 60);
    else removeStoredValue(STORED_IDS);
    if (isSame) return;
    this.info(`Updated online screens: ${JSON.stringify(before)}`);
    this.publish('screenChange');
  }

  private abortRequest(): void {
    const { request } = this;
    // The error callback compares its own request with this field. Clearing it first keeps an
    // abort from scheduling another check.
    this.request = undefined;
    request?.abort();
  }
}
