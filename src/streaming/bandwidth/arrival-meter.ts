import { nowMs } from '../../base/page/page-clock';

/** The speed is measured in time windows of this length, which is enough to even out the bursts of a slow network. */
const WINDOW_MS = 250;
/**
 * Length of the first time window in which media is measured, if the speed of the network was first measured by the
 * player's scripts. That is enough to see whether media arrives faster.
 */
const CONFIRMING_WINDOW_MS = 100;
/** How many of the latest time windows are stored. Older ones say little about the current speed. */
const WINDOW_COUNT = 8;
/** How many time windows count as recent. Together they are longer than a mere gap in the data. */
const RECENT_WINDOWS = 4;
/**
 * The network counts as too slow if, in all recent time windows, the byte rate was below what the video needs, divided
 * by this.
 */
const DEEP_DROP = 3;
/**
 * A smaller drop in speed counts only if it lasts: in all stored time windows, the byte rate was below what the video
 * needs, divided by this.
 */
const SLIGHT_DROP = 1.5;
/** If data arrives more than this many times faster than a moment before, the connection is still speeding up. */
const GROWTH = 1.2;
/**
 * Byte rates are averaged over this many time windows, so that pauses between answers don't make a network seem
 * unsteady.
 */
const SMOOTHED_WINDOWS = 3;
const STEADY_PART = 0.85;
/**
 * A network counts as steady after this many time windows with nearly the same byte rate. Only the last
 * `STEADINESS_MEMORY` windows are compared.
 */
const STEADY_WINDOWS = 6;
const STEADINESS_MEMORY = 16;
/** If no data arrives for this long, the network counts as idle. */
const QUIET_MS = 500;
/**
 * If no data arrives for longer than this, one answer has ended and the next hasn't begun. Within an answer, gaps are
 * shorter, even on a slow network.
 */
const GAP_MS = 150;
/** Data that has been waiting to be read arrives within this time, faster than the network carries it. */
const BURST_MS = 30;
/** A download that takes this long shows the speed of the network: the slow start of its connection hardly counts. */
const LONG_LOAD_MS = 500;
const LONG_LOAD_ROUND_TRIPS = 10;
/** The speed that one long download shows has the same weight as this many measured time windows. */
const LOAD_WINDOWS = 4;
/**
 * Answers with fewer bytes than this say nothing about the speed of the network: they may arrive at once, in a few
 * packets.
 */
const TELLING_BYTES = 10_000;
const RECOVERY = 2;
const PAUSES_FACTOR = 1.15;

/**
 * Returns how many bytes per second arrived while the browser loaded the player's largest script, `LOAD_WINDOWS` times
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
    (load) => load.encodedBodySize < TELLING_BYTES || getRateDuring(load, loads) < RECOVERY * rate,
  );
  return isLong && isThin ? Array(LOAD_WINDOWS).fill(rate) : [];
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
  /** False until media was measured. Until then, `rates` come from scripts. */
  hasWindow = false;
  /** Smoothed rates of the last seconds in which the page fetched nothing but media. */
  private undisturbedRates = [...this.rates];
  private steadyWindows = STEADY_WINDOWS;
  /** Time of `nowMs()` until which the page is probably fetching something else beside the media. */
  othersEnd = 0;
  /** Time of `nowMs()` until which only urgent media is requested, so that the page's other downloads arrive sooner. */
  restEnd = 0;
  /** A download that the page may not start yet: the seconds it would take, and when this entry stops counting. */
  waiting: { seconds: number; end: number } | undefined;

  restart(): void {
    this.lastArrival = nowMs();
    if (this.hasWindow) {
      this.rates = [];
      this.undisturbedRates = [];
      // Nothing is buffered after a seek, so the network has to prove steady for longer.
      this.steadyWindows = STEADINESS_MEMORY;
    }
    this.startWindow();
  }

  /** Call when an answer begins to arrive. A pause before it isn't measured: the network had nothing to carry. */
  startAnswer(): void {
    if (nowMs() - this.lastArrival > GAP_MS) this.startWindow();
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
    // Media arrives much faster than the scripts did: the network has recovered, so the rates of the scripts are
    // dropped.
    if (rate > RECOVERY * this.getScriptRate()) this.rates = [];
    this.rates.push(rate);
    this.hasWindow = true;
    if (this.rates.length > WINDOW_COUNT) this.rates.shift();
    this.windowStart = now;
    this.windowBytes = 0;
    if (now < this.othersEnd) return;
    this.undisturbedRates.push(average(this.rates.slice(-SMOOTHED_WINDOWS)));
    if (this.undisturbedRates.length > STEADINESS_MEMORY) this.undisturbedRates.shift();
  }

  isQuiet(milliseconds = QUIET_MS): boolean {
    return nowMs() - this.lastArrival > milliseconds;
  }

  /** Bytes per second; NaN while too little has arrived. */
  getByteRate(): number {
    return average(this.rates);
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
   */
  getCapacity(): number {
    return this.hasSettled() ? Math.max(...this.rates) : Number.NaN;
  }

  private hasSettled(): boolean {
    const [last, previous] = this.rates.slice(-2).reverse();
    return this.hasWindow && last <= GROWTH * previous;
  }

  // The methods below are for a video that is playing.

  /** Whether the rate has hardly changed of late, so that it is likely to last. */
  isSteady(): boolean {
    const rates = this.undisturbedRates;
    return rates.length >= this.steadyWindows && Math.min(...rates) > STEADY_PART * Math.max(...rates);
  }

  /** The lowest recent rate, in bytes per second. Use it for media that must arrive in time. */
  getLeastByteRate(): number {
    return Math.min(...this.rates.slice(-RECENT_WINDOWS));
  }

  /** The average of the last second, in bytes per second. */
  getRecentByteRate(): number {
    return average(this.rates.slice(-RECENT_WINDOWS));
  }

  /**
   * Bytes per second that the network still carries after it has become slower, generously estimated. A deep drop
   * counts after a second, a small one only if it lasts. NaN if other downloads of the page may be the cause, or if the
   * rate is rising.
   */
  getCapacityAfterDrop(): number {
    if (!this.hasSettled() || nowMs() < this.othersEnd) return Number.NaN;
    return Math.min(SLIGHT_DROP * Math.max(...this.rates), DEEP_DROP * Math.max(...this.rates.slice(-RECENT_WINDOWS)));
  }

  /** Bytes per second in the latest time window alone. A short burst of data can make this much too high. */
  getLatestByteRate(): number {
    return this.rates[this.rates.length - 1];
  }

  /**
   * Bytes per second that the network carries after it has become faster. Only a rise over two windows counts, since a
   * burst is shorter. A little is added for the pauses between answers.
   */
  getCapacityAfterRise(): number {
    const least = Math.min(...this.rates.slice(-2));
    return Math.min(PAUSES_FACTOR * least, Math.max(least, this.getByteRate()));
  }
}

function average(rates: readonly number[]): number {
  return rates.reduce((sum, rate) => sum + rate, 0) / rates.length;
}
