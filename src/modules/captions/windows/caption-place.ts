import { clamp, type Size } from '../../../base/values/geometry';
import type { CaptionWindowParams } from './caption-cues';
import { type Box, findFreeTop } from './free-place';

/** Margin at each edge of the player, in percent. */
const MARGIN = 2;
/** Percent of the player between the margins, where captions may be. */
export const ROOM = 100 - 2 * MARGIN;

/** Space that the button at the left edge may take, in pixels. */
const LEFT_BUTTON_WIDTH = 220;

type Bar = 'top' | 'bottom';

/** The bar for which a window makes room. The index is the row of the window's anchor point: top, middle or bottom. */
const bars: readonly (Bar | undefined)[] = ['top', undefined, 'bottom'];

/**
 * The place of a window: where the file or the viewer has put it, but inside the player, and clear of other windows and
 * of the bars. This class only calculates. `CaptionWindow` measures and draws.
 */
export class CaptionPlace {
  /** The window's place while the bars are hidden. */
  readonly box: Box = { left: 0, top: 0, width: 0, height: 0 };
  /** The window's place while the bars are shown. Bars push only the windows near them. */
  private barBox = this.box;
  /** The window is attached to these edges of the player. The values are its distances from them, in percent. */
  edges: { left?: number; right?: number; top?: number; bottom?: number } = {};
  /** The player's bar, above or below the window, for which the window makes room. */
  bar = bars[this.row];
  /** Pixels by which the window moves up for a bar, in addition to the bar's height. */
  extraRise = 0;
  /** Pixels by which the window stands higher because of other windows. */
  private lift = 0;
  /** Pixels by which the window stands higher while the bars are shown, in addition to `lift` and the bar's height. */
  private barLift = 0;

  constructor(
    /** The parameters of the window's cue, without the viewer's settings. */
    private readonly cueParams: CaptionWindowParams,
    private readonly params: CaptionWindowParams,
    private readonly player: Size,
    /** Returns the height of the bar, even while it is hidden. */
    private readonly measureBar: (bar: Bar) => number,
  ) {}

  /** The column of the anchor point, from 0 to 2. */
  get column(): number {
    return (this.params.anchorPoint ?? 0) % 3;
  }

  private get row(): number {
    return Math.floor((this.params.anchorPoint ?? 0) / 3);
  }

  hasOwnPlace(): boolean {
    const { anchorVertical, hasOwnPlace = anchorVertical !== undefined } = this.cueParams;
    return hasOwnPlace;
  }

  /** Whether the window may cover the button at the left edge, which shows other videos during a pause. */
  isAtLeftButton(): boolean {
    return this.box.left < LEFT_BUTTON_WIDTH;
  }

  /** Finds the place for a window of this size, in pixels. */
  fit(width: number, height: number): void {
    const { column, params, player } = this;
    const x = fitAnchor(params.anchorHorizontal, column / 2, width / player.width);
    this.edges = column === 2 ? { right: 100 - x } : { left: x };
    Object.assign(this.box, { left: (x / 100) * player.width - (column / 2) * width, width, height });
    this.fitHeight();
  }

  /** Attaches a window near the top or bottom to that edge, so that it can make room for the bar there. */
  private fitHeight(): void {
    const { barLift, box, params, player } = this;
    const share = box.height / player.height;
    const anchor = this.row / 2;
    const y = fitAnchor(params.anchorVertical, anchor, share);
    const top = y - 100 * share * anchor - (100 * this.lift) / player.height;
    const bottom = 100 * (1 - share) - top;
    box.top = (top / 100) * player.height;
    const isLow = bottom < 100 / 3;
    const isHigh = !isLow && top < 100 / 3;
    const rise = (isLow ? this.measureBar('bottom') : isHigh ? -this.measureBar('top') : 0) + barLift;
    this.barBox = { ...box, top: box.top - rise };
    // The style sheet moves windows up by their bottom margin. So a window that moves up for others is attached to the
    // bottom edge.
    const hangsLow = isLow || barLift !== 0;
    const { left, right } = this.edges;
    this.edges = hangsLow ? { left, right, bottom } : { left, right, top };
    this.bar = hangsLow ? 'bottom' : isHigh ? 'top' : undefined;
    this.extraRise = barLift && rise - this.measureBar('bottom');
  }

  /**
   * Moves the window, mostly up, so that it covers no others. It stays there, so that nobody loses the line he is
   * reading. Also finds the window's place for when the bars are shown, because there is no new layout then. Returns
   * whether the window has moved.
   */
  standClearOf(others: readonly CaptionPlace[]): boolean {
    const { height } = this.box;
    const usual = this.box.top + this.lift;
    const playerHeight = this.player.height;
    const end = playerHeight - height;
    const getLift = (key: 'box' | 'barBox', lowest: number) => {
      const boxes = others.map((other) => other[key]);
      return this[key].top - findFreeTop(this[key], boxes, Math.min(lowest, end), playerHeight);
    };
    const lift = getLift('box', usual);
    this.lift += lift;
    if (lift) this.fitHeight();
    const aboveBar = (this.hasOwnPlace() ? end : usual) - this.measureBar('bottom');
    const barLift = getLift('barBox', this.hasOwnPlace() ? Math.max(usual, aboveBar) : aboveBar);
    this.barLift += barLift;
    if (barLift) this.fitHeight();
    return lift !== 0 || barLift !== 0;
  }

  /** Moves the window to where the viewer has dragged it. The place is kept in the cue. */
  moveTo({ left, top, width, height }: Box): void {
    const horizontal = findAnchor(left, width, this.player.width);
    const vertical = findAnchor(top, height, this.player.height);
    const place: CaptionWindowParams = {
      anchorPoint: horizontal.third + 3 * vertical.third,
      anchorHorizontal: horizontal.percent,
      anchorVertical: vertical.percent,
      hasOwnPlace: true,
    };
    this.lift = 0;
    this.barLift = 0;
    Object.assign(this.cueParams, place);
    Object.assign(this.params, place);
  }
}

/**
 * Returns where to put an anchor along one side of the player, in percent, so that the whole box fits in. `anchor`: 0,
 * 0.5 or 1 for the start, middle or end of the box. `share`: the box's part of that side.
 */
function fitAnchor(position = 0, anchor: number, share: number): number {
  const size = 100 * share;
  return clamp((ROOM / 100) * position + MARGIN, MARGIN + anchor * size, 100 - MARGIN - (1 - anchor) * size);
}

/**
 * Returns the anchor point of a box that begins at `start`: the start, middle or end of the box, whichever third of the
 * player the box's middle is in.
 */
function findAnchor(start: number, size: number, playerSize: number): { third: number; percent: number } {
  const room = (ROOM / 100) * playerSize;
  const offset = start - (MARGIN / 100) * playerSize;
  const third = Math.floor(clamp(((offset + size / 2) / room) * 3, 0, 2));
  return { third, percent: 100 * clamp((offset + (third / 2) * size) / room, 0, 1) };
}
