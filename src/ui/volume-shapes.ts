/* The parts of the speaker icon. For its animation, they use absolute points, with a space between numbers. */
export const SPEAKER = 'M8 15L12 15L17 10L17 26L12 21L8 21Z';
export const NEAR_WAVE = 'M19 14A4.45 4.45 0 0 1 19 22Z';
export const FAR_WAVE = 'M19 11.29A7 7 0 0 1 19 24.71L19 26.77A9 9 0 0 0 19 9.23Z';
/** `FAR_WAVE` without any width. The animation of the wave starts from this shape. */
export const FLAT_FAR_WAVE = 'M19 11.29A7 7 0 0 1 19 24.71L19 24.71A7 7 0 0 0 19 11.29Z';
export const SLASH = 'M9.2 9L26 25.8L24.7 27.1L7.9 10.3Z';
/** The speaker and its waves, with a gap for the slash. */
export const CUT_SPEAKER =
  'M8 15L12 15L12.4 14.6L17 19.2L17 26L12 21L8 21ZM14.6 12.4L17 10L17 14.8Z' +
  'M19 14A4.45 4.45 0 0 1 21.35 19.15L19 16.8Z' +
  'M19 9.23A9 9 0 0 1 24.76 22.56L23.28 21.08A7 7 0 0 0 19 11.29Z' +
  'M22.7 24.9A9 9 0 0 1 19 26.77L19 24.71A7 7 0 0 0 21.3 23.5Z';
