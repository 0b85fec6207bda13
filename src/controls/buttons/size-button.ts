/*
 * Shows a button for the widescreen mode, with an icon and a title that name the mode a click
 * leads to. The click changes nothing here: it raises an event with the wanted value, and the
 * button is redrawn when a size, fullscreen or player state event arrives.
 */
import { getMessage } from '../../base/page/message-table';
import { PlayerTypes } from '../../base/values/player-numbers';
import { EasedProgressAnimator } from '../../ui/icon-animation';
import { areIconsSprites } from '../../ui/icon-mode';
import { makeDefaultViewIcon, makeTheaterModeIcon } from '../../ui/icons';
import type { ControlsHost } from '../controls-host';
import { ControlButton } from './control-button';

/** Asks the host page for a wider or narrower player. The page then calls `setSizeStyle`. */
export class SizeButton extends ControlButton {
  private isWide: boolean | null = null;
  private readonly animator = this.registerDisposable(new EasedProgressAnimator());

  constructor(host: ControlsHost) {
    super(host, {
      tag: 'button',
      classes: ['zvp-size-button', 'zvp-button'],
      attributes: { title: '{{title}}' },
      text: '{{icon}}',
    });
    this.playerEvents.listen('sizestylechange', () => this.refresh());
    this.playerEvents.listen('fullscreentoggled', () => this.refresh());
    this.playerEvents.listen('presentingplayerstatechange', () => this.refresh());
    this.listen('click', () => this.api.raiseApiEvent('SIZE_CLICKED', !this.api.isWidescreen()));
    this.refresh();
  }

  private refresh(): void {
    const { api } = this;
    const isLocal = !api.isFullscreen() && api.getPresentingPlayerType() !== PlayerTypes.Remote;
    this.setComponentVisible(api.application.sizeButtonEnabled && isLocal);
    const isWide = api.isWidescreen();
    // While the button is hidden, `isWide` keeps the last drawn mode, so the refresh that shows it
    // again still notices a change made meanwhile.
    if (!this.visible || isWide === this.isWide) return;
    const icon = isWide ? makeDefaultViewIcon() : makeTheaterModeIcon();
    // At the first drawing `isWide` is null and there is no path to morph from, so the icon
    // element is built.
    if (this.isWide === null || areIconsSprites()) this.updateValue('icon', this.buildTemplateElement(icon));
    else this.animator.morphIconPath(this.element, icon);
    this.isWide = isWide;
    this.setTitle(getMessage(isWide ? 'ZVP_DEFAULT_VIEW' : 'ZVP_THEATER_MODE'));
  }
}
