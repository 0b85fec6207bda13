import { addUrlParams } from '../../base/net/query-strings';
import { sanitizeUrl } from '../../base/net/safe-urls';
import { moviesHelpUrl, playerErrorHelpUrl, videoFormatsHelpUrl } from '../../base/page/help-pages';
import { moviesPlayerStyle } from '../../base/page/service-settings';
import type { PlayerErrorInfo } from '../../player/state/playback-error';
import { getLocalizedMessage } from '../../player/view/messages';
import { makeLinkTemplate, splitLinkedText } from '../../ui/linked-text';
import { UiComponent, type UiTemplate, type UiValue } from '../../ui/ui-component';
import type { PlayerConfig } from '../../videodata/player-config';

/** A text with a link to a help page, which replaces the error's usual text. */
interface HelpText {
  messageKey: string;
  url: string;
  headerKey?: string;
  opensWindow?: boolean;
}

const playerError = 'ZVP_ERROR_GENERIC_WITHOUT_LINK';
const missingFormats = 'ZVP_HTML5_NO_AVAILABLE_FORMATS_FALLBACK';
const missingPlugin = 'ZVP_HTML5_FLASH_DEPRECATED';

/** The texts with links, by the message key of the error's usual text. */
const helpTexts: Readonly<Record<string, HelpText | undefined>> = {
  [playerError]: { messageKey: 'ZVP_ERROR_GENERIC_WITH_LINK_AND_CPN', url: playerErrorHelpUrl },
  [missingFormats]: { messageKey: 'ZVP_HTML5_NO_AVAILABLE_FORMATS_FALLBACK_WITH_LINK', url: videoFormatsHelpUrl },
  [missingPlugin]: {
    messageKey: missingPlugin,
    url: moviesHelpUrl,
    headerKey: 'ZVP_ERROR_VIDEO_UNAVAILABLE',
    opensWindow: true,
  },
};

function findHelpText(key: string, { playerStyle, isHouseBrandPlayer }: PlayerConfig): HelpText | undefined {
  const isOldMoviesPage =
    playerStyle === moviesPlayerStyle && [missingFormats, 'ZVP_ERROR_UNSUPPORTED_DEVICE'].includes(key);
  if (isOldMoviesPage) return helpTexts[missingPlugin];
  // Returns no link in players of the parent company's other products, which have help pages of their own.
  return isHouseBrandPlayer && key !== missingPlugin ? undefined : helpTexts[key];
}

/** Returns the text of the error screen. */
export function describeError(
  { messageKey = '', message }: PlayerErrorInfo,
  config: PlayerConfig,
  playbackId: string,
): UiValue {
  const text = findHelpText(messageKey, config);
  return text ? new UiComponent(buildErrorLinkTemplate(text, config, playbackId)) : buildLinkedText(message);
}

function buildErrorLinkTemplate(
  { messageKey, url, headerKey, opensWindow }: HelpText,
  { hostLanguage, isEmbed }: PlayerConfig,
  playbackId: string,
): UiTemplate {
  const { before, linkText, after } = splitLinkedText(getLocalizedMessage(messageKey, { CPN: playbackId }));
  const header = headerKey && getLocalizedMessage(headerKey);
  const address = url === playerErrorHelpUrl ? addUrlParams(url, { hl: hostLanguage || undefined }) : url;
  return {
    tag: 'span',
    children: [
      header ? { tag: 'h2', text: header } : null,
      before,
      { tag: 'br' },
      linkText ? makeLinkTemplate(linkText, address, { newWindow: opensWindow ?? isEmbed }) : null,
      after,
    ],
  };
}

const LINK = /<a\s+href=["']([^"']+)["'](?:\s+target=["']([^"']*)["'])?>([^<>]+)<\/a>/;

/** Turns the links in a text from the service into elements. Any other HTML is shown as plain text. */
export function buildLinkedText(text: string): UiValue[] {
  const pieces: UiValue[] = [];
  const parts = text.split(LINK);
  for (let i = 0; i < parts.length; i += 4) {
    pieces.push(parts[i]);
    if (i + 3 < parts.length) pieces.push(makeLink(parts[i + 1], parts[i + 2], parts[i + 3]));
  }
  return pieces;
}

/** Makes an element, not a template: in a template, a link's text such as "{{title}}" would be replaced by a value. */
function makeLink(url: string, target: string | undefined, text: string): HTMLAnchorElement {
  const link = document.createElement('a');
  link.href = sanitizeUrl(url);
  if (target) link.target = target;
  link.rel = 'noopener';
  link.textContent = text;
  return link;
}
