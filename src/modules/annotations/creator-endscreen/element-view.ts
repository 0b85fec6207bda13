/*
 * Builds the DOM of a card from its parsed element data. `createEndscreenElementView` makes the
 * frame with role, label and shadow, and `describeContent` fills it by type: videos and playlists
 * get an image covered by a link, channels and websites an image with a panel that unfolds. The
 * code here holds no state and listens to no events; `EndscreenCard` does that, and finds some of
 * the parts by their class names.
 */
import { sanitizeUrl } from '../../../base/net/safe-urls';
import { SubscribeButton } from '../../../controls/overlays/subscribe/subscribe-button';
import type { PlayerModuleApi } from '../../../player/api/module-api';
import { getPlayerConfig } from '../../../player/modules/player-facade';
import { makeBackgroundStyle } from '../../../ui/background-image';
import { type UiChild, UiElement, type UiTemplate } from '../../../ui/ui-component';
import { makeTextElement } from '../outside-text';
import type { EndscreenElementData } from './endscreen-data';

/**
 * Picks the variants of the union whose `type` fits, so that `ElementOf<'CHANNEL'>` has fields
 * such as `channelId` without a cast.
 */
type ElementOf<Type> = Extract<EndscreenElementData, { type: Type }>;

/** Creates the card of one element. It is hidden at first. */
export function createEndscreenElementView(api: PlayerModuleApi, element: EndscreenElementData): UiElement {
  // Created before the view, because the button is a child in the view's template.
  const button = element.type === 'CHANNEL' ? makeSubscribeButton(api, element) : null;
  const view = new UiElement({
    tag: 'div',
    classes: ['zvp-ce-element', ...getTypeClasses(element)],
    attributes: { role: 'link', tabindex: 0, 'aria-label': '{{label}}', 'aria-hidden': 'true' },
    children: [{ tag: 'div', class: 'zvp-ce-element-shadow' }, ...describeContent(element, button)],
  });
  // Fills the `{{label}}` placeholder of the template above.
  view.update({ label: element.ariaLabel });
  // From here on the view owns the button, so disposing of the card's view disposes of the button
  // too.
  if (button) view.registerDisposable(button);
  return view;
}

function getTypeClasses(element: EndscreenElementData): string[] {
  const name = `zvp-ce-${element.type.toLowerCase()}`;
  // A channel card gets a second class: with `isSubscribe` the result is `zvp-ce-channel` and
  // `zvp-ce-channel-this`, otherwise the second one ends in `-that`. A video gets just
  // `zvp-ce-video`.
  return element.type === 'CHANNEL' ? [name, `${name}-${element.isSubscribe ? 'this' : 'that'}`] : [name];
}

function describeContent(element: EndscreenElementData, button: SubscribeButton | null): UiChild[] {
  // There is no default case. The function's return type relies on every type being handled, so a
  // new element type needs a case here.
  switch (element.type) {
    case 'VIDEO':
      return describeCovering(element, makeTextElement('div', 'zvp-ce-video-duration', element.videoDuration));
    case 'PLAYLIST':
      return describeCovering(element, {
        tag: 'div',
        class: 'zvp-ce-playlist-count',
        children: [
          { tag: 'div', class: 'zvp-ce-playlist-icon' },
          makeTextElement('div', 'zvp-ce-playlist-count-text', element.playlistLength),
        ],
      });
    // The subscribers' text and the metadata are left out when empty, and so is the button's
    // container when there is no button.
    case 'CHANNEL':
      return [
        describeOverlay([
          makeLink('zvp-ce-channel-title zvp-ce-link', element.title, element.targetUrl),
          button && {
            tag: 'div',
            class: 'zvp-ce-subscribe-container',
            children: [
              { tag: 'div', classes: ['zvp-ce-channel-subscribe', 'zvp-ce-subscribe-button'], children: [button] },
            ],
          },
          makeOptionalText('zvp-ce-channel-subscribers-text', element.subscribersText),
          makeOptionalText('zvp-ce-channel-metadata zv-ui-ellipsis zv-ui-ellipsis-3', element.metadata),
        ]),
        describeImage('zvp-ce-expanding-image', element.imageUrl),
      ];
    // Unlike for channels, the title and metadata elements exist even if their texts are empty.
    // Only the icon is optional.
    case 'WEBSITE':
      return [
        describeOverlay([
          makeTextElement('div', 'zvp-ce-website-title', element.title),
          makeTextElement('div', 'zvp-ce-website-metadata', element.metadata),
          makeLink('zvp-ce-website-goto zvp-ce-link', element.callToAction, element.targetUrl),
        ]),
        describeImage('zvp-ce-expanding-image', element.imageUrl),
        element.iconUrl ? describeImage('zvp-ce-expanding-icon', element.iconUrl) : null,
      ];
  }
}

/** An image with a title on it. */
function describeCovering(element: ElementOf<'VIDEO' | 'PLAYLIST'>, badge: UiChild): UiChild[] {
  const titleClass = `zvp-ce-${element.type.toLowerCase()}-title zv-ui-ellipsis zv-ui-ellipsis-2`;
  // The link spans title and badge. An empty target becomes null, because an empty `href` would
  // point to the current page. The link is kept out of the tab order, since the card itself takes
  // the focus.
  return [
    describeImage('zvp-ce-covering-image', element.imageUrl),
    { tag: 'div', class: 'zvp-ce-covering-shadow-top' },
    {
      tag: 'a',
      class: 'zvp-ce-covering-overlay',
      attributes: { href: element.targetUrl || null, tabindex: -1 },
      children: [makeTextElement('div', titleClass, element.title), badge],
    },
  ];
}

/** A panel that unfolds from behind the image. */
function describeOverlay(content: readonly UiChild[]): UiTemplate {
  const wrap = (name: string, ...children: UiChild[]): UiTemplate => ({ tag: 'div', class: name, children });
  // `EndscreenCard` looks up the hider and the body by these class names, to fold the card on a
  // touch beside it and to set the panel's height. Renaming them here alone would silently turn
  // both off.
  return wrap(
    'zvp-ce-expanding-overlay',
    wrap('zvp-ce-expanding-overlay-hider'),
    wrap('zvp-ce-expanding-overlay-background'),
    wrap(
      'zvp-ce-expanding-overlay-content',
      wrap('zvp-ce-expanding-overlay-body', wrap('zvp-ce-expanding-overlay-body-padding', ...content)),
    ),
  );
}

function describeImage(className: string, url: string): UiTemplate {
  return { tag: 'div', class: className, attributes: { style: makeBackgroundStyle(url) } };
}

function makeOptionalText(className: string, text: string): UiChild {
  return text ? makeTextElement('div', className, text) : null;
}

/** The link can't be focused, because the card itself can. */
function makeLink(className: string, text: string, url: string): UiChild {
  const link = makeTextElement('a', className, text);
  // Without a URL the element gets no `href` and is plain text to the browser.
  if (url) link.element.setAttribute('href', sanitizeUrl(url));
  link.element.setAttribute('target', '_blank');
  // Keeps the opened page from reaching this one through `window.opener`.
  link.element.setAttribute('rel', 'noopener');
  link.element.tabIndex = -1;
  return link;
}

function makeSubscribeButton(api: PlayerModuleApi, element: ElementOf<'CHANNEL'>): SubscribeButton | null {
  const { channelId, sessionData, subscribeButton } = element;
  // No button data means no button, and `describeContent` then leaves out its container.
  if (!subscribeButton) return null;
  const { isMobile } = getPlayerConfig(api);
  // The button's own data is spread first, so the fields after it win if names coincide. On phones
  // `itct` from the session data is passed and `feature` is null; elsewhere it is the other way
  // round.
  return new SubscribeButton(api, {
    ...subscribeButton,
    channelId,
    feature: isMobile ? null : 'endscreen',
    itct: isMobile ? sessionData.itct : null,
    isTabStop: true,
  });
}
