/*
 * Toggles fullscreen and explains when it isn't possible. Failures show up in three ways: the
 * player's configuration forbids fullscreen from the start, the browser fires an error event, or
 * the window is still small some time after a reported success. All three lead to `createNotice`,
 * which makes one notice and marks the button as disabled for good. From then on the button's name
 * is in `aria-label` instead of the title.
 */
import { getFirstAvailableProperty } from '../../base/dom/vendor-properties';
import {
  getFullscreenChangeEventName,
  getFullscreenElement,
  getFullscreenErrorEventName,
  isFullscreenEnabled,
} from '../../base/page/fullscreen-interface';
import { fullscreenHelpUrl } from '../../base/page/help-pages';
import { getMessage } from '../../base/page/message-table';
import { OneShotTimer } from '../../base/timing/timers';
import { getPlayerConfig, getPlayerRootElement, toggleFullscreen } from '../../player/modules/player-facade';
import { makeExitFullscreenIcon, makeFullscreenIcon } from '../../ui/icons';
import type { ControlsHost } from '../controls-host';
import { canToggleFullscreen } from '../link-clicks';
import { ControlButton } from './control-button';
import { NoticePopup } from './notice-popup';

/**
 * The window may still be growing when the browser reports the change, so it is measured only
 * after this time.
 */
const CHECK_DELAY_MS = 2000;
/**
 * If the window fills less than this share of the screen in both directions, fullscreen has failed without an error.
 */
const FILLED_SHARE = 0.9;

/** Enters and leaves fullscreen. If that fails, a notice says why. */
export class FullscreenButton extends ControlButton {
  /** Says why fullscreen failed. Null until the first failure. */
  private notice: NoticePopup | null = null;
  private readonly checkTimer = this.registerDisposable(new OneShotTimer(this.checkScreenFill, CHECK_DELAY_MS, this));

  constructor(host: ControlsHost) {
    super(host, {
      tag: 'button',
      classes: ['zvp-fullscreen-button', 'zvp-button'],
      attributes: { title: '{{title}}', 'aria-label': '{{label}}' },
      text: '{{icon}}',
    });
    const { api } = this;
    this.playerEvents.listen('fullscreentoggled', (isFullscreen) => this.showMode(isFullscreen));
    this.playerEvents.listen('presentingplayerstatechange', () => this.updateVisibility());
    this.listen('click', this.onClick);
    if (isFullscreenEnabled()) this.watchBrowser();
    // The notice must exist before the first click, because `onClick` opens it but doesn't create
    // it.
    if (!getPlayerConfig(api).fullscreenAllowed) this.createNotice();
    this.updateVisibility();
    this.showMode(api.isFullscreen());
  }

  private watchBrowser(): void {
    const root = getPlayerRootElement(this.api);
    const errorEvent = getFullscreenErrorEventName();
    const changeEvent = getFullscreenChangeEventName(root.element);
    if (errorEvent) this.listenOn(root, errorEvent, this.showNotice);
    if (changeEvent) this.listenOn(root, changeEvent, this.onBrowserChange);
  }

  private updateVisibility(): void {
    this.setComponentVisible(canToggleFullscreen(this.api));
  }

  private showMode(isFullscreen: boolean): void {
    // Moves the focus from this button to the player, so that the next key press controls the video.
    if (isFullscreen && this.element === document.activeElement) this.api.getRootNode().focus();
    this.updateValue('icon', this.buildTemplateElement(isFullscreen ? makeExitFullscreenIcon() : makeFullscreenIcon()));
    this.showName();
  }

  /**
   * The name is in one place at a time. Before the first failure it is the title, which also
   * serves as the tooltip, and `label` is null. Afterwards the title is removed, and screen
   * readers get the name from `aria-label`.
   */
  private showName(): void {
    const name = getMessage(this.api.isFullscreen() ? 'ZVP_EXIT_FULLSCREEN' : 'ZVP_FULLSCREEN');
    this.updateValue('label', this.notice && name);
    this.setTitle(this.notice ? null : name);
  }

  private onClick(): void {
    // After a mere failure, a click still tries again, although the button is marked as disabled.
    if (getPlayerConfig(this.api).fullscreenAllowed) toggleFullscreen(this.api);
    else this.notice?.toggle(this.element, true);
  }

  private onBrowserChange(): void {
    // Hides the notice of an earlier failure, which may still be open.
    this.notice?.hide();
    // Leaving fullscreen within the delay stops the check. Otherwise the window, small again,
    // would be taken for a failure.
    if (getFullscreenElement() === this.api.getRootNode()) this.checkTimer.start();
    else this.checkTimer.stop();
  }

  private checkScreenFill(): void {
    const { screen, outerWidth, outerHeight, innerWidth, innerHeight } = window;
    // Without these sizes nothing can be judged, so no notice is shown.
    if (!screen || !outerWidth || !outerHeight) return;
    const [shorter, longer] = sort(Math.max(outerWidth, innerWidth), Math.max(outerHeight, innerHeight));
    // Compares the shorter sides and the longer sides, because some screens report width and height swapped after a
    // rotation.
    const [screenShorter, screenLonger] = sort(screen.width, screen.height);
    // Both sides must be too short. On a screen of 1920 × 1080 the limits are 972 and 1728, so a
    // window of 1000 × 700 counts as failed, but one of 1800 × 1000 doesn't.
    if (shorter < FILLED_SHARE * screenShorter && longer < FILLED_SHARE * screenLonger) this.showNotice();
  }

  private showNotice(): void {
    this.createNotice().showAnchored(this.element, true);
  }

  private createNotice(): NoticePopup {
    if (this.notice) return this.notice;
    const requests = ['requestFullscreen', 'webkitRequestFullscreen', 'mozRequestFullScreen', 'msRequestFullscreen'];
    // If the browser knows none of these methods, the message says that fullscreen is unsupported.
    // Otherwise it is a general one.
    const isKnown = getFirstAvailableProperty(requests, document.body);
    const message = getMessage(isKnown ? 'ZVP_FULLSCREEN_GENERIC_ERROR' : 'ZVP_FULLSCREEN_UNSUPPORTED_ERROR') ?? '';
    // Must be set before `showName` runs below, which decides by it where the name goes.
    this.notice = this.registerDisposable(new NoticePopup(this.host, message, fullscreenHelpUrl, 'alert'));
    // The `disabled` property would block clicks, but a click must still open the notice or try
    // again.
    this.element.setAttribute('aria-disabled', 'true');
    this.element.setAttribute('aria-haspopup', 'true');
    this.setTooltip(false);
    this.showName();
    return this.notice;
  }
}

function sort(a: number, b: number): [shorter: number, longer: number] {
  return a < b ? [a, b] : [b, a];
}
