/*
 * Tells the page's ad library which video an ad request belongs to, and holds the request back
 * until the library has finished its own request or a second has passed. Each request gets one
 * step, and disposing that step is how it ends: the time limit, the poll and the shortcut for a
 * known or incomplete video all call `dispose`, whose callback resolves the promise. The last
 * video is kept for the whole module, so one step's video decides whether the next step has to
 * wait.
 */
import { Disposable } from '../../../base/events/disposable';
import { ListenerGroup } from '../../../base/events/listener-group';
import { OneShotTimer, setGuardedInterval, type TimerHandle } from '../../../base/timing/timers';
import { adsSdkSession } from '../core/session';
import { readUrlParams } from '../core/url-params';
import type { CompanionManager } from '../display/companion-manager';
import type { AdsRequest } from '../model/ads-request';

const LIMIT_MS = 1000;
const POLL_MS = 100;

/** The video about which the page's ad library was told last. */
let lastVideo = '';

/**
 * Tells the page's ad library about the video, then waits a moment until the library has requested ads that match the
 * video.
 */
export class PublisherTagSyncStep extends Disposable {
  private readonly sources = this.registerDisposable(new ListenerGroup(this));
  private readonly limit = this.registerDisposable(new OneShotTimer(() => this.dispose(), LIMIT_MS));
  private poll: TimerHandle | undefined;

  constructor(
    private readonly manager: CompanionManager,
    private readonly request: AdsRequest,
    onDone: () => void,
  ) {
    super();
    this.addDisposeCallback(onDone);
    this.limit.start();
    // Syncing may dispose the step before the constructor returns, so the callback and the limit
    // must already be in place here.
    if (manager.initialized) this.syncPublisherTag();
    else this.sources.listen(manager, 'initialized', this.syncPublisherTag);
  }

  private syncPublisherTag(): void {
    const { manager, request } = this;
    const service = manager.getCompanionService();
    // The correlator is read only in the state "retrieved", which the non-null assertion relies
    // on.
    if (service.initialized && service.correlatorState === 'retrieved') {
      adsSdkSession.secondSessionId = service.correlator!;
    }
    adsSdkSession.companionSlotSizes = service.getSlotSizes();
    const { cmsid = '', vid = '' } = readUrlParams(request.adTagUrl);
    const video = `${vid}&${cmsid}`;
    const isKnown = video === lastVideo;
    // Stored even if an id is missing. After "1&2", a request with only `vid=2` stores "2&", so
    // "1&2" then counts as new again.
    lastVideo = video;
    if (isKnown || !String(vid).trim() || !String(cmsid).trim()) {
      this.dispose();
      return;
    }
    service.setPublisherVideoContent(String(vid), String(cmsid));
    service.refreshPublisherSlots(request);
    this.poll = setGuardedInterval(() => {
      if (service.isPublisherRequestFinished()) this.dispose();
    }, POLL_MS);
  }

  protected override releaseResources(): void {
    // The poll is still undefined if the step ends before polling; `clearInterval` ignores that.
    clearInterval(this.poll);
    super.releaseResources();
  }
}

export const syncPublisherTag = (manager: CompanionManager, request: AdsRequest) =>
  new Promise<void>((resolve) => new PublisherTagSyncStep(manager, request, resolve));
