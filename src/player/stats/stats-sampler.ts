import { Disposable } from '../../base/events/disposable';
import { OneShotTimer } from '../../base/timing/timers';

/** The last numbers of a series, in storage that never grows. */
export class RingBuffer {
  private readonly storage: Float32Array;
  private writeIndex: number;
  private readIndex: number;

  constructor(capacity: number) {
    this.storage = new Float32Array(capacity);
    this.writeIndex = this.readIndex = capacity - 1;
  }

  add(value: number): void {
    this.writeIndex = (this.writeIndex + 1) % this.storage.length;
    this.storage[this.writeIndex] = value;
  }

  clear(): void {
    this.storage.fill(0);
    this.writeIndex = this.readIndex = this.storage.length - 1;
  }

  getLatestRingValue(): number {
    return this.storage[this.writeIndex] || 0;
  }

  /** The values that were not taken yet, oldest first. */
  drain(): number[] {
    const values: number[] = [];
    while (this.readIndex !== this.writeIndex) {
      this.readIndex = (this.readIndex + 1) % this.storage.length;
      values.push(this.storage[this.readIndex]);
    }
    return values;
  }
}

const SERIES_LENGTH = 100;
const SAMPLE_INTERVAL = 250;

/** Samples of one statistic. In delta mode it keeps the differences between them. */
export class StatSeries {
  readonly ring = new RingBuffer(SERIES_LENGTH);
  private previous = Number.NaN;

  constructor(private readonly deltaMode = false) {}

  update(value: number): void {
    this.ring.add(this.deltaMode ? value - this.previous || 0 : value);
    this.previous = value;
  }

  clear(): void {
    this.ring.clear();
    // What was counted until now belongs to no sample that comes.
    this.previous = Number.NaN;
  }
}

/** Reads a few figures of a playback four times a second, while the statistics panel and its graphs ask for them. */
export class StatsSampler extends Disposable {
  private readonly sources = new Map<string, () => number>();
  private readonly series = new Map<string, StatSeries>();
  private readonly timer = this.registerDisposable(new OneShotTimer(() => this.takeSamples(), SAMPLE_INTERVAL));
  /** Since somebody asked. */
  private sampleCount = 0;

  /** Somebody asks. */
  start(): void {
    this.sampleCount = 0;
    if (this.timer.isActive()) return;
    this.clear();
    this.takeSamples();
  }

  stop(): void {
    this.timer.stop();
  }

  addStat(name: string, source: () => number, deltaMode = false): void {
    this.sources.set(name, source);
    this.series.set(name, new StatSeries(deltaMode));
  }

  clear(): void {
    this.series.forEach((series) => {
      series.clear();
    });
  }

  /** The samples that were not taken yet, oldest first. */
  drainStatSamples(name: string): number[] {
    this.start();
    return this.series.get(name)?.ring.drain() ?? [];
  }

  getLatestStatSample(name: string): number {
    this.start();
    return this.series.get(name)?.ring.getLatestRingValue() ?? 0;
  }

  private takeSamples(): void {
    this.sources.forEach((source, name) => {
      this.series.get(name)!.update(source());
    });
    // No more fit into the series.
    if (++this.sampleCount < SERIES_LENGTH) this.timer.start();
  }
}
