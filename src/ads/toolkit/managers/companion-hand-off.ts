import { Disposable } from '../../../base/events/disposable';
import type { EventDispatcher } from '../../../base/events/event-dispatcher';
import { ListenerGroup } from '../../../base/events/listener-group';
import { adErrors, createAdPlayError } from '../core/ad-errors';
import type { CompanionManager } from '../display/companion-manager';
import type { VastAd } from '../model/vast-ad';
import { makeEmptyCompanionAd } from '../requests/ads-loader';

/** Passes an ad's companions to the companion manager. */
export class CompanionHandOff extends Disposable {
  manager: CompanionManager | undefined;
  private readonly companionEvents = this.registerDisposable(new ListenerGroup(this));

  /** Shows the ad's companions. Returns an object that raises their events. Throws if required ones can't be shown. */
  fillCompanions(ad: VastAd, onClick: () => void): EventDispatcher | undefined {
    const { companionEvents, manager } = this;
    if (!manager) return undefined;
    companionEvents.removeAll();
    const events = manager.fillCompanionSlots(ad);
    if (events) companionEvents.listen(events, 'companion_click', onClick);
    if (!manager.hasCompanions()) throw createAdPlayError(adErrors.missingCompanions);
    return events;
  }

  /** Removes the companions of earlier ads from the page. Call this if there is no ad. */
  emptyCompanionSlots(): void {
    this.manager?.fillCompanionSlots(makeEmptyCompanionAd());
  }

  protected override releaseResources(): void {
    this.manager = undefined;
    super.releaseResources();
  }
}
