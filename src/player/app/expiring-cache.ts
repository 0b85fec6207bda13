import { Disposable } from '../../base/events/disposable';
import { nowMs } from '../../base/page/page-clock';
import { MAX_TIMER_DELAY, OneShotTimer } from '../../base/timing/timers';

interface Entry<Value> {
  readonly key: string;
  readonly value: Value;
  /** When the entry expires, in milliseconds. Infinity if it has no lifetime. */
  readonly expire: number;
}

/**
 * Keeps the latest values, each for its lifetime. Calls `onEvict` with every value that is dropped, so that it can be
 * released.
 */
export class ExpiringCache<Value> extends Disposable {
  /** The oldest entry comes first. */
  private entries: Entry<Value>[] = [];
  private readonly expiryTimer = this.registerDisposable(new OneShotTimer(() => this.onExpiry()));

  constructor(
    private readonly capacity = Infinity,
    private readonly onEvict: (value: Value) => void = () => {},
  ) {
    super();
  }

  get(key: string | number): Value | null {
    this.evictExpired();
    const entry = this.entries.find((candidate) => candidate.key === String(key));
    return entry ? entry.value : null;
  }

  /** Adds a value for `lifetime` seconds. Without a lifetime, the value stays until newer ones push it out. */
  set(key: string | number, value: Value, lifetime?: number): void {
    this.remove(key, true);
    this.evictExpired();
    this.entries.push({ key: String(key), value, expire: lifetime ? nowMs() + lifetime * 1000 : Infinity });
    while (this.entries.length > this.capacity) this.onEvict(this.entries.shift()!.value);
    this.scheduleCacheExpiry();
  }

  /** Removes the value. Calls `onEvict` with it only if `notify` is set. */
  remove(key: string | number, notify = false): void {
    const index = this.entries.findIndex((entry) => entry.key === String(key));
    if (index < 0) return;
    const [{ value }] = this.entries.splice(index, 1);
    if (notify) this.onEvict(value);
    this.scheduleCacheExpiry();
  }

  private evictExpired(): void {
    const now = nowMs();
    const expired = this.entries.filter((entry) => entry.expire < now);
    if (!expired.length) return;
    this.entries = this.entries.filter((entry) => entry.expire >= now);
    for (const { value } of expired) this.onEvict(value);
  }

  private onExpiry(): void {
    this.evictExpired();
    this.scheduleCacheExpiry();
  }

  private scheduleCacheExpiry(): void {
    this.expiryTimer.stop();
    const earliest = Math.min(...this.entries.map((entry) => entry.expire));
    if (earliest === Infinity) return;
    this.expiryTimer.start(Math.min(Math.max(earliest - nowMs(), 0), MAX_TIMER_DELAY));
  }

  protected override releaseResources(): void {
    super.releaseResources();
    const { entries } = this;
    this.entries = [];
    for (const { value } of entries) this.onEvict(value);
  }
}
