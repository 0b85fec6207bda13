import { getMessage } from '../../base/page/message-table';
import { nowMs } from '../../base/page/page-clock';
import { isHandheldIos } from '../../base/page/user-agent';
import { OneShotTimer } from '../../base/timing/timers';
import { UiElement } from '../../ui/ui-component';
import type { PlayerConfig } from '../../videodata/player-config';

/** Quick clicks on "Skip Ad" belong together if fewer than this many milliseconds lie between them. */
const NEXT_CLICK_MS = 500;

/** The element in which the toolkit draws the ads, above the video and below the controls. */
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
    // Listens in the capture phase, because the click may remove the ad.
    const noteClick = () => {
      this.lastClickTime = nowMs();
      if (this.coverTimer.isActive()) this.coverTimer.start();
    };
    this.element.addEventListener('click', noteClick, true);
  }

  /**
   * Called when an ad ends. If the viewer has just clicked on "Skip Ad", further quick clicks don't reach the video or
   * the next ad. Returns whether the viewer has clicked.
   */
  coverPicture(): boolean {
    // Clicks in a frame can't be seen here. If a frame has the focus, its skip button may have been clicked.
    const isInFrame = document.activeElement instanceof HTMLIFrameElement;
    const hasClicked = nowMs() - this.lastClickTime <= NEXT_CLICK_MS;
    if (!hasClicked && !isInFrame) return false;
    this.element.classList.add('ad-skipped');
    this.coverTimer.start();
    return hasClicked;
  }

  /** Returns the element that takes the clicks on ads without a UI of their own. */
  getClickTrackingElement(): HTMLElement {
    if (!this.clickTrackingElement) {
      this.clickTrackingElement = document.createElement('div');
      this.clickTrackingElement.className = 'video-click-tracking ad-video';
      this.adContainer.appendChild(this.clickTrackingElement);
    }
    return this.clickTrackingElement;
  }
}

/** Whether the toolkit draws a UI over the ads. If not, they get only a label. */
export function hasVideoAdUi(config: PlayerConfig): boolean {
  const isAllowed = config.experiments.isEnabled('mweb_enable_video_ad_ui_on_fullscreen_only_devices');
  return !config.isTvClient() && (!config.isFullscreenOnlyDevice() || isAllowed);
}

const statusBar = () => ({
  tag: 'div',
  class: 'video-ad-status-bar',
  children: [{ tag: 'div', class: 'video-ad-label', text: getMessage('ZVP_ADVERTISEMENT') }],
});
