import { getPageGlobal } from '../../base/page/page-globals';

/** One measured step. */
export interface TimingEvent {
  label: string;
  type: number | string;
  /** Start of the step, in milliseconds of the window's clock. */
  value: number;
  duration: number;
  uniqueId?: string;
  slotId?: string;
}

/**
 * Returns whether steps are also marked in the browser's own list of measurements. Pages have to ask for it, because
 * the marks fill that list.
 */
export function arePerformanceMarksAllowed(): boolean {
  return Boolean(getPageGlobal('norbix_measure_js_timing'));
}

let eventCount = 0;

/** Measures how long steps take. */
export class PerformanceTimer {
  private isOn: boolean;

  /** `samplingRate`: share of the pages that measure. */
  constructor(
    samplingRate: number,
    protected readonly window: Window,
    /** The measured steps. A timer may continue the list of another timer. */
    readonly events: TimingEvent[] = [],
  ) {
    this.isOn = Math.random() < samplingRate;
  }

  isEnabled(): boolean {
    return this.isOn;
  }

  /** Stops all measurements for good. */
  disable(): void {
    this.isOn = false;
  }

  getTime(): number {
    return this.window.performance.now();
  }

  start(label: string, type: number | string): TimingEvent | undefined {
    if (!this.isOn) return undefined;
    const event = { label, type, value: this.getTime(), duration: 0, uniqueId: `${label}_${++eventCount}` };
    this.mark(event, 'start');
    return event;
  }

  end(event: TimingEvent | undefined): void {
    if (!event) return;
    event.duration = this.getTime() - event.value;
    this.mark(event, 'end');
    this.recordTiming(event);
  }

  /** Drops a step that has failed, because its duration means nothing. */
  discard(event: TimingEvent | undefined): void {
    if (event) this.window.performance.clearMarks(getMarkName(event, 'start'));
  }

  recordTiming(event: TimingEvent): void {
    if (this.isOn) this.events.push(event);
  }

  private mark(event: TimingEvent, end: string): void {
    if (arePerformanceMarksAllowed()) this.window.performance.mark(getMarkName(event, end));
  }
}

function getMarkName({ uniqueId }: TimingEvent, end: string): string {
  return `norb_${uniqueId}_${end}`;
}
