/*
 * Builds a tooltip about ad targeting by translating the text first and then turning its marked
 * part into a link.
 */
import { adSettingsUrl } from '../../../base/page/help-pages';
import { translateMessage } from '../../../base/page/message-table';
import { makeLinkedText } from '../../../ui/linked-text';
import type { UiTemplate } from '../../../ui/ui-component';

const TEXT =
  "Visit Norbix's {$beginFormat}Ad Settings{$endFormat} to learn more about how ads are targeted or to opt out of " +
  'personalized ads.';

/** A text with a link to the page where viewers change their ad settings. */
export function renderAdSettingsTooltip(): UiTemplate {
  // The placeholders become link markers instead of finished markup, so a translation can move the
  // link within the sentence.
  const message = translateMessage(TEXT, { beginFormat: '$BEGIN_LINK', endFormat: '$END_LINK' });
  return {
    tag: 'div',
    class: 'videoAdUiAdSettingsLongTooltip',
    children: makeLinkedText(message, adSettingsUrl, { newWindow: true }),
  };
}
