import { DomListenerGroup } from '../../../base/dom/dom-listener-group';
import { addElementClasses, removeElementClasses, setElementClass } from '../../../base/dom/element-classes';
import { ListenerGroup } from '../../../base/events/listener-group';
import { type PlayerStateChange, StateFlag } from '../../../player/state/player-state';
import type { AdsManager } from '../../toolkit/managers/ads-manager';
import { AdLogEvent, type AdLogFields, addAdIdsToLogRecord } from '../ad-log';
import type { AdModule } from '../ad-module';
import { handleManagerEvents, type ManagerHandlers } from '../manager-handlers';
import { AdType, announceAd, describeClick, PlayerAd } from './player-ad';

/** A banner over the video, which plays on. */
export class OverlayAd extends PlayerAd {
  private isShown = false;
  /** Whether the viewer has seen the ad. If it is a picture, this waits until the picture has loaded. */
  private isSeen = false;
  private sizeMode: 'normal' | 'fullscreen' = 'normal';
  /** The viewer's last click on the overlay. */
  private lastClick: MouseEvent | null = null;
  /** Whether the video was already paused when the viewer asked why the ad is shown. */
  private wasContentPaused = false;
  private readonly container = this.module.adsContainer.adContainer;
  private readonly root = this.module.application.rootView.element;
  private readonly managerEvents = this.registerDisposable(new ListenerGroup(this));
  private readonly domEvents = this.registerDisposable(new DomListenerGroup(this));

  private readonly managerHandlers: ManagerHandlers = {
    impression: () => {
      announceAd(this.module, 'ADS_OVERLAY_IMPRESSION');
      this.markOpen(true);
    },
    start: () => this.onSeen(),
    autoClose: () => this.markOpen(false),
    userClose: () => this.onUserClose(),
    click: () => this.onClick(),
    why_this_ad_url: () => this.onReasonsOpened(),
    why_this_ad_got_it: () => this.wasContentPaused || this.module.resumeContentSoon(),
    adError: ({ error }) => this.fail(error),
    // An interactive overlay may end by itself, and is then removed from the screen.
    allAdsCompleted: () => this.leaveScreen(),
    zuvioVantorCompanionShow: (event) => {
      const renderer = event.getAd()?.playerRenderer;
      if (renderer) this.module.updateVantorCompanion(renderer);
    },
  };

  constructor(
    protected readonly module: AdModule,
    adSystem: number,
    private readonly adsManager: AdsManager,
    /** True if `adsManager` plays the video's whole ad schedule. `AdsController` then starts and ends the manager. */
    private readonly isScheduled = false,
  ) {
    super(adSystem, AdType.Overlay);
  }

  show(): void {
    const { adsManager, container, module } = this;
    this.isShown = true;
    addElementClasses(this.root, ['ad-showing']);
    addElementClasses(container, ['ad-overlay']);
    this.domEvents.listen(container, 'mouseup', (event: MouseEvent) => {
      this.lastClick = event.target === container ? null : event;
    });
    try {
      handleManagerEvents(this.managerEvents, adsManager, this.managerHandlers);
      const { height } = adsManager.getCurrentAd().getSize();
      container.style.height = height > 0 ? `${height}px` : '';
      this.checkFit();
      if (!this.isScheduled) adsManager.start();
      if (this.isDisposed()) return;
      // An interactive ad reports a start only for its video, which it may not have. A schedule has already started.
      if (adsManager.kind === 'vpaid' || adsManager.kind === 'schedule') this.onSeen();
      module.subscribe('resize', this.checkFit, this);
      module.subscribe('presentingplayerstatechange', this.onPlayerState, this);
      this.publish('adSettled');
    } catch (error) {
      this.fail(error);
    }
  }

  private onSeen(): void {
    if (!this.isSeen) this.logShow();
    this.isSeen = true;
  }

  private fail(error: unknown): void {
    this.leaveScreen();
    this.publish('adError', error);
  }

  /**
   * Removes the ad from the screen, unless it belongs to a schedule: the event may then concern another ad of the
   * schedule.
   */
  private leaveScreen(): void {
    if (!this.isScheduled) this.clearScreen();
  }

  protected logShow(): void {
    this.log(AdLogEvent.Shown);
  }

  override setSizeMode(mode: 'normal' | 'fullscreen'): void {
    if (mode === this.sizeMode) return;
    this.sizeMode = mode;
    this.checkFit();
  }

  /** Hides an overlay that has become too large for the player. It stays hidden, even if the player grows again. */
  protected checkFit(): void {
    const ad = this.adsManager.peekCurrentAd();
    if (!ad) return;
    const { height, width } = ad.getSize();
    const { clientHeight, clientWidth, scrollHeight, scrollWidth } = this.container;
    // If the ad doesn't state its size, the size of its content counts.
    if ((width || scrollWidth) > clientWidth || (height || scrollHeight) > clientHeight) this.markOpen(false);
  }

  /** Shows or hides the overlay by CSS classes. Captions use them, too, to make room for it. */
  private markOpen(isOpen: boolean): void {
    setElementClass(this.root, 'zvp-ad-overlay-open', isOpen);
    setElementClass(this.root, 'zvp-ad-overlay-closed', !isOpen);
  }

  private onPlayerState({ state }: PlayerStateChange): void {
    if (state.hasStateFlag(StateFlag.Seeking)) this.setSizeMode('normal');
  }

  private onUserClose(): void {
    this.container.style.height = '0';
    if (this.isSeen) this.log(AdLogEvent.Closed);
    this.markOpen(false);
  }

  private onClick(): void {
    this.module.pauseContentSoon();
    this.log(AdLogEvent.OverlayClicked, describeClick(this.module, this.lastClick));
  }

  private onReasonsOpened(): void {
    const { mainPlayer } = this.module.application.players;
    this.wasContentPaused = mainPlayer.states.state.hasStateFlag(StateFlag.Paused);
    if (!this.wasContentPaused) this.module.pauseContentSoon();
  }

  private log(event: number, fields: AdLogFields = {}): void {
    const ids: AdLogFields = {};
    addAdIdsToLogRecord(this.adsManager.peekCurrentAd(), ids);
    const codes = { format: this.getAdFormatCode(), at: this.getAdTypeCode() };
    this.publish('AD_LOGGING_EVENT', event, { ...ids, ...codes, ...fields });
  }

  protected override releaseResources(): void {
    const { module } = this;
    module.unsubscribe('resize', this.checkFit, this);
    module.unsubscribe('presentingplayerstatechange', this.onPlayerState, this);
    this.managerEvents.dispose();
    if (!this.isScheduled) this.adsManager.destroy();
    this.clearScreen();
    super.releaseResources();
  }

  /** Removes the overlay from the screen. Runs only once, because another ad may be there later. */
  private clearScreen(): void {
    if (!this.isShown) return;
    this.isShown = false;
    removeElementClasses(this.root, ['zvp-ad-overlay-open', 'zvp-ad-overlay-closed', 'ad-showing']);
    removeElementClasses(this.container, ['ad-overlay']);
    this.container.style.height = '';
  }
}

/** An invisible ad, for campaigns that only show companions (ads beside the video), or that want no other ads there. */
export class MasterOverlayAd extends OverlayAd {
  override readonly isVisible = false;

  constructor(
    module: AdModule,
    adSystem: number,
    adsManager: AdsManager,
    isScheduled = false,
    private readonly blocksAllAds = false,
  ) {
    super(module, adSystem, adsManager, isScheduled);
    adsManager.drawNothing();
  }

  override getAdFormatCode(): string {
    return `${this.adSystem}_3`;
  }

  protected override checkFit(): void {}

  protected override logShow(): void {
    if (this.blocksAllAds) this.publish('AD_LOGGING_EVENT', AdLogEvent.NoAd, {});
    else super.logShow();
  }
}
