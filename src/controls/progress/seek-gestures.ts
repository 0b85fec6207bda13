import type { DomListenerRecord } from '../../base/dom/dom-listener-group';
import { setElementClass } from '../../base/dom/element-classes';
import { Disposable } from '../../base/events/disposable';
import { PlayerTypes } from '../../base/values/player-numbers';
import { getPresentingPlayerState } from '../../player/modules/player-facade';
import { PlayerListeners } from '../../player/modules/player-listeners';
import { type PlayerState, StateFlag } from '../../player/state/player-state';
import { DragTracker } from '../../ui/drag-tracker';
import type { ControlsHost } from '../controls-host';
import type { ProgressBar } from './progress-bar';
import { PullZoom } from './pull-zoom';

/**
 * Seconds to seek by, for the keys "page up", "page down", "up" and "down". "Left" and "right" seek in the whole
 * player, so they are handled elsewhere.
 */
const KEY_STEPS: Readonly<Record<number, number>> = { 33: 60, 34: -60, 38: 5, 40: -5 };
const KEY_TARGETS: Readonly<Record<number, number>> = { 35: Number.POSITIVE_INFINITY, 36: 0 };

/** If the viewer has pulled the bar up by more than this share of the maximum, the style sheet shows it as pulled. */
const PULLING_SHARE = 0.1;

/** A finger that moves by up to this many pixels beside a marker is still on it. */
const FINGER_SLIP = 5;

/** Lets the viewer seek on the progress bar by mouse, finger and keys, and shows the time under the pointer. */
export class SeekGestures extends Disposable {
  private readonly slider = this.bar.namedElements['zvp-progress-bar'];
  private readonly playerEvents = this.registerDisposable(new PlayerListeners(this.host.api));
  private readonly zoom = this.registerDisposable(new PullZoom(this.bar, () => this.seekToPointer()));
  /** Reports drags on the bar. Null while the player can't seek. */
  private tracker: DragTracker | null = null;
  private keyListener: DomListenerRecord | undefined;
  /**
   * The bar's left edge, in pixels from the left edge of the page. Measured once when the pointer enters, not at each
   * of its moves.
   */
  private barX = Number.NaN;
  private isDragging = false;
  private resumesAfterDrag = false;

  constructor(
    private readonly bar: ProgressBar,
    private readonly host: ControlsHost,
  ) {
    super();
    const { playerEvents } = this;
    playerEvents.listen('presentingplayerstatechange', ({ state }) => {
      // Ends the drag if the player no longer waits for it, for example because another video was loaded.
      if (this.isDragging && !this.isSeekPending(state)) this.tracker?.cancel();
      this.followPlayer();
    });
    playerEvents.listen('videodatachange', (reason) => this.followPlayer(reason === 'newdata'));
    playerEvents.listen('videoplayerreset', () => this.followPlayer(true));
    playerEvents.listen('appresize', this.forgetPlace.bind(this));
    this.followPlayer();
  }

  private followPlayer(hasNewVideo = false): void {
    this.setEnabled(this.host.api.isSeekAllowed());
    if (hasNewVideo) this.host.tooltip.hideSeekTooltip();
  }

  /**
   * Returns whether the player waits for the end of the drag. Always true while another screen plays, because the other
   * screen doesn't report it.
   */
  private isSeekPending(state: PlayerState): boolean {
    return this.host.api.getPresentingPlayerType() === PlayerTypes.Remote || state.hasStateFlag(StateFlag.SeekPending);
  }

  private setEnabled(enabled: boolean): void {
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
    // With -1, the Tab key no longer reaches the slider. A slider that already has the focus keeps it.
    slider.tabIndex = -1;
    if (keyListener) bar.unlisten(keyListener);
    tracker?.cancel();
    tracker?.dispose();
    this.tracker = null;
  }

  /** Makes the next mouse event measure the bar's place again. */
  private forgetPlace(): void {
    this.barX = Number.NaN;
  }

  private toBarPosition(pageX: number): number {
    if (Number.isNaN(this.barX)) this.barX = this.bar.element.getBoundingClientRect().left + window.pageXOffset;
    return pageX - this.barX;
  }

  private hover(x: number, _y: number, element: Element | null): void {
    const { bar } = this;
    const { geometry } = bar;
    const marker = element && bar.element.contains(element) && !this.hasLeft(element, x) ? element : null;
    const position = marker?.getAttribute('data-position');
    geometry.pointer = position
      ? geometry.getPosition(geometry.range.getFractionInRange(Number(position), 0))
      : this.toBarPosition(x);
    this.showTime(marker?.getAttribute('data-tooltip'));
    bar.setHovered(true);
  }

  /**
   * Returns whether the finger has left the marker on which it began to drag. All events of a touch have the element
   * where the touch began.
   */
  private hasLeft(element: Element, pageX: number): boolean {
    if (!this.isDragging || !element.hasAttribute('data-position')) return false;
    const { left, right } = element.getBoundingClientRect();
    const x = pageX - window.pageXOffset;
    return x < left - FINGER_SLIP || x > right + FINGER_SLIP;
  }

  private endHover(): void {
    this.host.tooltip.hideSeekTooltip();
    this.bar.setHovered(false);
  }

  /** Shows the time under the pointer. Also called while a zoomed bar scrolls and the pointer rests. */
  private showTime(markerText?: string | null): void {
    const { bar } = this;
    const { lift, pointerTime, pointerX } = bar.geometry;
    this.host.tooltip.showSeekTooltip({
      seconds: pointerTime,
      time: bar.formatPosition(pointerTime),
      markerText,
      x: pointerX,
      barLeft: bar.leftOffset,
      lift: this.isDragging ? lift : 0,
    });
  }

  private startDrag(y: number): void {
    const { api } = this.host;
    this.isDragging = true;
    this.zoom.startDrag(y);
    this.seekToPointer();
    setElementClass(this.bar.element, 'zvp-drag', true);
    this.resumesAfterDrag = getPresentingPlayerState(api).isEffectivelyPlaying();
    if (this.resumesAfterDrag) api.pauseVideo();
  }

  private drag(y: number): void {
    const { element, geometry } = this.bar;
    this.zoom.drag(y);
    setElementClass(element, 'zvp-pull-ui', geometry.canZoom());
    if (geometry.pulledShare > PULLING_SHARE) setElementClass(element, 'zvp-pulling', true);
    this.seekToPointer();
  }

  /** Shows the time under the pointer as the new position. The video itself seeks only when the viewer lets go. */
  private seekToPointer(): void {
    const { pointerFraction, pointerTime } = this.bar.geometry;
    this.host.api.seekTo(pointerTime, false);
    this.bar.showPlayed(pointerFraction);
    this.showTime();
  }

  private endDrag(): void {
    const { bar } = this;
    const { api } = this.host;
    this.isDragging = false;
    for (const name of ['zvp-drag', 'zvp-pull-ui', 'zvp-pulling']) setElementClass(bar.element, name, false);
    const target = bar.geometry.pointerTime;
    this.zoom.endDrag();
    if (bar.isHovered) this.showTime();
    if (!this.isSeekPending(getPresentingPlayerState(api))) return;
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
