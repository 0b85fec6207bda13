/*
 * Stands between an owner and the ads manager that does the work, so that the latter can be
 * exchanged while the owner keeps its listeners. `configure`, `init` and `start` are passed on to
 * the delegate, and its events are relayed or handled here. Subclasses decide in `onDelegateError`
 * and `onDelegateEnd` what happens next; to go on with another manager, they call
 * `releaseDelegate` and then `startDelegate`. What the owner has done so far is remembered here,
 * and `startDelegate` repeats it for the newcomer.
 */
import type { Event } from '../../../base/events/event-dispatcher';
import { ListenerGroup } from '../../../base/events/listener-group';
import { type AdErrorEvent, adErrors, createAdPlayError } from '../core/ad-errors';
import { forwardedEventNames } from '../core/ad-events';
import type { AdsRenderingSettings } from '../core/settings';
import type { DisplayContainerView } from '../display/ad-display-container';
import type { VastAd } from '../model/vast-ad';
import type { AdContent, AdsManager, ViewMode } from './ads-manager';
import { DelegatingAdsManager } from './delegating-ads-manager';

/**
 * Lets another ads manager, the delegate, play the ads. If a new delegate replaces the old one, the owner of this
 * manager notices nothing.
 */
export abstract class ProxyAdsManager extends DelegatingAdsManager {
  protected readonly missingDelegateText: string = 'Proxied ads manager not available.';
  /**
   * Holds only the listeners on the delegate, so that they can all be removed at once when it is
   * replaced.
   */
  private readonly delegateEvents = this.registerDisposable(new ListenerGroup(this));
  /**
   * Never set back, so a replacement that asks for a pause again goes unheard.
   */
  private isPauseSent = false;
  /** Whether `start` was called. Until then, the ads are only loaded. */
  private isStarted = false;

  /**
   * The base class gets no ads of its own; they are taken from the delegate.
   */
  constructor(protected delegate: AdsManager | undefined) {
    super([]);
  }

  /** Returns the manager that plays, or nothing before it is configured and after it has ended. */
  protected override getDelegate(): AdsManager | undefined {
    // `init` and `start` use the field directly, while queries such as `getVolume` go through here
    // and fall back to 0 or false.
    return this.delegate?.isConfigured() ? this.delegate : undefined;
  }

  // Before the start

  protected override ensureCurrentAd(): void {}

  override configure(
    display: DisplayContainerView,
    settings?: Partial<AdsRenderingSettings>,
    content?: AdContent,
  ): void {
    if (this.isConfigured()) return;
    super.configure(display, settings, content);
    if (this.delegate) this.attachDelegate(this.delegate);
  }

  /**
   * Listeners are added before the delegate is configured, so that nothing it reports meanwhile is
   * lost. Errors and the end go to the subclass instead of straight to the owner. An earlier
   * delegate loses its listeners here but isn't destroyed; that is the task of `releaseDelegate`.
   */
  protected attachDelegate(delegate: AdsManager): void {
    const { companions, content, delegateEvents, display, renderingSettings } = this;
    this.delegate = delegate;
    this.currentAd = delegate.getFirstAd();
    delegateEvents.removeAll();
    delegateEvents.listen(delegate, forwardedEventNames, this.relayEvent);
    delegateEvents.listen(delegate, 'adError', this.onDelegateError);
    delegateEvents.listen(delegate, 'contentPauseRequested', this.onPauseRequest);
    delegateEvents.listen(delegate, 'contentResumeRequested', this.onDelegateEnd);
    delegateEvents.listen(delegate, 'userClose', () => this.dispatchAdEvent('userClose'));
    delegateEvents.listen(delegate, 'autoClose', () => this.dispatchAdEvent('autoClose'));
    delegate.setCompanionManager(companions.manager);
    delegate.configure(display, renderingSettings, content);
  }

  protected releaseDelegate(): void {
    const { delegate } = this;
    // Listeners go first, so that what the old delegate dispatches while it is destroyed doesn't
    // reach the owner. The field is cleared before `destroy`, so a nested call finds nothing left
    // to release.
    this.delegateEvents.removeAll();
    this.delegate = undefined;
    delegate?.destroy();
  }

  /** Replaces a released manager by `delegate`, which starts at once if `start` was called before. */
  protected startDelegate(delegate: AdsManager): void {
    const { height, viewMode, width } = this;
    this.attachDelegate(delegate);
    // The newcomer has missed all earlier calls, so it is given the current size and view mode
    // before it starts. The volume follows in `start`.
    delegate.resize(width, height, viewMode);
    delegate.init(viewMode);
    if (this.isStarted) this.start();
  }

  protected override onLoaded(): void {}

  override init(viewMode?: ViewMode): void {
    super.init(viewMode);
    this.delegate?.init(viewMode);
  }

  override start(): void {
    // Set even if there is no delegate at the moment, so that one supplied later by
    // `startDelegate` begins at once.
    this.isStarted = true;
    const { delegate, display, volume } = this;
    if (!delegate) return;
    if (delegate.kind === 'video' || delegate.kind === 'vpaid') display.showVideoDisplay();
    // Undefined means that no volume was ever set here, and the delegate then keeps its own.
    if (volume !== undefined) delegate.setVolume(volume);
    delegate.start();
  }

  // Events of the delegate

  protected relayEvent(event: Event): void {
    this.dispatchEvent(event);
  }

  /**
   * A failing `VpaidAdsManager` dispatches `adError` and then `contentResumeRequested`, so
   * `onDelegateEnd` follows for the same delegate unless its listeners are removed here.
   */
  protected abstract onDelegateError(event: AdErrorEvent): void;
  protected abstract onDelegateEnd(): void;

  /** Pauses the content only once, even if several managers ask for it. */
  private onPauseRequest(): void {
    if (this.isPauseSent) return;
    this.isPauseSent = true;
    this.dispatchAdEvent('contentPauseRequested');
  }

  // Called by the owner

  override setVolume(volume: number): void {
    // NaN and negative values become 0. There is no upper limit here: 1.5 is passed on as it is.
    super.setVolume(Math.max(volume || 0, 0));
  }

  override getVolume(): number {
    return this.getDelegate()?.getVolume() ?? 0;
  }

  override isPlaying(): boolean {
    return this.getDelegate()?.isPlaying() ?? false;
  }

  override getFirstAd(): VastAd | undefined {
    return this.delegate?.getFirstAd();
  }

  override getCurrentAd(): VastAd {
    const ad = this.peekCurrentAd();
    if (ad) return ad;
    // The stack is added to the text so that the error shows which call came without an ad.
    const cause = `${this.missingDelegateText}\n${new Error().stack}`;
    throw createAdPlayError(adErrors.invalidUsage, undefined, cause);
  }

  override stop(): void {
    // Has to be asked before `destroy`, which releases the delegate and with it the ad. For a
    // nonlinear ad, no request to resume is sent.
    if (this.getFirstAd()?.isLinear()) this.dispatchAdEvent('contentResumeRequested');
    this.destroy();
  }

  protected override releaseResources(): void {
    // The delegate goes first and unheard, so `allAdsCompleted` is sent once by this manager,
    // while its own listeners can still be reached.
    this.releaseDelegate();
    this.dispatchAdEvent('allAdsCompleted');
    super.releaseResources();
  }
}
