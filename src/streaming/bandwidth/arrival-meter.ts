import { nowMs } from '../../base/page/page-clock';

/** The speed is measured in time windows of this length, which is enough to even out the bursts of a slow network. */
const WINDOW_MS = 250;
/**
 * Length of the first time window in which media is measured, if the speed of the network was first measured by the
 * player's scripts. That is enough to see whether media arrives faster.
 */
const CONFIRMING_WINDOW_MS = 100;
/** How many of the latest time windows are stored. Older ones say little about the current speed. */
const WINDOW_COUNT = 4;
/** How many time windows show a change of the network. Together they are longer than a mere gap in the data. */
const LATEST_WINDOWS = 2;
/** If a change of the network has lasted this long, the measured speed shows it. */
export const LATEST_MS = LATEST_WINDOWS * WINDOW_MS;
/** If data arrives more than this many times faster than a moment before, the connection is still speeding up. */
const GROWTH = 1.2;
/** If data arrives more than this many times slower than a moment before, the network has just become slower. */
const DROP = 1.5;
/** Data that has been waiting to be read arrives within this time, faster than the network carries it. */
const BURST_MS = 30;
/** A download that takes this long shows the speed of the network: the slow start of its connection hardly counts. */
const LONG_LOAD_MS = 500;
const LONG_LOAD_ROUND_TRIPS = 10;
/** Scripts with fewer bytes than this say nothing about the speed of the network: they may arrive in a few packets. */
const TELLING_BYTES = 10_000;
/** If data arrives this many times faster or slower than before, older measurements say nothing about the network. */
const BREAK = 2;
/** If nobody asks for the latest speed for this long, the page itself was stopped, as phones do in the background. */
const STANDSTILL_MS = 5000;
/** The first bytes of an answer may have arrived this many seconds before the page gets them. */
const BURST_SECONDS = 0.1;

/**
 * Returns how many bytes per second arrived while the browser loaded the player's largest script, `WINDOW_COUNT` times
 * the same number. Returns an empty list if the script doesn't show a slow network: it arrived quickly, only its server
 * was slow, or the browser hides the times, as for most scripts of other hosts.
 */
function getScriptRates(): number[] {
  // Files from the browser's cache say nothing about the network.
  const loads = (performance.getEntriesByType('resource') as PerformanceResourceTiming[])
    .filter((load) => load.responseStart && load.transferSize > load.encodedBodySize)
    .sort((a, b) => b.encodedBodySize - a.encodedBodySize);
  const script = loads.find(({ name }) => name.endsWith('.js'));
  if (!script) return [];
  // On a slow network, answers wait for each other. The shortest wait shows how far away the server is.
  const wait = Math.min(...loads.map((load) => load.responseStart - load.requestStart));
  const isLong = script.responseEnd - script.responseStart > Math.max(LONG_LOAD_MS, LONG_LOAD_ROUND_TRIPS * wait);
  const rate = getRateDuring(script, loads);
  // If another file arrived much faster, only the script's server is slow, not the network.
  const isThin = loads.every(
    (load) => load.encodedBodySize < TELLING_BYTES || getRateDuring(load, loads) < BREAK * rate,
  );
  return isLong && isThin ? Array(WINDOW_COUNT).fill(rate) : [];
}

/** Bytes per second of everything that arrived while this file did. */
function getRateDuring({ responseStart, responseEnd }: PerformanceResourceTiming, loads: PerformanceResourceTiming[]) {
  const bytes = loads.reduce((sum, load) => {
    const sharedMs = Math.min(load.responseEnd, responseEnd) - Math.max(load.responseStart, responseStart);
    return sharedMs > 0 ? sum + (load.encodedBodySize * sharedMs) / (load.responseEnd - load.responseStart) : sum;
  }, 0);
  return (1000 * bytes) / (responseEnd - responseStart);
}

/**
 * Measures how fast data arrives right now, over all requests together. The other estimators start with an assumed
 * speed. This class assumes nothing, so it knows the speed of a network after half a second.
 */
export class ArrivalMeter {
  /** Bytes per second in each of the latest time windows. */
  private rates = getScriptRates();
  private windowStart = Number.NaN;
  private windowBytes = 0;
  private burstEnd = 0;
  private lastArrival = nowMs();
  private lastLook = nowMs();
  /** False until media was measured. Until then, `rates` come from scripts. */
  hasWindow = false;
  /** In how many time windows media was measured. */
  private mediaWindows = 0;
  /** Time of `nowMs()` until which the page is probably fetching something else beside the media. */
  othersEnd = 0;
  /** Time of `nowMs()` until which only urgent media is requested, so that the page's other downloads arrive sooner. */
  restEnd = 0;

  restart(): void {
    this.lastArrival = nowMs();
    if (this.hasWindow) this.rates = [];
    this.startWindow();
  }

  /** Call when an answer begins to arrive. A pause before it isn't measured: the network had nothing to carry. */
  startAnswer(): void {
    if (nowMs() - this.lastArrival > BURST_MS) this.startWindow();
  }

  private startWindow(): void {
    this.windowStart = Number.NaN;
    this.windowBytes = 0;
  }

  add(bytes: number): void {
    const now = nowMs();
    if (bytes) this.lastArrival = now;
    if (Number.isNaN(this.windowStart)) this.burstEnd = now + BURST_MS;
    // What arrives up to `burstEnd` only starts the time window, and isn't counted: nobody knows how long it took.
    if (now <= this.burstEnd) this.windowStart = now;
    else this.windowBytes += bytes;
    const ms = now - this.windowStart;
    if (ms < (this.rates.length && !this.hasWindow ? CONFIRMING_WINDOW_MS : WINDOW_MS)) return;
    const rate = (1000 * this.windowBytes) / ms;
    // Media arrives much faster than the scripts did.
    if (rate > BREAK * this.getScriptRate()) this.rates = [];
    // Another download of the page may have slowed the media.
    const isDisturbed = now < this.othersEnd && rate < this.getByteRate();
    if (!isDisturbed) this.rates.push(rate);
    this.hasWindow = true;
    this.mediaWindows++;
    if (this.rates.length > WINDOW_COUNT) this.rates.shift();
    this.windowStart = now;
    this.windowBytes = 0;
  }

  /**
   * Call when an answer with media of the picture has arrived, this many seconds after its first bytes. A small one may be
   * over before a time window ends, but shows how fast the network is at least. A longer one doesn't count: the network
   * may have changed since it began.
   * @param presumedRate counts if nothing could be measured since the last seek
   */
  endAnswer(bytes: number, seconds: number, presumedRate: number): void {
    const rate = bytes / (seconds + BURST_SECONDS);
    if (1000 * seconds > LATEST_MS || !(rate > (this.getByteRate() || presumedRate))) return;
    this.rates = [rate];
    this.hasWindow = true;
    this.startWindow();
  }

  /** Whether no data has arrived for this long. By default, the network then counts as idle. */
  isQuiet(milliseconds = LATEST_MS): boolean {
    return nowMs() - this.lastArrival > milliseconds;
  }

  /** Bytes per second; NaN while too little has arrived. */
  getByteRate(): number {
    return average(this.rates);
  }

  /** Whether `getLatestByteRate` counts only media. At first, it also counts the scripts, which may be slower. */
  isMediaKnown(): boolean {
    return this.mediaWindows >= LATEST_WINDOWS || this.rates.length === this.mediaWindows;
  }

  /** Bytes per second of the last half second in which an answer was arriving. Silence counts, too. */
  getLatestByteRate(): number {
    return average(this.getLatestRates());
  }

  /** Whether the network has just become slower. `getLatestByteRate` still counts what arrived before. */
  isSlowing(): boolean {
    const [previous, last] = this.getLatestRates();
    return nowMs() > this.othersEnd && last > 0 && DROP * last < previous;
  }

  private getLatestRates(): number[] {
    const now = nowMs();
    if (now - this.lastLook > STANDSTILL_MS) this.startWindow();
    this.lastLook = now;
    const ms = now - this.windowStart;
    // While the page fetches something else, silence says nothing about the network.
    const silent = (now > this.othersEnd && Math.min(LATEST_WINDOWS, Math.floor(ms / WINDOW_MS))) || 0;
    const rates = [...this.rates, ...Array(silent).fill((1000 * this.windowBytes) / ms)];
    return rates.slice(-LATEST_WINDOWS);
  }

  /** Forgets all earlier measurements: the speed of the network has changed. */
  restartAt(byteRate: number): void {
    this.rates = [byteRate];
  }

  /**
   * How fast the player's scripts arrived, in bytes per second. NaN if they didn't show a slow network, or once media
   * was measured.
   */
  getScriptRate(): number {
    return this.hasWindow ? Number.NaN : this.getByteRate();
  }

  /**
   * The highest rate of the latest time windows, in bytes per second. NaN while the connection is still speeding up.
   * @param isSteady measures two time windows in a row as one: if data comes in bursts, a single one may seem too fast
   */
  getCapacity(isSteady = false): number {
    const rates = isSteady ? this.rates.slice(1).map((rate, i) => average([this.rates[i], rate])) : this.rates;
    return this.hasSettled() ? Math.max(...rates) : Number.NaN;
  }

  private hasSettled(): boolean {
    const [last, previous] = this.rates.slice(-2).reverse();
    return this.hasWindow && last <= GROWTH * previous;
  }
}

function average(rates: readonly number[]): number {
  return rates.reduce((sum, rate) => sum + rate, 0) / rates.length;
}
