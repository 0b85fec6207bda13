import { getPageGlobal } from '../../base/page/page-globals';

/** One measured step. */
export interface TimingEvent {
  label: string;
  type: number | string;
  /** When it began, in milliseconds of the window's own clock. */
  value: number;
  duration: number;
  uniqueId?: string;
  slotId?: string;
}

/** Marks fill the browser's own record of the page, so they are set only on pages that ask to be measured. */
export function arePerformanceMarksAllowed(): boolean {
  return Boolean(getPageGlobal('norbix_measure_js_timing'));
}

let eventCount = 0;

/** Keeps how long steps took. */
export class PerformanceTimer {
  private isOn: boolean;

  /** The rate is the share of pages that measure. */
  constructor(
    samplingRate: number,
    protected readonly window: Window,
    /** A timer may go on with the list of another one. */
    readonly events: TimingEvent[] = [],
  ) {
    this.isOn = Math.random() < samplingRate;
  }

  isEnabled(): boolean {
    return this.isOn;
  }

  /** For good. */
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

  /** For a step that failed: its time says nothing. */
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
