import type { ControlsHost } from '../controls-host';
import { PlayerElement } from '../player-element';

/** The gradient's height, as a share of the player's height. It is never less than `MINIMUM_HEIGHT`. */
const HEIGHT_SHARE = 0.4;
const MINIMUM_HEIGHT = 47;
/** Height of the lowest part, which is dark enough for the controls. */
const DARK_HEIGHT = 42;
/** Height of the transparent part at the top. */
const CLEAR_HEIGHT = 2;

/** Darkens the picture behind the controls. The higher the player is, the higher the gradient. */
export class DynamicBottomGradient extends PlayerElement {
  private height = 0;

  constructor({ api }: ControlsHost) {
    super(api, { tag: 'div', class: 'zvp-gradient-bottom' });
    this.playerEvents.listen('appresize', (size) => this.drawBottomGradient(size.height));
    this.drawBottomGradient(api.getPlayerSize().height);
  }

  drawBottomGradient(playerHeight: number): void {
    const gradientHeight = Math.max(Math.floor(HEIGHT_SHARE * playerHeight), MINIMUM_HEIGHT);
    const height = gradientHeight + CLEAR_HEIGHT;
    if (height === this.height) return;
    this.height = height;
    const { style } = this.element;
    const stops = [`transparent ${CLEAR_HEIGHT}px`, `rgba(0,0,0,0.3) ${height - DARK_HEIGHT}px`, 'rgba(0,0,0,0.68)'];
    style.paddingTop = '0';
    style.height = `${height}px`;
    style.backgroundImage = `linear-gradient(${stops.join()})`;
  }
}
