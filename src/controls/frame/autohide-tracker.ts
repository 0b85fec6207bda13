import { DomListenerGroup, type DomListenerRecord } from '../../base/dom/dom-listener-group';
import {
  getEventPageCoordinates,
  getEventRelatedTarget,
  getEventTarget,
  type PagePoint,
} from '../../base/dom/normalized-event';
import { EventPublisher } from '../../base/events/event-publisher';
import { nowMs } from '../../base/page/page-clock';
import { isGecko } from '../../base/page/user-agent';
import { OneShotTimer } from '../../base/timing/timers';
import type { VideoData } from '../../videodata/video-data';

/** Reasons why the controls must stay visible. */
export enum Activity {
  Keyboard = 1,
  /** The pointer has moved recently, or `wakeUpControls` was called. */
  Pointer = 2,
  PointerOverControl = 4,
  MouseButton = 8,
  Popup = 64,
  NotPlaying = 128,
  SecondScreen = 256,
  /** Controls stay a while after a video has started. */
  Start = 512,
  Touch = 1024,
}

const ACTIVITY_MS = 3000;
const TABLET_ACTIVITY_MS = 4000;
const START_MS = 3000;
const START_WITH_CAMERAS_MS = 5000;

/** Browsers fire the emulated mouse events of a tap at most this long after it. */
const EMULATED_MOUSE_MS = 1000;

/**
 * The pointer's position when it is unknown. It equals no real position, so the next mouse event counts as a movement.
 */
const nowhere: PagePoint = { x: Number.NaN, y: Number.NaN };

/** Decides when the controls may hide, and publishes "autohideupdate" when that changes. */
export class AutohideTracker extends EventPublisher<{ autohideupdate: [mayHide: boolean] }> {
  /** Bits of `Activity`; 0 when the controls may hide. */
  activityFlags = 0;
  private readonly listeners = this.registerDisposable(new DomListenerGroup(this));
  private readonly keyboardTimer: OneShotTimer;
  private readonly pointerTimer: OneShotTimer;
  private readonly startTimer = this.registerDisposable(
    new OneShotTimer(() => this.setActivityFlag(Activity.Start, false)),
  );
  private startDelay = START_MS;
  private lastPosition = nowhere;
  /** The listener for the end of the hover. Set while the pointer is over a control. */
  private mouseOutRecord: DomListenerRecord | undefined;
  /** The listener for the mouse button's release. Set while the button is held. */
  private mouseUpRecord: DomListenerRecord | undefined;
  private touchEndRecords: DomListenerRecord[] = [];
  private touchId = 0;
  private touchEndTime = 0;

  /**
   * `root` is the player's view, not its element: on the element, the player's API for host pages has replaced
   * `addEventListener`.
   */
  constructor(
    private readonly root: EventTarget,
    private readonly isControl: (element: Element) => boolean,
    videoData: VideoData | null,
    useTabletControls: boolean,
  ) {
    super();
    const delay = useTabletControls ? TABLET_ACTIVITY_MS : ACTIVITY_MS;
    this.keyboardTimer = this.createTimer(Activity.Keyboard, delay);
    this.pointerTimer = this.createTimer(Activity.Pointer, delay);
    const { listeners } = this;
    if (!useTabletControls) {
      listeners.listen(root, 'mouseover', this.onMouseOver);
      listeners.listen(root, 'mousemove', this.onMouseMove);
      listeners.listen(root, 'mouseleave', this.onMouseLeave);
    }
    if (isGecko()) listeners.listen(root, 'keypress', () => this.setActivityFlag(Activity.Keyboard, true));
    else listeners.listen(root, 'focusin', this.onFocusIn);
    listeners.listen(root, 'mousedown', this.onMouseDown);
    listeners.listen(root, 'touchstart', this.onTouchStart, this, true);
    this.setActivityFlag(Activity.NotPlaying, true);
    this.holdForVideo(videoData);
  }

  private createTimer(activity: Activity, delay: number): OneShotTimer {
    return this.registerDisposable(new OneShotTimer(() => this.setActivityFlag(activity, false), delay));
  }

  /** Keeps the controls visible for a while when another video begins. */
  holdForVideo(videoData: VideoData | null): void {
    this.startDelay = videoData?.multifeedMetadataList?.length ? START_WITH_CAMERAS_MS : START_MS;
    this.setActivityFlag(Activity.Start, true);
  }

  /**
   * Sets or clears reasons to keep the controls visible. `activity` may combine several bits. Setting a bit again
   * restarts its timer.
   */
  setActivityFlag(activity: number, on: boolean): void {
    const mayHide = !this.activityFlags;
    if (on) {
      this.activityFlags |= activity;
      if (activity & Activity.Keyboard) this.keyboardTimer.start();
      if (activity & Activity.Pointer) this.pointerTimer.start();
    } else {
      this.activityFlags &= ~activity;
      if (activity & Activity.Keyboard) this.keyboardTimer.stop();
      if (activity & Activity.Pointer) this.pointerTimer.stop();
      if (activity & Activity.Start) this.startTimer.stop();
    }
    const isStarting = (this.activityFlags & (Activity.Start | Activity.NotPlaying)) === Activity.Start;
    if (isStarting) this.startTimer.startTimerIfIdle(this.startDelay);
    if (mayHide !== !this.activityFlags) this.publish('autohideupdate', !this.activityFlags);
  }

  /**
   * Returns whether the pointer has moved. Browsers also fire mouse events if only the layout moves under a resting
   * pointer.
   */
  private hasMoved(event: MouseEvent): boolean {
    const { x, y } = getEventPageCoordinates(event);
    return x !== this.lastPosition.x || y !== this.lastPosition.y;
  }

  private onMouseMove(event: MouseEvent): void {
    if (!this.hasMoved(event)) return;
    this.lastPosition = getEventPageCoordinates(event);
    // No button is pressed, but "mouseup" may be missing: browsers don't fire it after a drag and drop.
    if (event.buttons === 0) this.releaseMouseButton();
    this.setActivityFlag(Activity.Pointer | (this.mouseUpRecord ? Activity.MouseButton : 0), true);
  }

  private onMouseLeave(): void {
    if (this.mouseUpRecord) this.setActivityFlag(Activity.MouseButton, true);
    this.setActivityFlag(Activity.Pointer, false);
  }

  private onMouseOver(event: MouseEvent): void {
    if (this.mouseOutRecord) {
      this.followHover(event);
      return;
    }
    // Ignores the mouse events that browsers emulate after a tap, because no "mouseout" would end the hover.
    if (!this.hasMoved(event) || nowMs() - this.touchEndTime < EMULATED_MOUSE_MS) return;
    const target = getEventTarget(event) as Element | null;
    if (!target || !this.isControl(target)) return;
    this.setActivityFlag(Activity.PointerOverControl, true);
    this.mouseOutRecord = this.listeners.listen(this.root, 'mouseout', this.followHover);
  }

  /** Ends the hover, unless the pointer has moved on to another control. */
  private followHover(event: MouseEvent): void {
    const related = getEventRelatedTarget(event) as Element | null;
    if (related && this.isControl(related)) return;
    this.lastPosition = nowhere;
    this.endHover();
  }

  endHover(): void {
    this.setActivityFlag(Activity.PointerOverControl, false);
    if (this.mouseOutRecord) this.listeners.unlisten(this.mouseOutRecord);
    this.mouseOutRecord = undefined;
  }

  private onMouseDown(): void {
    this.mouseUpRecord ??= this.listeners.listen(document, 'mouseup', this.releaseMouseButton);
  }

  private releaseMouseButton(): void {
    if (!this.mouseUpRecord) return;
    this.listeners.unlisten(this.mouseUpRecord);
    this.mouseUpRecord = undefined;
    this.setActivityFlag(Activity.MouseButton, false);
  }

  /**
   * Keeps the controls visible while the viewer uses the keyboard. A focus on elements without a positive tab index
   * doesn't count, because clicks cause it, too.
   */
  private onFocusIn({ target }: FocusEvent): void {
    if (!(target instanceof HTMLElement) || target.tabIndex > 0) this.setActivityFlag(Activity.Keyboard, true);
  }

  private onTouchStart(event: TouchEvent): void {
    const touch = event.changedTouches[0];
    if (!touch || this.touchEndRecords.length) return;
    this.touchId = touch.identifier;
    // All events of a touch go to the element where the touch began, even after that element has left the page. So the
    // listeners are added there.
    const target = event.target === event.currentTarget ? this.root : event.target!;
    this.touchEndRecords = ['touchend', 'touchcancel'].map((name) =>
      this.listeners.listen(target, name, this.onTouchEnd),
    );
    this.setActivityFlag(Activity.Touch, true);
  }

  private onTouchEnd({ changedTouches }: TouchEvent): void {
    if (!Array.from(changedTouches).some(({ identifier }) => identifier === this.touchId)) return;
    for (const record of this.touchEndRecords.splice(0)) this.listeners.unlisten(record);
    this.touchEndTime = nowMs();
    this.setActivityFlag(Activity.Touch, false);
  }
}
