import { addElementClass, removeElementClass, setElementClass } from '../../../base/dom/element-classes';
import type { Size } from '../../../base/values/geometry';
import { DragTracker } from '../../../ui/drag-tracker';
import { UiElement } from '../../../ui/ui-component';
import type { CaptionTextCue, CaptionWindowCue, CaptionWindowParams } from './caption-cues';
import { CaptionPlace, ROOM } from './caption-place';
import { CaptionText } from './caption-text';
import { fontScale, formatColor, type PenSizes } from './pen-style';

/** The viewer's settings. Those in `base` apply if the file sets nothing, those in `override` always. */
export interface SettingLayers {
  readonly base: CaptionWindowParams;
  readonly override: CaptionWindowParams;
}

/** Sizes in pixels. */
export interface CaptionView {
  readonly player: Size;
  /** Height of the picture itself, without black bars. */
  readonly contentHeight: number;
}

/** In a picture of this height the text is 16 pixels high. */
const REFERENCE_HEIGHT = 360;
const REFERENCE_FONT_SIZE = 16;
/** Smaller text can't be read on a phone. */
const MINIMUM_FONT_SIZE = 12;

const textAligns = ['left', 'right', 'center'];

/** In pixels. If the pointer moves less than this, the press isn't a drag. */
const DRAG_THRESHOLD = 3;

/** A box of text, placed by `CaptionPlace`. The Tab key and screen readers skip it, because its lines come and go. */
export class CaptionWindow extends UiElement {
  protected readonly textElement = this.namedElements['captions-text'];
  protected readonly params: CaptionWindowParams;
  protected readonly sizes: PenSizes;
  protected readonly text: CaptionText;
  private readonly place: CaptionPlace;
  /** The pieces of text that the last layout showed. */
  protected activeSegments: readonly CaptionTextCue[] = [];
  private barSide = '';
  /** The pointer's position at the start of a drag, and the window's position then. */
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

    // Keeps the end of a drag from counting as a tap on the picture. Added before the drag tracker, whose listener
    // resets `isDragged`.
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
      // Set here instead of in the style sheet, because captions may show before that has loaded.
      position: 'absolute',
      backgroundColor: color,
      borderRadius: color && `${this.sizes.windowFontSize / 8}px`,
      display: params.isVisible === false ? 'none' : '',
      textAlign: textAligns[params.textAlign ?? -1] ?? '',
    });
    // Makes room before the first layout, so that the window doesn't slide into its place.
    this.makeRoomForBar();
  }

  /** Shows the texts that are active now. Overridden by windows that also show earlier or later ones. */
  protected updateText(segments: readonly CaptionTextCue[]): void {
    this.text.updateText(segments);
  }

  /** Returns the window's width in pixels, or 0 if the window is as wide as its text. */
  protected getPreferredWidth(): number {
    return 0;
  }

  protected getPreferredHeight(): number {
    return 0;
  }

  /** Shows at most `limit` characters from the next layout on. */
  limitText(limit: number): void {
    this.text.limit = limit;
  }

  /** Returns how many characters the last layout has left of the limit. */
  getTextRoom(): number {
    return Math.max(this.text.room, 0);
  }

  layout(segments: readonly CaptionTextCue[]): void {
    this.activeSegments = segments;
    this.arrange(segments);
  }

  /** Repeats the layout with the same text. */
  refreshLayout(): void {
    this.layout(this.activeSegments);
  }

  protected arrange(segments: readonly CaptionTextCue[]): void {
    const { style } = this.element;
    const width = Math.min(this.getPreferredWidth(), (ROOM / 100) * this.view.player.width);
    const height = this.getPreferredHeight();
    // Moves the window to the top left corner, where the text can use the player's whole width while it is measured.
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
    // `offsetWidth` is rounded. If the window were a fraction of a pixel too narrow, the line would break.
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

  /** Returns the height that the style sheet reserves for the bar, even while it is hidden. */
  private measureBar(side: 'top' | 'bottom'): number {
    return Number.parseFloat(getComputedStyle(this.element).getPropertyValue(`--zvp-${side}-bar`)) || 0;
  }

  hasOwnPlace(): boolean {
    return this.place.hasOwnPlace();
  }

  standClearOf(others: readonly CaptionWindow[]): void {
    if (this.place.standClearOf(others.map(({ place }) => place))) this.showPlace();
  }

  /** Sets the classes that move the window out of the bars' way. The window jumps there, without a transition. */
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

/** Stops the click that browsers fire right after a drag, wherever the pointer is by then. */
function dropNextClick(): void {
  const drop = (event: Event) => event.stopPropagation();
  window.addEventListener('click', drop, true);
  setTimeout(() => window.removeEventListener('click', drop, true));
}

const toPixels = (length: number) => (length ? `${length}px` : '');
