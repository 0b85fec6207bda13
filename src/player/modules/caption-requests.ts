import { OneShotTimer } from '../../base/timing/timers';
import type { PlayerEvents } from '../app/player-events';
import type { CaptionsModule, ModuleSlots } from './module-types';

type CaptionRequest = (captions: CaptionsModule) => unknown;

const SWITCH_ON = 'on';

/** If the module hasn't loaded after this time, the controls show captions as off again. */
const PATIENCE_MS = 10000;

/** Keeps what viewers and host pages want of the captions until their module has loaded. */
export class CaptionRequests {
  /** The waiting requests by name, oldest first. */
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

  /** Whether captions are on, or will be when their module has loaded. Captions that nobody chose don't count. */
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
    // If the video starts with captions, they are on already.
    this.ask(SWITCH_ON, (module) => this.areOn() || module.toggleCaptions());
    this.patience.start();
    this.showChange();
  }

  private takeBack(): boolean {
    const wasWaiting = this.waiting.delete(SWITCH_ON);
    if (wasWaiting) this.showChange();
    return wasWaiting;
  }

  /** Updates the controls. The host gets no event, because nothing has changed for it. */
  private showChange(): void {
    this.events.raiseInternalEvent('onApiChange');
  }

  /**
   * Returns the result of `request` if the module has loaded. If not, the request waits for it, in place of an older
   * one with this name.
   */
  ask(name: string, request: CaptionRequest): unknown {
    if (!this.slots.captions) this.loadModule();
    const { captions } = this.slots;
    if (captions) return request(captions);
    // The video has no captions. The request isn't kept, as it was not meant for the next video.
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

  /** Called when the module has loaded. */
  passTo(captions: CaptionsModule): void {
    const requests = Array.from(this.waiting.values());
    this.waiting.clear();
    for (const request of requests) request(captions);
  }
}
