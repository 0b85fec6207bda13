import type { UiTemplate } from './ui-component';

let spriteIcons = false;

/** Makes all later icons of the page images of the style sheet instead of drawings. */
export function useSpriteIcons(use: boolean): void {
  spriteIcons = use;
}

/** Control icons are drawn on a square of this size. */
const CONTROL_SIZE = 36;

function makeIcon(
  spriteName: string,
  size: number,
  paths: readonly UiTemplate[],
  attributes: UiTemplate['attributes'] = { version: '1.1' },
): UiTemplate {
  if (spriteIcons && spriteName) {
    return { tag: 'div', classes: ['zvp-icon', `zvp-icon-${spriteName}`] };
  }
  return {
    tag: 'svg',
    attributes: { height: '100%', width: '100%', viewBox: `0 0 ${size} ${size}`, ...attributes },
    children: paths,
  };
}

function white(d: string): UiTemplate {
  return { tag: 'path', attributes: { d, fill: '#fff' } };
}

function whiteWithShadow(d: string): UiTemplate {
  return { ...white(d), shadow: true };
}

function greyWithShadow(d: string): UiTemplate {
  return { tag: 'path', attributes: { d, fill: '#eaeaea' }, shadow: true };
}

/** Coloured by the style sheet. */
function styledWithShadow(d: string): UiTemplate {
  return { tag: 'path', class: 'zvp-svg-fill', attributes: { d }, shadow: true };
}

const SPEAKER = 'M8 14v8h5l6 6V8l-6 6z';
const NEAR_WAVE = 'M21 13.5v9a5 5 0 0 0 0-9z';
const FAR_WAVE = 'M21 7.2v2.1a9 9 0 0 1 0 17.4v2.1a11 11 0 0 0 0-21.6z';

// Playback
export const makePlayIcon = () => makeIcon('play', CONTROL_SIZE, [styledWithShadow('M12 9v18l15-9z')]);
export const makePauseIcon = () =>
  makeIcon('pause', CONTROL_SIZE, [styledWithShadow('M11 10h5v16h-5zM20 10h5v16h-5z')]);
export const makeStopIcon = () => makeIcon('stop', CONTROL_SIZE, [styledWithShadow('M11 11h14v14H11z')]);
export const makeReplayIcon = () =>
  makeIcon('replay', CONTROL_SIZE, [styledWithShadow('M18 9V5l-6 6 6 6v-4a6 6 0 1 1-6 6H8a10 10 0 1 0 10-10z')]);
export const makeNextIcon = () => makeIcon('next', CONTROL_SIZE, [styledWithShadow('M10 10v16l12-8zM23 10h3v16h-3z')]);
export const makePrevIcon = () => makeIcon('prev', CONTROL_SIZE, [styledWithShadow('M26 10v16l-12-8zM10 10h3v16h-3z')]);

// Volume
export const makeVolumeHighIcon = () =>
  makeIcon('volume-high', CONTROL_SIZE, [whiteWithShadow(SPEAKER + NEAR_WAVE + FAR_WAVE)]);
export const makeVolumeLowIcon = () => makeIcon('volume-low', CONTROL_SIZE, [whiteWithShadow(SPEAKER + NEAR_WAVE)]);
export const makeVolumeMutedIcon = () =>
  makeIcon('volume-muted', CONTROL_SIZE, [
    styledWithShadow(
      `${SPEAKER}M23.4 14L22 15.4l2.6 2.6-2.6 2.6 1.4 1.4 2.6-2.6 2.6 2.6 1.4-1.4-2.6-2.6 2.6-2.6-1.4-1.4-2.6 2.6z`,
    ),
  ]);

// Settings and screens
export const makeClosedCaptioningIcon = () =>
  makeIcon('closed-captioning', CONTROL_SIZE, [
    whiteWithShadow(
      'M9 9h18a2 2 0 0 1 2 2v14a2 2 0 0 1-2 2H9a2 2 0 0 1-2-2V11a2 2 0 0 1 2-2z' +
        'M17 16.5V14h-6v8h6v-2.5h-2v.5h-2v-4h2v.5zM25 16.5V14h-6v8h6v-2.5h-2v.5h-2v-4h2v.5z',
    ),
  ]);
export const makeSettingsIcon = () =>
  makeIcon('settings', CONTROL_SIZE, [
    whiteWithShadow(
      'M15.7 10.5L16 7.7h4l.3 2.8 1.3.6 2.3-1.8 2.8 2.8-1.8 2.3.6 1.3 2.8.3v4l-2.8.3-.6 1.3 1.8 2.3-2.8 2.8-2.3-1.8-1.3.6-.3 2.8h-4l-.3-2.8-1.3-.6-2.3 1.8-2.8-2.8 1.8-2.3-.6-1.3-2.8-.3v-4l2.8-.3.6-1.3-1.8-2.3 2.8-2.8 2.3 1.8z' +
        'M18 14a4 4 0 0 0 0 8 4 4 0 0 0 0-8z',
    ),
  ]);
export const makePipIcon = () =>
  makeIcon('pip', CONTROL_SIZE, [
    whiteWithShadow(
      'M8 9h20a2 2 0 0 1 2 2v14a2 2 0 0 1-2 2H8a2 2 0 0 1-2-2V11a2 2 0 0 1 2-2zM8 11v14h20V11zM18 18h8v5h-8z',
    ),
  ]);
export const makeCastOnIcon = () =>
  makeIcon('cast-desktop-on', CONTROL_SIZE, [
    whiteWithShadow(
      'M7 14v-3a2 2 0 0 1 2-2h18a2 2 0 0 1 2 2v14a2 2 0 0 1-2 2h-7v-2h7V11H9v3zM11 13h14v10h-5.6a13 13 0 0 0-8.4-8.4z' +
        'M7 24v3h3a3 3 0 0 0-3-3zM7 20v2a5 5 0 0 1 5 5h2a7 7 0 0 0-7-7zM7 16v2a9 9 0 0 1 9 9h2a11 11 0 0 0-11-11z',
    ),
  ]);

// Notices
export const makeCheckMarkIcon = () => makeIcon('', CONTROL_SIZE, [white('M8 19l2-2 5 5L27 10l2 2-14 14z')]);
export const makeLinkIcon = () =>
  makeIcon(
    'link',
    CONTROL_SIZE,
    [
      white(
        'M16 13h-5a5 5 0 0 0 0 10h5v-2h-5a3 3 0 0 1 0-6h5zM20 13v2h5a3 3 0 0 1 0 6h-5v2h5a5 5 0 0 0 0-10zM13 17h10v2H13z',
      ),
    ],
    {},
  );
export const makeNotificationsActiveIcon = () =>
  makeIcon(
    'notifications-active',
    24,
    [
      {
        tag: 'path',
        attributes: {
          d:
            'M12 3a6 6 0 0 0-6 6v6l-2 3h16l-2-3V9a6 6 0 0 0-6-6zM9.5 19.5a2.5 2.5 0 0 0 5 0z' +
            'M5.5 2L4 .8A11 11 0 0 0 1 9h2a9 9 0 0 1 2.5-7zM18.5 2L20 .8A11 11 0 0 1 23 9h-2a9 9 0 0 0-2.5-7z',
        },
      },
    ],
    { height: '24px', width: '24px', fill: '#fff' },
  );

// Menus and strips
export const makeCloseIcon = () =>
  makeIcon(
    'close',
    24,
    [white('M6.4 5L5 6.4l5.6 5.6L5 17.6 6.4 19l5.6-5.6 5.6 5.6 1.4-1.4-5.6-5.6L19 6.4 17.6 5 12 10.6z')],
    {},
  );
export const makeChevronBackIcon = () =>
  makeIcon('chevron-back', 32, [white('M20 6l2.5 2.5L15 16l7.5 7.5L20 26 10 16z')]);
export const makeChevronForwardIcon = () =>
  makeIcon('chevron-forward', 32, [white('M12 6L9.5 8.5 17 16l-7.5 7.5L12 26l10-10z')]);

// Ends of a clip on the progress bar
export const makeClipStartIcon = () => makeIcon('clip-start', 14, [greyWithShadow('M10 1H3v12h7v-2H5V3h5z')]);
export const makeClipEndIcon = () => makeIcon('clip-end', 14, [greyWithShadow('M4 1h7v12H4v-2h5V3H4z')]);
export const makeClipClearIcon = () =>
  makeIcon('clip-clear', 14, [
    { tag: 'path', attributes: { d: 'M0 0h14v14H0z' } },
    white('M4 3L3 4l3 3-3 3 1 1 3-3 3 3 1-1-3-3 3-3-1-1-3 3z'),
  ]);
