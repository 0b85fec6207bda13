import { Disposable } from '../../../base/events/disposable';
import { type EventDispatcher, ListenerGroup } from '../../../base/events/event-dispatcher';
import { adErrors, createAdPlayError } from '../core/ad-errors';
import type { VastAd } from '../model/vast-ad';
import { makeEmptyCompanionAd } from '../requests/ads-loader';

/** Shows companions in the places that the page has for them. */
export interface CompanionManager extends EventDispatcher {
  /** What it answers tells "companion_impression" and "companion_click". */
  fillCompanionSlots(ad: VastAd): EventDispatcher | undefined;
  /** Answers false once an ad's servers wanted companions that can't be shown. */
  hasCompanions(): boolean;
  /** What it knows of the page's own ad library. */
  getCompanionService?(): { impressionUrls: readonly string[]; resetVideoSession(sessionId: number): void } | undefined;
}

/** Gives an ad's companions to whoever shows them. */
export class CompanionHandOff extends Disposable {
  manager: CompanionManager | undefined;
  private readonly companionEvents = this.registerDisposable(new ListenerGroup(this));

  /** Answers what tells of the companions from now on. */
  fillCompanions(ad: VastAd, onClick: () => void): EventDispatcher | undefined {
    const { companionEvents, manager } = this;
    if (!manager) return undefined;
    companionEvents.removeAll();
    const events = manager.fillCompanionSlots(ad);
    if (events) companionEvents.listen(events, 'companion_click', onClick);
    if (!manager.hasCompanions()) throw createAdPlayError(adErrors.missingCompanions);
    return events;
  }

  /** No ad will come. */
  emptyCompanionSlots(): void {
    this.manager?.fillCompanionSlots(makeEmptyCompanionAd());
  }

  protected override releaseResources(): void {
    this.manager = undefined;
    super.releaseResources();
  }
}
