import type { UiTemplate } from '../../../ui/ui-component';

/** Pixels by which a shadow may extend beyond its shape. */
export const SHADOW_REACH = 16;

type Attributes = Record<string, string | number>;

/** Collects the steps of an SVG filter. Each result has a name, by which later steps use it. */
class FilterSteps {
  readonly templates: UiTemplate[] = [];

  add(tag: string, attributes: Attributes, children?: UiTemplate[]): string {
    const result = `:${this.templates.length.toString(36)}`;
    this.templates.push({ tag, attributes: { ...attributes, result }, children });
    return result;
  }
}

type Effect = (steps: FilterSteps, input: string) => string;

/** Adds light from above, so that the edges seem raised. */
const addBevel: Effect = (steps, input) => {
  const blurred = steps.add('feGaussianBlur', { in: input, stdDeviation: 1.8 });
  const lit = steps.add(
    'feDiffuseLighting',
    { in: blurred, surfaceScale: 4, diffuseConstant: 1, 'lighting-color': 'white' },
    [{ tag: 'feDistantLight', attributes: { azimuth: 270, elevation: 15 } }],
  );
  const cut = steps.add('feComposite', { in: lit, in2: input, operator: 'in' });
  return steps.add('feComposite', { in: input, in2: cut, operator: 'arithmetic', k2: 1, k3: 0.5, k4: 0 });
};

/** Adds a shadow around the shape, but not behind it, because it would show through a translucent shape. */
const addShadow: Effect = (steps, input) => {
  const toBlack = (alpha: number) => ({ type: 'matrix', values: `0 0 0 0 0  0 0 0 0 0  0 0 0 0 0  0 0 0 ${alpha} 0` });
  const moved = steps.add('feOffset', { in: input, dx: -7, dy: -7 });
  const blurred = steps.add('feGaussianBlur', { in: moved, stdDeviation: 3 });
  const shadow = steps.add('feColorMatrix', { in: blurred, ...toBlack(0.5) });
  const solid = steps.add('feColorMatrix', { in: input, ...toBlack(100) });
  const mask = steps.add('feGaussianBlur', { in: solid, stdDeviation: 1 });
  const outside = steps.add('feComposite', { in: shadow, in2: mask, operator: 'out' });
  return steps.add('feComposite', { in: input, in2: outside, operator: 'over' });
};

/** Listed in the order in which they are applied. */
const effects: readonly [name: string, add: Effect][] = [
  ['bevel', addBevel],
  ['dropshadow', addShadow],
];

/** Returns an SVG filter with these effects, as large as the canvas. Returns null if none of the names is known. */
export function buildEffectsFilter(id: string, names: readonly string[]): UiTemplate | null {
  const steps = new FilterSteps();
  let input = 'SourceGraphic';
  for (const [name, add] of effects) if (names.includes(name)) input = add(steps, input);
  if (!steps.templates.length) return null;
  const attributes = {
    id,
    filterUnits: 'userSpaceOnUse',
    x: -SHADOW_REACH,
    y: -SHADOW_REACH,
    width: '{{filterWidth}}',
    height: '{{filterHeight}}',
  };
  return { tag: 'filter', attributes, children: steps.templates };
}
