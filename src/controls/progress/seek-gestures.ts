import type { DomListenerRecord } from '../../base/dom/dom-listener-group';
import { setElementClass } from '../../base/dom/element-classes';
import { Disposable } from '../../base/events/disposable';
import { PlayerTypes } from '../../player/app/player-numbers';
import { getPresentingPlayerState } from '../../player/modules/player-facade';
import { StateFlag } from '../../player/state/player-state';
import { DragTracker } from '../../ui/drag-tracker';
import type { ControlsHost } from '../controls-host';
import type { ProgressBar } from './progress-bar';
import type { PullZoom } from './pull-zoom';

/** Seconds by key code. The arrows to the left and right work in the whole player. */
const KEY_STEPS: Readonly<Record<number, number>> = { 33: 60, 34: -60, 38: 5, 40: -5 };
const KEY_TARGETS: Readonly<Record<number, number>> = { 35: Number.POSITIVE_INFINITY, 36: 0 };

/** Seeks in the progress bar by pointer, finger and keys, and tells which time lies under the pointer. */
export class SeekGestures extends Disposable {
  isHovering = false;
  isDragging = false;
  private readonly slider = this.bar.namedElements['zvp-progress-bar'];
  private tracker: DragTracker | null = null;
  private keyListener: DomListenerRecord | undefined;
  /** Page coordinate of the bar's left edge. Measured once per visit of the pointer, not at each of its moves. */
  private barX = Number.NaN;
  private resumesAfterDrag = false;

  constructor(
    private readonly bar: ProgressBar,
    private readonly zoom: PullZoom,
    private readonly host: ControlsHost,
  ) {
    super();
  }

  setEnabled(enabled: boolean): void {
    if (enabled === Boolean(this.tracker)) return;
    if (enabled) this.enable();
    else this.disable();
  }

  private enable(): void {
    const { bar, slider } = this;
    bar.element.removeAttribute('aria-disabled');
    slider.tabIndex = 0;
    const tracker = new DragTracker(slider, true);
    this.tracker = tracker;
    tracker.subscribe('hoverstart', this.forgetPlace, this);
    tracker.subscribe('hovermove', this.hover, this);
    tracker.subscribe('hoverend', this.endHover, this);
    tracker.subscribe('dragstart', (_x, y) => this.startDrag(y));
    tracker.subscribe('dragmove', (_x, y) => this.drag(y));
    tracker.subscribe('dragend', this.endDrag, this);
    this.keyListener = bar.listen('keydown', this.handleKey, this);
  }

  private disable(): void {
    const { bar, slider, tracker, keyListener } = this;
    bar.element.setAttribute('aria-disabled', 'true');
    // Whoever has the focus there keeps it.
    slider.tabIndex = -1;
    if (keyListener) bar.unlisten(keyListener);
    tracker?.cancel();
    tracker?.dispose();
    this.tracker = null;
  }

  /** A drag ends with what the player can't seek in any more. */
  cancelDrag(): void {
    if (this.isDragging) this.tracker?.cancel();
  }

  /** The bar may lie elsewhere now. */
  forgetPlace(): void {
    this.barX = Number.NaN;
  }

  private toBarPosition(pageX: number): number {
    if (Number.isNaN(this.barX)) this.barX = this.bar.element.getBoundingClientRect().left + window.pageXOffset;
    return pageX - this.barX;
  }

  private hover(x: number, _y: number, element: Element | null): void {
    const { bar } = this;
    const { geometry, range } = bar;
    this.isHovering = true;
    const marker = element && bar.element.contains(element) ? element : null;
    const position = marker?.getAttribute('data-position');
    geometry.pointer = position
      ? geometry.getPosition(range.getFractionInRange(Number(position), 0))
      : this.toBarPosition(x);
    this.showTime(marker?.getAttribute('data-tooltip'));
    this.markRoot(!getPresentingPlayerState(this.host.api).hasStateFlag(StateFlag.Unstarted));
    bar.drawHover();
  }

  /** Of the place under the pointer, which changes also while a zoomed bar scrolls under it. */
  showTime(markerText?: string | null): void {
    const { bar, zoom } = this;
    const seconds = bar.getPointerTime();
    this.host.tooltip.showSeekTooltip({
      seconds,
      time: bar.formatPosition(seconds),
      markerText,
      x: bar.geometry.pointerX,
      barLeft: bar.leftOffset,
      lift: this.isDragging ? zoom.lift : 0,
    });
  }

  private endHover(): void {
    this.isHovering = false;
    this.host.tooltip.hideSeekTooltip();
    this.markRoot(false);
  }

  private markRoot(hovered: boolean): void {
    setElementClass(this.host.api.getRootNode(), 'zvp-progress-bar-hover', hovered);
  }

  private startDrag(y: number): void {
    const { api } = this.host;
    this.isDragging = true;
    this.zoom.startDrag(y);
    this.bar.seekToPointer();
    setElementClass(this.bar.element, 'zvp-drag', true);
    this.resumesAfterDrag = getPresentingPlayerState(api).isEffectivelyPlaying();
    if (this.resumesAfterDrag) api.pauseVideo();
  }

  private drag(y: number): void {
    const { bar, zoom } = this;
    zoom.drag(y);
    setElementClass(bar.element, 'zvp-pull-ui', zoom.isAvailable());
    if (zoom.isPulling()) setElementClass(bar.element, 'zvp-pulling', true);
    bar.seekToPointer();
  }

  private endDrag(): void {
    const { bar, host, zoom } = this;
    const { api } = host;
    this.isDragging = false;
    for (const name of ['zvp-drag', 'zvp-pull-ui', 'zvp-pulling']) setElementClass(bar.element, name, false);
    const target = bar.getPointerTime();
    zoom.endDrag();
    if (this.isHovering) this.showTime();
    const isRemote = api.getPresentingPlayerType() === PlayerTypes.Remote;
    if (!isRemote && !getPresentingPlayerState(api).hasStateFlag(StateFlag.SeekPending)) return;
    api.seekTo(target);
    const isEnded = getPresentingPlayerState(api).hasStateFlag(StateFlag.Ended);
    if (this.resumesAfterDrag && !isEnded) api.playVideo();
  }

  private handleKey(event: KeyboardEvent): void {
    const { api } = this.host;
    const { keyCode } = event;
    if (event.defaultPrevented) return;
    if (keyCode in KEY_TARGETS) api.seekTo(KEY_TARGETS[keyCode]);
    else if (keyCode in KEY_STEPS) api.seekBy(KEY_STEPS[keyCode]);
    else return;
    event.preventDefault();
  }

  protected override releaseResources(): void {
    this.setEnabled(false);
    super.releaseResources();
  }
}
