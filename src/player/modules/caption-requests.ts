import { OneShotTimer } from '../../base/timing/timers';
import type { PlayerEvents } from '../app/player-events';
import type { CaptionsModule, ModuleSlots } from './module-types';

type CaptionRequest = (captions: CaptionsModule) => unknown;

const SWITCH_ON = 'on';

/**
 * Milliseconds. If the viewer has switched captions on, but their module hasn't loaded after this time, the controls
 * show captions as off again.
 */
const PATIENCE_MS = 10000;

/** Keeps what viewers and host pages want from the captions module, until that module has loaded. */
export class CaptionRequests {
  /** The requests that wait for the module, by name. The oldest comes first. */
  private readonly waiting = new Map<string, CaptionRequest>();
  private readonly patience = new OneShotTimer(() => this.takeBack(), PATIENCE_MS);

  constructor(
    private readonly slots: Readonly<ModuleSlots>,
    private readonly events: PlayerEvents,
    private readonly isModuleWanted: () => boolean,
    private readonly loadModule: () => void,
    private readonly mayModuleCome: () => boolean,
  ) {}

  /** Whether the current video has captions, even if their module hasn't loaded yet. */
  areAvailable(): boolean {
    return Boolean(this.slots.captions) || this.isModuleWanted();
  }

  /**
   * Whether captions are on, or will be when their module has loaded. Returns false if only forced captions are shown,
   * which viewers can't switch off.
   */
  areOn(): boolean {
    const { captions } = this.slots;
    if (!captions) return this.waiting.has(SWITCH_ON);
    const track = captions.applyOption('track') as { displayName?: string } | null;
    return Boolean(track?.displayName);
  }

  toggle(): void {
    const { captions } = this.slots;
    if (captions) {
      captions.toggleCaptions();
      return;
    }
    if (this.takeBack()) return;
    // Doesn't toggle captions that are on as soon as their module has loaded, because the video starts with them.
    this.ask(SWITCH_ON, (module) => this.areOn() || module.toggleCaptions());
    this.patience.start();
    this.showChange();
  }

  private takeBack(): boolean {
    const wasWaiting = this.waiting.delete(SWITCH_ON);
    if (wasWaiting) this.showChange();
    return wasWaiting;
  }

  /** Updates the controls. Host pages get no event, because nothing has changed for them. */
  private showChange(): void {
    this.events.raiseInternalEvent('onApiChange');
  }

  /**
   * Passes the module to `request`, and returns the result. If the module hasn't loaded yet, returns undefined, and the
   * request waits for it. A newer request with the same name replaces a waiting one.
   */
  ask(name: string, request: CaptionRequest): unknown {
    if (!this.slots.captions) this.loadModule();
    const { captions } = this.slots;
    if (captions) return request(captions);
    // Drops the request if the video has no captions, because it wasn't meant for the next video.
    if (!this.mayModuleCome()) return undefined;
    this.waiting.delete(name);
    this.waiting.set(name, request);
    return undefined;
  }

  areWaiting(): boolean {
    return this.waiting.size > 0;
  }

  withdrawAll(): void {
    this.waiting.clear();
  }

  /** Runs the waiting requests. Called when the module has loaded. */
  passTo(captions: CaptionsModule): void {
    const requests = Array.from(this.waiting.values());
    this.waiting.clear();
    for (const request of requests) request(captions);
  }
}
