import { clamp, type Size } from '../../../base/values/geometry';
import type { CaptionWindowParams } from './caption-cues';
import { type Box, findFreeTop } from './free-place';

/** Percent of the player that stay free at each edge. */
const MARGIN = 2;
/** What is left for captions. */
export const ROOM = 100 - 2 * MARGIN;

/** As much as a button at the left edge may take, in pixels. */
const LEFT_BUTTON_WIDTH = 220;

type Bar = 'top' | 'bottom';

/** By the row of the anchor point. */
const bars: readonly (Bar | undefined)[] = ['top', undefined, 'bottom'];

/**
 * Where a window stands: where the file or the viewer has put it, but inside the player, clear of other windows and of the
 * bars. It knows only numbers; the window measures and draws.
 */
export class CaptionPlace {
  /** While the bars are hidden. */
  readonly box: Box = { left: 0, top: 0, width: 0, height: 0 };
  /** While they are shown. They don't move all windows alike. */
  private barBox = this.box;
  /** On which edges of the player the window hangs, and how far from them, in percent. */
  edges: { left?: number; right?: number; top?: number; bottom?: number } = {};
  /** The one for which it makes room. */
  bar = bars[this.row];
  /** By how much more than that bar's height it moves up, in pixels. */
  extraRise = 0;
  /** How much higher it stands than it should, for the sake of other windows. */
  private lift = 0;
  /** How much higher still while the bars are shown. */
  private barLift = 0;

  constructor(
    /** Of the window's cue alone. */
    private readonly cueParams: CaptionWindowParams,
    private readonly params: CaptionWindowParams,
    private readonly player: Size,
    /** The room that it needs, whether it is shown or not. */
    private readonly measureBar: (bar: Bar) => number,
  ) {}

  /** 0 to 2, as the row: which point of the window stands at the anchor position. */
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

  /** The button there brings other videos at a pause. */
  isAtLeftButton(): boolean {
    return this.box.left < LEFT_BUTTON_WIDTH;
  }

  /** For a window of this size, in pixels. */
  fit(width: number, height: number): void {
    const { column, params, player } = this;
    const x = fitAnchor(params.anchorHorizontal, column / 2, width / player.width);
    this.edges = column === 2 ? { right: 100 - x } : { left: x };
    Object.assign(this.box, { left: (x / 100) * player.width - (column / 2) * width, width, height });
    this.fitHeight();
  }

  /** A window near an edge hangs on it, so that it can make room for the bar there. */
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
    // From the bottom it can rise as far as it has to.
    const hangsLow = isLow || barLift !== 0;
    const { left, right } = this.edges;
    this.edges = hangsLow ? { left, right, bottom } : { left, right, top };
    this.bar = hangsLow ? 'bottom' : isHigh ? 'top' : undefined;
    this.extraRise = barLift && rise - this.measureBar('bottom');
  }

  /**
   * Moves up, if there is room. There it stays, so that nobody loses the line that he reads. Where it would stand while
   * the bars are shown is found at once, too: they come and go without a new layout. Answers whether it has moved.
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

  /** Where the viewer leaves a window, it stays for as long as its cue lasts. */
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
 * Where along one side of the player an anchor stands, in percent: so that the box fits in. `anchor`: 0, 0.5 or 1 for
 * the start, middle or end of the box; `share`: the box's part of the player.
 */
function fitAnchor(position = 0, anchor: number, share: number): number {
  const size = 100 * share;
  return clamp((ROOM / 100) * position + MARGIN, MARGIN + anchor * size, 100 - MARGIN - (1 - anchor) * size);
}

/** The anchor of a box that begins at `start`: the third of the player in which its middle lies tells which one. */
function findAnchor(start: number, size: number, playerSize: number): { third: number; percent: number } {
  const room = (ROOM / 100) * playerSize;
  const offset = start - (MARGIN / 100) * playerSize;
  const third = Math.floor(clamp(((offset + size / 2) / room) * 3, 0, 2));
  return { third, percent: 100 * clamp((offset + (third / 2) * size) / room, 0, 1) };
}
