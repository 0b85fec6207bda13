/*
 * Builds the box around overlays and times how long it stays. The first `getElement` creates the
 * DOM, has `showOverlays` fill it and starts the countdown with `play`. When that runs out, `hide`
 * dims the frame and starts the close timer, whose callback leaves the removal to the owner. A
 * pointer over the frame undoes the dimming, and if it rests there, `stop` ends the countdown
 * until it leaves. Subclasses change what is put in and what `play`, `stop` and `hide` do.
 */
import { DomListenerGroup } from '../../../../base/dom/dom-listener-group';
import { addElementClasses, removeElementClasses } from '../../../../base/dom/element-classes';
import { Disposable } from '../../../../base/events/disposable';
import { OneShotTimer } from '../../../../base/timing/timers';
import { passFocusOn } from '../../../../ui/focus-passing';

/** Time in ms between fading and closing. */
const CLOSE_DELAY = 400;
const ROTATION_INTERVAL = 15_000;
/** Height in pixels of the column of dots beside rotating overlays. */
const SELECTORS_HEIGHT = 63;
/** Radius of a dot in pixels. */
const SELECTOR_RADIUS = 5;

/** Times in ms. */
export interface FrameTimings {
  /** If the pointer rests on the frame for this long, the frame doesn't fade. */
  readonly hoverHold: number;
  readonly firstHideDelay: number;
  /**
   * Used once the frame has faded by itself, even if it was shown again since.
   */
  readonly laterHideDelay: number;
}

const defaultTimings: FrameTimings = { hoverHold: 1000, firstHideDelay: 45_000, laterHideDelay: 15_000 };

const makeDiv = (...classes: string[]) => {
  const element = document.createElement('div');
  element.className = classes.join(' ');
  return element;
};

/** Tells the ads manager that the viewer sees this overlay. */
export function announceView(overlay: HTMLElement): void {
  // The first view is announced before the owner has put the frame into the page, so only
  // listeners within the frame get that event.
  overlay.dispatchEvent(new Event('creativeview', { bubbles: true, cancelable: true }));
}

/** Shows an overlay, which fades after a while. Shortly after that, calls `close`, if there is such a callback. */
export class OverlayFrame extends Disposable {
  readonly displayElement = makeDiv('adDisplay');
  private element: HTMLElement | undefined;
  private isHovered = false;
  private wasHidden = false;
  private readonly domEvents = this.registerDisposable(new DomListenerGroup(this));
  private readonly hideTimer = this.registerDisposable(new OneShotTimer(() => this.hideUnlessHovered()));
  private readonly closeTimer = this.registerDisposable(new OneShotTimer(() => this.close?.(), CLOSE_DELAY));
  /**
   * In a rotating frame, `stop` is overridden, so a resting pointer halts the turns too.
   */
  private readonly hoverTimer = this.registerDisposable(new OneShotTimer(() => this.stop()));

  constructor(
    readonly overlays: readonly HTMLElement[],
    private readonly close?: () => void,
    private readonly timings = defaultTimings,
  ) {
    // Nothing is built here: `showOverlays` of a subclass may need fields that are set only after
    // this constructor has returned.
    super();
  }

  /** Returns the frame. The first call builds it, and counts as the first view of the overlay. */
  getElement(): HTMLElement {
    if (this.element) return this.element;
    const controls = makeDiv('controls');
    controls.appendChild(this.displayElement);
    this.element = makeDiv('vak-container');
    this.element.appendChild(controls);
    this.domEvents.listen(this.element, 'mouseover', this.onPointerOver);
    this.domEvents.listen(this.element, 'mouseout', this.onPointerOut);
    this.showOverlays(this.element);
    this.play();
    return this.element;
  }

  protected showOverlays(_element: HTMLElement): void {
    this.addOverlay(this.overlays[0]);
  }

  protected addOverlay(overlay: HTMLElement, place: Node | null = null): void {
    this.displayElement.insertBefore(overlay, place);
    announceView(overlay);
  }

  play(): void {
    const { firstHideDelay, laterHideDelay } = this.timings;
    this.hideTimer.startTimerIfIdle(this.wasHidden ? laterHideDelay : firstHideDelay);
  }

  stop(): void {
    this.hideTimer.stop();
  }

  private hideUnlessHovered(): void {
    // The timer can fire before the hold is over. With a pointer that came 500 ms earlier, nothing
    // fades, and `onPointerOut` starts a new countdown.
    if (this.isHovered) return;
    this.wasHidden = true;
    this.hide();
  }

  /**
   * Also cancels a pending close, but starts no countdown. That happens when the pointer leaves.
   */
  show(): void {
    if (this.element) removeElementClasses(this.element, ['vak-container-dimmed']);
    this.closeTimer.stop();
  }

  hide(): void {
    if (this.element) addElementClasses(this.element, ['vak-container-dimmed']);
    this.closeTimer.startTimerIfIdle();
  }

  /**
   * These events bubble, so moving between elements inside the frame gives an out and an over, and
   * the hold is measured anew.
   */
  private onPointerOver(): void {
    this.show();
    this.isHovered = true;
    this.hoverTimer.start(this.timings.hoverHold);
  }

  private onPointerOut(): void {
    this.hoverTimer.stop();
    if (this.isHovered) this.play();
    this.isHovered = false;
  }
}

/** Shows several overlays in turn. The viewer can also select one. */
export class RotatingOverlayFrame extends OverlayFrame {
  private readonly selectorList = this.displayElement.appendChild(document.createElement('span'));
  private readonly selectors: HTMLElement[] = [];
  /**
   * With -1, the first `select(0)` counts as a change and finds no earlier overlay to remove.
   */
  private selectedIndex = -1;
  private readonly rotationTimer = this.registerDisposable(
    new OneShotTimer(() => {
      // Wraps around: with three overlays, 2 is followed by 0. A single overlay is its own
      // successor, so `select` returns early.
      this.select((this.selectedIndex + 1) % this.overlays.length);
      this.rotationTimer.start();
    }, ROTATION_INTERVAL),
  );

  protected override showOverlays(element: HTMLElement): void {
    const { overlays, selectorList, selectors } = this;
    addElementClasses(element, ['vak-container-rotator']);
    overlays.forEach((overlay, index) => {
      addElementClasses(overlay, ['vak-container-highlight']);
      const selector = makeDiv('vak-container-selector');
      // Centers each dot in an equal share of the column. Three overlays get 21 px each, so the
      // first dot starts at 21 * 0.5 - 5 = 5.5 px and the second at 26.5 px.
      selector.style.top = `${(SELECTORS_HEIGHT / overlays.length) * (index + 0.5) - SELECTOR_RADIUS}px`;
      // A click doesn't restart the rotation timer, so the selected overlay stays for the rest of
      // the current interval.
      selector.addEventListener('click', () => this.select(index));
      selectors.push(selector);
      selectorList.appendChild(selector);
    });
    this.select(0);
  }

  private select(index: number): void {
    const { overlays, selectedIndex, selectors } = this;
    if (index === selectedIndex) return;
    if (selectedIndex >= 0) {
      removeElementClasses(selectors[selectedIndex], ['vak-container-active']);
      // Must precede the removal, because an element outside the page no longer holds the focus.
      passFocusOn(overlays[selectedIndex]);
      overlays[selectedIndex].remove();
    }
    this.selectedIndex = index;
    addElementClasses(selectors[index], ['vak-container-active']);
    // Goes before the list of dots, which stays the last child.
    this.addOverlay(overlays[index], this.selectorList);
  }

  override play(): void {
    super.play();
    this.rotationTimer.startTimerIfIdle();
  }

  override stop(): void {
    this.rotationTimer.stop();
    super.stop();
  }
}

/** Shows several overlays at once, and never fades. */
export class StackedOverlayFrame extends OverlayFrame {
  protected override showOverlays(): void {
    addElementClasses(this.displayElement, ['vak-container-stack']);
    for (const overlay of this.overlays) {
      addElementClasses(overlay, ['vak-container-highlight']);
      this.addOverlay(overlay);
    }
  }

  /**
   * The countdown still runs, but without the inherited `hide` the close timer never starts, so
   * `close` isn't called.
   */
  override hide(): void {}
}
