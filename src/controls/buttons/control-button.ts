import { registerVisualElement, setVisualElementShown } from '../../player/modules/player-facade';
import type { UiTemplate } from '../../ui/ui-component';
import type { PlayerConfig } from '../../videodata/player-config';
import type { ControlsHost } from '../controls-host';
import { PlayerElement } from '../player-element';

/** Up to this width of the player, buttons have no labels beside their icons. */
const MAXIMUM_WIDTH_WITHOUT_LABELS = 480;

/** Returns whether the buttons of the top bar have labels beside their icons. */
export function hasButtonLabels({ useNewInfoBar, experiments }: PlayerConfig, playerWidth: number): boolean {
  const isWanted = useNewInfoBar && experiments.isEnabled('embed_info_bar_show_actions_labels');
  return isWanted && playerWidth > MAXIMUM_WIDTH_WITHOUT_LABELS;
}

export interface ButtonOptions {
  readonly hasTooltip?: boolean;
  /**
   * The button is hidden if the player is narrower than this, in pixels. All these widths are listed in
   * `minimumWidths`.
   */
  readonly minimumWidth?: number;
}

/** A button of the controls, whose title is shown as a tooltip. */
export class ControlButton extends PlayerElement {
  private detachTooltip: (() => void) | null = null;
  /** Whether the button should be shown if there is room. */
  private isWanted = true;
  private hasRoom = true;

  constructor(
    protected readonly host: ControlsHost,
    template: UiTemplate,
    { hasTooltip = true, minimumWidth }: ButtonOptions = {},
  ) {
    super(host.api, template);
    this.setTooltip(hasTooltip);
    if (minimumWidth) this.followWidth(minimumWidth);
  }

  private followWidth(minimumWidth: number): void {
    this.hasRoom = this.api.getPlayerSize().width >= minimumWidth;
    if (!this.hasRoom) this.hide();
    this.playerEvents.listen('appresize', ({ width }) => {
      this.hasRoom = width >= minimumWidth;
      this.setComponentVisible(this.isWanted);
    });
  }

  /** Shows or hides the button. If it has no room now, it appears as soon as the player is wide enough. */
  override setComponentVisible(isWanted: boolean): void {
    this.isWanted = isWanted;
    super.setComponentVisible(isWanted && this.hasRoom);
  }

  protected hasTooltip(): boolean {
    return this.detachTooltip !== null;
  }

  protected setTooltip(attached: boolean): void {
    if (attached === this.hasTooltip()) return;
    this.detachTooltip?.();
    this.detachTooltip = attached ? this.host.tooltip.attachTooltip(this.element) : null;
  }

  protected setTitle(title: string | null | undefined): void {
    this.updateValue('title', title);
    this.host.tooltip.refreshTooltipTitle();
  }

  protected override releaseResources(): void {
    this.setTooltip(false);
    super.releaseResources();
  }
}

/** A button that reports to the host page when the viewer sees it. `type` is the service's number for the button. */
export class LoggedButton extends ControlButton {
  private controlsShown = false;

  constructor(host: ControlsHost, template: UiTemplate, type: number, options?: ButtonOptions) {
    super(host, template, options);
    registerVisualElement(host.api, this.element, this, type);
  }

  /** Must be called whenever the bar around the button is shown or hidden. */
  setControlsShown(shown: boolean): void {
    this.controlsShown = shown;
    this.reportShown();
  }

  override setComponentVisible(visible: boolean): void {
    super.setComponentVisible(visible);
    this.reportShown();
  }

  private reportShown(): void {
    setVisualElementShown(this.api, this.element, this.visible && this.controlsShown);
  }
}
