/*
 * Builds the markup of the UI over a video ad as `UiTemplate` data, to be rendered into elements
 * later. The caller's `AdUiData` goes in while a template is built, and its `variant` picks the
 * layout. The skip button's label and the brand texts stay placeholders such as "{{label}}", which
 * are filled in at rendering. `SkipControl`, `AdPreviewPanel` and `MuteToggleButton` look up their
 * parts by the class names written here, so a class renamed here must be renamed there too.
 */
import { translateMessage } from '../../../base/page/message-table';
import type { UiChild, UiTemplate } from '../../../ui/ui-component';
import { buildDirAttribute, sanitizeTemplateMediaUrl } from '../core/templates';
import { buttonRole, div, drawGlyph, makeGlyph } from './template-parts';

/** Variants of the ad UI. The service's player uses "redesign2014q4" on desktops. */
export type AdUiVariant = '' | 'fixedDirectionality' | 'redesign2014q4';

export interface AdUiData {
  readonly variant: AdUiVariant;
  readonly adCounterText: string;
  readonly learnMoreText: string;
  /**
   * Goes into the popup as a ready element, not as text. Its text content also decides the popup's
   * text direction.
   */
  readonly adInfoTooltip: HTMLElement;
}

/**
 * The coordinates stay within 0 to 12, the size passed along with this path. A path drawn to
 * another scale needs another size at its call.
 */
const SKIP_GLYPH = 'M1 1v10l7-5zM9 1h2v10H9z';
const LINK_GLYPH = 'M2 2h3v1H3v6h6V7h1v3H2zM7 1h4v4H10V2.7L5.7 7 5 6.3 9.3 2H7z';
const INFO_GLYPH =
  'M8 1a7 7 0 1 0 0 14A7 7 0 0 0 8 1zM8 2.2a5.8 5.8 0 1 1 0 11.6A5.8 5.8 0 0 1 8 2.2zM7.3 7h1.4v4.6H7.3zM7.3 4.5h1.4v1.4H7.3z';
const SHARE_GLYPH = 'M9.5 2L15 7.3l-5.5 5.3V9.5C5.6 9.5 3 10.7 1 13.5 1.8 9.3 4.3 6 9.5 5.3z';

// The UI over a video ad

export function videoAdUiOverlayTemplate(data: AdUiData): UiTemplate {
  return videoAdUiTemplates[data.variant](data);
}

/**
 * The `Record` type makes the compiler ask for an entry whenever `AdUiVariant` grows. The entries
 * are functions, so constants defined further down, such as `makeProgressBar`, exist by the time
 * one runs.
 */
const videoAdUiTemplates: Readonly<Record<AdUiVariant, (data: AdUiData) => UiTemplate>> = {
  '': (data) => makePlainAdUi(data, buildDirAttribute),
  // Same layout as the default, but the counter and the tooltip get no `dir` attribute and so
  // inherit the direction of the page around them.
  fixedDirectionality: (data) => makePlainAdUi(data, () => ({})),
  // This layout doesn't use `learnMoreText`: the link to the advertiser starts with an empty text,
  // as do the title and the author's name. Whoever renders the template has to fill them.
  redesign2014q4: (data) =>
    div('videoAdUi', [
      div('videoAdUiTopBar videoAdUiTopBarWithGradients', [
        div('videoAdUiAuthorIcon', [], buttonRole),
        div('videoAdUiTopButtons', [makeTopButton('Info'), makeTopButton('Share'), makeTopButton('WatchLater')]),
        div('videoAdUiTitle ellipsisText', [], buttonRole),
        div('videoAdUiAuthorName ellipsisText', [], buttonRole),
      ]),
      div('videoAdUiBottomBar', [
        div('videoAdUiBottomBarText', [
          makeAttribution(data, buildDirAttribute),
          div(
            'videoAdUiVisitAdvertiserLink',
            [
              div('videoAdUiVisitAdvertiserLinkText ellipsisText'),
              makeGlyph('videoAdUiVisitAdvertiserIcon', 12, LINK_GLYPH),
            ],
            buttonRole,
          ),
        ]),
        div('videoAdUiBottomBarMessage'),
      ]),
      makeProgressBar(true),
    ]),
};

type DirAttribute = typeof buildDirAttribute;

/**
 * Puts `learnMoreText` in twice, as a plain button in the top bar and with an icon in the bottom
 * bar. A change of the text at run time has to reach both.
 */
function makePlainAdUi(data: AdUiData, dirAttribute: DirAttribute): UiTemplate {
  return div('videoAdUi', [
    div('videoAdUiTopBar videoAdUiTopBarWithGradients', [
      div('videoAdUiAuthorIcon', [], buttonRole),
      div('videoAdUiTitle ellipsisText', [], buttonRole),
      div('videoAdUiAuthorName ellipsisText', [], buttonRole),
      div('videoAdUiLearnMore', [data.learnMoreText], buttonRole),
      div('videoAdUiShare', [], buttonRole),
    ]),
    div('videoAdUiBottomBar', [makeLearnMoreText(data), makeAttribution(data, dirAttribute)]),
    makeProgressBar(true),
  ]);
}

/**
 * `name` becomes the end of a class name, so "Info" yields "videoAdUiTopButtonInfo". It is not a
 * label and must not be translated.
 */
function makeTopButton(name: string): UiTemplate {
  const tooltip = div(
    name === 'Share' ? 'videoAdUiTopButtonTooltip videoAdUiTopButtonShareTooltip' : 'videoAdUiTopButtonTooltip',
  );
  const classes = `videoAdUiTopButton videoAdUiTopButton${name}`;
  // The other buttons get null, which adds no child, so their markup holds just the callout.
  const glyph = name === 'Share' ? drawGlyph(16, SHARE_GLYPH) : null;
  return div(classes, [glyph, div('videoAdUiTopButtonCallout', [tooltip])], buttonRole);
}

/**
 * `classes` is glued to the first class name without a separator, so a value must start with a
 * space, as " videoAdUiLearnMoreText-qmz" does.
 */
const makeLearnMoreText = ({ learnMoreText }: AdUiData, classes = '') =>
  div(
    `videoAdUiLearnMoreText${classes}`,
    [learnMoreText, makeGlyph('videoAdUiLearnMoreIcon', 12, LINK_GLYPH)],
    buttonRole,
  );

/**
 * The direction is worked out from the counter's own text, and separately from the tooltip's text,
 * because the two may be in different scripts.
 */
function makeAttribution(data: AdUiData, dirAttribute: DirAttribute): UiTemplate {
  return div('videoAdUiAttributionContainer', [
    div('videoAdUiAttribution', [data.adCounterText], dirAttribute(data.adCounterText)),
    makeAdInfoIcon(data.adInfoTooltip, '', dirAttribute),
  ]);
}

/** An icon that shows the tooltip while the pointer is over it. */
function makeAdInfoIcon(
  tooltip: HTMLElement,
  classes: string,
  dirAttribute: DirAttribute = buildDirAttribute,
): UiTemplate {
  // As in `makeLearnMoreText`, `classes` must be empty or start with a space. The fallback for
  // `textContent` only satisfies its type, since an element's text content isn't null.
  return div(`videoAdUiAttributionIconContainer${classes}`, [
    div('videoAdUiAttributionIcon', [drawGlyph(16, INFO_GLYPH)], { id: 'videoAdUiAttributionIcon' }),
    div('videoAdUiAdInfoPopup', [
      div('videoAdUiAdInfoPopupCallout'),
      div('videoAdUiAdInfoPopupText', [{ element: tooltip }], dirAttribute(tooltip.textContent ?? '')),
    ]),
  ]);
}

export const adInfoButtonTemplate = (tooltip: HTMLElement) => makeAdInfoIcon(tooltip, ' standAloneAdInfoButton');

/**
 * The fixed `dir` keeps the bar running from left to right on pages written from right to left.
 * Without a buffer, the bar holds the progress part alone.
 */
const makeProgressBar = (hasBuffer: boolean) =>
  div('videoAdUiProgressBar', [hasBuffer ? div('videoAdUiBuffer') : null, div('videoAdUiProgress')], { dir: 'ltr' });

/** The UI for ads that draw most of their UI themselves. */
export const adUnitAdUiTemplate = (data: AdUiData) => makeAdUnitUi(data, null);
export const adUnitAdUiLearnMoreTemplate = (data: AdUiData) =>
  makeAdUnitUi(data, makeLearnMoreText(data, ' videoAdUiLearnMoreText-qmz'));

/**
 * Smaller than the other layouts: it has no info icon and no buffer bar, and `learnMore` may be
 * null to leave that button out. Of the data, it reads only the counter text.
 */
function makeAdUnitUi({ adCounterText }: AdUiData, learnMore: UiTemplate | null): UiTemplate {
  const attribution = div('videoAdUiAttribution', [adCounterText], buildDirAttribute(adCounterText));
  return div('videoAdUi', [
    div('videoAdUiTopBar', [
      div('videoAdUiAttributionContainer videoAdUiAttributionContainer-qmz', [attribution]),
      learnMore,
    ]),
    makeProgressBar(false),
  ]);
}

/** Returns a text such as "Ad 1 of 2 · 0:15". `timeLeft` starts with its own separator, such as " · ". */
export function formatAdCounterText(timeLeft: string, adPosition: number, totalAds: number): string {
  // A single ad, or an unknown position, gets the short form. With `adPosition` 0 and `totalAds` 3
  // the text has no "0 of 3"; with 2 and 3 it starts with "Ad 2 of 3".
  if (totalAds < 2 || adPosition < 1) return translateMessage('Ad {$timeLeft}', { timeLeft });
  return translateMessage('Ad {$adPosition} of {$totalAds} {$timeLeft}', { adPosition, totalAds, timeLeft });
}

// The skip button, and the countdown before it

export const preSkipTemplate = () =>
  div('videoAdUiPreSkipContainer', [
    div('videoAdUiPreSkipButton', [
      div('videoAdUiPreSkipText'),
      div('videoAdUiPreSkipThumbnail', [], { 'aria-hidden': true }),
    ]),
  ]);

/**
 * The countdown until the ad can be skipped, with room for a thumbnail of the interrupted video, which `SkipControl`
 * adds.
 */
export const preSkipLineBreakTemplate = () =>
  div('videoAdUiPreSkipContainer videoAdUiPreSkipContainerPlainThumbnailCountdown', [
    div('videoAdUiPreSkipButton', [
      div('videoAdUiPreSkipText', ['You can skip to\nvideo in']),
      div('videoAdUiPreSkipThumbnail', [
        div('videoAdUiPreSkipThumbnailCountdown', [{ tag: 'span', class: 'videoAdUiPreSkipTextTimeLeft' }]),
      ]),
    ]),
  ]);

/**
 * `classes` must be empty or start with a space, because it follows the last class name directly.
 */
const makeSkipContainer = (classes: string, children: readonly UiChild[]) =>
  div(`videoAdUiSkipContainer html5-stop-propagation${classes}`, children);

/**
 * The string is split at single spaces: an empty `classes` gives two class names, and "
 * videoAdUiSkipButtonWithThumbnail" gives three. Without the leading space the name would merge
 * with "videoAdUiAction". The explicit type keeps the button from submitting a form around it.
 */
const makeSkipButton = (classes: string, children: readonly UiChild[]): UiTemplate => ({
  tag: 'button',
  classes: `videoAdUiSkipButton videoAdUiAction${classes}`.split(' '),
  attributes: { type: 'button' },
  children,
});

const makeSkipIcon = () => makeGlyph('videoAdUiSkipIcon', 12, SKIP_GLYPH);

// The templates get the skip button's label as data, because ad servers may send their own label.

export const skipButtonTemplate = () =>
  makeSkipContainer('', [makeSkipButton('', [{ tag: 'span', text: '{{label}}' }, makeSkipIcon()])]);

/**
 * Unlike in `skipButtonTemplate`, the label sits in an element with its own class, which
 * `SkipControl` needs to style the text for its fixed padding and redesigned looks.
 */
export const skipButtonTextTemplate = () =>
  makeSkipContainer('', [
    makeSkipButton('', [div('videoAdUiSkipButtonExperimentalText', ['{{label}}']), makeSkipIcon()]),
  ]);

/** A skip button with room for a thumbnail of the interrupted video, which `SkipControl` adds. */
export const skipButtonThumbnailTemplate = () =>
  makeSkipContainer(' videoAdUiSkipContainerWithThumbnail', [
    div('videoAdUiSkipText', ['{{label}}']),
    makeSkipButton(' videoAdUiSkipButtonWithThumbnail', [div('videoAdUiSkipIconContainer', [makeSkipIcon()])]),
  ]);

// The advertiser's brand. Texts of the ad server are passed as data.

const makePicture = (className: string, url: string): UiTemplate => ({
  tag: 'img',
  class: className,
  attributes: { src: sanitizeTemplateMediaUrl(url), alt: '' },
});

/**
 * The image address is put in while the template is built and goes through
 * `sanitizeTemplateMediaUrl`, whereas the name and the message are bound at rendering. The picture
 * is hidden from screen readers, since the brand's name stands next to it as text.
 */
export const brandPrecapTemplate = (imageUrl: string) =>
  div('videoAdUiBrandPrecapContainer html5-stop-propagation', [
    div('videoAdUiBrandPrecapContent', [
      div('videoAdUiBrandPrecapImageContainer', [makePicture('videoAdUiBrandPrecapBrandImage', imageUrl)], {
        'aria-hidden': true,
      }),
      div('videoAdUiBrandPrecapTextContainer', [
        div('videoAdUiBrandPrecapBrandName', ['{{name}}']),
        div('videoAdUiBrandPrecapBrandMessage', ['{{message}}']),
      ]),
    ]),
  ]);

/**
 * Has no placeholders, so it can be rendered without data.
 */
export const brandPrecapAutoGenTemplate = (imageUrl: string) =>
  div('videoAdUiBrandPrecapContainer html5-stop-propagation', [
    makePicture('videoAdUiBrandPrecapAutoGenImage', imageUrl),
  ]);

/**
 * Both feedback buttons use this one outline. Their icons differ only in the class name, so
 * telling like from dislike by sight is up to the styles.
 */
const THUMB = 'M1 7h3v8H1zM5 7l3.5-6c1.3 0 2 1 1.7 2.2L9.5 6H14c1 0 1.6.9 1.4 1.8l-1.3 6c-.2.7-.7 1.2-1.4 1.2H5z';

/**
 * The labels are translated on each call, not when the module loads, so the message table has to
 * be ready only by the time the template is requested.
 */
export const brandInteractionTemplate = () =>
  div('videoAdUiBrandInteractionUnit html5-stop-propagation', [
    { tag: 'span', class: 'videoAdUiBrandInteractionPreMessageText', text: '{{preMessage}}' },
    makeFeedbackButton('Like', translateMessage('I like this')),
    makeFeedbackButton('Dislike', translateMessage('I dislike this')),
  ]);

/**
 * `name` is part of three class names and stays in English. `label` is the translated text and is
 * used twice: as the accessible name of a button that has only an icon, and as the content of the
 * message box.
 */
const makeFeedbackButton = (name: 'Like' | 'Dislike', label: string) =>
  div('videoAdUiBrandInteractionButtonContainer', [
    {
      tag: 'button',
      classes: ['videoAdUiBrandInteractionButton', `videoAdUiBrandInteraction${name}Button`],
      attributes: { type: 'button', 'aria-label': label },
      children: [makeGlyph(`videoAdUiBrandInteractionIcon videoAdUiBrandInteraction${name}Icon`, 16, THUMB)],
    },
    { tag: 'span', classes: ['videoAdUiBrandInteractionMessageBox', `videoAdUi${name}Msg`], children: [label] },
  ]);

/**
 * Takes the place of the question after an answer. The extra class on the outer element
 * distinguishes it from `brandInteractionTemplate`, which shares the base class.
 */
export const brandInteractionConfirmationTemplate = () =>
  div('videoAdUiBrandInteractionUnit videoAdUiBrandInteractionUnitConfirmationMsg html5-stop-propagation', [
    div('videoAdUiBrandInteractionPostMessageText', ['{{postMessage}}']),
  ]);

// Sound

const SPEAKER = 'M2 6v4h2.5L8 13V3L4.5 6z';

/**
 * Contains both icons at once, and `MuteToggleButton` displays one of them. The speaker can be
 * joined with either sound shape in a single path because each shape begins with an absolute "M",
 * which doesn't depend on where the speaker's outline ended.
 */
export const muteToggleTemplate = () =>
  div(
    'videoAdUiMuteToggleButton',
    [
      makeGlyph(
        'videoAdUiMutedIcon',
        16,
        `${SPEAKER}M10 6.7l.7-.7L12 7.3 13.3 6l.7.7L12.7 8 14 9.3l-.7.7L12 8.7 10.7 10l-.7-.7L11.3 8z`,
      ),
      makeGlyph(
        'videoAdUiUnmutedIcon',
        16,
        `${SPEAKER}M9.5 5.5a2.7 2.7 0 0 1 0 5zM9.5 2.5a5.7 5.7 0 0 1 0 11v-1.2a4.6 4.6 0 0 0 0-8.6z`,
      ),
    ],
    buttonRole,
  );
