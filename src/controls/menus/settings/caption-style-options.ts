import { getLocalizedMessage } from '../../../player/view/messages';

/** A value and its name: the key of a message, or a text that needs no translation. */
export type CaptionStyleValue = readonly [value: number | string, label: string];

export interface CaptionStyleOption {
  /** The setting's name in the captions module. */
  readonly name: string;
  readonly labelKey: string;
  readonly values: readonly CaptionStyleValue[];
}

const captionColorOptions: readonly CaptionStyleValue[] = [
  ['#fff', 'ZVP_COLOR_WHITE'],
  ['#ff0', 'ZVP_COLOR_YELLOW'],
  ['#0f0', 'ZVP_COLOR_GREEN'],
  ['#0ff', 'ZVP_COLOR_CYAN'],
  ['#00f', 'ZVP_COLOR_BLUE'],
  ['#f0f', 'ZVP_COLOR_MAGENTA'],
  ['#f00', 'ZVP_COLOR_RED'],
  ['#080808', 'ZVP_COLOR_BLACK'],
];

const captionOpacityOptions: readonly CaptionStyleValue[] = [
  [0, '0%'],
  [0.25, '25%'],
  [0.5, '50%'],
  [0.75, '75%'],
  [1, '100%'],
];

/** The settings for the look of captions, in the order of the menu. */
export const captionStyleOptions: readonly CaptionStyleOption[] = [
  {
    name: 'fontFamily',
    labelKey: 'ZVP_FONT_FAMILY',
    values: [
      [1, 'ZVP_FONT_FAMILY_MONO_SERIF'],
      [2, 'ZVP_FONT_FAMILY_PROP_SERIF'],
      [3, 'ZVP_FONT_FAMILY_MONO_SANS'],
      [4, 'ZVP_FONT_FAMILY_PROP_SANS'],
      [5, 'ZVP_FONT_FAMILY_CASUAL'],
      [6, 'ZVP_FONT_FAMILY_CURSIVE'],
      [7, 'ZVP_FONT_FAMILY_SMALL_CAPS'],
    ],
  },
  { name: 'color', labelKey: 'ZVP_FONT_COLOR', values: captionColorOptions },
  {
    name: 'fontSizeIncrement',
    labelKey: 'ZVP_FONT_SIZE',
    values: [
      [-2, '50%'],
      [-1, '75%'],
      [0, '100%'],
      [1, '150%'],
      [2, '200%'],
      [3, '300%'],
      [4, '400%'],
    ],
  },
  { name: 'background', labelKey: 'ZVP_BACKGROUND_COLOR', values: captionColorOptions },
  { name: 'backgroundOpacity', labelKey: 'ZVP_BACKGROUND_OPACITY', values: captionOpacityOptions },
  { name: 'windowColor', labelKey: 'ZVP_WINDOW_COLOR', values: captionColorOptions },
  { name: 'windowOpacity', labelKey: 'ZVP_WINDOW_OPACITY', values: captionOpacityOptions },
  {
    name: 'charEdgeStyle',
    labelKey: 'ZVP_CHAR_EDGE_STYLE',
    values: [
      [0, 'ZVP_EDGE_STYLE_NONE'],
      [4, 'ZVP_EDGE_STYLE_DROP_SHADOW'],
      [1, 'ZVP_EDGE_STYLE_RAISED'],
      [2, 'ZVP_EDGE_STYLE_DEPRESSED'],
      [3, 'ZVP_EDGE_STYLE_OUTLINE'],
    ],
  },
  // Leaves out the first value, 0 %, because the text would be invisible.
  { name: 'textOpacity', labelKey: 'ZVP_FONT_OPACITY', values: captionOpacityOptions.slice(1) },
];

export function getOptionText([, label]: CaptionStyleValue): string {
  return getLocalizedMessage(label, {}, label);
}
