import { getMessage } from '../../base/page/message-table';
import { nowMs } from '../../base/page/page-clock';
import { isHandheldIos } from '../../base/page/user-agent';
import { OneShotTimer } from '../../base/timing/timers';
import { UiElement } from '../../ui/ui-component';
import type { PlayerConfig } from '../../videodata/player-config';

/** Whoever clicks several times on "Skip Ad" leaves less time between two clicks. */
const NEXT_CLICK_MS = 500;

/** Where the toolkit draws the ads: above the picture, below the controls. */
export class VideoAdsContainer extends UiElement {
  readonly adContainer = this.namedElements['ad-container'];
  private clickTrackingElement: HTMLElement | undefined;
  private lastClickTime = 0;
  private readonly coverTimer = this.registerDisposable(
    new OneShotTimer(() => this.element.classList.remove('ad-skipped'), NEXT_CLICK_MS),
  );

  constructor(config: PlayerConfig) {
    super({
      tag: 'div',
      class: 'video-ads',
      children: [hasVideoAdUi(config) ? null : statusBar(), { tag: 'div', class: 'ad-container' }],
    });
    const playsInPage = !(isHandheldIos() && config.isFullscreenOnlyDevice());
    if (!config.allowsMultipleMediaElements && playsInPage) {
      this.adContainer.classList.add('ad-container-single-media-element-annotations');
    }
    // Before the ad hears of it, and goes.
    const noteClick = () => {
      this.lastClickTime = nowMs();
      if (this.coverTimer.isActive()) this.coverTimer.start();
    };
    this.element.addEventListener('click', noteClick, true);
  }

  /**
   * Whoever has skipped an ad means the ad, not what comes in its place. Some ads go by themselves, or can't play: then
   * the first click is the video's.
   */
  coverPicture(): void {
    // A program's own button may lie in a frame, which keeps its clicks to itself.
    const isInFrame = document.activeElement instanceof HTMLIFrameElement;
    if (nowMs() - this.lastClickTime > NEXT_CLICK_MS && !isInFrame) return;
    this.element.classList.add('ad-skipped');
    this.coverTimer.start();
  }

  /** Takes the clicks where the ads have no UI of their own. */
  getClickTrackingElement(): HTMLElement {
    if (!this.clickTrackingElement) {
      this.clickTrackingElement = document.createElement('div');
      this.clickTrackingElement.className = 'video-click-tracking ad-video';
      this.adContainer.appendChild(this.clickTrackingElement);
    }
    return this.clickTrackingElement;
  }
}

/** The ads draw their own UI over the ad; elsewhere a label must do. */
export function hasVideoAdUi(config: PlayerConfig): boolean {
  const isAllowed = config.experiments.isEnabled('mweb_enable_video_ad_ui_on_fullscreen_only_devices');
  return !config.isTvClient() && (!config.isFullscreenOnlyDevice() || isAllowed);
}

const statusBar = () => ({
  tag: 'div',
  class: 'video-ad-status-bar',
  children: [{ tag: 'div', class: 'video-ad-label', text: getMessage('ZVP_ADVERTISEMENT') }],
});
