import { addElementClass, removeElementClass, setElementClass } from '../../../base/dom/element-classes';
import { clamp } from '../../../base/values/geometry';
import type { Size } from '../../../player/video/player-context';
import { DragTracker } from '../../../ui/drag-tracker';
import { UiElement } from '../../../ui/ui-component';
import type { CaptionTextCue, CaptionWindowCue, CaptionWindowParams } from './caption-cues';
import { CaptionText } from './caption-text';
import { type Box, findFreeTop } from './free-place';
import { fontScale, formatColor, type PenSizes } from './pen-style';

/** The viewer's settings, one layer below and one above what the file says. */
export interface SettingLayers {
  readonly base: CaptionWindowParams;
  readonly override: CaptionWindowParams;
}

/** Pixels. */
export interface CaptionView {
  readonly player: Size;
  /** Of the picture, without bars. */
  readonly contentHeight: number;
}

/** Percent of the player that stay free at each edge. */
const MARGIN = 2;
const BOX = 100 - 2 * MARGIN;

/** In a picture of this height the text is 16 pixels high. */
const REFERENCE_HEIGHT = 360;
const REFERENCE_FONT_SIZE = 16;
/** Smaller text can't be read on a phone. */
const MINIMUM_FONT_SIZE = 12;

const textAligns = ['left', 'right', 'center'];

/** As much as a button at the left edge may take, in pixels. */
const LEFT_BUTTON_WIDTH = 220;

/** A press that moves less is no drag. */
const DRAG_THRESHOLD = 3;

/** A box of text. It stands where the file, or the viewer, has put it, and makes room for the bars. */
export class CaptionWindow extends UiElement {
  protected readonly textElement = this.namedElements['captions-text'];
  protected readonly params: CaptionWindowParams;
  protected readonly sizes: PenSizes;
  protected readonly text: CaptionText;
  /** Those of the last layout. */
  protected activeSegments: readonly CaptionTextCue[] = [];
  private barSide = '';
  /** While the bars are hidden. */
  private readonly box: Box = { left: 0, top: 0, width: 0, height: 0 };
  /** While they are shown. They don't move all windows alike. */
  private barBox = this.box;
  /** How much higher it stands than it should, for the sake of other windows. */
  private lift = 0;
  /** How much higher still while the bars are shown. */
  private barLift = 0;
  /** Where the pointer went down, and where the window stood. */
  private grab = { x: 0, y: 0, left: 0, top: 0 };
  private isDragged = false;

  constructor(
    readonly cue: CaptionWindowCue,
    { base, override }: SettingLayers,
    private readonly view: CaptionView,
  ) {
    super({
      tag: 'div',
      class: 'caption-window',
      attributes: { id: `caption-window-${cue.id}`, tabindex: '0', 'aria-live': 'assertive' },
      children: [{ tag: 'span', class: 'captions-text' }],
    });
    const penStyle = { ...base.penStyle, ...cue.params.penStyle, ...override.penStyle };
    this.params = { ...base, ...cue.params, ...override, penStyle };
    const proportionalSize = (view.contentHeight / REFERENCE_HEIGHT) * REFERENCE_FONT_SIZE;
    const baseFontSize = Math.max(proportionalSize, MINIMUM_FONT_SIZE);
    this.sizes = { baseFontSize, windowFontSize: baseFontSize * fontScale(penStyle) };
    this.text = new CaptionText(this.textElement, this.sizes, penStyle, override.penStyle);
    this.applyParams();

    // First: the end of a drag is no tap, but a tap is the picture's.
    this.listen('touchend', (event: TouchEvent) => this.isDragged && event.cancelable && event.preventDefault());
    const drags = this.registerDisposable(new DragTracker(this.element, true, null, true));
    drags.subscribe('dragstart', this.onDragStart, this);
    drags.subscribe('dragmove', this.onDragMove, this);
    drags.subscribe('dragend', this.onDragEnd, this);
  }

  private applyParams(): void {
    const { element, params } = this;
    element.dir = params.printDirection === 1 ? 'rtl' : 'ltr';
    element.lang = params.lang ?? '';
    const color = params.windowOpacity ? formatColor(params.windowColor, params.windowOpacity) : '';
    Object.assign(element.style, {
      backgroundColor: color,
      borderRadius: color && `${this.sizes.windowFontSize / 8}px`,
      display: params.isVisible === false ? 'none' : '',
      textAlign: textAligns[params.textAlign ?? -1] ?? '',
    });
    // Known before the first layout, so that the window doesn't slide to where it appears.
    const row = getRow(params);
    this.setBarSide(row === 0, row === 2);
  }

  /** Windows that show more than what is active change this. */
  protected updateText(segments: readonly CaptionTextCue[]): void {
    this.text.updateText(segments);
  }

  // Place

  /** 0 where the text decides. */
  protected getPreferredWidth(): number {
    return 0;
  }

  protected getPreferredHeight(): number {
    return 0;
  }

  layout(segments: readonly CaptionTextCue[]): void {
    this.activeSegments = segments;
    this.arrange(segments);
  }

  /** Lays the window out anew with what it shows. */
  refreshLayout(): void {
    this.layout(this.activeSegments);
  }

  protected arrange(segments: readonly CaptionTextCue[]): void {
    const { style } = this.element;
    const width = Math.min(this.getPreferredWidth(), (BOX / 100) * this.view.player.width);
    const height = this.getPreferredHeight();
    // From the corner the text can take all the width that there is.
    Object.assign(style, {
      top: '0',
      right: '',
      bottom: '',
      left: '0',
      width: toPixels(width),
      height: toPixels(height),
      maxWidth: `${BOX}%`,
      maxHeight: `${BOX}%`,
      margin: '',
    });
    this.updateText(segments);
    // A fraction of a pixel less would break the line.
    const textWidth = width || this.textElement.offsetWidth + 1;
    Object.assign(style, { width: toPixels(textWidth), maxWidth: '', maxHeight: '' });
    this.placeHorizontally(textWidth);
    this.placeVertically(height || this.element.offsetHeight);
  }

  private placeHorizontally(width: number): void {
    const { style } = this.element;
    const column = getColumn(this.params);
    const x = fitAnchor(this.params.anchorHorizontal, column / 2, width / this.view.player.width);
    if (column === 2) {
      style.left = '';
      style.right = `${100 - x}%`;
    } else {
      style.left = `${x}%`;
    }
    if (column === 1) style.marginLeft = toPixels(-width / 2);
    const left = (x / 100) * this.view.player.width - (column / 2) * width;
    Object.assign(this.box, { left, width });
    setElementClass(this.element, 'zvp-caption-at-left', left < LEFT_BUTTON_WIDTH);
  }

  /** A window near an edge hangs on it, so that it can make room for the bar there. */
  private placeVertically(height: number): void {
    const { style } = this.element;
    const share = height / this.view.player.height;
    const anchor = getRow(this.params) / 2;
    const y = fitAnchor(this.params.anchorVertical, anchor, share);
    const top = y - 100 * share * anchor - (100 * this.lift) / this.view.player.height;
    const bottom = 100 * (1 - share) - top;
    Object.assign(this.box, { top: (top / 100) * this.view.player.height, height });
    const isLow = bottom < 100 / 3;
    const isHigh = !isLow && top < 100 / 3;
    const rise = (isLow ? this.measureBar('bottom') : isHigh ? -this.measureBar('top') : 0) + this.barLift;
    this.barBox = { ...this.box, top: this.box.top - rise };
    // From the bottom it can rise as far as it has to.
    const hangsLow = isLow || this.barLift !== 0;
    style.top = hangsLow ? '' : `${top}%`;
    style.bottom = hangsLow ? `${bottom}%` : '';
    this.setBarSide(isHigh && !hangsLow, hangsLow, this.barLift && rise - this.measureBar('bottom'));
  }

  /** The room that the style sheet leaves for it, whether it is shown or not. */
  private measureBar(side: 'top' | 'bottom'): number {
    return Number.parseFloat(getComputedStyle(this.element).getPropertyValue(`--zvp-${side}-bar`)) || 0;
  }

  hasOwnPlace(): boolean {
    const { anchorVertical, hasOwnPlace = anchorVertical !== undefined } = this.cue.params;
    return hasOwnPlace;
  }

  /**
   * Moves up, if there is room. There it stays, so that nobody loses the line that he reads. Where it would stand while
   * the bars are shown is found at once, too: they come and go without a new layout.
   */
  standClearOf(others: readonly CaptionWindow[]): void {
    const { height } = this.box;
    const usual = this.box.top + this.lift;
    const playerHeight = this.view.player.height;
    const end = playerHeight - height;
    const getLift = (key: 'box' | 'barBox', lowest: number) => {
      const boxes = others.map((other) => other[key]);
      return this[key].top - findFreeTop(this[key], boxes, Math.min(lowest, end), playerHeight);
    };
    const lift = getLift('box', usual);
    this.lift += lift;
    if (lift) this.placeVertically(height);
    const aboveBar = (this.hasOwnPlace() ? end : usual) - this.measureBar('bottom');
    const barLift = getLift('barBox', this.hasOwnPlace() ? Math.max(usual, aboveBar) : aboveBar);
    this.barLift += barLift;
    if (barLift) this.placeVertically(height);
  }

  /** By these classes the window moves out of the way of the bars; but it doesn't slide to where it appears. */
  private setBarSide(isHigh: boolean, isLow: boolean, barLift = 0): void {
    const { element } = this;
    const side = `${isHigh ? 'top' : isLow ? 'bottom' : ''} ${barLift}`;
    if (side === this.barSide) return;
    this.barSide = side;
    element.style.transition = 'none';
    element.style.setProperty('--zvp-lift', `${barLift}px`);
    setElementClass(element, 'zvp-caption-window-top', isHigh);
    setElementClass(element, 'zvp-caption-window-bottom', isLow);
    element.getBoundingClientRect();
    element.style.transition = '';
  }

  // Dragging. Where the viewer leaves a window, it stays for as long as its cue lasts.

  private onDragStart(x: number, y: number): void {
    this.grab = { x, y, left: this.element.offsetLeft, top: this.element.offsetTop };
  }

  private onDragMove(x: number, y: number): void {
    const { element, grab } = this;
    const [dx, dy] = [x - grab.x, y - grab.y];
    if (!this.isDragged && Math.max(Math.abs(dx), Math.abs(dy)) < DRAG_THRESHOLD) return;
    this.isDragged = true;
    addElementClass(element, 'zvp-dragging');
    const { player } = this.view;
    const horizontal = findAnchor(grab.left + dx, element.offsetWidth, player.width);
    const vertical = findAnchor(grab.top + dy, element.offsetHeight, player.height);
    const place: CaptionWindowParams = {
      anchorPoint: horizontal.third + 3 * vertical.third,
      anchorHorizontal: horizontal.percent,
      anchorVertical: vertical.percent,
      hasOwnPlace: true,
    };
    this.lift = 0;
    this.barLift = 0;
    Object.assign(this.cue.params, place);
    Object.assign(this.params, place);
    this.refreshLayout();
  }

  private onDragEnd(): void {
    if (this.isDragged) dropNextClick();
    this.isDragged = false;
    removeElementClass(this.element, 'zvp-dragging');
  }
}

/** The browser raises it right after the button goes up, wherever that is. */
function dropNextClick(): void {
  const drop = (event: Event) => event.stopPropagation();
  window.addEventListener('click', drop, true);
  setTimeout(() => window.removeEventListener('click', drop, true));
}

const getColumn = ({ anchorPoint = 0 }: CaptionWindowParams) => anchorPoint % 3;
const getRow = ({ anchorPoint = 0 }: CaptionWindowParams) => Math.floor(anchorPoint / 3);

const toPixels = (length: number) => (length ? `${length}px` : '');

/**
 * Where along one side of the player an anchor stands, in percent: so that the box fits in. `anchor`: 0, 0.5 or 1 for
 * the start, middle or end of the box; `share`: the box's part of the player.
 */
function fitAnchor(position = 0, anchor: number, share: number): number {
  const size = 100 * share;
  return clamp((BOX / 100) * position + MARGIN, MARGIN + anchor * size, 100 - MARGIN - (1 - anchor) * size);
}

/** The anchor of a box that begins at `start`: the third of the player in which its middle lies tells which one. */
function findAnchor(start: number, size: number, playerSize: number): { third: number; percent: number } {
  const box = (BOX / 100) * playerSize;
  const offset = start - (MARGIN / 100) * playerSize;
  const third = Math.floor(clamp(((offset + size / 2) / box) * 3, 0, 2));
  return { third, percent: 100 * clamp((offset + (third / 2) * size) / box, 0, 1) };
}
