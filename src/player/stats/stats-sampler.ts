import { Disposable } from '../../base/events/disposable';
import { OneShotTimer } from '../../base/timing/timers';

/** Keeps the last numbers of a series in an array of fixed size. */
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

  /** Returns the values that were added since the last such call. The oldest comes first. */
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

/** Samples of one statistic. In delta mode, the differences between the samples are stored. */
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
    // Forgets the last sample. Otherwise the next difference would include everything since then.
    this.previous = Number.NaN;
  }
}

/** Reads some values of a playback four times a second, as long as the statistics panel asks for them. */
export class StatsSampler extends Disposable {
  private readonly sources = new Map<string, () => number>();
  private readonly series = new Map<string, StatSeries>();
  private readonly timer = this.registerDisposable(new OneShotTimer(() => this.takeSamples(), SAMPLE_INTERVAL));
  /** Number of samples that were taken since somebody last asked for any. */
  private sampleCount = 0;

  /** Begins or continues to take samples. Called each time that somebody asks for samples. */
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

  /** Returns the samples that were taken since the last such call. The oldest comes first. */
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
    // Stops when the series is full and nobody has asked for samples meanwhile.
    if (++this.sampleCount < SERIES_LENGTH) this.timer.start();
  }
}
