import { addElementClass, removeElementClass } from '../../base/dom/element-classes';
import { getEventKeyCode, isEventDefaultPrevented } from '../../base/dom/normalized-event';
import { AnimationFrameTimer } from '../../base/timing/animation-frame-timer';
import { OneShotTimer } from '../../base/timing/timers';
import type { Size } from '../../base/values/geometry';
import type { PlayerModuleApi } from '../../player/api/module-api';
import type { PopupPanel } from '../../ui/popup-panel';
import { KeyCode } from '../keyboard/key-codes';
import { PopupMenu } from '../popup-menu';

const FADE_MS = 100;
/** Duration of the transitions in the style sheet. */
const SLIDE_MS = 250;

interface StackedPanel {
  readonly panel: PopupPanel;
  /** The element that had the focus when the panel opened. */
  readonly opener: Element | null;
}

/** A menu whose rows may open further panels, which slide in. The popup always has the size of the current panel. */
export class PanelMenu extends PopupMenu {
  /** The root panel, the panel opened from it, and so on. The last one is shown. */
  private readonly panelStack: StackedPanel[] = [];
  private size: Size = { width: 0, height: 0 };
  private sizeChanged = false;
  private readonly measureTimer = this.registerDisposable(new AnimationFrameTimer(() => this.measureIfSettled()));
  private readonly slideTimer = this.registerDisposable(new OneShotTimer(() => this.endSlide(), SLIDE_MS));
  /** The panel that slides out while the next one slides in. */
  private leavingPanel: PopupPanel | undefined;

  constructor(api: PlayerModuleApi, className?: string) {
    super(api, { tag: 'div', classes: ['zvp-popup', ...(className ? [className] : [])] }, FADE_MS, true);
    this.listen('keydown', this.onKeyDown);
    for (const event of ['appresize', 'fullscreentoggled'] as const) {
      this.playerEvents.listen(event, () => this.onSizeChange());
    }
  }

  override show(): void {
    super.show();
    this.updateSize();
  }

  override hide(): void {
    super.hide();
    this.slideTimer.fireTimerIfPending();
    this.goBackToRoot();
  }

  override focus(): void {
    this.getCurrentPanel()?.focus();
  }

  getCurrentPanel(): PopupPanel | undefined {
    return this.panelStack[this.panelStack.length - 1]?.panel;
  }

  pushPanel(panel: PopupPanel): void {
    const previous = this.getCurrentPanel();
    this.panelStack.push({ panel, opener: document.activeElement });
    this.switchPanel(previous, panel);
  }

  goBack(): void {
    this.goBackTo(this.panelStack.length - 1);
  }

  goBackToRoot(): void {
    this.goBackTo(1);
  }

  /** Closes the panel and all that were opened from it. Does nothing if the panel isn't open. */
  leavePanel(panel: PopupPanel): void {
    this.goBackTo(this.panelStack.findIndex((entry) => entry.panel === panel));
  }

  /** Closes all panels except for the first `count`. The root panel always stays. */
  private goBackTo(count: number): void {
    if (count < 1 || this.panelStack.length <= count) return;
    const previous = this.getCurrentPanel();
    const [{ opener }] = this.panelStack.splice(count);
    this.switchPanel(previous, this.panelStack[count - 1].panel, opener);
  }

  /**
   * Replaces the shown panel. `opener` is only given when the viewer goes back: the element in `next` that had opened
   * the other panel. It gets the focus again.
   */
  private switchPanel(previous: PopupPanel | undefined, next: PopupPanel, opener?: Element | null): void {
    this.slideTimer.fireTimerIfPending();
    previous?.unsubscribe('size-change', this.onSizeChange, this);
    previous?.unsubscribe('back', this.goBack, this);
    next.subscribe('size-change', this.onSizeChange, this);
    next.subscribe('back', this.goBack, this);
    next.attachTo(this.element);
    if (!this.visible || !previous) {
      previous?.detachComponentElement();
      this.updateSize();
      return;
    }
    const oldSize = this.size;
    this.measurePanel();
    if (opener && next.element.contains(opener)) (opener as HTMLElement).focus();
    else next.focus();
    this.slide(previous, next, oldSize, opener !== undefined);
  }

  private slide(previous: PopupPanel, next: PopupPanel, oldSize: Size, isBack: boolean): void {
    const [entry, exit] = isBack ? ['back', 'forward'] : ['forward', 'back'];
    addElementClass(next.element, `zvp-panel-animate-${entry}`);
    setSize(this.element, oldSize);
    // Reading the width makes the browser apply the old size now. The transition then starts from there.
    void this.element.offsetWidth;
    addElementClass(this.element, 'zvp-popup-animating');
    removeElementClass(next.element, `zvp-panel-animate-${entry}`);
    addElementClass(previous.element, `zvp-panel-animate-${exit}`);
    setSize(this.element, this.size);
    this.leavingPanel = previous;
    this.slideTimer.start();
  }

  private endSlide(): void {
    removeElementClass(this.element, 'zvp-popup-animating');
    const panel = this.leavingPanel;
    this.leavingPanel = undefined;
    if (panel) {
      panel.detachComponentElement();
      removeElementClass(panel.element, 'zvp-panel-animate-forward');
      removeElementClass(panel.element, 'zvp-panel-animate-back');
    }
    this.measureIfSettled();
  }

  /** Measures the panel in the next frame, and only once, because many rows may change at the same time. */
  private onSizeChange(): void {
    if (!this.visible) return;
    this.sizeChanged = true;
    this.measureTimer.startIfIdle();
  }

  private measureIfSettled(): void {
    if (this.sizeChanged && !this.slideTimer.isActive()) this.updateSize();
  }

  /** Gives the menu the size of its current panel at once. If panels are sliding, the slide ends. */
  updateSize(): void {
    this.slideTimer.fireTimerIfPending();
    if (this.visible) this.measurePanel();
  }

  private measurePanel(): void {
    this.sizeChanged = false;
    const panel = this.getCurrentPanel()?.element;
    if (!panel) return;
    const { style } = panel;
    // Lets the panel take its natural size, as far as the player and the style sheet allow, to measure it.
    setSize(this.element);
    style.width = style.height = '';
    style.maxWidth = style.maxHeight = '100%';
    // Browsers round these sizes. One more pixel makes sure that no text wraps and the panel doesn't scroll.
    this.size = { width: panel.offsetWidth + 1, height: panel.offsetHeight + 1 };
    style.maxWidth = style.maxHeight = '';
    setSize(panel, this.size);
    setSize(this.element, this.size);
  }

  private onKeyDown(event: KeyboardEvent): void {
    if (isEventDefaultPrevented(event)) return;
    const keyCode = getEventKeyCode(event);
    if (keyCode === KeyCode.Escape) this.close();
    else if (keyCode === KeyCode.Left) this.goBack();
    else if (keyCode !== KeyCode.Right) return;
    event.preventDefault();
  }
}

/** Sets an element's size. Without `size`, the element fills its container. */
function setSize({ style }: HTMLElement, size?: Size): void {
  style.width = size ? `${size.width}px` : '100%';
  style.height = size ? `${size.height}px` : '100%';
}
