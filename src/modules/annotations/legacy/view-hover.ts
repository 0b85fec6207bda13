import { DomListenerGroup, type DomListenerRecord } from '../../../base/dom/dom-listener-group';
import { Disposable } from '../../../base/events/disposable';
import { Throttle } from '../../../base/timing/call-limits';
import { OneShotTimer } from '../../../base/timing/timers';
import type { Rect } from '../../../player/app/application-context';
import type { PlayerRootElement } from '../../../player/view/root-element';

/** Milliseconds that the icons stay after the pointer has left the box, so that it can reach icons outside the box. */
const ICON_MS = 500;
const CHECK_INTERVAL = 100;

export interface HoverTarget {
  onHoverChange(isHovered: boolean): void;
  setIconsShown(shown: boolean): void;
  /** Whether the focus is in the annotation, or in one that shows only while the annotation is hovered. */
  keepsFocus(): boolean;
}

/** Detects whether the pointer is over an annotation, even where the player's bars or other annotations cover it. */
export class ViewHover extends Disposable {
  private isHovered = false;
  private isFocused = false;
  /** The annotation's place in the player. */
  private box: Rect | null = null;
  /**
   * The area outside the box that has the icons while the player's bars cover the box. Null if the icons are in the
   * box.
   */
  private strip: Rect | null = null;
  private readonly listeners = this.registerDisposable(new DomListenerGroup(this));
  private moveRecord: DomListenerRecord | null = null;
  private leaveRecord: DomListenerRecord | null = null;
  private readonly iconTimer = this.registerDisposable(
    new OneShotTimer(() => this.target.setIconsShown(false), ICON_MS),
  );
  private readonly throttle = this.registerDisposable(
    new Throttle((event: MouseEvent) => this.checkViewHover(event), CHECK_INTERVAL),
  );
  /**
   * Runs once the next element has got the focus. If that element is in an annotation that this one shows, the browser
   * can focus it only while it is visible.
   */
  private readonly focusTimer = this.registerDisposable(new OneShotTimer(() => this.checkFocus()));

  constructor(
    private readonly root: PlayerRootElement,
    private readonly target: HoverTarget,
  ) {
    super();
    this.listeners.listen(root, 'focusout', () => this.isFocused && this.focusTimer.start());
  }

  setPlace(box: Rect, strip: Rect | null): void {
    this.box = box;
    this.strip = strip;
    if (strip) this.watchPointer();
    else if (!this.isHovered) this.stopWatching();
  }

  onViewHoverIn(): void {
    if (this.isHovered) return;
    this.isHovered = true;
    this.iconTimer.stop();
    this.target.setIconsShown(true);
    this.leaveRecord = this.listeners.listen(this.root, 'mouseleave', this.onViewHoverOut);
    this.target.onHoverChange(true);
  }

  /**
   * Handles "mouseout", which also fires if the pointer only moves to something in front of the box. The pointer then
   * still counts as over the annotation.
   */
  onMouseOut(event: MouseEvent): void {
    if (this.isPointInside(event)) this.watchPointer();
    else this.onViewHoverOut();
  }

  /** While the annotation has the focus, it looks as it does under the pointer. */
  onFocusIn(): void {
    this.isFocused = true;
    this.onViewHoverIn();
  }

  private checkFocus(): void {
    if (!this.isFocused || this.target.keepsFocus()) return;
    this.isFocused = false;
    this.onViewHoverOut();
  }

  private onViewHoverOut(): void {
    if (!this.isHovered || this.isFocused) return;
    this.isHovered = false;
    if (this.leaveRecord) this.listeners.unlisten(this.leaveRecord);
    if (this.strip) {
      this.iconTimer.start();
    } else {
      this.stopWatching();
      this.target.setIconsShown(false);
    }
    this.target.onHoverChange(false);
  }

  /** Forgets the pointer and the focus. Called when the annotation is hidden. */
  reset(): void {
    this.isFocused = false;
    this.strip = null;
    this.stopWatching();
    this.iconTimer.fireTimerIfPending();
    this.onViewHoverOut();
  }

  private watchPointer(): void {
    this.moveRecord ??= this.listeners.listen(this.root, 'mousemove', (event) => this.throttle.fire(event));
  }

  private stopWatching(): void {
    this.throttle.stop();
    if (this.moveRecord) this.listeners.unlisten(this.moveRecord);
    this.moveRecord = null;
  }

  private checkViewHover(event: MouseEvent): void {
    if (this.isPointInside(event)) this.onViewHoverIn();
    else this.onViewHoverOut();
  }

  private isPointInside({ clientX, clientY }: MouseEvent): boolean {
    const player = this.root.element.getBoundingClientRect();
    const areIconsShown = this.isHovered || this.iconTimer.isActive();
    return [this.box, areIconsShown ? this.strip : null].some((area) => {
      if (!area) return false;
      const x = clientX - player.left - area.left;
      const y = clientY - player.top - area.top;
      return x >= 0 && x < area.width && y >= 0 && y < area.height;
    });
  }
}
