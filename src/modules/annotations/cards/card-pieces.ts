import { translateMessage } from '../../../base/page/message-table';
import { getLocalizedMessage } from '../../../player/view/messages';
import { makeBackgroundStyle } from '../../../ui/background-image';
import type { UiTemplate } from '../../../ui/ui-component';
import type { LinkAction } from '../custom-overlay';
import { makeTextElement } from '../outside-text';
import type { InfoCard, SimpleCard } from './info-card';

/** Class of cards that the viewer can use only after signing in. */
export const UNAVAILABLE = 'iv-card-unavailable';

export function getHref({ link }: LinkAction): string | undefined {
  return link?.value;
}

export function describeMetaInfo({ metaInfo }: InfoCard): UiTemplate | null {
  if (!metaInfo.length) return null;
  return { tag: 'ul', class: 'iv-card-meta-info', children: metaInfo.map((text) => makeTextElement('li', '', text)) };
}

export function describeLiveBadge(className = 'zv-badge-live'): UiTemplate {
  return { tag: 'span', classes: ['zv-badge', className], text: translateMessage('LIVE NOW') };
}

export function describeActionLine({ customMessage, buttonIconUrl, showLinkIcon }: SimpleCard): UiTemplate | null {
  if (!customMessage) return null;
  return {
    tag: 'div',
    classes: ['iv-card-action', 'iv-card-primary-link', ...(buttonIconUrl ? ['iv-card-action-icon'] : [])],
    attributes: { style: makeBackgroundStyle(buttonIconUrl) },
    children: [
      makeTextElement('span', '', customMessage),
      showLinkIcon ? { tag: 'span', class: 'iv-card-link-icon' } : null,
    ],
  };
}

/** Describes the link for signing in, with a title and a message. Returns null if the card needs no sign-in. */
export function describeSignIn({ signInAction }: InfoCard, title: string, message = ''): UiTemplate | null {
  if (!signInAction.link) return null;
  return {
    tag: 'div',
    class: 'iv-card-sign-in',
    children: [
      title && makeTextElement('h2', '', title),
      message && makeTextElement('p', '', message),
      {
        tag: 'a',
        classes: ['iv-card-sign-in-button', 'iv-button'],
        attributes: { href: getHref(signInAction) },
        children: [{ tag: 'span', class: 'iv-button-content', text: getLocalizedMessage('ZVP_SIGN_IN') }],
      },
    ],
  };
}
