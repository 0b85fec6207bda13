import { isStellinRuntime } from '../../../base/page/user-agent';
import { getDevicePixelRatio } from '../../../videodata/config-questions';
import { type CaptionPenStyle, isColorText } from './caption-cues';

/** The font sizes from which the styles of texts are computed, in pixels. */
export interface PenSizes {
  readonly baseFontSize: number;
  /** Font size of the window's own text style. */
  readonly windowFontSize: number;
}

type SpanStyle = Record<string, string>;

interface StyleRule {
  /** The rule applies only if one of these fields differs from the style of the outer span. */
  readonly fields: readonly (keyof CaptionPenStyle)[];
  compute(pen: CaptionPenStyle, sizes: PenSizes): SpanStyle;
}

const SANS_SERIF = '"Zuvio Noto", Roboto, "Arial Unicode Ms", Arial, Helvetica, Verdana, "PT Sans Caption", sans-serif';

const fontFamilies: readonly string[] = [
  SANS_SERIF,
  '"Courier New", Courier, "Nimbus Mono L", "Cutive Mono", monospace',
  '"Times New Roman", Times, Georgia, Cambria, "PT Serif Caption", serif',
  '"Deja Vu Sans Mono", "Lucida Console", Monaco, Consolas, "PT Mono", monospace',
  SANS_SERIF,
  '"Comic Sans MS", Impact, Handlee, fantasy',
  '"Monotype Corsiva", "URW Chancery L", "Apple Chancery", "Dancing Script", cursive',
  '"Arial Unicode Ms", Arial, Helvetica, Verdana, "Marcellus SC", sans-serif',
];

const TV_SMALL_CAPITALS = '"Carrois Gothic SC", sans-serif-smallcaps';
const SMALL_CAPITALS = 7;

const verticalAligns = ['sub', 'baseline', 'super'];
const NORMAL_OFFSET = 1;

const styleRules: readonly StyleRule[] = [
  {
    fields: ['background', 'backgroundOpacity'],
    compute: ({ background, backgroundOpacity }, { windowFontSize }) => ({
      background: formatColor(background, backgroundOpacity),
      // Gives each line a background box of its own.
      webkitBoxDecorationBreak: 'clone',
      boxDecorationBreak: 'clone',
      borderRadius: canCloneBoxes() ? `${windowFontSize / 8}px` : '',
    }),
  },
  {
    fields: ['fontSizeIncrement', 'offset'],
    compute: (pen, { baseFontSize }) => ({
      fontSize: `${baseFontSize * fontScale(pen)}px`,
      verticalAlign: verticalAligns[pen.offset ?? NORMAL_OFFSET] ?? '',
    }),
  },
  {
    fields: ['color', 'textOpacity'],
    compute({ color, textOpacity }) {
      const fill = formatColor(color, textOpacity);
      return { color: fill, fill };
    },
  },
  {
    fields: ['charEdgeStyle', 'edgeColor', 'textOpacity'],
    compute: (pen, { baseFontSize }) => ({ textShadow: listShadows(pen, baseFontSize).join(', ') }),
  },
  {
    fields: ['fontFamily'],
    compute({ fontFamily = -1 }) {
      const isSmall = fontFamily === SMALL_CAPITALS;
      return {
        fontFamily: (isSmall && isStellinRuntime() ? TV_SMALL_CAPITALS : fontFamilies[fontFamily]) ?? '',
        fontVariant: isSmall ? 'small-caps' : '',
      };
    },
  },
  { fields: ['bold'], compute: ({ bold }) => ({ fontWeight: bold ? 'bold' : 'normal' }) },
  { fields: ['italic'], compute: ({ italic }) => ({ fontStyle: italic ? 'italic' : 'normal' }) },
  { fields: ['underline'], compute: ({ underline }) => ({ textDecoration: underline ? 'underline' : '' }) },
  { fields: ['invisible'], compute: ({ invisible }) => ({ visibility: invisible ? 'hidden' : '' }) },
];

/** Returns the style of a span. For a nested span, only the differences from `outerPen` are returned. */
export function computeSpanStyle(pen: CaptionPenStyle, sizes: PenSizes, outerPen: CaptionPenStyle = {}): SpanStyle {
  const changed = styleRules.filter(({ fields }) => fields.some((field) => pen[field] !== outerPen[field]));
  return Object.assign({}, ...changed.map(({ compute }) => compute(pen, sizes)));
}

/** Returns the font size of a text style, as a multiple of the base font size. */
export function fontScale({ fontSizeIncrement = 0, offset = NORMAL_OFFSET }: CaptionPenStyle): number {
  return (1 + 0.25 * fontSizeIncrement) * (offset === NORMAL_OFFSET ? 1 : 0.8);
}

function canCloneBoxes(): boolean {
  const { style } = document.documentElement;
  return 'boxDecorationBreak' in style || 'webkitBoxDecorationBreak' in style;
}

function parseHexColor(text: string): number[] {
  const digits = text.length === 4 ? text.replace(/[^#]/g, '$&$&') : text;
  return [1, 3, 5].map((start) => Number.parseInt(digits.slice(start, start + 2), 16));
}

/** Returns the colour with its opacity as a CSS value. Returns an empty text if `color` is missing or invalid. */
export function formatColor(color: string | undefined, opacity = 1): string {
  return isColorText(color) ? `rgba(${[...parseHexColor(color), opacity].join()})` : '';
}

/** Returns the shadows that draw the characters' edge. They grow with the font, but have at least one pixel. */
function listShadows({ charEdgeStyle, edgeColor, textOpacity = 1 }: CaptionPenStyle, baseFontSize: number): string[] {
  const unit = baseFontSize / 32;
  const [thin, medium, thick, soft] = [1, 2, 3, 5].map((units) => Math.max(units * unit, 1));
  const dark = isColorText(edgeColor) ? edgeColor : `rgba(34, 34, 34, ${textOpacity})`;
  const light = isColorText(edgeColor) ? edgeColor : `rgba(204, 204, 204, ${textOpacity})`;
  switch (charEdgeStyle) {
    case 1: {
      const step = getDevicePixelRatio() >= 2 ? 0.5 : 1;
      return range(thin, thick, step).map((offset) => `${offset}px ${offset}px ${dark}`);
    }
    case 2:
      return [`${thin}px ${thin}px ${light}`, `-${thin}px -${thin}px ${dark}`];
    case 3:
      // A single shadow would be too faint for an outline.
      return Array(5).fill(`0 0 ${medium}px ${dark}`);
    case 4:
      return range(thick, soft, unit).map((blur) => `${medium}px ${medium}px ${blur}px ${dark}`);
    default:
      return [];
  }
}

function range(first: number, last: number, step: number): number[] {
  return Array.from({ length: Math.floor((last - first) / step + 1e-6) + 1 }, (_, i) => first + i * step);
}
