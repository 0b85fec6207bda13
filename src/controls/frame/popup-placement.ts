import { clamp, type Size } from '../../base/values/geometry';
import type { PlayerModuleApi } from '../../player/api/module-api';
import type { Rect } from '../../player/app/application-context';
import { getPlayerConfig } from '../../player/modules/player-facade';
import type { ControlBar } from '../bar/control-bar';

/** A bar's height in pixels: `usual`, and `big` in fullscreen. */
interface BarHeight {
  readonly usual: number;
  readonly big: number;
}

const CONTROL_BAR: BarHeight = { usual: 50, big: 72 };
const TOP_BAR: BarHeight = { usual: 48, big: 69 };
const NEW_TOP_BAR: BarHeight = { usual: 42, big: 63 };
/** Height with the channel's name below the title. Popups may cover the name, but the end screen shouldn't. */
const TOP_BAR_WITH_CHANNEL: BarHeight = { usual: 66, big: 99 };
/** Popups of the top bar are this much lower in ad units, where something else lies above the bar. */
const AD_UNIT_OFFSET = 20;

/** Distance between a popup and the player's edges or its anchor. */
const MARGIN = 12;

/** Computes how much room the bars take, and puts popups where they fit. */
export class PopupPlacement {
  private readonly config = getPlayerConfig(this.api);

  /** Whoever creates this object must keep `playerSize` up to date: this class never measures the player. */
  constructor(
    private readonly api: PlayerModuleApi,
    private readonly topBar: Element,
    private readonly controlBar: ControlBar | null,
    public playerSize: Size,
  ) {}

  private getHeight({ usual, big }: BarHeight): number {
    return this.api.isFullscreen() ? big : usual;
  }

  private getTopBarHeight(): number {
    return this.getHeight(this.config.useNewInfoBar ? NEW_TOP_BAR : TOP_BAR);
  }

  getVideoAreaRect(withoutBars: boolean): Rect {
    const { width, height } = this.playerSize;
    const { showInfo, useNewInfoBar } = this.config;
    const top = withoutBars && showInfo ? this.getHeight(useNewInfoBar ? TOP_BAR_WITH_CHANNEL : TOP_BAR) : 0;
    const bottom = withoutBars && this.controlBar ? this.getHeight(CONTROL_BAR) : 0;
    return { left: 0, top, width, height: height - top - bottom };
  }

  /** Puts a popup above or below the element to which it belongs, within the player. */
  positionPopup(popup: HTMLElement, anchor: Element): void {
    const { controlBar, playerSize } = this;
    const { style } = popup;
    style.left = style.top = style.bottom = '';
    const size = { width: popup.offsetWidth, height: popup.offsetHeight };
    const rect = this.measure(anchor);
    const left = rect.left + (rect.width - size.width) / 2;
    if (controlBar?.element.contains(anchor)) {
      const margin = controlBar.getControlBarMargin();
      const top = playerSize.height - this.getHeight(CONTROL_BAR) - size.height;
      place(popup, clamp(left, margin, margin + controlBar.getControlBarWidth() - size.width), top);
    } else {
      const top = this.topBar.contains(anchor) ? this.getTopOfPopups() : this.findFreeSide(rect, size);
      place(popup, clamp(left, MARGIN, playerSize.width - size.width - MARGIN), top);
    }
  }

  private getTopOfPopups(): number {
    return this.getTopBarHeight() + (this.config.playerStyle === 'qmz' ? AD_UNIT_OFFSET : 0);
  }

  /** Returns the popup's top: above an anchor in the lower half of the player, below one in the upper half. */
  private findFreeSide(anchor: Rect, popup: Size): number {
    const isInLowerHalf = anchor.top > (this.playerSize.height - anchor.height) / 2;
    return isInLowerHalf ? anchor.top - popup.height - MARGIN : anchor.top + anchor.height + MARGIN;
  }

  private measure(element: Element): Rect {
    const { left, top, width, height } = element.getBoundingClientRect();
    const root = this.api.getRootNode().getBoundingClientRect();
    return { left: left - root.left, top: top - root.top, width, height };
  }
}

function place({ style }: HTMLElement, left: number, top: number): void {
  style.left = `${left}px`;
  style.top = `${top}px`;
}
