import { addElementClass, removeElementClass, setElementClass } from '../../../base/dom/element-classes';
import type { Size } from '../../../base/values/geometry';
import { DragTracker } from '../../../ui/drag-tracker';
import { UiElement } from '../../../ui/ui-component';
import type { CaptionTextCue, CaptionWindowCue, CaptionWindowParams } from './caption-cues';
import { CaptionPlace, ROOM } from './caption-place';
import { CaptionText } from './caption-text';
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

/** In a picture of this height the text is 16 pixels high. */
const REFERENCE_HEIGHT = 360;
const REFERENCE_FONT_SIZE = 16;
/** Smaller text can't be read on a phone. */
const MINIMUM_FONT_SIZE = 12;

const textAligns = ['left', 'right', 'center'];

/** A press that moves less is no drag. */
const DRAG_THRESHOLD = 3;

/** A box of text. `CaptionPlace` says where it stands. Lines come and go: no key stops at them, and no screen reader has to. */
export class CaptionWindow extends UiElement {
  protected readonly textElement = this.namedElements['captions-text'];
  protected readonly params: CaptionWindowParams;
  protected readonly sizes: PenSizes;
  protected readonly text: CaptionText;
  private readonly place: CaptionPlace;
  /** Those of the last layout. */
  protected activeSegments: readonly CaptionTextCue[] = [];
  private barSide = '';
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
      attributes: { id: `caption-window-${cue.id}` },
      children: [{ tag: 'span', class: 'captions-text' }],
    });
    const penStyle = { ...base.penStyle, ...cue.params.penStyle, ...override.penStyle };
    this.params = { ...base, ...cue.params, ...override, penStyle };
    const proportionalSize = (view.contentHeight / REFERENCE_HEIGHT) * REFERENCE_FONT_SIZE;
    const baseFontSize = Math.max(proportionalSize, MINIMUM_FONT_SIZE);
    this.sizes = { baseFontSize, windowFontSize: baseFontSize * fontScale(penStyle) };
    this.place = new CaptionPlace(cue.params, this.params, view.player, (bar) => this.measureBar(bar));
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
      // Not by the sheet: captions can be read before it is there.
      position: 'absolute',
      backgroundColor: color,
      borderRadius: color && `${this.sizes.windowFontSize / 8}px`,
      display: params.isVisible === false ? 'none' : '',
      textAlign: textAligns[params.textAlign ?? -1] ?? '',
    });
    // Known before the first layout, so that the window doesn't slide to where it appears.
    this.makeRoomForBar();
  }

  /** Windows that show more than what is active change this. */
  protected updateText(segments: readonly CaptionTextCue[]): void {
    this.text.updateText(segments);
  }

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
    const width = Math.min(this.getPreferredWidth(), (ROOM / 100) * this.view.player.width);
    const height = this.getPreferredHeight();
    // From the corner the text can take all the width that there is.
    Object.assign(style, {
      top: '0',
      right: '',
      bottom: '',
      left: '0',
      width: toPixels(width),
      height: toPixels(height),
      maxWidth: `${ROOM}%`,
      maxHeight: `${ROOM}%`,
      margin: '',
    });
    this.updateText(segments);
    // A fraction of a pixel less would break the line.
    const textWidth = width || this.textElement.offsetWidth + 1;
    Object.assign(style, { width: toPixels(textWidth), maxWidth: '', maxHeight: '' });
    this.place.fit(textWidth, height || this.element.offsetHeight);
    this.showPlace();
  }

  private showPlace(): void {
    const { element, place } = this;
    for (const edge of ['left', 'right', 'top', 'bottom'] as const) {
      const distance = place.edges[edge];
      element.style[edge] = distance === undefined ? '' : `${distance}%`;
    }
    element.style.marginLeft = place.column === 1 ? toPixels(-place.box.width / 2) : '';
    setElementClass(element, 'zvp-caption-at-left', place.isAtLeftButton());
    this.makeRoomForBar();
  }

  /** The room that the style sheet leaves for it, whether it is shown or not. */
  private measureBar(side: 'top' | 'bottom'): number {
    return Number.parseFloat(getComputedStyle(this.element).getPropertyValue(`--zvp-${side}-bar`)) || 0;
  }

  hasOwnPlace(): boolean {
    return this.place.hasOwnPlace();
  }

  standClearOf(others: readonly CaptionWindow[]): void {
    if (this.place.standClearOf(others.map(({ place }) => place))) this.showPlace();
  }

  /** By these classes the window moves out of the way of the bars; but it doesn't slide to where it appears. */
  private makeRoomForBar(): void {
    const { element } = this;
    const { bar, extraRise } = this.place;
    const side = `${bar} ${extraRise}`;
    if (side === this.barSide) return;
    this.barSide = side;
    element.style.transition = 'none';
    element.style.setProperty('--zvp-lift', `${extraRise}px`);
    setElementClass(element, 'zvp-caption-window-top', bar === 'top');
    setElementClass(element, 'zvp-caption-window-bottom', bar === 'bottom');
    element.getBoundingClientRect();
    element.style.transition = '';
  }

  // Dragging

  private onDragStart(x: number, y: number): void {
    this.grab = { x, y, left: this.element.offsetLeft, top: this.element.offsetTop };
  }

  private onDragMove(x: number, y: number): void {
    const { element, grab } = this;
    const [dx, dy] = [x - grab.x, y - grab.y];
    if (!this.isDragged && Math.max(Math.abs(dx), Math.abs(dy)) < DRAG_THRESHOLD) return;
    this.isDragged = true;
    addElementClass(element, 'zvp-dragging');
    const { offsetWidth: width, offsetHeight: height } = element;
    this.place.moveTo({ left: grab.left + dx, top: grab.top + dy, width, height });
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

const toPixels = (length: number) => (length ? `${length}px` : '');
