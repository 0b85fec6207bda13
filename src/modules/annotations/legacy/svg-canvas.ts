import type { Size } from '../../../base/values/geometry';
import { UiComponent, type UiTemplate } from '../../../ui/ui-component';
import type { AppearanceGradient } from '../annotation';
import { buildEffectsFilter, SHADOW_REACH } from './effects-filter';

export interface Stroke {
  readonly color: string;
  /** Width of the line in pixels. If 0, no line is drawn. */
  readonly width: number;
}

export interface Fill {
  readonly color: string;
  readonly opacity: number;
}

let definitionCount = 0;

/** Returns an id that is unique in the whole page. */
const makeDefinitionId = () => `_svgdef_${definitionCount++}`;

/** The drawing of one shape. Its gradient and effects are set once, and its path can be drawn again and again. */
export class SvgCanvas extends UiComponent {
  private readonly gradientId: string;

  constructor(
    private readonly gradient: AppearanceGradient | null,
    effects: readonly string[],
  ) {
    const gradientId = makeDefinitionId();
    const filterId = makeDefinitionId();
    const filter = buildEffectsFilter(filterId, effects);
    super({
      tag: 'svg',
      attributes: { width: '{{width}}', height: '{{height}}' },
      children: [
        { tag: 'defs', children: [gradient && describeGradient(gradientId, gradient), filter] },
        {
          tag: 'g',
          attributes: { filter: filter && `url(#${filterId})` },
          children: [
            {
              tag: 'path',
              attributes: {
                d: '{{path}}',
                stroke: '{{stroke}}',
                'stroke-opacity': 1,
                'stroke-width': '{{strokeWidth}}',
                fill: '{{fill}}',
                'fill-opacity': '{{fillOpacity}}',
              },
            },
          ],
        },
      ],
    });
    this.gradientId = gradientId;
  }

  /** Draws the path. If the shape has a gradient, `fill` is ignored, and the gradient covers the size `filled`. */
  drawPath(size: Size, path: string, stroke: Stroke, fill: Fill, filled = size): void {
    const { width, height } = size;
    const { x1 = 0, y1 = 0, x2 = 0, y2 = 0 } = this.gradient ?? {};
    this.update({
      width,
      height,
      filterWidth: width + 2 * SHADOW_REACH,
      filterHeight: height + 2 * SHADOW_REACH,
      path,
      stroke: stroke.width ? stroke.color : 'none',
      strokeWidth: stroke.width,
      fill: this.gradient ? `url(#${this.gradientId})` : fill.color,
      fillOpacity: this.gradient ? null : fill.opacity,
      x1: (x1 * filled.width) / 100,
      y1: (y1 * filled.height) / 100,
      x2: (x2 * filled.width) / 100,
      y2: (y2 * filled.height) / 100,
    });
  }
}

function describeGradient(id: string, { color1, color2, opacity1, opacity2 }: AppearanceGradient): UiTemplate {
  const describeStop = (offset: string, color: string, opacity: number) => ({
    tag: 'stop',
    attributes: { offset, style: `stop-color:${color};stop-opacity:${opacity}` },
  });
  return {
    tag: 'linearGradient',
    attributes: { id, gradientUnits: 'userSpaceOnUse', x1: '{{x1}}', y1: '{{y1}}', x2: '{{x2}}', y2: '{{y2}}' },
    children: [describeStop('0%', color1, opacity1), describeStop('100%', color2, opacity2)],
  };
}
