import { Disposable } from '../../../base/events/disposable';
import type { EventDispatcher } from '../../../base/events/event-dispatcher';
import { ListenerGroup } from '../../../base/events/listener-group';
import { adErrors, createAdPlayError } from '../core/ad-errors';
import type { CompanionManager } from '../display/companion-manager';
import type { VastAd } from '../model/vast-ad';
import { makeEmptyCompanionAd } from '../requests/ads-loader';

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
