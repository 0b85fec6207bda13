/*
 * Draws the box behind an annotation's text as SVG. `createShape` picks a class from the
 * annotation's type and style, or none. On `draw`, the base class turns the region into pixels and
 * hands the box to `drawBox`, which builds a path relative to the canvas, while `placeCanvas`
 * moves the element and gives the canvas its size. Border and fill depend on `hovered` at that
 * moment, so a change of it shows only after the next `draw`.
 */
import type { Rect } from '../../../player/app/application-context';
import { UiElement } from '../../../ui/ui-component';
import { firstMovingRegion, firstRegion, hasClickAction, type LegacyAnnotation } from '../annotation';
import { placeAnchorPoint, placeRegion, type RegionFrame, yScaleFactor } from './region-placement';
import {
  anchoredPointerBase,
  makeBubblePath,
  makeRoundedRectPath,
  type PlacePointer,
  sideFacingPoint,
  speechPointerBase,
} from './shape-paths';
import { type Fill, type Stroke, SvgCanvas } from './svg-canvas';

/** Pixels added on the right and at the bottom for a shadow. */
const SHADOW_MARGIN = 7;
/** Width of a bubble's pointer at the box. */
const POINTER_WIDTH = 17;
/**
 * The least opacity of the fill under the pointer: 0.2 rises to 0.9, while 0.95 stays.
 */
const HOVERED_OPACITY = 0.9;

/** The shape behind the text of an annotation. */
export abstract class AnnotationShape extends UiElement {
  /** Whether the pointer is over the annotation. Set before `draw` is called. */
  hovered = false;
  /**
   * Needs the parameter property `annotation` to be assigned before field initializers run.
   */
  protected readonly appearance = this.annotation.appearance;
  protected readonly canvas: SvgCanvas;

  constructor(
    protected readonly annotation: LegacyAnnotation,
    className: string,
  ) {
    super({ tag: 'div', classes: ['annotation-shape', className, `annotation-type-${annotation.type}`] });
    this.canvas = this.registerDisposable(this.createCanvas());
    this.canvas.attachTo(this.element);
  }

  /**
   * Called from the base constructor, so an override can't rely on fields of its own subclass,
   * which aren't set yet.
   */
  protected createCanvas(): SvgCanvas {
    return new SvgCanvas(this.appearance.gradient, this.appearance.effects);
  }

  /** Draws the shape at its place in the frame. If the place has no size, the last drawing stays. */
  draw(frame: RegionFrame): void {
    const region = firstRegion(this.annotation);
    const box = region && placeRegion(region, frame);
    if (box && box.width > 0 && box.height > 0) this.drawBox(box, frame);
  }

  protected abstract drawBox(box: Rect, frame: RegionFrame): void;

  /** Positions the shape, and returns the size of its canvas. */
  protected placeCanvas({ left, top, width, height }: Rect): Rect {
    // The margin extends only the right and bottom, so the path's coordinates are the same with
    // and without a shadow.
    const margin = this.appearance.effects.includes('dropshadow') ? SHADOW_MARGIN : 0;
    const canvas = { left, top, width: width + margin, height: height + margin };
    const { style } = this.element;
    style.left = `${canvas.left}px`;
    style.top = `${canvas.top}px`;
    style.width = `${canvas.width}px`;
    style.height = `${canvas.height}px`;
    return canvas;
  }

  /** Returns the border. It changes under the pointer if the annotation reacts to clicks. */
  protected getStroke(): Stroke {
    // The extra pixel gives even an annotation without a border a visible line: width 0 becomes 1.
    const { borderColor, borderWidth, fgColor } = this.appearance;
    return this.hovered && hasClickAction(this.annotation)
      ? { color: fgColor, width: borderWidth + 1 }
      : { color: borderColor, width: borderWidth };
  }

  protected appearanceFill(): Fill {
    const { bgAlpha, bgColor } = this.appearance;
    return { color: bgColor, opacity: this.hovered ? Math.max(bgAlpha, HOVERED_OPACITY) : bgAlpha };
  }
}

/** A shape that is only an outline. */
export class HighlightShape extends AnnotationShape {
  constructor(annotation: LegacyAnnotation) {
    super(annotation, 'annotation-highlight-shape');
  }

  /**
   * Without a gradient, because `drawPath` would otherwise ignore the transparent fill and paint
   * the inside.
   */
  protected override createCanvas(): SvgCanvas {
    return new SvgCanvas(null, []);
  }

  protected drawBox(box: Rect): void {
    const { bgColor, cornerRadius, highlightWidth } = this.appearance;
    const width = highlightWidth || (this.hovered ? 1 : 0);
    // The stroke is centred on the path, so this inset keeps its outer edge one pixel within the
    // box: width 3 gives 2.5.
    const path = makeRoundedRectPath({ ...box, left: 0, top: 0 }, cornerRadius, width / 2 + 1);
    // The canvas draws strokes at full opacity, so the outline is faded through the whole element.
    this.element.style.opacity = String(this.appearanceFill().opacity);
    this.canvas.drawPath(this.placeCanvas(box), path, { color: bgColor, width }, { color: '#000', opacity: 0 });
  }
}

export class PopupShape extends AnnotationShape {
  constructor(annotation: LegacyAnnotation) {
    super(annotation, 'annotation-popup-shape');
  }

  protected drawBox(box: Rect): void {
    const stroke = this.getStroke();
    const inset = stroke.width ? stroke.width / 2 + 1 : 0;
    const path = makeRoundedRectPath({ ...box, left: 0, top: 0 }, this.appearance.cornerRadius, inset);
    // Passing `box` makes a gradient span the box alone, not the canvas, which is 7 pixels larger
    // with a shadow.
    this.canvas.drawPath(this.placeCanvas(box), path, stroke, this.appearanceFill(), box);
  }
}

/** A box with a pointer to a point of the picture. */
export class AnchoredBubbleShape extends AnnotationShape {
  /**
   * Read only while drawing, when construction is over, so a subclass can replace it with a field
   * of its own.
   */
  protected readonly placePointer: PlacePointer = anchoredPointerBase;

  constructor(annotation: LegacyAnnotation) {
    super(annotation, 'annotation-speech-shape');
  }

  protected drawBox(box: Rect, frame: RegionFrame): void {
    const region = firstMovingRegion(this.annotation)?.anchoredRegions[0];
    if (!region) return;
    const point = placeAnchorPoint(region, frame);
    // The canvas has to enclose the tip as well, which can be far from the box. The tip counts as
    // one pixel.
    const canvas = this.placeCanvas(uniteRects(box, { left: point.x, top: point.y, width: 1, height: 1 }));
    // From here on, coordinates are relative to the canvas: with the box at 100 and the tip at 60,
    // the canvas starts at 60, the body at 40 and the tip at 0.
    const body = { ...box, left: box.left - canvas.left, top: box.top - canvas.top };
    const tip = { x: point.x - canvas.left, y: point.y - canvas.top };
    // Null if the tip is inside the body. The bubble is then drawn as a plain box.
    const side = sideFacingPoint(body, tip);
    const { cornerRadius } = this.appearance;
    const width = POINTER_WIDTH * yScaleFactor(frame.rect, region);
    const pointer = side && { side, tip, base: this.placePointer(body, cornerRadius, tip, side, width) };
    const stroke = this.getStroke();
    const path = makeBubblePath(body, cornerRadius, stroke.width / 2, pointer);
    this.canvas.drawPath(canvas, path, stroke, this.appearanceFill());
  }
}

export class SpeechBubbleShape extends AnchoredBubbleShape {
  protected override readonly placePointer = speechPointerBase;
}

function uniteRects(a: Rect, b: Rect): Rect {
  const left = Math.min(a.left, b.left);
  const top = Math.min(a.top, b.top);
  const right = Math.max(a.left + a.width, b.left + b.width);
  const bottom = Math.max(a.top + a.height, b.top + b.height);
  return { left, top, width: right - left, height: bottom - top };
}

const shapesByStyle = new Map<string, new (annotation: LegacyAnnotation) => AnnotationShape>([
  ['label', HighlightShape],
  ['popup', PopupShape],
  ['anchored', AnchoredBubbleShape],
  ['speech', SpeechBubbleShape],
]);

/** Creates the shape behind the annotation's text. Returns null if there is only the text. */
export function createShape(annotation: LegacyAnnotation): AnnotationShape | null {
  const { appearance, style, type } = annotation;
  // A background alpha of 0 rules out a shape for every type, so hovering can't bring one up
  // either.
  if (!appearance.bgAlpha || style === 'title' || style === 'highlightText') return null;
  // The type `highlight` takes precedence over the style. A style that isn't in the map gives no
  // shape.
  const ShapeClass = type === 'highlight' ? HighlightShape : shapesByStyle.get(style);
  return ShapeClass ? new ShapeClass(annotation) : null;
}
