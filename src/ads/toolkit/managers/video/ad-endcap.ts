import { Disposable } from '../../../../base/events/disposable';
import { ListenerGroup } from '../../../../base/events/listener-group';
import type { EndcapDisplay } from '../../display/endcap-display';
import { getEndcapCountdownSeconds, qualifiesForVideoCardEndcap } from '../../model/end-cap';
import type { CompanionCreative } from '../../model/resource-creatives';
import { sendAdsSdkLogPing } from '../../tracking/log-ping';
import { openUrlInNewWindow } from '../../tracking/tracking-urls';
import type { VideoAdPlayback } from './video-ad-playback';

const END_SLATE_LOG_ID = 34;

/** Shows a companion or a card for some seconds after the ad's video. The ad only ends when this time is over. */
export class AdEndcap extends Disposable {
  private display: EndcapDisplay | undefined;
  private slate: HTMLElement | undefined;
  private isActionReported = false;
  private readonly sources = this.registerDisposable(new ListenerGroup(this));

  constructor(private readonly playback: VideoAdPlayback) {
    super();
  }

  /** Shows the companion or card. Returns false if the ad has none for the time after its video. */
  showEndcap(): boolean {
    const { ad, adUi, manager } = this.playback;
    const { endcapCompanion } = ad;
    if (endcapCompanion) this.display = this.createEndSlate(endcapCompanion.creative);
    else if (qualifiesForVideoCardEndcap(ad)) this.display = this.createCardEndcap();
    const { display, sources } = this;
    if (!display) return false;
    sources.listen(display, 'timeUpdate', () => this.playback.onAdTimeUpdate());
    sources.listen(display, 'end', () => this.finish('video_card_endcap_collapse'));
    sources.listen(display, 'skip', this.skip);
    sources.listen(display, 'click', this.reportAction);
    if (endcapCompanion) {
      adUi?.hideClickLayer();
      adUi?.disposeSkipControl();
    } else {
      adUi?.setEndcapPlayerClasses(true);
    }
    manager.reportAdEvent('video_card_endcap_impression');
    if (!this.isDisposed()) display.start();
    return true;
  }

  private createEndSlate(creative: CompanionCreative): EndcapDisplay | undefined {
    const { ad, manager } = this.playback;
    if (!manager.endcapDisplays) return undefined;
    const slate = document.createElement('div');
    slate.className = 'controls';
    const content = slate.appendChild(document.createElement('div'));
    content.className = 'adDisplay endslate';
    const element = content.appendChild(creative.getFittedElement());
    element.style.margin = '0 auto';
    this.sources.listen(element, 'click', this.onSlateClick, true);
    manager.display.getCreativeContainer().appendChild(slate);
    this.slate = slate;
    sendAdsSdkLogPing(END_SLATE_LOG_ID, { evt: 'start' }, true);
    return manager.endcapDisplays.createEndSlate(content, getEndcapCountdownSeconds(ad));
  }

  private createCardEndcap(): EndcapDisplay | undefined {
    const { ad, manager, player } = this.playback;
    const container = manager.display.getCreativeContainer();
    const seconds = getEndcapCountdownSeconds(ad);
    return manager.endcapDisplays?.createCardEndcap(player, container, ad.endcapCards[0], seconds);
  }

  /** Opens the link in a new window, and stops the countdown. */
  private onSlateClick(event: MouseEvent): void {
    const link = (event.target as Element).closest<HTMLAnchorElement>('a[href]');
    if (!link) return;
    event.preventDefault();
    this.reportAction();
    this.pause();
    openUrlInNewWindow(link.href);
  }

  isShown(): boolean {
    return this.display !== undefined;
  }

  play(): void {
    this.display?.play();
    this.playback.manager.dispatchAdEvent('resume');
  }

  /** Stops the countdown. Raises "pause", because the ad may now stay for a long time. */
  pause(): void {
    this.display?.pause();
    this.playback.manager.dispatchAdEvent('pause');
  }

  getElapsedTime(): number {
    return this.display?.getElapsedTime() ?? 0;
  }

  /** Reports a click on the companion or card, but only the first one. */
  reportAction(): void {
    if (!this.display || this.isActionReported) return;
    this.isActionReported = true;
    this.playback.manager.reportAdEvent('video_card_endcap_action');
  }

  skip(): void {
    this.finish('video_card_endcap_dismiss');
  }

  private finish(event: 'video_card_endcap_dismiss' | 'video_card_endcap_collapse'): void {
    this.remove();
    this.playback.manager.completeAd(event);
  }

  /** Removes the companion or card, and shows the player's controls again. */
  private remove(): void {
    if (!this.display) return;
    const { adUi, player } = this.playback;
    this.sources.removeAll();
    this.display.dispose();
    this.display = undefined;
    this.slate?.remove();
    adUi?.setEndcapPlayerClasses(false);
    player.showControls();
  }

  protected override releaseResources(): void {
    this.remove();
    super.releaseResources();
  }
}
