/*
 * Builds the markup of the dialogs about an ad, and of the buttons on an overlay. The dialogs
 * share the frame from `popupTemplate` and differ in the heading, message and buttons they pass to
 * it. Their texts are placeholders, so the code that renders a dialog must supply a value for each
 * name, including `label`, which the frame itself adds.
 */
import { translateMessage } from '../../../base/page/message-table';
import type { UiChild, UiTemplate } from '../../../ui/ui-component';
import { makeLink } from '../creatives/creative-templates';
import { buttonRole, CLOSE_CROSS, div, drawGlyph } from './template-parts';

/** The parts of a dialog. `heading` and `message` may contain placeholders such as "{{name}}". */
interface PopupParts {
  readonly heading: readonly UiChild[];
  readonly message: readonly UiChild[];
  readonly buttons: readonly UiChild[];
  /**
   * If left out, the dialog gets the background class for larger screens.
   */
  readonly isPhone?: boolean;
}

/**
 * The parts are placed in a form, so buttons passed in need the type "button", as `makeButton`
 * sets it; a button's default type would submit the form and could reload the page.
 */
function popupTemplate({ heading, message, buttons, isPhone }: PopupParts): UiTemplate {
  return div(
    isPhone ? 'videoAdUiPopupBackgroundMobile' : 'videoAdUiPopupBackground',
    [
      div('videoAdUiPopupCloseIcon', [drawGlyph(24, CLOSE_CROSS)], {
        ...buttonRole,
        'aria-label': translateMessage('Close'),
      }),
      div('videoAdUiPopupPositioner', [
        {
          tag: 'form',
          class: 'videoAdUiPopupFrame',
          children: [
            div('videoAdUiPopupHeading videoAdUiHideIfEmpty', heading),
            div('videoAdUiPopupText', message),
            div('videoAdUiPopupButtons', buttons),
          ],
        },
      ]),
    ],
    // Because of `tabindex`, the focus stays in the dialog after a click on its text.
    { role: 'dialog', 'aria-modal': true, 'aria-label': '{{label}}', tabindex: -1 },
  );
}

/**
 * `binding` is the name of a placeholder, not a text: "cancel" gives the text "{{cancel}}".
 */
const makeButton = (classes: string, binding: string): UiTemplate => ({
  tag: 'button',
  classes: classes.split(' '),
  attributes: { type: 'button' },
  text: `{{${binding}}}`,
});

/** A button that looks like a link. */
const makeActionLink = (classes: string, binding: string): UiTemplate => ({
  tag: 'a',
  classes: classes.split(' '),
  attributes: buttonRole,
  text: `{{${binding}}}`,
});

/**
 * The data needs `heading`, `reasons`, `genericMessage`, `mute`, `control`, `close` and `label`.
 * The address of the settings is no placeholder; it goes straight to `makeLink`.
 */
export const whyThisAdPopupTemplate = (isPhone: boolean, settingsUrl: string) =>
  popupTemplate({
    isPhone,
    heading: ['{{heading}}'],
    message: [
      { tag: 'ul', classes: ['videoAdUiWhyThisAdReasons', 'videoAdUiHideIfEmpty'], text: '{{reasons}}' },
      div('videoAdUiWhyThisAdGenericMessage', ['{{genericMessage}}']),
      makeActionLink('videoAdUiWhyThisAdMute videoAdUiHideIfEmpty', 'mute'),
      makeLink(settingsUrl, { classes: ['videoAdUiWhyThisAdControl', 'videoAdUiHideIfEmpty'], text: '{{control}}' }),
    ],
    buttons: [makeButton('videoAdUiWhyThisAdCloseButton videoAdUiPopupDefaultButton', 'close')],
  });

/**
 * Created once, when the module loads, and shared by both mute dialogs, so nothing may modify
 * these objects. `makeButton` must be defined above, because it runs right here.
 */
const muteButtons = [
  makeButton('videoAdUiMuteCancel videoAdUiPopupButton', 'cancel'),
  makeButton('videoAdUiMuteConfirm videoAdUiPopupDefaultButton', 'confirm'),
];

/**
 * The answers are numbered from 0: an `optionCount` of 2 needs `option0` and `option1` in the
 * data. With 0, the question stands alone.
 */
export const muteSurveyPopupTemplate = (optionCount: number) =>
  popupTemplate({
    heading: [{ tag: 'span', text: '{{heading}}' }, ' ', makeActionLink('videoAdUiMuteUndo', 'undo')],
    message: [
      { tag: 'span', text: '{{question}}' },
      ...Array.from({ length: optionCount }, (_, i) => makeSurveyOption(i)),
    ],
    buttons: muteButtons,
  });

function makeSurveyOption(index: number): UiTemplate {
  // Serves as the input's id and as the label's `for`, which must match for a click on the text to
  // choose the answer. The `name` attribute is the same for all options instead, so the browser
  // allows one choice at a time.
  const name = `videoAdUiMuteOption${index}`;
  return {
    tag: 'label',
    attributes: { for: name },
    children: [
      { tag: 'input', class: name, attributes: { type: 'radio', id: name, name: 'videoAdUiMuteOption' } },
      { tag: 'span', text: `{{option${index}}}` },
    ],
  };
}

/**
 * The empty heading still produces its element, which carries the class "videoAdUiHideIfEmpty".
 */
export const muteConfirmPopupTemplate = () =>
  popupTemplate({ heading: [], message: ['{{message}}'], buttons: muteButtons });

/** The info and close buttons of an overlay. */
export const overlayActionTrayTemplate = (adInfoText: string, closeText: string) =>
  div('overlays-action-tray', [
    div(
      'ad-info-padding',
      [makeTrayIcon('ad-info-button', 'M24 14a10 10 0 1 0 0 20 10 10 0 0 0 0-20zM23 18h2v2.3h-2zM23 22h2v8h-2z')],
      { title: adInfoText, role: 'button', tabindex: 1 },
    ),
    div(
      'close-padding condensed contains-svg',
      [
        makeTrayIcon(
          'svg-close-button',
          'M24 14a10 10 0 1 0 0 20 10 10 0 0 0 0-20zM20.4 19l3.6 3.6 3.6-3.6 1.4 1.4-3.6 3.6 3.6 3.6-1.4 1.4-3.6-3.6-3.6 3.6-1.4-1.4 3.6-3.6-3.6-3.6z',
        ),
      ],
      { title: closeText, ...buttonRole },
    ),
  ]);

/**
 * `class` and `attributes` must follow the spread to take effect. The glyph's own attributes are
 * spread again inside, since replacing the object would lose them; only the width and height are
 * overridden.
 */
const makeTrayIcon = (className: string, d: string): UiTemplate => ({
  ...drawGlyph(48, d),
  class: className,
  attributes: { ...drawGlyph(48, d).attributes, width: '48px', height: '48px' },
});
