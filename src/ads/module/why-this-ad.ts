/*
 * Turns the reasons for an ad into plain data for a hover button and the dialog behind it, and
 * renders such texts with click pings. The button's data take the ad's own info or the default
 * one, and nest the dialog made from it in the button's endpoint. Tracking URLs travel inside
 * these data as `loggingUrls`, next to the link or event they belong to, and are read out again
 * when a rendered link is prepared for clicks.
 */
import { logWarning } from '../../base/logging/error-log';
import { sendPings } from '../../base/net/pings';
import { isLoggedIn } from '../../base/page/config-registry';
import { adSettingsUrl } from '../../base/page/help-pages';
import { getLocalizedMessage } from '../../player/view/messages';
import { type FormattedText, type FormattedTextRun, renderFormattedText } from '../../videodata/formatted-text';
import { makeNavigationEndpoint, makePingCommand, makeTextRuns } from '../toolkit/model/player-renderers';
import { createExtension, type WhyThisAdInfo } from '../toolkit/model/vast-extensions';

/*
 * Data that explain why the viewer sees an ad. The field names are fixed, because the service's pages use them, too.
 */

interface PingEndpoint {
  readonly loggingUrls?: readonly { readonly baseUrl?: string }[];
}

/** A piece of text. If it is a link, `loggingUrls` are requested when it is clicked. */
interface AdTextRun extends FormattedTextRun {
  navigationEndpoint?: FormattedTextRun['navigationEndpoint'] & PingEndpoint;
}

export interface AdFormattedText extends FormattedText {
  runs?: AdTextRun[];
}

export interface AdInfoDialogRenderer {
  readonly title?: AdFormattedText;
  readonly adReasons?: readonly AdFormattedText[];
  readonly dialogMessage?: AdFormattedText;
  readonly confirmLabel?: AdFormattedText;
  readonly confirmServiceEndpoint?: PingEndpoint;
  readonly impressionEndpoints?: readonly PingEndpoint[];
}

export interface AdHoverTextButtonRenderer {
  readonly button?: {
    readonly buttonRenderer?: {
      readonly navigationEndpoint?: {
        /**
         * This nesting has to match what `makeAdInfoDialogEndpoint` returns.
         */
        readonly adInfoDialogEndpoint?: { readonly dialog?: { readonly adInfoDialogRenderer?: AdInfoDialogRenderer } };
      };
    };
  };
  readonly hoverText?: AdFormattedText;
}

/** Returns general reasons, for ads that bring none. */
export function makeDefaultWhyThisAdInfo(): WhyThisAdInfo {
  // Completes a message key: signed-in viewers get `ZVP_WHY_THIS_AD_REASON_SIGNED_IN_ACTIVITY` as
  // the second reason, after the fixed one about the watched video.
  const reason = isLoggedIn() ? 'SIGNED_IN_ACTIVITY' : 'DEVICE_ACTIVITY';
  // The marker divides the translated sentence into the texts before and after the link, so each
  // translation can place the link where its grammar needs it. Without a marker, `right` is empty
  // and the link comes last.
  const [left = '', right = ''] = getLocalizedMessage('ZVP_AD_SETTING_TEXT').split('$AD_SETTING_LINK_TEXT');
  return createExtension({
    menuText: getLocalizedMessage('ZVP_AD_SETTINGS_TOOLTIP'),
    gotItText: getLocalizedMessage('ZVP_CLOSE'),
    targetingReasonHeader: getLocalizedMessage('ZVP_WHY_THIS_AD_REASON_HEADER'),
    targetingReasons: ['VIDEO_WATCHED', reason].map((name) => getLocalizedMessage(`ZVP_WHY_THIS_AD_REASON_${name}`)),
    genericMessageParts: [left, getLocalizedMessage('ZVP_AD_SETTING_LINK_TEXT'), right] as const,
  });
}

export function makeAdInfoDialogEndpoint(info: WhyThisAdInfo) {
  const { genericMessageParts, gotItText, targetingReasonHeader, targetingReasons, trackingEvents } = info;
  // An event without URLs gives undefined rather than an empty command, so the dialog's optional
  // endpoints stay unset.
  const makeTracking = (event: string) => {
    const urls = trackingEvents.getTrackingUrls(event);
    return urls.length > 0 ? makePingCommand(urls) : undefined;
  };
  const impression = makeTracking('why_this_ad_url');
  const adInfoDialogRenderer: AdInfoDialogRenderer = {
    title: makeTextRuns(targetingReasonHeader),
    // A "|" at the end is a placeholder for a link, which only the ad UI shows.
    adReasons: targetingReasons.map((reason) => makeTextRuns(reason.replace(/\|$/, ''))),
    dialogMessage: genericMessageParts && linkSettings(genericMessageParts, makeTracking('why_this_ad_settings_url')),
    confirmLabel: gotItText ? makeTextRuns(gotItText) : undefined,
    confirmServiceEndpoint: makeTracking('why_this_ad_got_it'),
    impressionEndpoints: impression && [impression],
  };
  return { dialog: { adInfoDialogRenderer } };
}

function linkSettings([left, link, right]: readonly string[], tracking?: PingEndpoint): AdFormattedText {
  // Puts the URLs beside the navigation data in the same object, where `getPingUrls` looks for
  // them. Without tracking they are undefined, and a click on the link sends no pings.
  const navigationEndpoint = { ...makeNavigationEndpoint(adSettingsUrl), loggingUrls: tracking?.loggingUrls };
  return { runs: [{ text: left }, { text: link, navigationEndpoint }, { text: right }] };
}

/** Describes a button that opens the dialog with the reasons. */
export function makeAdHoverTextButtonRenderer(given?: WhyThisAdInfo) {
  // A missing extension is logged but doesn't prevent the button, because the general reasons take
  // its place.
  if (!given) logWarning(new Error('WhyThisAdExtension is absent'));
  const info = given ?? makeDefaultWhyThisAdInfo();
  return {
    button: {
      buttonRenderer: {
        style: 'STYLE_DEFAULT',
        size: 'SIZE_DEFAULT',
        icon: { iconType: 'INFO_OUTLINE' },
        navigationEndpoint: { adInfoDialogEndpoint: makeAdInfoDialogEndpoint(info) },
      },
    },
    hoverText: makeTextRuns(info.menuText),
  };
}

/**
 * A missing endpoint or one without `loggingUrls` gives an empty list, so callers need to test
 * only its length.
 */
export const getPingUrls = (endpoint: PingEndpoint | undefined) =>
  (endpoint?.loggingUrls ?? []).map(({ baseUrl }) => baseUrl);

export function renderAdFormattedText(text: AdFormattedText): Node {
  const node = renderFormattedText(text);
  // The index of a run must equal that of its node, so runs with empty text are left out. If a
  // translation begins with the link, the runs '', 'Settings' and '.' become two, and the link has
  // index 0. A `simpleText` has no runs and so gets no listeners.
  const runs = text.simpleText ? [] : (text.runs ?? []).filter((run) => run.text);
  // A single run is expected to be the rendered node itself, while several runs are its children
  // in the same order.
  const nodes = runs.length === 1 ? [node] : Array.from(node.childNodes);
  runs.forEach(({ navigationEndpoint }, i) => {
    const urls = getPingUrls(navigationEndpoint);
    if (urls.length > 0) nodes[i].addEventListener('click', () => sendPings(urls));
  });
  return node;
}
