/*
 * The drawings on the buttons for playing and for full screen. Play, pause and stop turn into each other in an
 * animation, so each consists of two shapes with four points.
 */
export const PLAY = 'M12 9L19.5 13.5L19.5 22.5L12 27ZM19.5 13.5L27 18L27 18L19.5 22.5Z';
export const PAUSE = 'M11 10L16 10L16 26L11 26ZM20 10L25 10L25 26L20 26Z';
export const STOP = 'M11 11L18 11L18 25L11 25ZM18 11L25 11L25 25L18 25Z';
export const REPLAY = 'M18 9V5l-6 6 6 6v-4a6 6 0 1 1-6 6H8a10 10 0 1 0 10-10z';
/** The corner at the top left of the icon. The other three corners are rotated copies of it. */
export const CORNER = 'M10 16v-6h6v2h-4v4z';
export const INNER_CORNER = 'M16 10v6h-6v-2h4v-4z';
