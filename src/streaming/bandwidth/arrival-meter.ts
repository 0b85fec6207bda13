import { nowMs } from '../../base/page/page-clock';

/** Long enough for the bursts of a thin network to even out. */
const WINDOW_MS = 250;
/** Enough to tell whether media comes quicker than the scripts before it. */
const CONFIRMING_WINDOW_MS = 100;
/** What came in earlier says little about now. */
const WINDOW_COUNT = 8;
/** A change lasts longer than a gap. */
const RECENT_WINDOWS = 4;
/** Less than one part in so many is a deep drop. */
const DEEP_DROP = 3;
/** What is missing less than this empties a buffer so slowly that the estimates notice in time. */
const SLIGHT_DROP = 1.5;
/** Connections begin slowly: while a window brings this much more than the one before, the network hasn't shown all. */
const GROWTH = 1.2;
/** Averaged over so many windows, the pauses between answers don't make a network unsteady. */
const SMOOTHED_WINDOWS = 3;
const STEADY_PART = 0.85;
/** Who has been steady for so many windows is expected to stay so, until as many later ones have forgotten a change. */
const STEADY_WINDOWS = 6;
const STEADINESS_MEMORY = 16;
/** After this pause nothing seems to be on its way. */
const QUIET_MS = 500;
/** Data that is on its way comes more often than that, also on a thin network. */
const GAP_MS = 150;
/** Whatever takes so long comes as fast as the network carries it: the slow start of its connection hardly counts. */
const LONG_LOAD_MS = 500;
const LONG_LOAD_ROUND_TRIPS = 10;
/** What such a load has shown counts like that many windows. */
const LOAD_WINDOWS = 4;
/** Smaller answers may come at once, as a few packets. */
const TELLING_BYTES = 10_000;
const RECOVERY = 2;
const PAUSES_FACTOR = 1.15;

/**
 * What a thin network has shown already: it carried the player's largest script, and whatever came beside it. Only what
 * tells when it came can show that: scripts of other hosts mostly don't. Then the media tells.
 */
function getScriptRates(): number[] {
  // What lay in the browser's cache says nothing, either.
  const loads = (performance.getEntriesByType('resource') as PerformanceResourceTiming[])
    .filter((load) => load.responseStart && load.transferSize > load.encodedBodySize)
    .sort((a, b) => b.encodedBodySize - a.encodedBodySize);
  const script = loads.find(({ name }) => name.endsWith('.js'));
  if (!script) return [];
  // On a thin network answers wait for each other. The one that waited least tells how far away the server is.
  const wait = Math.min(...loads.map((load) => load.responseStart - load.requestStart));
  const isLong = script.responseEnd - script.responseStart > Math.max(LONG_LOAD_MS, LONG_LOAD_ROUND_TRIPS * wait);
  const rate = getRateDuring(script, loads);
  // Where something else came much faster, only the script's server was slow.
  const isThin = loads.every(
    (load) => load.encodedBodySize < TELLING_BYTES || getRateDuring(load, loads) < RECOVERY * rate,
  );
  return isLong && isThin ? Array(LOAD_WINDOWS).fill(rate) : [];
}

/** Bytes per second of all that came in while this did. */
function getRateDuring({ responseStart, responseEnd }: PerformanceResourceTiming, loads: PerformanceResourceTiming[]) {
  const bytes = loads.reduce((sum, load) => {
    const sharedMs = Math.min(load.responseEnd, responseEnd) - Math.max(load.responseStart, responseStart);
    return sharedMs > 0 ? sum + (load.encodedBodySize * sharedMs) / (load.responseEnd - load.responseStart) : sum;
  }, 0);
  return (1000 * bytes) / (responseEnd - responseStart);
}

/**
 * How fast data comes in just now, over all requests together. Unlike the estimates it starts without any assumption, so
 * that it tells within half a second what a network carries.
 */
export class ArrivalMeter {
  /** Bytes per second of the latest windows. */
  private rates = getScriptRates();
  private windowStart = Number.NaN;
  private windowBytes = 0;
  private lastArrival = nowMs();
  /** Until the first media has come for a while, only scripts have told of the network. */
  private hasWindow = false;
  /** Smoothed rates of the last seconds in which the media had the network to itself. */
  private undisturbedRates = [...this.rates];
  private steadyWindows = STEADY_WINDOWS;
  /** Until then the page fetches something else beside the media. */
  othersEnd = 0;
  /** Until then no more media is asked for, unless it is needed: what the page fetches is there the sooner. */
  restEnd = 0;
  /** The page would like to fetch something that takes so long, and says so until then. */
  waiting: { seconds: number; end: number } | undefined;

  restart(): void {
    this.lastArrival = nowMs();
    if (this.hasWindow) {
      this.rates = [];
      this.undisturbedRates = [];
      // Playback goes on with nothing in reserve.
      this.steadyWindows = STEADINESS_MEMORY;
    }
    this.startWindow();
  }

  /** Another answer begins. While all requests waited for theirs, the network had nothing to carry. */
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
    // Nobody knows how long the first bytes were on their way.
    if (Number.isNaN(this.windowStart)) this.windowStart = now;
    else this.windowBytes += bytes;
    const ms = now - this.windowStart;
    if (ms < (this.rates.length && !this.hasWindow ? CONFIRMING_WINDOW_MS : WINDOW_MS)) return;
    const rate = (1000 * this.windowBytes) / ms;
    // The network has recovered since the scripts came.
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

  /** What the player's scripts have shown, where that was long enough to tell; NaN once media has. */
  getScriptRate(): number {
    return this.hasWindow ? Number.NaN : this.getByteRate();
  }

  /** What the network has shown to carry, whatever pauses it made; NaN until that is known. */
  getCapacity(): number {
    return this.hasSettled() ? Math.max(...this.rates) : Number.NaN;
  }

  private hasSettled(): boolean {
    const [last, previous] = this.rates.slice(-2).reverse();
    return this.hasWindow && last <= GROWTH * previous;
  }

  // While a video plays, only the last second counts.

  /** What it carries now, it is likely to carry in the next seconds. */
  isSteady(): boolean {
    const rates = this.undisturbedRates;
    return rates.length >= this.steadyWindows && Math.min(...rates) > STEADY_PART * Math.max(...rates);
  }

  /** The least of late: what has to be there in time can count on it. */
  getLeastByteRate(): number {
    return Math.min(...this.rates.slice(-RECENT_WINDOWS));
  }

  /** Generous about slight drops, sees deep ones before they have lasted, and none while others may cause them. */
  getCapacityAfterDrop(): number {
    if (!this.hasSettled() || nowMs() < this.othersEnd) return Number.NaN;
    return Math.min(SLIGHT_DROP * Math.max(...this.rates), DEEP_DROP * Math.max(...this.rates.slice(-RECENT_WINDOWS)));
  }

  /** It may be a burst. */
  getLatestByteRate(): number {
    return this.rates[this.rates.length - 1];
  }

  /** What has come twice in a row, as a burst doesn't. Pauses between answers make it seem a little less than it is. */
  getCapacityAfterRise(): number {
    const least = Math.min(...this.rates.slice(-2));
    return Math.min(PAUSES_FACTOR * least, Math.max(least, this.getByteRate()));
  }
}

function average(rates: readonly number[]): number {
  return rates.reduce((sum, rate) => sum + rate, 0) / rates.length;
}
