import { setElementClass } from '../../base/dom/element-classes';
import { OneShotTimer } from '../../base/timing/timers';
import { getPlayerConfig } from '../../player/modules/player-facade';
import { setBackgroundImage } from '../../ui/background-image';
import { FadeAnimation } from '../../ui/fade-animation';
import { isFocusVisible } from '../../ui/focus-visibility';
import type { ControlsHost } from '../controls-host';
import { PlayerElement } from '../player-element';
import { SeekPreview } from './seek-preview';

enum Mode {
  None = 0,
  /** The tooltip shows the time under the pointer on the progress bar. */
  Progress = 1,
  /** The tooltip shows the title of the control that is under the pointer or has the keyboard's focus. */
  Attached = 2,
  /** The tooltip shows a short message beside a control. */
  Status = 3,
}

const STATUS_MS = 5000;
const FADE_MS = 100;
/** These sizes are in pixels. They are multiplied by `tooltipScale` for large controls. */
const PREVIEW_WIDTH = 160;
const PREVIEW_HEIGHT = 90;
const MAX_TEXT_WIDTH = 300;
const TITLE_HEIGHT = 56;
/** Width of a tooltip with a picture and texts beside it. If the player is narrower, the tooltip has only the texts. */
const CARD_WIDTH = 312;

/** The place under the pointer on the progress bar. */
interface SeekPlace {
  seconds: number;
  /** `seconds` as a text for the viewer. */
  time: string;
  /** The text of a marker at this place. */
  markerText?: string | null;
  /** Pixels from the bar's left edge. The tooltip stays within the bar's width. */
  x: number;
  /** Distance in pixels from the player's left edge to the bar's left edge. */
  barLeft: number;
  /** Pixels by which the tooltip moves up, to make room for a higher bar. */
  lift: number;
}

/**
 * The tooltip that all controls share. While it is shown, the control's `title` is removed, so that the browser doesn't
 * show a second tooltip. A control can show more than its title with the attributes "data-tooltip-image",
 * "data-tooltip-opaque", and "data-tooltip-text" with "data-preview" and "data-duration".
 */
export class Tooltip extends PlayerElement {
  /** Factor for the tooltip's size: 1, or 1.5 for large controls. */
  tooltipScale = 1;
  tooltipMaxWidth = this.api.getPlayerSize().width;

  private readonly previewBox = this.namedElements['zvp-tooltip-bg'];
  private readonly icon = this.namedElements['zvp-tooltip-image'];
  private readonly preview = this.registerDisposable(new SeekPreview(this.previewBox));
  private readonly fade = this.registerDisposable(new FadeAnimation(this, FADE_MS));
  private readonly statusTimer = this.registerDisposable(new OneShotTimer(this.hideTooltip, STATUS_MS, this));

  private mode = Mode.None;
  private allowed = true;
  /** The element that the tooltip describes. */
  private target: HTMLElement | null = null;
  /** The text that the tooltip shows: the control's title, or a given message. */
  private title = '';
  private hasOwnText = false;
  /**
   * True if the control's `title` was its only name for screen readers. While the `title` is removed, `aria-label`
   * replaces it.
   */
  private namesTarget = false;

  private placeSeekTooltip = () => {};
  /** The tooltip's size only depends on this: the picture's width, and the text or its length. */
  private measuredShape = '';
  private measuredWidth = 0;
  private measuredTop = 0;

  constructor(private readonly host: ControlsHost) {
    super(host.api, {
      tag: 'div',
      children: [
        {
          tag: 'div',
          class: 'zvp-tooltip-bg',
          children: [{ tag: 'div', class: 'zvp-tooltip-duration', text: '{{duration}}' }],
        },
        {
          tag: 'div',
          class: 'zvp-tooltip-text-wrapper',
          children: [
            { tag: 'div', class: 'zvp-tooltip-image' },
            { tag: 'div', class: 'zvp-tooltip-title', text: '{{title}}' },
            { tag: 'span', class: 'zvp-tooltip-text', text: '{{text}}' },
          ],
        },
      ],
    });
    this.playerEvents.listen('appresize', () => {
      if (this.target) this.hideTooltip();
    });
  }

  /**
   * Shows the element's title while the pointer or the keyboard's focus is on it. Returns a function that ends this.
   */
  attachTooltip(element: HTMLElement): () => void {
    const { isMobile, experiments } = getPlayerConfig(this.api);
    if (isMobile) return () => {};
    const leave = (event: MouseEvent | FocusEvent) => this.leave(element, event);
    const records = [
      // Ignores taps, which fire "mouseover", too: if the tooltip changed the page then, iPhones wouldn't fire the
      // click.
      this.listenOn(element, 'mouseover', () => !this.host.isTouchMode() && this.enter(element)),
      this.listenOn(element, 'mouseout', leave),
    ];
    if (!experiments.isEnabled('show_tooltip_on_tab_killswitch')) {
      records.push(
        this.listenOn(element, 'focus', () => isFocusVisible(element) && this.enter(element)),
        this.listenOn(element, 'blur', leave),
      );
    }
    return () => {
      if (this.target === element) this.hideTooltip();
      for (const record of records) this.unlisten(record);
    };
  }

  /**
   * Shows a message beside an element for some seconds. The default is the element's title. Does nothing while another
   * tooltip is shown.
   */
  showTooltipStatus(element: HTMLElement, text?: string): void {
    this.hideStatus();
    if (this.mode === Mode.None) this.open(element, Mode.Status, text);
  }

  /** Updates the tooltip. Must be called after changing the title of an element that has a tooltip. */
  refreshTooltipTitle(): void {
    if (!this.target?.hasAttribute('title') || this.hasOwnText) return;
    this.takeTitle(this.target);
    if (this.allowed) this.render();
  }

  /**
   * Allows or forbids tooltips. While they are forbidden, the tooltip is invisible, but keeps following the pointer.
   */
  setTooltipsAllowed(allowed: boolean): void {
    this.allowed = allowed;
    if (this.mode === Mode.None) return;
    if (allowed) {
      this.fade.show();
      if (this.mode === Mode.Progress) this.placeSeekTooltip();
      else this.render();
    } else {
      this.fade.hide();
      this.setTopBarCovered(false);
    }
  }

  hideTooltipWithin(...elements: Element[]): void {
    if (this.target && elements.some((element) => element.contains(this.target))) this.hideTooltip();
  }

  hideTooltip(): void {
    if (this.mode === Mode.None) return;
    this.preview.stop();
    this.releaseTarget();
    this.mode = Mode.None;
    this.setTopBarCovered(false);
    if (this.allowed) this.fade.hide();
  }

  hideSeekTooltip(): void {
    if (this.mode === Mode.Progress) this.hideTooltip();
  }

  showSeekTooltip(place: SeekPlace): void {
    const { markerText, seconds, time } = place;
    const { element, preview } = this;
    if (getPlayerConfig(this.api).isMobile) return;
    if (this.mode !== Mode.Progress) {
      this.hideTooltip();
      element.style.cssText = `max-width: ${this.tooltipMaxWidth}px`;
      this.mode = Mode.Progress;
      this.measuredShape = '';
      if (this.allowed) this.fade.show();
      preview.start(this.api.getVideoData()?.getStoryboard() ?? null);
    }
    const hasPreview = preview.showTime(seconds, PREVIEW_WIDTH * this.tooltipScale);
    const hasMarker = Boolean(markerText);
    const marked = { 'zvp-text-detail': hasMarker, 'zvp-has-duration': hasMarker };
    this.setClasses({ 'zvp-bottom': true, 'zvp-preview': hasPreview, ...marked });
    this.update({ text: markerText || time, duration: markerText && time, title: null });
    // All digits are equally wide. So for a time, only the number of characters matters.
    const shape = `${this.previewBox.style.width} ${markerText || time.length}`;
    this.placeSeekTooltip = () => this.centerAt(place, shape);
    if (this.allowed) this.placeSeekTooltip();
  }

  /**
   * Places the tooltip above the bar. Measures it only if `shape` has changed, because this runs at each move of the
   * pointer.
   */
  private centerAt({ x, barLeft, lift }: SeekPlace, shape: string): void {
    const { element } = this;
    if (shape !== this.measuredShape) {
      this.measuredShape = shape;
      this.measuredWidth = element.offsetWidth;
      this.measuredTop = element.offsetTop;
    }
    const left = Math.max(0, Math.min(x - this.measuredWidth / 2, this.tooltipMaxWidth - this.measuredWidth));
    element.style.transform = `translate(${Math.round(barLeft + left)}px, ${-lift}px)`;
    this.setTopBarCovered(this.measuredTop - lift < TITLE_HEIGHT * this.tooltipScale);
  }

  /** Hides the video's title while a tooltip covers it, as happens in a low player. */
  private setTopBarCovered(covered: boolean): void {
    setElementClass(this.api.getRootNode(), 'zvp-top-bar-covered', covered);
  }

  private enter(element: HTMLElement): void {
    this.hideStatus();
    if (this.mode === Mode.None) this.open(element, Mode.Attached);
  }

  private leave(element: HTMLElement, { relatedTarget }: MouseEvent | FocusEvent): void {
    const isCurrent = this.mode === Mode.Attached && this.target === element;
    if (isCurrent && !element.contains(relatedTarget as Node | null)) this.hideTooltip();
  }

  private hideStatus(): void {
    if (this.mode === Mode.Status) this.hideTooltip();
  }

  private open(element: HTMLElement, mode: Mode, text?: string): void {
    this.target = element;
    this.mode = mode;
    this.hasOwnText = text !== undefined;
    if (text === undefined) this.takeTitle(element);
    else this.title = text;
    if (mode === Mode.Status) this.statusTimer.start();
    if (!this.allowed) return;
    this.fade.show();
    this.render();
  }

  private takeTitle(element: HTMLElement): void {
    this.title = element.getAttribute('title') ?? '';
    element.removeAttribute('title');
    this.namesTarget ||= !element.hasAttribute('aria-label') && !element.textContent;
    if (this.namesTarget) element.setAttribute('aria-label', this.title);
  }

  private releaseTarget(): void {
    const { target, title } = this;
    if (target && !this.hasOwnText && title && !target.hasAttribute('title')) target.setAttribute('title', title);
    if (this.namesTarget && target?.getAttribute('aria-label') === title) target.removeAttribute('aria-label');
    this.target = null;
    this.namesTarget = false;
    this.element.removeAttribute('role');
    this.statusTimer.stop();
  }

  private render(): void {
    const { target, element } = this;
    if (!target) return;
    const image = target.getAttribute('data-tooltip-image');
    const richText = this.hasOwnText ? null : target.getAttribute('data-tooltip-text');
    const isRich = richText !== null;
    const isCard = isRich && this.tooltipMaxWidth >= CARD_WIDTH * this.tooltipScale;
    const duration = isCard ? target.getAttribute('data-duration') : null;
    this.setClasses({
      'zvp-tooltip-image-enabled': !!image,
      'zvp-tooltip-opaque': target.getAttribute('data-tooltip-opaque') === 'true',
      'zvp-text-detail': isRich,
      'zvp-preview': isCard,
      'zvp-has-duration': !!duration,
    });
    setBackgroundImage(this.icon, image);
    this.previewBox.style.cssText = '';
    if (isCard) this.showPicture(target.getAttribute('data-preview'));
    this.update({ text: isRich ? richText : this.title, title: isRich ? this.title : null, duration });
    if (this.mode === Mode.Status) element.setAttribute('role', 'status');
    const maxWidth = Math.min(this.tooltipMaxWidth, MAX_TEXT_WIDTH * this.tooltipScale);
    element.style.cssText = isCard ? '' : `max-width: ${maxWidth}px`;
    this.host.positionPopup(element, target);
    this.setTopBarCovered(isCard && element.offsetTop < TITLE_HEIGHT * this.tooltipScale);
  }

  private setClasses(forms: Record<string, boolean>): void {
    const name = ['zvp-tooltip', ...Object.keys(forms).filter((form) => forms[form])].join(' ');
    if (this.element.className !== name) this.element.className = name;
  }

  private showPicture(url: string | null): void {
    const { style } = this.previewBox;
    style.width = `${PREVIEW_WIDTH * this.tooltipScale}px`;
    style.height = `${PREVIEW_HEIGHT * this.tooltipScale}px`;
    style.backgroundSize = 'cover';
    setBackgroundImage(this.previewBox, url);
  }

  protected override releaseResources(): void {
    this.hideTooltip();
    super.releaseResources();
  }
}
