import { EventPublisher } from '../../base/events/event-publisher';

/** Prefixes that browsers put before the names of the visibility API. The standard names have none. */
const VISIBILITY_PREFIXES = ['', 'webkit', 'moz', 'ms', 'o'];

function getStateName(prefix: string): string {
  return prefix ? `${prefix}VisibilityState` : 'visibilityState';
}

function findVisibilityPrefix(): string | undefined {
  return VISIBILITY_PREFIXES.find((prefix) => getStateName(prefix) in document);
}

/** Whether the page is hidden. Returns false if the browser doesn't report this. */
export function isPageHidden(): boolean {
  const prefix = findVisibilityPrefix();
  const state = prefix !== undefined && (document as unknown as Record<string, string>)[getStateName(prefix)];
  return Boolean(state) && state !== 'visible';
}

export function getVisibilityChangeEventName(): string {
  const prefix = findVisibilityPrefix();
  return prefix === undefined ? '' : `${prefix}visibilitychange`;
}

export function addVisibilityChangeListener(listener: () => void): void {
  const name = getVisibilityChangeEventName();
  if (name) document.addEventListener(name, listener);
}

export function removeVisibilityChangeListener(listener: () => void): void {
  const name = getVisibilityChangeEventName();
  if (name) document.removeEventListener(name, listener);
}

export enum FullscreenMode {
  None = 0,
  /** The document's fullscreen element is the player (or its media element). */
  Document = 1,
  /** The host page made the player fill the window. */
  Faux = 2,
}

export enum VisibilityState {
  Normal = 0,
  Minimized = 1,
  Fullscreen = 2,
  Background = 3,
  Wireless = 4,
  Inline = 5,
}

/**
 * How visible the player is. Code that changes a field must call `updateVisibilityState` afterwards, except when the
 * page is being left.
 */
export class PlayerVisibility extends EventPublisher<{ visibilitystatechange: [] }> {
  fullscreenMode = FullscreenMode.None;
  /** Whether the video plays on a wireless device, such as a TV set. */
  isWirelessActive = false;
  minimizedView = false;
  inlineView = false;
  /** Whether the viewer is leaving the page. Browsers report such a page as hidden only later. */
  isPageLeft = false;
  private state = this.computeState();
  private readonly onPageChange = () => this.updateVisibilityState();

  constructor() {
    super();
    addVisibilityChangeListener(this.onPageChange);
  }

  isFullscreen(): boolean {
    return this.fullscreenMode !== FullscreenMode.None;
  }

  isBackground(): boolean {
    return this.isPageLeft || isPageHidden();
  }

  updateVisibilityState(): void {
    const state = this.computeState();
    if (state === this.state) return;
    // Stores the state before it raises the event, because a listener may call this method again.
    this.state = state;
    this.publish('visibilitystatechange');
  }

  private computeState(): VisibilityState {
    if (this.isWirelessActive) return VisibilityState.Wireless;
    if (this.isBackground()) return VisibilityState.Background;
    if (this.isFullscreen()) return VisibilityState.Fullscreen;
    if (this.minimizedView) return VisibilityState.Minimized;
    return this.inlineView ? VisibilityState.Inline : VisibilityState.Normal;
  }

  protected override releaseResources(): void {
    removeVisibilityChangeListener(this.onPageChange);
    super.releaseResources();
  }
}
