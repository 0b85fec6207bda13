/*
 * Shows a tip after the pointer, focus or a finger reaches an element, and removes it after they
 * leave. Both steps run through timers whose ids are stored on the element, so a new request
 * cancels a pending removal and the other way round. While a tip is requested or shown, the
 * element's title is moved to a data attribute, and releasing puts it back. The tip is found again
 * by an id made from the element's uid, not by a reference.
 */
import type { DomEvent } from '../../../base/dom/normalized-event';
import { makeSingleton } from '../../../base/events/disposable';
import { getFullscreenElement } from '../../../base/page/fullscreen-interface';
import { nowMs } from '../../../base/page/page-clock';
import { clearGuardedTimeout, setGuardedTimeout } from '../../../base/timing/timers';
import { elementUid, removeData } from './element-functions';
import { BOTTOM_LEFT, createMask, placeAtPoint, TOP_LEFT } from './placement';
import { WidgetBehavior } from './widget-behavior';

/**
 * Milliseconds from release to removal. If the pointer returns within this time, the tip stays
 * without flickering.
 */
const HIDE_DELAY = 50;
/** Milliseconds after a touch in which mouse events are ignored, because browsers fire them for touches, too. */
const AFTER_TOUCH = 1000;
const ARROW_WIDTH = 10;

/** Short texts that appear beside an element under the pointer, with the focus, or under a finger. */
export class TooltipWidget extends WidgetBehavior {
  static readonly getInstance = /* @__PURE__ */ makeSingleton(TooltipWidget);
  private lastTouchEnd = 0;
  /**
   * Targets from request to release, including those whose tip already shows. Their titles are
   * taken away, so `dispose` must release them.
   */
  private readonly pendingTargets = new Set<HTMLElement>();
  private sharedMask: HTMLIFrameElement | undefined;

  constructor() {
    super('tooltip');
  }

  register(): void {
    this.addBehavior('mouseover', this.requestTip);
    this.addBehavior('mouseout', this.releaseTip);
    this.addBehavior('focus', this.requestTip);
    this.addBehavior('blur', this.releaseTip);
    this.addBehavior('click', this.releaseTip);
    this.addBehavior('touchstart', this.onTipTouchStart);
    this.addBehavior('touchend', this.onTipTouchEnd);
    this.addBehavior('touchcancel', this.onTipTouchEnd);
  }

  override unregister(): void {
    this.dispose();
    super.unregister();
  }

  override dispose(): void {
    // Puts the titles back at once, but the tips go only after the usual hide delay.
    for (const target of [...this.pendingTargets]) this.releaseTip(target);
  }

  requestTip(target: HTMLElement): void {
    if (nowMs() - this.lastTouchEnd < AFTER_TOUCH) return;
    this.cancelTimers(target);
    // A missing or unreadable delay counts as 0.
    const delay = Number.parseInt(this.getData(target, 'tooltip-show-delay') ?? '', 10) || 0;
    const timer = setGuardedTimeout(() => {
      removeData(target, 'tooltip-show-timer');
      this.showTip(target);
    }, delay);
    this.setData(target, 'tooltip-show-timer', timer);
    // Removes the title, because the browser would show it as well.
    if (target.title) {
      // A text in the data attribute wins over the title.
      this.setData(target, 'tooltip-text', this.getData(target, 'tooltip-text') || target.title);
      target.title = '';
    }
    this.pendingTargets.add(target);
  }

  releaseTip(target: HTMLElement): void {
    // Also cancels a tip that isn't shown yet, so a pointer that passes quickly leaves no trace.
    this.cancelTimers(target);
    const timer = setGuardedTimeout(() => {
      removeData(target, 'tooltip-hide-timer');
      removeData(target, 'content-id');
      document.getElementById(this.getTipId(target))?.remove();
      document.getElementById(this.getTipId(target, 'arialabel'))?.remove();
    }, HIDE_DELAY);
    this.setData(target, 'tooltip-hide-timer', timer);
    const text = this.getData(target, 'tooltip-text');
    if (text) target.title = text;
    this.pendingTargets.delete(target);
  }

  private onTipTouchStart(target: HTMLElement, _type: string, event: DomEvent): void {
    if (!event.changedTouches?.length) return;
    // Forgets the previous touch, because `requestTip` would otherwise refuse a second tap within
    // a second.
    this.lastTouchEnd = 0;
    this.requestTip(target);
  }

  private onTipTouchEnd(target: HTMLElement, _type: string, event: DomEvent): void {
    if (!event.changedTouches?.length) return;
    // Makes `requestTip` ignore the mouse events that follow the touch. Otherwise, they would
    // bring the tip back.
    this.lastTouchEnd = nowMs();
    this.releaseTip(target);
  }

  private cancelTimers(target: HTMLElement): void {
    for (const name of ['tooltip-show-timer', 'tooltip-hide-timer']) {
      clearGuardedTimeout(Number(this.getData(target, name)));
      removeData(target, name);
    }
  }

  private getTipId(target: HTMLElement, part?: string): string {
    // For uid 7, the tip is "zv-uix-tooltip7" and its content "zv-uix-tooltip7-content".
    const id = this.getClassName() + elementUid(target);
    return part ? `${id}-${part}` : id;
  }

  private showTip(target: HTMLElement): void {
    const text = this.getData(target, 'tooltip-text');
    // The tip can still be there when the pointer returns before the removal.
    if (!text || document.getElementById(this.getTipId(target))) return;
    const [tip, body, content, arrow] = ['tip', 'tip-body', 'tip-content', 'tip-arrow'].map((part) =>
      this.makeBox(part),
    );
    tip.id = this.getTipId(target);
    content.id = this.getTipId(target, 'content');
    // Screen readers get the text from the separate label instead.
    content.setAttribute('aria-hidden', 'true');
    content.textContent = text;
    this.setData(target, 'content-id', content.id);
    body.appendChild(content);
    const mask = this.getMask(target);
    if (mask) tip.appendChild(mask);
    tip.appendChild(body);
    tip.appendChild(arrow);

    // In fullscreen, the browser shows only what is inside the fullscreen element.
    const container = getFullscreenElement() ?? document.body;
    container.appendChild(this.makeLabel(target, text));
    container.appendChild(tip);
    const maxWidth = Number.parseInt(this.getData(target, 'tooltip-max-width') ?? '', 10);
    // Measured after the tip is in the document, because widths are 0 before. With a limit of 200,
    // a body of 350 is set to 200 and wraps. Without a limit, the NaN skips this.
    if (maxWidth && body.offsetWidth > maxWidth) {
      body.style.width = `${maxWidth}px`;
      content.classList.add(this.getClassName('normal-wrap'));
    }
    const isReversed = target.classList.contains(this.getClassName('reverse'));
    // Tries the preferred side, then the other. If neither fits, the tip stays on the second side
    // tried.
    if (!this.placeTip(target, tip, body, isReversed)) this.placeTip(target, tip, body, !isReversed);
    if (mask) {
      // Must follow the placing, which sets the body's left edge.
      Object.assign(mask.style, {
        left: body.style.left,
        width: `${body.offsetWidth}px`,
        height: `${body.offsetHeight}px`,
      });
    }
    // Added in a later task, so that a style transition to this class can start from the state
    // before it.
    setGuardedTimeout(() => tip.classList.add(this.getClassName('tip-visible')));
  }

  /** Adds a label for screen readers: the target's own text and the tip's, in the page's reading direction. */
  private makeLabel(target: HTMLElement, text: string): HTMLElement {
    const label = this.makeBox('arialabel');
    label.id = this.getTipId(target, 'arialabel');
    const texts = [target.textContent?.trim(), text];
    if (document.body.dir === 'rtl') texts.reverse();
    // The target's own label wins. Otherwise, "Save" with the tip "Ctrl+S" gives "Save Ctrl+S",
    // and an empty part is left out.
    label.textContent = target.getAttribute('aria-label') || texts.filter(Boolean).join(' ');
    target.setAttribute('aria-labelledby', label.id);
    return label;
  }

  /**
   * Puts the tip at the edge of the target, and the tip's body around that point. Returns whether it fits into the
   * window.
   */
  private placeTip(target: HTMLElement, tip: HTMLElement, body: HTMLElement, isReversed: boolean): boolean {
    tip.classList.toggle(this.getClassName('tip-reverse'), isReversed);
    const { left, top, width, height } = target.getBoundingClientRect();
    // Centres the arrow: a target at 100 with a width of 50 gives 120.
    const point = { x: left + (width - ARROW_WIDTH) / 2, y: isReversed ? top + height : top };
    placeAtPoint(point, tip, isReversed ? BOTTOM_LEFT : TOP_LEFT);

    const { clientWidth, clientHeight } = document.documentElement;
    const bodyWidth = body.offsetWidth;
    const half = Math.floor(bodyWidth / 2);
    const direction = this.getData(target, 'force-tooltip-direction');
    // Relative to the point. For a body 100 wide, this centred position is -46.5, floored to -47.
    // Near the left edge it becomes -5, so the body extends to the right, and near the right edge
    // -83. The left edge is checked first and wins even over a forced "right".
    let bodyLeft = -(bodyWidth + 3) / 2 + 5;
    if (direction === 'left' || point.x < half) bodyLeft = -5;
    else if (direction === 'right' || clientWidth < point.x + half) bodyLeft = 20 - bodyWidth - 3;
    body.style.left = `${Math.floor(bodyLeft)}px`;
    // Asks for the target's height as free space on both sides of the point. With a height of 30
    // in a window of 600, y must be from 30 to 570.
    return point.y >= height && point.y + height <= clientHeight;
  }

  /** Returns a frame to put under the tip, so that other content doesn't show through. Only Windows needs that. */
  private getMask(target: HTMLElement): HTMLIFrameElement | undefined {
    if (!target.classList.contains(this.getClassName('masked')) || !/^Win/.test(navigator.platform)) return undefined;
    // There is one frame for all tips. Appending it to a new tip takes it out of the previous one.
    this.sharedMask ??= createMask(this.getClassName('tip-mask'));
    this.sharedMask.id = this.getClassName('shared-mask');
    return this.sharedMask;
  }

  private makeBox(part: string): HTMLElement {
    const box = document.createElement('div');
    box.className = this.getClassName(part);
    return box;
  }
}
