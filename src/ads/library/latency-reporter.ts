import { sendBeacon, sendImagePing } from '../../base/net/pings';
import { getPageGlobal, setPageGlobal } from '../../base/page/page-globals';
import { adErrorScriptHost, adTimingHost } from '../../base/page/service-settings';
import { OneShotTimer } from '../../base/timing/timers';
import { SampledErrorReporter } from './error-reports';
import { PerformanceTimer, type TimingEvent } from './performance-timer';

const FAILED_BEACON = 358;
const MAX_URL_LENGTH = 8000;
/** The collected times are sent as soon as the address of the request has this many characters. */
const FULL_URL_LENGTH = 6000;
/** Milliseconds until the first times are sent, even if the page hasn't loaded by then. */
const PATIENCE = 5000;
/** Milliseconds between the page's "load" event and the next report, so that it includes what happens at that event. */
const LOAD_DELAY = 1100;

interface LatencyReporterOptions {
  samplingRate: number;
  scheme: string;
  host: string;
  path: string;
  service: string;
  maximumSends?: number;
  /** If true, nothing is sent before `allowSending` is called. */
  startsDisabled?: boolean;
  window: Window;
  /** Steps that were measured before this reporter was created. They are sent, too. */
  events?: TimingEvent[];
}

/** Measures times and sends them, many in one request. */
export class LatencyReporter extends PerformanceTimer {
  private sendCount = 0;
  private isSendingAllowed: boolean;
  private readonly fixedParams = new Map<string, string>();
  /** The measured times as texts to send, by parameter name: "met." and the type of the step. */
  private readonly metrics = new Map<string, string>();
  private readonly unloadCallbacks: (() => void)[] = [];
  private readonly flushTimer = new OneShotTimer(() => this.flushLatencyBeacon());
  /** Started by the page's "load" event. Sends what was measured while the page loaded. */
  private readonly loadTimer = new OneShotTimer(() => this.flushLatencyBeacon());
  private readonly errors = new SampledErrorReporter(adErrorScriptHost);
  private readonly onLoad = () => this.loadTimer.start(LOAD_DELAY);
  private readonly onUnload = () => this.handleUnload();

  constructor(private readonly options: LatencyReporterOptions) {
    super(options.samplingRate, options.window, options.events);
    this.isSendingAllowed = !options.startsDisabled;
    const { deviceMemory } = navigator as Navigator & { deviceMemory?: number };
    if (deviceMemory) this.setFixedParameter('dmc', deviceMemory);
    this.renewPageId();
    for (const event of this.events) this.addLatencyMetric(event);
    const isLoaded = options.window.document.readyState === 'complete';
    this.flushTimer.start(isLoaded ? 0 : PATIENCE);
    if (!isLoaded) options.window.addEventListener('load', this.onLoad);
    options.window.addEventListener('pagehide', this.onUnload);
  }

  allowSending(): void {
    this.isSendingAllowed = true;
  }

  /** Adds a function to call when the viewer leaves the page. It may record some last times before they are sent. */
  addUnloadCallback(callback: () => void): void {
    this.unloadCallbacks.push(callback);
  }

  /** Sets a parameter that is sent with every request. */
  setFixedParameter(key: string, value: unknown): void {
    this.fixedParams.set(key, String(value));
  }

  override recordTiming(event: TimingEvent): void {
    if (!this.isEnabled() || this.hasSentAll()) return;
    super.recordTiming(event);
    this.addLatencyMetric(event);
  }

  override disable(): void {
    super.disable();
    this.flushTimer.stop();
    this.loadTimer.stop();
    this.metrics.clear();
    this.window.removeEventListener('load', this.onLoad);
    this.window.removeEventListener('pagehide', this.onUnload);
  }

  flushLatencyBeacon(): void {
    if (!this.isEnabled() || !this.isSendingAllowed) return;
    try {
      if (this.metrics.size > 0) this.send();
    } catch (error) {
      this.errors.reportSampledError(FAILED_BEACON, error);
    }
    this.metrics.clear();
    this.events.length = 0;
    this.flushTimer.stop();
  }

  private send(): void {
    this.sendCount++;
    const url = this.buildUrl();
    if (this.options.host !== adTimingHost || !sendBeacon(url)) sendImagePing(url);
    this.renewPageId();
    if (this.hasSentAll()) this.disable();
  }

  private hasSentAll(): boolean {
    return this.sendCount >= (this.options.maximumSends ?? Infinity);
  }

  private renewPageId(): void {
    this.setFixedParameter('puid', `${(this.sendCount + 1).toString(36)}~${Date.now().toString(36)}`);
  }

  private addLatencyMetric(event: TimingEvent): void {
    const key = `met.${event.type}`;
    const text = describeTiming(event);
    const isNew = !this.metrics.has(key);
    const addedLength = isNew ? measureParam(key, text) : text.length + 1;
    if (this.measureUrl() + addedLength > MAX_URL_LENGTH) this.flushLatencyBeacon();
    const earlier = this.metrics.get(key);
    this.metrics.set(key, earlier === undefined ? text : `${earlier}~${text}`);
    if (this.measureUrl() >= FULL_URL_LENGTH) this.flushLatencyBeacon();
  }

  private measureUrl(): number {
    const { scheme, host, path, service } = this.options;
    let length = `${scheme}//${host}${path}${service}`.length + 1;
    for (const [key, value] of [...this.fixedParams, ...this.metrics]) length += measureParam(key, value);
    return length;
  }

  private buildUrl(): string {
    const { scheme, host, path, service } = this.options;
    const pageParams = Object.entries(getPageGlobal<Record<string, unknown>>('norbix_timing_params') ?? {});
    setPageGlobal('norbix_timing_params', undefined);
    const sentKeys = new Set<string>();
    let url = `${scheme}//${host}${path}${service}`;
    for (const [key, value] of [...this.fixedParams, ...this.metrics, ...pageParams]) {
      if (sentKeys.has(key) || (!value && value !== 0)) continue;
      sentKeys.add(key);
      url += `&${encodeURIComponent(key)}=${encodeURIComponent(String(value))}`;
    }
    return url;
  }

  private handleUnload(): void {
    for (const callback of this.unloadCallbacks) {
      try {
        callback();
      } catch {
        // The times are sent even if a callback fails.
      }
    }
    this.flushLatencyBeacon();
  }
}

/** Returns the parameter's length in the address, with its "&" and "=". */
function measureParam(key: string, value: string): number {
  return key.length + value.length + 2;
}

/** Returns "label_slot.start_duration", with the numbers in base 36. */
function describeTiming({ label, slotId, value, duration }: TimingEvent): string {
  const length = Math.round(duration);
  const slot = slotId ? `_${slotId}` : '';
  return `${label}${slot}.${Math.round(value).toString(36)}${length > 0 ? `_${length.toString(36)}` : ''}`;
}
