/*
 * Supplies data on the page and passes them to listeners. A `MeasurementEnvironment` holds a state
 * and the latest sample, and can hand its work to another environment that it listens to. A
 * provider pairs one environment with the kind of element observer that suits it. The composite
 * provider links several environments into a chain and uses the last one, where states and samples
 * of the earlier ones arrive.
 */
import { getPageVisibilityCode, getWindowSize } from '../page-measures';
import type { Rect, Size } from '../rectangles';
import type { TrackedElement } from '../tracked-element';
import type { ViewabilityState } from '../viewability-state';
import { type ElementObserver, GeometryElementObserver, IntersectionElementObserver } from './element-observers';

/**
 * The order matters, because environments compare these values: a higher one works better.
 */
export enum EnvironmentState {
  Failed,
  Pending,
  Ready,
}

/** What one source ("environment") knows of the page at one moment. */
export interface PageSample {
  /** When the data came. -1 until the first data have come. */
  readonly time: number;
  readonly topSize?: Size;
  readonly ownSize?: Size;
  readonly isVisible: boolean;
  /**
   * The environment that made the sample. Forwarding keeps it, so a listener at the end of a chain
   * can tell the origin.
   */
  readonly environment: MeasurementEnvironment;
  readonly viewportSize?: Size;
  /** The visible part, in coordinates of the page. */
  readonly viewport?: Rect;
}

export interface EnvironmentListener {
  onEnvironmentStateChange(environment: MeasurementEnvironment): void;
  onEnvironmentData?(sample: PageSample): void;
}

/** A source that reports what the page shows. It can listen to another source, and leave the work to that one. */
export class MeasurementEnvironment implements EnvironmentListener {
  readonly listeners = new Set<EnvironmentListener>();
  sample: PageSample = { time: -1, isVisible: getPageVisibilityCode() <= 1, environment: this };
  /**
   * Starts at `level`, the state that this environment offers by itself and returns to when the
   * other one does worse.
   */
  protected state: EnvironmentState = this.level;
  protected isInitialized = false;
  /**
   * Points to this environment itself until another one takes over.
   */
  private active: MeasurementEnvironment = this;
  /**
   * An empty text means that `fail()` hasn't been called with a reason.
   */
  private failureReason = '';

  constructor(
    readonly window: Window,
    private readonly level: EnvironmentState,
    protected name: string,
  ) {}

  isAvailable(): boolean {
    return this.isSupported();
  }

  isSupported(): boolean {
    return true;
  }

  initialize(): void {
    this.isInitialized = true;
  }

  /**
   * Runs on disposal and when another environment takes over the work. Subclasses that monitor
   * something end it here.
   */
  stopMonitoring(): void {}

  dispose(): void {
    this.stopMonitoring();
    this.listeners.clear();
  }

  getState(): EnvironmentState {
    return this.state;
  }

  hasFailed(): boolean {
    return this.failureReason !== '';
  }

  getFailureReason(): string {
    return this.failureReason;
  }

  getMethodName(): string {
    // Follows the chain down to the environment that does the work.
    return this.active === this ? this.name : this.active.getMethodName();
  }

  getParams(): Record<string, unknown> {
    return {};
  }

  fail(reason: string): void {
    // Has to be set before the state, because listeners ask for the reason while they are being
    // notified.
    this.failureReason = reason;
    this.setState(EnvironmentState.Failed);
  }

  protected setState(state: EnvironmentState): void {
    this.state = state;
    // Loops over a copy, since listeners may remove themselves during the call, as
    // `EnvironmentChooser` does on failure.
    for (const listener of [...this.listeners]) listener.onEnvironmentStateChange(this);
  }

  protected publishSample(sample: PageSample): void {
    // Stored before the listeners run, because element observers read `sample` from the
    // environment instead of using the argument.
    this.sample = sample;
    for (const listener of [...this.listeners]) listener.onEnvironmentData?.(sample);
  }

  protected makeSample(time: number, viewportSize: Size | undefined, viewport: Rect | undefined): PageSample {
    return {
      time,
      topSize: getWindowSize(true),
      ownSize: getWindowSize(false, this.window),
      isVisible: getPageVisibilityCode() <= 1,
      environment: this,
      viewportSize,
      viewport,
    };
  }

  /** The other environment takes over if it works at least as well as this one. */
  onEnvironmentStateChange(other: MeasurementEnvironment): void {
    const state = other.getState();
    // Equal states favour the other one. With a level of `Pending`, a `Ready` source takes over;
    // if it then fails, this environment becomes active again and its state returns to `Pending`.
    const takesOver = state >= this.level;
    this.active = takesOver ? other : this;
    // If both are pending, this environment keeps monitoring although the other one is active, so
    // the work goes on while the other isn't ready. A level of `Failed` has nothing to keep
    // running.
    if (takesOver && !(state === EnvironmentState.Pending && this.level !== EnvironmentState.Failed)) {
      this.stopMonitoring();
    }
    const next = takesOver ? state : this.level;
    // Listeners hear of a change just when the resulting state differs, not on each event of the
    // other environment.
    if (next !== this.state) this.setState(next);
  }

  onEnvironmentData(sample: PageSample): void {
    // Samples of the other environment are dropped while this one does the work itself.
    if (this.active !== this) this.publishSample(sample);
  }
}

/** Provides a source that reports what the page shows, and the observers that measure elements with its data. */
export abstract class EnvironmentProvider {
  constructor(readonly environment: MeasurementEnvironment) {}

  isAvailable(): boolean {
    return this.isSupported();
  }

  abstract isSupported(): boolean;

  abstract create(element: TrackedElement): ElementObserver;

  /** Returns whether the environment can start. The callback runs if it fails later. */
  init(_onFailure: () => void): boolean {
    // The callback is ignored here; the composite provider overrides this to use it.
    return true;
  }

  getMethodName(): string {
    return this.environment.getMethodName();
  }

  dispose(): void {
    this.environment.dispose();
  }
}

/** Measures each element with the browser's IntersectionObserver. */
export class IntersectionObserverProvider extends EnvironmentProvider {
  constructor(private readonly state: ViewabilityState) {
    // Starts as `Ready`, since the browser does the measuring and no page data have to arrive
    // first.
    super(new MeasurementEnvironment(window, EnvironmentState.Ready, 'nio'));
  }

  override isAvailable(): boolean {
    const mode = this.state.flags.getFlagValue('nio_mode');
    // Mode 1 allows this method inside iframes, mode 2 everywhere. Mode 2 also turns on the
    // synchronous reads in `create()`.
    return (mode === 2 || (mode === 1 && this.state.isInIframe)) && this.isSupported();
  }

  isSupported(): boolean {
    const { flags, method } = this.state;
    return method !== 'exc' && flags.getFlagValue('inapp') !== 1 && 'IntersectionObserver' in window;
  }

  create(element: TrackedElement): ElementObserver {
    const readsSynchronously = this.state.flags.getFlagValue('nio_mode') === 2;
    return new IntersectionElementObserver(element, this.environment, readsSynchronously);
  }
}

/** Several environments, each of which takes over from the one before it if that fails. */
export class CompositeEnvironmentProvider extends EnvironmentProvider implements EnvironmentListener {
  private readonly environments: readonly MeasurementEnvironment[];
  /**
   * Used for the method name alone. Element observers work with `environment`, the end of the
   * chain.
   */
  private active = this.environment;
  private onFailure: (() => void) | undefined;

  constructor(candidates: readonly MeasurementEnvironment[]) {
    const environments = candidates.filter((environment) => environment.isAvailable());
    // If no candidate is available, a failed placeholder fills the required field, and
    // `isAvailable()` returns false because the list is empty.
    super(environments[environments.length - 1] ?? new MeasurementEnvironment(window, EnvironmentState.Failed, ''));
    this.environments = environments;
    // `slice(1)` shifts the indexes by one, so `environments[index]` is the predecessor. Of A, B
    // and C, B listens to A and C listens to B.
    environments.slice(1).forEach((environment, index) => {
      environments[index].listeners.add(environment);
    });
  }

  override isAvailable(): boolean {
    return this.environments.length > 0;
  }

  isSupported(): boolean {
    return this.environments.some((environment) => environment.isSupported());
  }

  override init(onFailure: () => void): boolean {
    this.onFailure = onFailure;
    for (const environment of this.environments) environment.initialize();
    // Added after initialization, so a failure during it doesn't run the callback. The return
    // value reports that case.
    this.environment.listeners.add(this);
    return !this.environment.hasFailed();
  }

  onEnvironmentStateChange(environment: MeasurementEnvironment): void {
    if (environment.getState() === EnvironmentState.Failed) this.onFailure?.();
  }

  onEnvironmentData({ environment }: PageSample): void {
    // Takes the sample's origin, which may be an earlier environment of the chain.
    this.active = environment;
  }

  override getMethodName(): string {
    return this.active.getMethodName();
  }

  create(element: TrackedElement): ElementObserver {
    return new GeometryElementObserver(element, this.environment);
  }

  override dispose(): void {
    for (const environment of this.environments) environment.dispose();
    // Covers the placeholder too, which isn't in the list.
    super.dispose();
  }
}
