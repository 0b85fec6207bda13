/** Letters of Hebrew, Arabic and related scripts, as ranges for a regular expression. */
const RIGHT_TO_LEFT = '\u0590-\u08ff\u200f\ufb1d-\ufdff\ufe70-\ufefc';
const LEFT_TO_RIGHT =
  'A-Za-z\u00c0-\u00d6\u00d8-\u00f6\u00f8-\u02b8\u0370-\u058f\u0900-\u1fff\u200e\u2c00-\ud7ff\uf900-\ufb1c';

const FIRST_STRONG_IS_RTL = /* @__PURE__ */ new RegExp(`^[^${LEFT_TO_RIGHT}]*[${RIGHT_TO_LEFT}]`);
const HAS_LTR = /* @__PURE__ */ new RegExp(`[${LEFT_TO_RIGHT}]`);
const IS_ADDRESS = /^https?:\/\//;

/**
 * If more than this share of a text's words is right-to-left, the whole text counts as right-to-left. The share is
 * below half, because such texts often contain Latin names.
 */
const RTL_SHARE = 0.4;

type Direction = 1 | -1;

/** The direction of the surrounding text. Texts without letters get this direction. */
export class TextDirectionContext {
  readonly direction: Direction | null;

  /** `direction`: true or a negative number for right to left, false or a positive number for left to right. */
  constructor(direction: number | boolean | null = null) {
    if (typeof direction === 'boolean') this.direction = direction ? -1 : 1;
    else this.direction = direction ? (Math.sign(direction) as Direction) : null;
  }
}

export function estimateTextDirection(context: TextDirectionContext, text: string): 'rtl' | 'ltr' {
  return (estimateDirection(text) || context.direction) === -1 ? 'rtl' : 'ltr';
}

export function isRightToLeftText(text: string): boolean {
  return estimateDirection(text) === -1;
}

export function isLeftToRightText(text: string): boolean {
  return estimateDirection(text) === 1;
}

/** Returns the direction of the text, or 0 if it has no letters. */
function estimateDirection(text: string): Direction | 0 {
  let rtlWords = 0;
  let words = 0;
  for (const word of text.split(/\s+/)) {
    const isRtl = !IS_ADDRESS.test(word) && FIRST_STRONG_IS_RTL.test(word);
    if (isRtl) rtlWords++;
    if (isRtl || HAS_LTR.test(word)) words++;
  }
  if (!words) return 0;
  return rtlWords / words > RTL_SHARE ? -1 : 1;
}
