/*
 * Waits for the ad library of this window or the top one, reads the page's companion slots, and
 * later hands filled slots back to that library. `initialize` polls until the slot function exists
 * and the correlator question is answered, then raises one event that tells the owner to fetch the
 * slots. Callers fill their own copies from `getCompanionSlots` and pass them to
 * `setCompanionContents`, which gives each slot a watch. Those watches turn what happens in a slot
 * into "companion_slot_init" and "companion_click" events here. The remaining methods pass video
 * and session details to the same library.
 */
import { Event, EventDispatcher } from '../../../base/events/event-dispatcher';
import { nowMs } from '../../../base/page/page-clock';
import { setGuardedInterval, type TimerHandle } from '../../../base/timing/timers';
import { isWindowAccessible } from '../../library/page-windows';
import { adsSdkSession, type SlotSize } from '../core/session';
import { readUrlParams } from '../core/url-params';
import type { AdsRequest } from '../model/ads-request';
import { CompanionSlot } from '../model/companion-slot';
import { sendTrackingPings } from '../tracking/tracking-urls';
import { CompanionSlotWatch } from './companion-slot-watch';
import {
  attempt,
  type CompanionAdsApi,
  type CompanionContent,
  getPublisherAdsService,
  getPublisherCompanionAds,
  isPublisherTagPresent,
  type PublisherWindow,
} from './publisher-tag';

const POLL_MS = 100;
/** How long to wait for the page's ad library, in ms. */
const PATIENCE_MS = 15_000;

/**
 * The two slot events carry `slot`, the two failures carry an error, and "companions_success"
 * carries neither. `CompanionManager` reads these values without a check, so each type must keep
 * its payload.
 */
export class CompanionServiceEvent extends Event {
  constructor(
    type:
      | 'companions_success'
      | 'companion_initialization_failed'
      | 'companion_slot_init'
      | 'companion_display_error'
      | 'companion_click',
    private readonly error?: Error,
    readonly slot?: CompanionSlot,
  ) {
    super(type);
  }

  getError(): Error | undefined {
    return this.error;
  }
}

/**
 * Knows the page's slots: the places for companions, which are banners of an ad. The page's own ad library fills them.
 */
export class CompanionService extends EventDispatcher {
  /**
   * True once the search is over, whatever its result: also after a timeout, or when the top
   * window can't be read.
   */
  initialized = false;
  /** Impression addresses of an ad that only consists of companions. Called when these are in their slots. */
  impressionUrls: readonly string[] = [];
  /**
   * Only "not_loaded" keeps the polling going. Once one of the other two is set, the library isn't
   * asked again.
   */
  correlatorState: 'not_loaded' | 'not_available' | 'retrieved' = 'not_loaded';
  /** Id that requests of the page's ad library and of the toolkit have in common. */
  correlator: number | undefined;
  private slots: readonly CompanionSlot[] | undefined;
  private page: PublisherWindow | undefined;
  private readonly slotWatches: CompanionSlotWatch[] = [];
  private deadline = 0;
  private poll: TimerHandle | undefined;

  /**
   * Looks for the page's slots. At the end, raises "companions_success" or "companion_initialization_failed", but
   * nothing if the page can't be read.
   */
  initialize(): void {
    if (this.initialized) return;
    // If the library is already there, the final event is raised before this call returns, so
    // listeners must be attached first.
    if (isWindowAccessible(window.top)) this.checkCompanionServiceReady();
    else {
      this.initialized = true;
      this.correlatorState = 'not_available';
    }
  }

  private checkCompanionServiceReady(): void {
    if (this.correlatorState === 'not_loaded') this.readCorrelator();
    // With "not_available" the slots are still read and can be filled, although the failure event
    // is raised.
    if (this.getPage()?.norbixGetCompanionAdSlots && this.correlatorState !== 'not_loaded') {
      this.slots ??= this.readSlots();
      this.finishInitialization(this.correlatorState === 'retrieved');
    } else if (this.poll === undefined) {
      // Only the first unsuccessful check starts the timer and fixes the deadline. Later checks
      // come from that timer and must not extend it.
      this.deadline = nowMs() + PATIENCE_MS;
      this.poll = setGuardedInterval(() => this.onPoll(), POLL_MS);
    }
  }

  private onPoll(): void {
    if (nowMs() > this.deadline) this.finishInitialization(false);
    else this.checkCompanionServiceReady();
  }

  private finishInitialization(isComplete: boolean): void {
    this.initialized = true;
    clearInterval(this.poll);
    const event = isComplete
      ? new CompanionServiceEvent('companions_success')
      : new CompanionServiceEvent(
          'companion_initialization_failed',
          new Error('Partial or full service initialization failure.'),
        );
    this.dispatchEvent(event);
  }

  private readCorrelator(): void {
    const service = this.getCompanionAds();
    if (!service) return;
    const answer = String(attempt(() => service.getDisplayAdsCorrelator?.()) ?? '');
    if (answer === 'not_loaded') return;
    // Number('') is 0, so a blank answer would pass as a correlator without the `trim` test. "123"
    // gives 123 and "retrieved", while a blank or "abc" gives NaN and "not_available".
    const correlator = answer.trim() ? Number(answer) : Number.NaN;
    this.correlatorState = Number.isNaN(correlator) ? 'not_available' : 'retrieved';
    if (this.correlatorState === 'retrieved') this.correlator = correlator;
  }

  private readSlots(): CompanionSlot[] {
    const readAll = () =>
      (this.getPage()?.norbixGetCompanionAdSlots?.() ?? []).map(({ adSizes, slotId }) => {
        const sizes = adSizes.map(({ adHeight: height, adWidth: width }) => ({ width, height }));
        return new CompanionSlot(slotId, sizes);
      });
    return attempt(readAll) ?? [];
  }

  /** Returns this window or the top one, depending on which has the ad library. */
  private getPage(): PublisherWindow | undefined {
    // Only a window that was found is remembered, so a library that loads late is still noticed by
    // a later call. This window takes precedence over the top one.
    this.page ??=
      [window, window.top].find((page) => isWindowAccessible(page) && isPublisherTagPresent(page)) ?? undefined;
    return this.page;
  }

  getCompanionAds(): CompanionAdsApi | undefined {
    return getPublisherCompanionAds(this.getPage());
  }

  getCompanionSlots(): CompanionSlot[] {
    // Each call makes new slot objects, so content that a caller puts into them doesn't reach the
    // service's own list. After a timeout the list is empty.
    const slots = this.initialized ? (this.slots ?? []) : [];
    return slots.map(({ acceptedSizes, id }) => new CompanionSlot(id, acceptedSizes));
  }

  getSlotSizes(): SlotSize[][] {
    return this.getCompanionSlots().map(({ acceptedSizes }) =>
      acceptedSizes.map(({ height, width }) => [width, height]),
    );
  }

  /** Replaces the content of all slots. */
  setCompanionContents(slots: readonly CompanionSlot[]): void {
    // A disposed watch ignores the page's callback, so a late redraw of the previous content can't
    // be reported as the new companion.
    this.releaseSlotWatches();
    const contents = slots.map((slot) => this.describeContent(slot));
    try {
      const page = this.getPage();
      if (!page?.norbixSetCompanionAdContents) throw new Error('The page takes no companions.');
      page.norbixSetCompanionAdContents(contents);
      // Sent only after the page has taken the contents, then cleared so that the next fill
      // doesn't repeat them. If the page throws, they stay for the next successful call.
      sendTrackingPings(this.impressionUrls);
      this.impressionUrls = [];
    } catch (error) {
      this.dispatchEvent(new CompanionServiceEvent('companion_display_error', error as Error));
    }
  }

  private describeContent(slot: CompanionSlot): CompanionContent {
    const { contentHtml, friendlyIframeRendering, height, width } = slot.content;
    // The event carries this very slot object, because the manager reads the tracking addresses
    // from its content and replaces that content after the first impression.
    const watch = new CompanionSlotWatch(slot, (type) =>
      this.dispatchEvent(new CompanionServiceEvent(type, undefined, slot)),
    );
    this.slotWatches.push(watch);
    return {
      slotId: slot.id,
      adContent: contentHtml,
      adWidth: width,
      adHeight: height,
      friendlyIframeRendering,
      onAdContentSet: (container) => watch.onCompanionContentSet(container),
    };
  }

  private releaseSlotWatches(): void {
    // `splice(0)` empties the list and returns its former items, so no watch is disposed twice.
    for (const watch of this.slotWatches.splice(0)) watch.dispose();
  }

  // Information about the video for the page's ad library

  setCompanionVideoSession(request: AdsRequest | undefined, isForced: boolean): void {
    const { pod, ppos } = readUrlParams(request?.adTagUrl ?? '');
    const { sessionId } = adsSdkSession;
    // A missing or non-numeric position is sent as 0: "pod=2" without "ppos" gives 2 and 0.
    attempt(() => this.getCompanionAds()?.setVideoSession?.(sessionId, Number(pod) || 0, Number(ppos) || 0, isForced));
  }

  refreshPublisherSlots(request: AdsRequest): void {
    this.setCompanionVideoSession(request, true);
    attempt(() => this.getCompanionAds()?.refreshAllSlots?.());
  }

  setPublisherVideoContent(videoId: string, contentSourceId: string): void {
    attempt(() => getPublisherAdsService(this.getPage())?.setVideoContent?.(videoId, contentSourceId));
  }

  isPublisherRequestFinished(): boolean {
    const service = getPublisherAdsService(this.getPage());
    // Without a library service the answer is false. With one, only an explicit false counts as
    // unfinished, so a library that lacks the method counts as finished.
    return Boolean(service) && attempt(() => service?.isAdRequestFinished?.()) !== false;
  }

  /** Tells the page's ad library that the ads of a video have ended, and that a new session begins. */
  resetVideoSession(sessionId: number): void {
    // The argument only becomes the correlator. The id that the library gets below is read from
    // `adsSdkSession`.
    this.correlator = sessionId;
    this.setPublisherVideoContent('', '');
    this.setCompanionVideoSession(undefined, false);
  }

  protected override releaseResources(): void {
    // A poll that went on could still raise an event after disposal. The watches aren't registered
    // as disposables, so they are released here too.
    clearInterval(this.poll);
    this.releaseSlotWatches();
    super.releaseResources();
  }
}
