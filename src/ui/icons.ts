/*
 * Builds the templates of the icons, either as SVG drawings or as empty div elements that get
 * their image from the style sheet. The exported functions hand a sprite name, the side of a
 * square and a list of paths to one shared builder. It reads the mode at the moment of the call,
 * so an icon made before a change of mode keeps its form. Small helpers decide how a path gets its
 * colour and whether it has a shadow. Longer drawings are made by joining path strings, which
 * works because the pieces defined here start with an absolute move.
 */
import { CORNER, INNER_CORNER, PAUSE, PLAY, REPLAY, STOP } from './button-shapes';
import { areIconsSprites } from './icon-mode';
import type { UiTemplate } from './ui-component';
import { CUT_SPEAKER, FAR_WAVE, NEAR_WAVE, SLASH, SPEAKER } from './volume-shapes';
import { drawWordmark } from './wordmarks';

/** The icons of the controls are drawn on a square with sides of this length. */
const CONTROL_SIZE = 36;

/**
 * In sprite mode only the name counts, and the size, paths and attributes go unused, so the style
 * sheet needs a rule for zvp-icon- plus that name. The default for the attributes is replaced as a
 * whole: passing an empty object gives an SVG without a version.
 */
function makeIcon(
  spriteName: string,
  size: number,
  paths: readonly UiTemplate[],
  attributes: UiTemplate['attributes'] = { version: '1.1' },
): UiTemplate {
  // An empty name has no image to point to, so such an icon is drawn in either mode.
  if (spriteName && areIconsSprites()) {
    return { tag: 'div', classes: ['zvp-icon', `zvp-icon-${spriteName}`] };
  }
  // The caller's attributes are spread last and win. The logo passes size 67, which alone would
  // give the view box 0 0 67 67, but its own 0 0 67 36 takes that place.
  return {
    tag: 'svg',
    attributes: { height: '100%', width: '100%', viewBox: `0 0 ${size} ${size}`, ...attributes },
    children: paths,
  };
}

/**
 * The fill is a presentation attribute, so a style sheet rule for the path would still override
 * it.
 */
function white(d: string): UiTemplate {
  return { tag: 'path', attributes: { d, fill: '#fff' } };
}

/**
 * The shadow flag makes the component add a copy below the path, which refers to the path by its
 * id.
 */
function whiteWithShadow(d: string): UiTemplate {
  return { ...white(d), shadow: true };
}

function greyWithShadow(d: string): UiTemplate {
  return { tag: 'path', attributes: { d, fill: '#eaeaea' }, shadow: true };
}

/** Makes a drawing with a shadow. The style sheet sets its colour. */
function styledWithShadow(d: string): UiTemplate {
  return { tag: 'path', class: 'zvp-svg-fill', attributes: { d }, shadow: true };
}

/**
 * Shared by the normal and the dark muted icon. The dark one adds an inline style, which takes
 * precedence over an ordinary rule for its class.
 */
const MUTED_SPEAKER = CUT_SPEAKER + SLASH;
/**
 * A frame 2 units thick that is open at the lower left: the left side ends at y 14 and the bottom
 * begins at x 20. The waves reach only to y 16 and x 18, which leaves a gap of 2 units.
 */
const CAST_SCREEN = 'M7 14v-3a2 2 0 0 1 2-2h18a2 2 0 0 1 2 2v14a2 2 0 0 1-2 2h-7v-2h7V11H9v3z';
const CAST_WAVES =
  'M7 24v3h3a3 3 0 0 0-3-3zM7 20v2a5 5 0 0 1 5 5h2a7 7 0 0 0-7-7zM7 16v2a9 9 0 0 1 9 9h2a11 11 0 0 0-11-11z';
/**
 * The frame's bottom is open from x 12 to 24, exactly the width of the triangle that stands there.
 */
const AIRPLAY =
  'M12 25H9a2 2 0 0 1-2-2V11a2 2 0 0 1 2-2h18a2 2 0 0 1 2 2v12a2 2 0 0 1-2 2h-3v-2h3V11H9v12h3zM18 22l6 6H12z';

// Playback
export const makePlayIcon = () => makeIcon('play', CONTROL_SIZE, [styledWithShadow(PLAY)]);
/**
 * The play, pause and stop shapes turn into each other in a morph, which pairs the pieces of two
 * paths by position. Changing the order or kind of commands in one shape means changing the others
 * as well.
 */
export const makePauseIcon = () => makeIcon('pause', CONTROL_SIZE, [styledWithShadow(PAUSE)]);
export const makeStopIcon = () => makeIcon('stop', CONTROL_SIZE, [styledWithShadow(STOP)]);
export const makeReplayIcon = () => makeIcon('replay', CONTROL_SIZE, [styledWithShadow(REPLAY)]);
export const makeNextIcon = () => makeIcon('next', CONTROL_SIZE, [styledWithShadow('M10 10v16l12-8zM23 10h3v16h-3z')]);
/**
 * The next icon mirrored at x 18, so each x becomes 36 - x: the tip at 22 moves to 14.
 */
export const makePrevIcon = () => makeIcon('prev', CONTROL_SIZE, [styledWithShadow('M26 10v16l-12-8zM10 10h3v16h-3z')]);

// Seeking by keys: an arrow around the number of seconds.
const BACK_ARROW = 'M18 8V4.5L13 9l5 4.5V10a9 9 0 1 1-9 9H7A11 11 0 1 0 18 8z';
/**
 * Mirrors the other arrow at x 18, with the sweep flags of its arcs flipped. The digits are
 * separate strings because they must not be mirrored.
 */
const FORWARD_ARROW = 'M18 8V4.5L23 9l-5 4.5V10a9 9 0 1 0 9 9h2A11 11 0 1 1 18 8z';
const FIVE =
  'M15.5 14.8h5.1v1.6h-3.5l-.2 1.9a2.8 2.8 0 0 1 1.3-.3 2.9 2.9 0 0 1 2.9 3.1 3.1 3.1 0 0 1-3.2 3.2 3 3 0 0 1-3-2.3' +
  'l1.7-.4a1.3 1.3 0 0 0 1.3 1.1 1.5 1.5 0 0 0 0-3 1.6 1.6 0 0 0-1.3.6l-1.6-.4z';
/**
 * The inner outline of the zero runs against the outer one. Under SVG's default nonzero fill rule
 * the two cancel out and leave a hole; drawn in the same direction, the zero would be a solid
 * blob.
 */
const TEN =
  'M12.7 16.6l2.3-1.8h1.2v9.4h-1.8V17l-1.7 1.2zM20.8 14.7c2 0 3 1.6 3 4.8s-1 4.8-3 4.8-3-1.6-3-4.8 1-4.8 3-4.8z' +
  'M20.8 16.3c-.8 0-1.2 1-1.2 3.2s.4 3.2 1.2 3.2 1.2-1 1.2-3.2-.4-3.2-1.2-3.2z';
export const makeRewindFiveSecondsIcon = () =>
  makeIcon('rewind-five-seconds', CONTROL_SIZE, [styledWithShadow(BACK_ARROW + FIVE)]);
export const makeForwardFiveSecondsIcon = () =>
  makeIcon('forward-five-seconds', CONTROL_SIZE, [styledWithShadow(FORWARD_ARROW + FIVE)]);
export const makeRewindTenSecondsIcon = () =>
  makeIcon('rewind-ten-seconds', CONTROL_SIZE, [styledWithShadow(BACK_ARROW + TEN)]);
export const makeForwardTenSecondsIcon = () =>
  makeIcon('forward-ten-seconds', CONTROL_SIZE, [styledWithShadow(FORWARD_ARROW + TEN)]);

// Volume
export const makeVolumeHighIcon = () =>
  makeIcon('volume-high', CONTROL_SIZE, [whiteWithShadow(SPEAKER + NEAR_WAVE + FAR_WAVE)]);
export const makeVolumeLowIcon = () => makeIcon('volume-low', CONTROL_SIZE, [whiteWithShadow(SPEAKER + NEAR_WAVE)]);
/**
 * High and low volume carry a white fill of their own, whereas this one gets its colour from the
 * style sheet through its class.
 */
export const makeVolumeMutedIcon = () => makeIcon('volume-muted', CONTROL_SIZE, [styledWithShadow(MUTED_SPEAKER)]);

// Settings and screens
export const makeClosedCaptioningIcon = () =>
  makeIcon('closed-captioning', CONTROL_SIZE, [
    whiteWithShadow(
      'M9 9h18a2 2 0 0 1 2 2v14a2 2 0 0 1-2 2H9a2 2 0 0 1-2-2V11a2 2 0 0 1 2-2z' +
        'M17 16.5V14h-6v8h6v-2.5h-2v.5h-2v-4h2v.5zM25 16.5V14h-6v8h6v-2.5h-2v.5h-2v-4h2v.5z',
    ),
  ]);
/**
 * The hub is a circle of radius 4 around the centre, 18 18. Its arcs have sweep flag 0 and so run
 * against the clockwise teeth, which makes it a hole.
 */
export const makeSettingsIcon = () =>
  makeIcon('settings', CONTROL_SIZE, [
    whiteWithShadow(
      'M15.7 10.5L16 7.7h4l.3 2.8 1.3.6 2.3-1.8 2.8 2.8-1.8 2.3.6 1.3 2.8.3v4l-2.8.3-.6 1.3 1.8 2.3-2.8 2.8-2.3-1.8-1.3.6-.3 2.8h-4l-.3-2.8-1.3-.6-2.3 1.8-2.8-2.8 1.8-2.3-.6-1.3-2.8-.3v-4l2.8-.3.6-1.3-1.8-2.3 2.8-2.8 2.3 1.8z' +
        'M18 14a4 4 0 0 0 0 8 4 4 0 0 0 0-8z',
    ),
  ]);
/**
 * Both arrows run counterclockwise inside the clockwise camera body, so they are cut out of it.
 */
export const makeSwitchCameraIcon = () =>
  makeIcon('switch-camera', CONTROL_SIZE, [
    whiteWithShadow(
      'M14 9h8l1.5 2H27a2 2 0 0 1 2 2v12a2 2 0 0 1-2 2H9a2 2 0 0 1-2-2V13a2 2 0 0 1 2-2h3.5z' +
        'M16 13l-5 4 5 4v-3h4v-2h-4zM20 17v3h-4v2h4v3l5-4z',
    ),
  ]);
/**
 * Three outlines in one path: the frame counts +1, the screen inside it -1 and the small picture
 * +1. The screen therefore sums to 0 and stays empty, while the small picture sums to 1 and is
 * filled.
 */
export const makePipIcon = () =>
  makeIcon('pip', CONTROL_SIZE, [
    whiteWithShadow(
      'M8 9h20a2 2 0 0 1 2 2v14a2 2 0 0 1-2 2H8a2 2 0 0 1-2-2V11a2 2 0 0 1 2-2zM8 11v14h20V11zM18 18h8v5h-8z',
    ),
  ]);
/**
 * The same as the off icon plus a filled screen, whose lower left corner is curved away to leave
 * room for the waves.
 */
export const makeCastOnIcon = () =>
  makeIcon('cast-desktop-on', CONTROL_SIZE, [
    whiteWithShadow(`${CAST_SCREEN}M11 13h14v10h-5.6a13 13 0 0 0-8.4-8.4z${CAST_WAVES}`),
  ]);
export const makeCastOffIcon = () =>
  makeIcon('cast-desktop-off', CONTROL_SIZE, [whiteWithShadow(CAST_SCREEN + CAST_WAVES)]);
export const makeAirplayOffIcon = () => makeIcon('airplay-off', CONTROL_SIZE, [styledWithShadow(AIRPLAY)]);
/**
 * The added rectangle keeps 2 units of distance from the frame's inner edge and ends 1 unit above
 * the triangle's tip at y 22.
 */
export const makeAirplayOnIcon = () =>
  makeIcon('airplay-on', CONTROL_SIZE, [styledWithShadow(`${AIRPLAY}M11 13h14v8H11z`)]);

// The size button. Its two icons turn into each other in an animation.
export const makeTheaterModeIcon = () =>
  makeIcon('theater-mode', CONTROL_SIZE, [styledWithShadow('M8 11L28 11L28 25L8 25ZM10 13L10 23L26 23L26 13Z')]);
/**
 * Must keep the same commands as the theater icon, all absolute and in the same order, because the
 * morph mixes the numbers one by one. The first x goes from 8 to 10 and is 9 at half progress.
 */
export const makeDefaultViewIcon = () =>
  makeIcon('default-view', CONTROL_SIZE, [styledWithShadow('M10 13L26 13L26 23L10 23ZM12 15L12 21L24 21L24 15Z')]);
export const makeFullscreenIcon = () => makeIcon('full-screen', CONTROL_SIZE, makeCorners(CORNER, 0));
/**
 * Starting at 2 gives each corner the class that the opposite corner has in the other icon. The
 * top left one gets 2, which there belongs to the bottom right, so the corners move the other way.
 */
export const makeExitFullscreenIcon = () => makeIcon('full-screen-close', CONTROL_SIZE, makeCorners(INNER_CORNER, 2));

/**
 * Draws the corner at the top left and three rotated copies. Each has a number in its class, by which the style sheet
 * moves it in its own direction.
 */
function makeCorners(d: string, firstNumber: number): UiTemplate[] {
  // Turns of 90 degrees clockwise around the centre put the copies at the top left, top right,
  // bottom right and bottom left. The remainder keeps the class numbers from 0 to 3: with a first
  // number of 2 they are 2, 3, 0 and 1.
  return [0, 1, 2, 3].map((turn) => ({
    tag: 'g',
    class: `zvp-fullscreen-button-corner-${(firstNumber + turn) % 4}`,
    children: [
      {
        tag: 'path',
        class: 'zvp-svg-fill',
        attributes: { d, transform: `rotate(${90 * turn} 18 18)` },
        shadow: true,
      },
    ],
  }));
}

// Logos that link to the service. Unlike the other icons, they aren't squares.
export const makeLogoIcon = () =>
  makeIcon('logo', 67, [styledWithShadow(drawWordmark('Zuvio', 9.5, 24))], { version: '1.1', viewBox: '0 0 67 36' });
export const makeGamingLogoIcon = () =>
  makeIcon('logo-gaming', 122, [scaled(0.92, drawWordmark('Zuvio Gaming', 6, 26))], {
    version: '1.1',
    viewBox: '0 0 122 36',
  });
/**
 * The numbers in the path are from before the scaling. The badge ends at y 16.7, which becomes
 * about 24.2 and fits into the view box's height of 26.
 */
export const makeWatermarkIcon = () =>
  makeIcon(
    'watermark',
    110,
    [
      scaled(
        1.45,
        `M10.5 1.2h8.5a4 4 0 0 1 4 4v7.5a4 4 0 0 1-4 4h-8.5a4 4 0 0 1-4-4V5.2a4 4 0 0 1 4-4zM12.5 5.5v7l5.5-3.5z${drawWordmark('Zuvio', 27.4, 15.4)}`,
      ),
    ],
    { version: '1.1', viewBox: '0 0 110 26' },
  );

/**
 * The transform belongs to the path itself, so a shadow copy that refers to the path is scaled
 * along with it.
 */
function scaled(scale: number, d: string): UiTemplate {
  return { tag: 'path', class: 'zvp-svg-fill', attributes: { d, transform: `scale(${scale})` }, shadow: true };
}

// Notices
export const makeWatchLaterIcon = () =>
  makeIcon('watch-later', CONTROL_SIZE, [
    styledWithShadow('M18 8a10 10 0 1 0 0 20 10 10 0 0 0 0-20zM17 12h1.7v6l4.4 2.6-.9 1.5L17 19z'),
  ]);
export const makeAlertIcon = () =>
  makeIcon('alert', CONTROL_SIZE, [
    styledWithShadow('M15.5 7.9h5l-1 13h-3zM18 22.9a2.5 2.5 0 1 0 0 5 2.5 2.5 0 0 0 0-5z'),
  ]);
/**
 * The empty sprite name keeps this icon a drawing in sprite mode too. The icon test expects
 * exactly one such icon.
 */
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
export const makeCodeIcon = () =>
  makeIcon('code', CONTROL_SIZE, [white('M14 10l-8 8 8 8 2-2-6-6 6-6zM22 10l-2 2 6 6-6 6 2 2 8-8z')]);
/**
 * Drawn counterclockwise, unlike most frames above, so an outline that is to be a hole in it must
 * run clockwise.
 */
const BELL = 'M12 3a6 6 0 0 0-6 6v6l-2 3h16l-2-3V9a6 6 0 0 0-6-6z';
const CLAPPER = 'M9.5 19.5a2.5 2.5 0 0 0 5 0z';
export const makeNotificationsNoneIcon = () =>
  makeIcon('notifications-none', 24, [white(`${BELL}M8 16V9a4 4 0 0 1 8 0v7z${CLAPPER}`)], {});
/**
 * The path has no fill of its own and inherits white from the SVG element. The given height and
 * width replace the 100%, so this icon keeps 24 pixels whatever the size of its parent.
 */
export const makeNotificationsActiveIcon = () =>
  makeIcon(
    'notifications-active',
    24,
    [
      {
        tag: 'path',
        attributes: {
          d:
            BELL +
            CLAPPER +
            'M5.5 2L4 .8A11 11 0 0 0 1 9h2a9 9 0 0 1 2.5-7zM18.5 2L20 .8A11 11 0 0 1 23 9h-2a9 9 0 0 0-2.5-7z',
        },
      },
    ],
    { height: '24px', width: '24px', fill: '#fff' },
  );
export const makeNotificationsInactiveIcon = () =>
  makeIcon(
    'notifications-inactive',
    24,
    [
      white(
        'M12 3a6 6 0 0 0-6 6v6l-2 3h16l-2-3V9a6 6 0 0 0-6-6zM12 5a4 4 0 0 1 4 4v6.6l.3.4H7.7l.3-.4V9a4 4 0 0 1 4-4z' +
          'M9.5 19.5a2.5 2.5 0 0 0 5 0z',
      ),
    ],
    { height: '24px', width: '24px' },
  );
/**
 * The waves on the left mirror those on the right at x 12: 15.5 becomes 8.5 and 18.1 becomes 5.9.
 * A change on one side needs the same change on the other.
 */
export const makeLiveIcon = () =>
  makeIcon(
    'live-icon',
    24,
    [
      white(
        'M12 9.5a2.5 2.5 0 1 0 0 5 2.5 2.5 0 0 0 0-5z' +
          'M15.5 8.5a5 5 0 0 1 0 7l1.3 1.3a6.8 6.8 0 0 0 0-9.6zM18.1 5.9a8.6 8.6 0 0 1 0 12.2l1.3 1.3a10.4 10.4 0 0 0 0-14.8z' +
          'M8.5 8.5a5 5 0 0 0 0 7l-1.3 1.3a6.8 6.8 0 0 1 0-9.6zM5.9 5.9a8.6 8.6 0 0 0 0 12.2l-1.3 1.3a10.4 10.4 0 0 1 0-14.8z',
      ),
    ],
    {},
  );

// Menus and rows of videos
export const makeCloseIcon = () =>
  makeIcon(
    'close',
    24,
    [white('M6.4 5L5 6.4l5.6 5.6L5 17.6 6.4 19l5.6-5.6 5.6 5.6 1.4-1.4-5.6-5.6L19 6.4 17.6 5 12 10.6z')],
    {},
  );
export const makeChevronBackIcon = () =>
  makeIcon('chevron-back', 32, [white('M20 6l2.5 2.5L15 16l7.5 7.5L20 26 10 16z')]);
/**
 * Mirrors the back chevron at x 16, the middle of its 32 units.
 */
export const makeChevronForwardIcon = () =>
  makeIcon('chevron-forward', 32, [white('M12 6L9.5 8.5 17 16l-7.5 7.5L12 26l10-10z')]);

// Buttons at the top
export const makePlaylistIcon = () =>
  makeIcon('playlist', CONTROL_SIZE, [
    whiteWithShadow('M8 10h18v2.5H8zM8 15.5h18V18H8zM8 21h11v2.5H8zM21.5 19.5v9l7.5-4.5z'),
  ]);
/**
 * The sprite name is part of a CSS class and needn't resemble the function's name. Renaming it
 * here alone would separate the icon from its image.
 */
export const makeShareIcon = () =>
  makeIcon('sharrow', CONTROL_SIZE, [
    styledWithShadow('M20.5 9l9.5 8.5-9.5 8.5v-5.2c-6.3 0-10.6 2-13.5 6.2 1.1-6.3 5-11.7 13.5-12.9z'),
  ]);
export const makeInfoCardIcon = () =>
  makeIcon('info-card', CONTROL_SIZE, [
    styledWithShadow('M18 8a10 10 0 1 0 0 20 10 10 0 0 0 0-20zM17 16.5h2V23h-2zM17 12.5h2v2.2h-2z'),
  ]);
/**
 * Later paths are painted over earlier ones, so the order counts: an outline without a fill, the
 * tag with its hole, then a layer of 15% black over the tag's lower right half. The classes are
 * written out here instead of using the shadow flag, so no copies are made.
 */
export const makeShoppingCardIcon = () =>
  makeIcon('shopping-card', CONTROL_SIZE, [
    {
      tag: 'path',
      class: 'zvp-svg-shadow',
      attributes: { d: 'M18 8a10 10 0 1 0 0 20 10 10 0 0 0 0-20z', fill: 'none' },
    },
    {
      tag: 'path',
      class: 'zvp-svg-fill',
      attributes: {
        d: 'M9 10.5A1.5 1.5 0 0 1 10.5 9h7.2l9.8 9.8a1.5 1.5 0 0 1 0 2.1l-6.6 6.6a1.5 1.5 0 0 1-2.1 0L9 17.7zM13 11.3a1.7 1.7 0 1 0 0 3.4 1.7 1.7 0 0 0 0-3.4z',
        'fill-opacity': 1,
      },
    },
    {
      tag: 'path',
      class: 'zvp-svg-shadow-fill',
      attributes: {
        d: 'M22.6 13.9l4.9 4.9a1.5 1.5 0 0 1 0 2.1l-6.6 6.6a1.5 1.5 0 0 1-2.1 0L13.9 22.6z',
        fill: '#000',
        'fill-opacity': 0.15,
      },
    },
  ]);

// Icons of the sites on which a video can be shared. Each site's sign is cut out of a coloured square, with a white
// square behind it.
const makeServiceIcon = (spriteName: string, color: string, cutOut: string) =>
  makeIcon(spriteName, 38, [
    white('M2 2h34v34H2z'),
    {
      tag: 'path',
      attributes: {
        d: `M4 0h30a4 4 0 0 1 4 4v30a4 4 0 0 1-4 4H4a4 4 0 0 1-4-4V4a4 4 0 0 1 4-4z${cutOut}`,
        fill: color,
        'fill-rule': 'evenodd',
      },
    },
  ]);
/**
 * The coloured square uses the evenodd rule, so a sign becomes a hole whichever way its outline
 * runs. The white behind it spans 2 to 36 of the 38 units and thus doesn't show at the rounded
 * corners.
 */
export const makeShareOnFacebookIcon = () =>
  makeServiceIcon(
    'share-facebook',
    '#39579b',
    'M16.5 31V20.3H13V16h3.5v-2.6c0-4.2 2.3-6.4 6.2-6.4H26v4.3h-2.4c-1.7 0-2.4.7-2.4 2.4V16h4.5l-.6 4.3h-3.9V31z',
  );
export const makeShareOnTalvexaIcon = () =>
  makeServiceIcon('share-talvexa', '#dc4537', 'M9 9h20v4.8h-7.5V30h-5V13.8H9z');
export const makeShareOnTwitterIcon = () =>
  makeServiceIcon(
    'share-twitter',
    '#01abf0',
    'M14.5 7.5h4.8V13h5.7v4.3h-5.7v6.4c0 1.9.8 2.7 2.6 2.7H25V31h-4c-4.3 0-6.5-2.3-6.5-6.5v-7.2H11V13h3.5z',
  );
/**
 * Three circles with their centres at x 9.5, 19 and 28.5, evenly spaced across the square.
 */
export const makeShareMoreIcon = () =>
  makeServiceIcon(
    'share-more',
    '#4e4e4f',
    'M9.5 16a3 3 0 1 0 0 6 3 3 0 0 0 0-6zM19 16a3 3 0 1 0 0 6 3 3 0 0 0 0-6zM28.5 16a3 3 0 1 0 0 6 3 3 0 0 0 0-6z',
  );

// Ends of a clip on the progress bar
export const makeClipStartIcon = () => makeIcon('clip-start', 14, [greyWithShadow('M10 1H3v12h7v-2H5V3h5z')]);
export const makeClipEndIcon = () => makeIcon('clip-end', 14, [greyWithShadow('M4 1h7v12H4v-2h5V3H4z')]);
/**
 * The square has no fill attribute, so it is black by SVG's default unless a style changes that.
 * It must come first, or it would cover the cross.
 */
export const makeClipClearIcon = () =>
  makeIcon('clip-clear', 14, [
    { tag: 'path', attributes: { d: 'M0 0h14v14H0z' } },
    white('M4 3L3 4l3 3-3 3 1 1 3-3 3 3 1-1-3-3 3-3-1-1-3 3z'),
  ]);

// Icons over the picture
export const makeFastRewindIcon = () =>
  makeIcon('fast-rewind', CONTROL_SIZE, [styledWithShadow('M18 10v16L7 18zM29 10v16l-11-8z')]);
export const makeFastForwardIcon = () =>
  makeIcon('fast-forward', CONTROL_SIZE, [styledWithShadow('M7 10v16l11-8zM18 10v16l11-8z')]);
/** A black icon for light backgrounds. */
export const makeVolumeMutedDarkIcon = () =>
  makeIcon('volume-muted-dark', CONTROL_SIZE, [
    { tag: 'path', class: 'zvp-svg-fill', attributes: { d: MUTED_SPEAKER, style: 'fill: #000' } },
  ]);
export const makeSmallCloseIcon = () =>
  makeIcon('small-close', 16, [
    white('M13 4.2L11.8 3 8 6.8 4.2 3 3 4.2 6.8 8 3 11.8 4.2 13 8 9.2l3.8 3.8 1.2-1.2L9.2 8z'),
  ]);
/**
 * Two circles of radius 20 and 16 in opposite directions leave a ring 4 units wide. The
 * exclamation mark is filled again inside it. White comes from the SVG element, and the path
 * reduces it to 30%.
 */
export const makeErrorIcon = () =>
  makeIcon(
    'error-exclamation',
    48,
    [
      {
        tag: 'path',
        attributes: {
          d:
            'M22 30h4v4h-4zM22 14h4v12h-4zM24 4a20 20 0 0 0 0 40 20 20 0 0 0 0-40z' +
            'M24 8a16 16 0 0 1 0 32 16 16 0 0 1 0-32z',
          'fill-opacity': 0.3,
        },
      },
    ],
    { fill: '#fff' },
  );
export const makeSmallLogoIcon = () =>
  makeIcon('zuvio-small-logo', 24, [
    white('M7 3h10a4 4 0 0 1 4 4v10a4 4 0 0 1-4 4H7a4 4 0 0 1-4-4V7a4 4 0 0 1 4-4zM9.5 8v8l7-4z'),
  ]);

// Play buttons over the poster
/** A triangle on a badge. The style sheet finds the badge by `backgroundClass` and sets its colour. */
export const makeLargePlayIcon = (backgroundClass = 'zvp-large-play-button-bg') =>
  makeIcon(
    'large-play-button-hover',
    68,
    [
      {
        tag: 'path',
        class: backgroundClass,
        attributes: {
          d:
            'M9.5 2.6Q34-2.6 58.5 2.6 65 4 66.3 10.5 69.7 24 66.3 37.5 65 44 58.5 45.4 34 50.6 9.5 45.4 ' +
            '3 44 1.7 37.5-1.7 24 1.7 10.5 3 4 9.5 2.6z',
          fill: '#212121',
          'fill-opacity': 0.8,
        },
      },
      white('M45 24L27 14v20'),
    ],
    { viewBox: '0 0 68 48' },
  );
/** A triangle without a background. The play button puts a disc in a colour of the video's own behind it. */
export const makeDiscPlayIcon = () => makeIcon('dni-large-play-button', 75, [white('M29 22v31l24-15.5z')]);
/**
 * The background has a hole of the same shape as the white triangle, with its tip at 43.7 29.85 in
 * both. If one of them is moved, the other must follow.
 */
export const makeHouseBrandPlayIcon = () =>
  makeIcon('house-brand-large-play-button', 60, [
    {
      tag: 'path',
      class: 'zvp-house-brand-play-button-bg',
      attributes: {
        d: 'M4 0h52a4 4 0 0 1 4 4v52a4 4 0 0 1-4 4H4a4 4 0 0 1-4-4V4a4 4 0 0 1 4-4zM21 18v23.65l22.7-11.8z',
        fill: '#1f1f1f',
        'fill-rule': 'evenodd',
      },
    },
    white('M21 41.65V18l22.7 11.85z'),
  ]);
