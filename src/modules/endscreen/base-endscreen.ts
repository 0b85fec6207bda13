import type { PlayerModuleApi } from '../../player/api/module-api';
import { type UiChild, UiElement } from '../../ui/ui-component';

/** Covers the picture when the video has ended. This base class shows nothing. */
export class BaseEndscreen extends UiElement {
  created = false;

  constructor(
    readonly api: PlayerModuleApi,
    variantClass = 'base-endscreen',
    children: readonly UiChild[] = [],
  ) {
    super({ tag: 'div', classes: ['html5-endscreen', 'zvp-player-content', variantClass], children });
  }

  /** Prepares the end screen. Called shortly before it is shown. */
  create(): void {
    this.created = true;
  }

  destroy(): void {
    this.created = false;
  }

  isAutonavEnabled(): boolean {
    return false;
  }

  isAutoplayShown(): boolean {
    return false;
  }

  isCountdownRunning(): boolean {
    return false;
  }
}
