import { OneShotTimer } from '../../base/timing/timers';
import type { PlayerEvents } from '../app/player-events';
import type { CaptionsModule, ModuleSlots } from './module-types';

type CaptionRequest = (captions: CaptionsModule) => unknown;

const SWITCH_ON = 'on';

/** After this time without the module nobody should see captions as switched on. */
const PATIENCE_MS = 10000;

/** What viewers and host pages ask of captions. It waits here until their module has come. */
export class CaptionRequests {
  /** By name, in the order in which they came. */
  private readonly waiting = new Map<string, CaptionRequest>();
  private readonly patience = new OneShotTimer(() => this.takeBack(), PATIENCE_MS);

  constructor(
    private readonly slots: Readonly<ModuleSlots>,
    private readonly events: PlayerEvents,
    private readonly isModuleWanted: () => boolean,
    private readonly loadModule: () => void,
    private readonly mayModuleCome: () => boolean,
  ) {}

  /** The current video has captions, whether or not their module is there. */
  areAvailable(): boolean {
    return Boolean(this.slots.captions) || this.isModuleWanted();
  }

  /** Also when they are still to come. Captions that nobody chose don't count. */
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
    // The video may start with captions.
    this.ask(SWITCH_ON, (module) => this.areOn() || module.toggleCaptions());
    this.patience.start();
    this.showChange();
  }

  private takeBack(): boolean {
    const wasWaiting = this.waiting.delete(SWITCH_ON);
    if (wasWaiting) this.showChange();
    return wasWaiting;
  }

  /** Only to the controls: the host has nothing new to read. */
  private showChange(): void {
    this.events.raiseInternalEvent('onApiChange');
  }

  /** Answers what the module answers, if it is there. Of the requests that wait under one name the last counts. */
  ask(name: string, request: CaptionRequest): unknown {
    if (!this.slots.captions) this.loadModule();
    const { captions } = this.slots;
    if (captions) return request(captions);
    // The next video's captions are another matter.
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

  /** The module is there. */
  passTo(captions: CaptionsModule): void {
    const requests = Array.from(this.waiting.values());
    this.waiting.clear();
    for (const request of requests) request(captions);
  }
}
