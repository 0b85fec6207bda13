import { setElementClass } from '../../../base/dom/element-classes';
import { MAX_SHOWN_LENGTH } from '../../../base/dom/html-text';
import { resolveUrl } from '../../../base/net/safe-urls';
import { splitUrl } from '../../../base/net/url-parts';
import { isSameRect, type Size } from '../../../base/values/geometry';
import type { PlayerModuleApi } from '../../../player/api/module-api';
import type { Rect } from '../../../player/app/application-context';
import { getPlayerContentBounds, getPlayerRootElement } from '../../../player/modules/player-facade';
import { getLocalizedMessage } from '../../../player/view/messages';
import { UiElement } from '../../../ui/ui-component';
import {
  type AnnotationRegion,
  firstRegion,
  getOpenUrlLink,
  hasClickAction,
  type LegacyAnnotation,
  showLinkIcon,
} from '../annotation';
import { makeTextElement } from '../outside-text';
import type { AnnotationBus } from './annotation-bus';
import { makeKeyTarget } from './key-target';
import { passToAnnotationBelow } from './pass-through';
import { placeRegion, REFERENCE, type RegionFrame, xScaleFactor, yScaleFactor } from './region-placement';
import { createShape } from './shapes';
import { ViewHover } from './view-hover';
import { makeCloseButton, makeLinkIcon } from './view-icons';
import { fitText, type IconPlaces, placeIconsBesideBars, placeIconsInBox } from './view-layout';

export interface ViewContext {
  readonly api: PlayerModuleApi;
  readonly bus: AnnotationBus;
  /** An element that covers exactly the picture. */
  readonly layer: Element;
  /** The picture's place in the player. */
  readonly video: Rect;
  readonly playerSize: Size;
  findAnnotation(id: string): LegacyAnnotation | undefined;
}

/**
 * Shows one annotation over the picture: its text, a shape behind it, and icons, which show while the pointer is over
 * the annotation.
 */
export class AnnotationView extends UiElement {
  private readonly shape = createShape(this.annotation);
  private readonly text: HTMLElement | null;
  private readonly linkIcon: UiElement | null;
  private readonly closeButton: UiElement | null;
  private readonly hover = this.registerDisposable(new ViewHover(getPlayerRootElement(this.context.api), this));
  /** The place for which text and shape were last drawn, as JSON. */
  private drawnFor = '';

  constructor(
    private readonly context: ViewContext,
    private readonly annotation: LegacyAnnotation,
    private readonly region: AnnotationRegion,
  ) {
    super({ tag: 'div', classes: ['annotation', `annotation-type-${annotation.type}`] });
    const { element, shape } = this;
    const isClickable = hasClickAction(annotation);
    setElementClass(element, 'annotation-no-mouse', annotation.style === 'highlightText');
    setElementClass(element, 'annotation-clickable', isClickable);
    setElementClass(element, 'annotation-label', annotation.style === 'label');
    element.setAttribute('data-annotation_id', annotation.id);
    this.text = annotation.text ? this.addText(annotation.text) : null;
    this.linkIcon = isClickable && showLinkIcon(annotation) ? this.addIcon(makeLinkIcon()) : null;
    if (this.linkIcon) element.title = getLinkTitle(annotation);
    const link = isClickable ? getOpenUrlLink(annotation) : null;
    if (link) this.addKeyTarget(element, annotation.text || getLinkTitle(annotation), link.value);
    this.closeButton = this.addCloseTarget();
    this.setIconsShown(false);
    this.listenToPointer();
    this.listen('focusin', () => this.hover.onFocusIn());
    for (const part of [shape?.element, element]) {
      if (!part) continue;
      part.style.zIndex = String(region.d);
      context.layer.appendChild(part);
    }
    if (shape) this.registerDisposable(shape);
    super.hide();
    shape?.hide();
  }

  private addText(text: string): HTMLElement {
    const { appearance, style } = this.annotation;
    const { element } = makeTextElement('div', 'inner-text', text, MAX_SHOWN_LENGTH);
    if (style === 'label') {
      setElementClass(element, 'label-text', true);
      element.style.backgroundColor = appearance.bgColor;
    }
    const isTitle = style === 'title' || style === 'highlightText';
    element.style.color = style === 'highlightText' ? appearance.highlightFontColor : appearance.fgColor;
    element.style.textAlign = appearance.textAlign || (isTitle ? 'center' : 'left');
    element.style.fontWeight = appearance.fontWeight;
    return this.element.appendChild(element);
  }

  private addIcon(icon: UiElement): UiElement {
    icon.attachTo(this.element);
    return this.registerDisposable(icon);
  }

  /** Makes a part that reacts to clicks reachable by the Tab key, unless the mouse can't click this annotation. */
  private addKeyTarget(part: Element, label: string, href?: string): void {
    if (this.annotation.style === 'highlightText') return;
    this.registerDisposable(makeKeyTarget(label, href)).attachTo(part);
  }

  /** Lets the viewer close the annotation by a button. If any click closes it anyway, it gets no button. */
  private addCloseTarget(): UiElement | null {
    const { actions, closeable } = this.annotation;
    if (!closeable) return null;
    const closesByClick = actions.some(({ type }) => type === 'close');
    const label = getLocalizedMessage('ZVP_CLOSE');
    const button = closesByClick ? null : this.addIcon(makeCloseButton(label));
    button?.element.setAttribute('data-annotation_id', this.annotation.id);
    if (button || !getOpenUrlLink(this.annotation)) this.addKeyTarget((button ?? this).element, label);
    (button ?? this).listen('click', (event: Event) => {
      event.stopPropagation();
      this.context.bus.publish('annotationClose', this.annotation);
    });
    return button;
  }

  // The pointer

  private listenToPointer(): void {
    // Shows the icons at the start of a tap. If they appeared only with the tap's mouse events, iPhones would fire no
    // click.
    this.listen('touchstart', () => this.hover.onViewHoverIn());
    this.listen('mouseover', (event: MouseEvent) => {
      if (this.isWithin(event)) return;
      this.hover.onViewHoverIn();
      this.passOn(event);
    });
    this.listen('mouseout', (event: MouseEvent) => {
      if (this.isWithin(event)) return;
      this.hover.onMouseOut(event);
      this.passOn(event);
    });
    this.listen('click', (event: MouseEvent) => {
      // The link that has the focus must not open by itself, too.
      event.preventDefault();
      this.passOn(event);
      this.context.bus.publish('annotationClick', this.annotation);
    });
  }

  /** Returns true if the pointer only moves from one part of the annotation to another. */
  private isWithin({ relatedTarget }: MouseEvent): boolean {
    return relatedTarget instanceof Node && this.element.contains(relatedTarget);
  }

  private passOn(event: MouseEvent): void {
    if (!this.isInteractive()) passToAnnotationBelow(this.element, event);
  }

  private isInteractive(): boolean {
    const { actions, closeable } = this.annotation;
    return closeable || actions.some(({ trigger }) => trigger === 'click' || trigger === 'rollOut');
  }

  onHoverChange(isHovered: boolean): void {
    setElementClass(this.element, 'annotation-hovered', isHovered);
    if (this.shape) {
      this.shape.hovered = isHovered;
      this.shape.draw(this.getAnnotationFrame());
    }
    this.context.bus.publish(isHovered ? 'annotationMouseOver' : 'annotationMouseOut', this.annotation);
  }

  keepsFocus(): boolean {
    const { activeElement } = document;
    // While another window has the focus, `activeElement` stays the same.
    if (this.element.contains(activeElement)) return document.hasFocus();
    // The loop adds ids to the set: an annotation may show only because of another one that is shown by this one.
    const ids = new Set([activeElement?.closest('[data-annotation_id]')?.getAttribute('data-annotation_id') ?? '']);
    for (const id of ids) {
      for (const { conditions } of this.context.findAnnotation(id)?.triggers ?? []) {
        if (conditions.some(({ state, ref }) => state === 'rollOver' && ref === this.annotation.id)) return true;
        for (const { ref } of conditions) ids.add(ref);
      }
    }
    return false;
  }

  setIconsShown(shown: boolean): void {
    this.linkIcon?.setComponentVisible(shown);
    // The Tab key must reach the button even while it isn't visible.
    if (this.closeButton) setElementClass(this.closeButton.element, 'annotation-close-hidden', !shown);
  }

  // Layout

  override show(): void {
    super.show();
    this.shape?.show();
    this.layoutAnnotationView();
  }

  override hide(): void {
    super.hide();
    this.shape?.hide();
    this.hover.reset();
  }

  private getAnnotationFrame(): RegionFrame {
    const { annotation, context } = this;
    const { left, top, width, height } = context.video;
    const { spaceRelative = '' } = annotation.segment ?? {};
    const anchor = spaceRelative ? context.findAnnotation(spaceRelative) : null;
    return {
      rect: annotation.isPlayerRelative
        ? { left: -left, top: -top, ...context.playerSize }
        : { left: 0, top: 0, width, height },
      anchor: anchor ? firstRegion(anchor) : null,
    };
  }

  /** Places the annotation and draws it. Call this only after the layer over the picture has got its size. */
  layoutAnnotationView(): void {
    const frame = this.getAnnotationFrame();
    const { video } = this.context;
    const box = placeRegion(this.region, frame);
    const strip = this.placeIcons(box, frame.rect, video);
    this.hover.setPlace(moveRect(box, video), strip && moveRect(moveRect(strip, box), video));
    // This method also runs when the controls show or hide. Text and shape are drawn again only if the place has
    // changed.
    const place = JSON.stringify([frame, video]);
    if (place === this.drawnFor) return;
    this.drawnFor = place;
    setRect(this.element, box);
    this.layoutText(frame.rect, video);
    this.shape?.draw(frame);
  }

  /** Places the icons. If they are outside the box, beside the player's bars, returns the strip that contains them. */
  private placeIcons(box: Rect, frame: Rect, video: Rect): Rect | null {
    const { annotation, closeButton, element, linkIcon, region } = this;
    if (!linkIcon && !closeButton) return null;
    const bounds = getPlayerContentBounds(this.context.api);
    const free = { ...bounds, left: bounds.left - video.left, top: bounds.top - video.top };
    const icons = { hasLink: Boolean(linkIcon), hasClose: Boolean(closeButton) };
    const isOutline = annotation.type === 'highlight' || annotation.style === 'label';
    const places: IconPlaces =
      (isSameRect(bounds, video) ? null : placeIconsBesideBars(box, free, icons)) ??
      placeIconsInBox(box, frame, isOutline, xScaleFactor(video, region) / yScaleFactor(video, region));
    setElementClass(element, 'annotation-extend-up', places.side === 'up');
    setElementClass(element, 'annotation-extend-down', places.side === 'down');
    if (linkIcon) setRect(linkIcon.element, places.link);
    if (closeButton) setRect(closeButton.element, places.close);
    return places.strip;
  }

  private layoutText(frame: Rect, video: Rect): void {
    const { annotation, element, region, text } = this;
    if (!text) return;
    const unitX = (REFERENCE.width * xScaleFactor(video, region)) / 100;
    const unitY = (REFERENCE.height * yScaleFactor(video, region)) / 100;
    const usual = annotation.style === 'speech' ? 1.6 : 0.8;
    const { top, right, bottom, left } = annotation.appearance.padding ?? {
      top: usual,
      right: usual,
      bottom: usual,
      left: usual,
    };
    const roomForIcon = this.linkIcon ? (1.5 * frame.height) / 100 : 0;
    const padding = [top * unitY, right * unitX + roomForIcon, bottom * unitY, left * unitX]
      .map((side) => `${Math.max(side, annotation.appearance.borderWidth)}px`)
      .join(' ');
    element.style.padding = padding;
    if (annotation.style === 'label') text.style.padding = padding;
    fitText(text, annotation.appearance.textSize * unitY);
  }
}

function getLinkTitle(annotation: LegacyAnnotation): string {
  const link = getOpenUrlLink(annotation);
  if (!link) return '';
  const { host, path } = splitUrl(resolveUrl(link.value));
  return `${host}${path}`;
}

function setRect({ style }: HTMLElement, { left, top, width, height }: Rect): void {
  style.left = `${left}px`;
  style.top = `${top}px`;
  style.width = `${width}px`;
  style.height = `${height}px`;
}

function moveRect(rect: Rect, { left, top }: Rect): Rect {
  return { ...rect, left: rect.left + left, top: rect.top + top };
}
