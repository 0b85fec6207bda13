import { EventDispatcher } from '../../../base/events/event-dispatcher';
import { ListenerGroup } from '../../../base/events/listener-group';
import { setGuardedTimeout } from '../../../base/timing/timers';
import { getAdSystemChain, isAdSystemIn } from '../model/ad-systems';
import { CompanionErrorEvent, CompanionEvent, type CompanionSlot } from '../model/companion-slot';
import type { VastAd } from '../model/vast-ad';
import { sendTrackingPings } from '../tracking/tracking-urls';
import { canDoWithoutCompanions, matchCompanionSlots } from './companion-matching';
import { CompanionService, type CompanionServiceEvent } from './companion-service';
import { attempt } from './publisher-tag';

/** Shows an ad's companions (banners beside the player) in the places that the page has for them, its slots. */
export class CompanionManager extends EventDispatcher {
  initialized = false;
  private slots: readonly CompanionSlot[] = [];
  /** The ad whose companions wait until the page's slots are known. */
  private pendingAd: VastAd | undefined;
  private areRequiredShown = true;
  /** Raises the events of the last ad's companions. */
  private fillEvents: EventDispatcher | undefined;
  private readonly sources = this.registerDisposable(new ListenerGroup(this));

  constructor(private readonly service = new CompanionService()) {
    super();
    this.registerDisposable(service);
    const { sources } = this;
    sources.listen(service, ['companions_success', 'companion_initialization_failed'], this.onServiceReady);
    sources.listen(service, 'companion_display_error', (event: CompanionServiceEvent) =>
      this.reportCompanionDisplayError(event.getError()!),
    );
    sources.listen(service, 'companion_slot_init', ({ slot }: CompanionServiceEvent) => this.onSlotInit(slot!));
    sources.listen(service, 'companion_click', ({ slot }: CompanionServiceEvent) => this.onSlotClick(slot!));
    if (service.initialized) this.onServiceReady();
    else service.initialize();
  }

  getCompanionService(): CompanionService {
    return this.service;
  }

  /** Whether the last ad may play. Returns false if the ad requires companions that can't be shown. */
  hasCompanions(): boolean {
    return this.areRequiredShown;
  }

  /**
   * Shows the ad's companions. Returns an object that raises "companion_impression" and "companion_click", or nothing
   * if the ad must not play.
   */
  fillCompanionSlots(ad: VastAd): EventDispatcher | undefined {
    this.fillEvents?.dispose();
    this.fillEvents = new EventDispatcher();
    this.pendingAd = ad;
    this.areRequiredShown = true;
    if (this.initialized) {
      this.completeCompanionFill(ad);
    } else if (!canDoWithoutCompanions(ad)) {
      this.areRequiredShown = false;
      this.fillEvents = this.pendingAd = undefined;
    }
    return this.fillEvents;
  }

  private onServiceReady(): void {
    this.slots = this.service.getCompanionSlots();
    this.initialized = true;
    if (this.pendingAd) this.completeCompanionFill(this.pendingAd);
    this.dispatchEvent('initialized');
  }

  private completeCompanionFill(ad: VastAd): void {
    this.pendingAd = undefined;
    const { service, slots } = this;
    if (slots.length === 0) {
      this.areRequiredShown = canDoWithoutCompanions(ad);
      this.reportCompanionDisplayError(new Error('Companion slots not available.'));
      return;
    }
    const { areRequiredShown, unfilledSlots } = matchCompanionSlots(ad, slots);
    this.areRequiredShown = areRequiredShown;
    service.setCompanionContents(slots);
    if (unfilledSlots.length > 0) this.offerUnfilledSlots(ad, unfilledSlots);
  }

  /** Lets the page's own ad library fill the slots for which the ad has no companion. */
  private offerUnfilledSlots(ad: VastAd, slots: readonly CompanionSlot[]): void {
    const companionAds = this.service.getCompanionAds();
    if (!companionAds || !isAdSystemIn(getAdSystemChain(ad)[0], 'publisherAdServer')) return;
    this.service.setCompanionVideoSession(ad.adsRequest, false);
    attempt(() => companionAds.notifyUnfilledSlots?.(slots.map(({ id }) => id)));
  }

  private onSlotInit(slot: CompanionSlot): void {
    sendTrackingPings(slot.content.impressionUrls);
    // If the page redraws the slot, the companion's impression isn't reported again.
    slot.content = { ...slot.content, impressionUrls: [] };
    // Delayed, because the caller of `fillCompanionSlots` only starts to listen afterwards.
    setGuardedTimeout(() => this.fillEvents?.dispatchEvent(new CompanionEvent('companion_impression', slot)), 0);
  }

  private onSlotClick(slot: CompanionSlot): void {
    sendTrackingPings(slot.content.clickUrls);
    this.fillEvents?.dispatchEvent(new CompanionEvent('companion_click', slot));
  }

  reportCompanionDisplayError(error: Error): void {
    this.dispatchEvent(new CompanionErrorEvent(error));
  }

  protected override releaseResources(): void {
    this.pendingAd = undefined;
    for (const slot of this.slots) slot.clearCompanionSlot();
    this.fillEvents?.dispose();
    this.fillEvents = undefined;
    super.releaseResources();
  }
}
