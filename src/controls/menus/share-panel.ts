/*
 * Shows a dialog with the video's address and fills it with share buttons that a request brings.
 * Showing the panel or clicking the playlist checkbox rebuilds the address, selects it and sends a
 * new request, so the address is usable before an answer arrives. The latest request is
 * remembered, and answers to others are dropped. An answer is checked entry by entry; usable
 * entries become buttons, which the panel owns and disposes of before the next answer's buttons
 * and when it is itself released. If no button results, the error text shows.
 */
import { setElementClass } from '../../base/dom/element-classes';
import { getEventPathTarget, isPlainLeftClick } from '../../base/dom/normalized-event';
import { sendAjaxRequest } from '../../base/net/requests';
import { isSafeUrl, sanitizeUrl } from '../../base/net/safe-urls';
import { isServicePage } from '../../base/net/trusted-urls';
import { getPlayerConfig } from '../../player/modules/player-facade';
import { getLocalizedMessage } from '../../player/view/messages';
import { makeCloseIcon, makeShareMoreIcon } from '../../ui/icons';
import { makeSpinnerTemplate } from '../../ui/spinner';
import { generateElementId, UiElement, type UiTemplate } from '../../ui/ui-component';
import type { ControlsHost } from '../controls-host';
import { handleOutboundLinkClick, type LinkClick, selectElementText } from '../link-clicks';
import { PopupMenu } from '../popup-menu';
import { getShareServiceIcon } from './service-icons';

const FADE_MS = 250;
/**
 * Limits the buttons for sites. The button for more ways to share comes on top, so there are at
 * most four.
 */
const MAXIMUM_SERVICES = 3;

/** The service's response. Every value in it must be checked before use. */
interface ShareReply {
  links?: unknown;
  /** Address of a page with more ways to share. */
  more?: unknown;
}

/** A site on which the viewer can share the video: `img` is the name of its icon, `sname` the site's name. */
type ServiceLink = Partial<Record<'img' | 'url' | 'sname', unknown>> | null;

/** Shows the video's address, ready to be copied, and buttons to share it on other sites. */
export class SharePanel extends PopupMenu {
  private readonly serviceButtons: UiElement[] = [];
  /** The latest request. Responses to earlier requests are ignored. */
  private request: XMLHttpRequest | undefined;
  private readonly shareLink = this.namedElements['zvp-share-panel-link'];
  private readonly closeButton = this.namedElements['zvp-share-panel-close'];
  private readonly innerContent = this.namedElements['zvp-share-panel-inner-content'];
  private readonly includePlaylistCheckbox = this.namedElements[
    'zvp-share-panel-include-playlist-checkbox'
  ] as HTMLInputElement;

  constructor(private readonly host: ControlsHost) {
    const titleId = generateElementId();
    super(
      host.api,
      {
        tag: 'div',
        class: 'zvp-share-panel',
        attributes: { role: 'dialog', 'aria-labelledby': titleId },
        children: [
          {
            tag: 'button',
            classes: ['zvp-share-panel-close', 'zvp-button'],
            attributes: { title: getLocalizedMessage('ZVP_CLOSE') },
            children: [makeCloseIcon()],
          },
          {
            tag: 'div',
            class: 'zvp-share-panel-inner-content',
            children: [
              {
                tag: 'div',
                class: 'zvp-share-panel-title',
                attributes: { id: titleId },
                text: getLocalizedMessage('ZVP_SHARE'),
              },
              {
                tag: 'a',
                classes: ['zvp-share-panel-link', 'zvp-no-contextmenu'],
                attributes: {
                  href: '{{link}}',
                  target: '_blank',
                  rel: 'noopener',
                  title: getLocalizedMessage('ZVP_SHARE_LINK'),
                  'aria-label': getLocalizedMessage('ZVP_SHARE_LINK'),
                },
                text: '{{linkText}}',
              },
              {
                tag: 'label',
                class: 'zvp-share-panel-include-playlist',
                children: [
                  {
                    tag: 'input',
                    class: 'zvp-share-panel-include-playlist-checkbox',
                    attributes: { type: 'checkbox', checked: true },
                  },
                  getLocalizedMessage('ZVP_SHARE_WITH_PLAYLIST_2'),
                ],
              },
              { tag: 'div', class: 'zvp-share-panel-loading-spinner', children: [makeSpinnerTemplate()] },
              { tag: 'div', class: 'zvp-share-panel-service-buttons', text: '{{buttons}}' },
              { tag: 'div', class: 'zvp-share-panel-error', text: getLocalizedMessage('ZVP_SHARE_PANEL_ERROR') },
            ],
          },
        ],
      },
      FADE_MS,
    );
    this.listenOn(this.closeButton, 'click', this.close);
    // Only the close button has a tooltip. A tooltip of the link would open at once, because the link gets the focus,
    // and would cover the buttons below it.
    this.addDisposeCallback(host.tooltip.attachTooltip(this.closeButton));
    this.listenOn(this.includePlaylistCheckbox, 'click', this.refreshSharePanel);
    this.listen('click', this.onPanelClick);
    this.playerEvents.listen('videoplayerreset', () => this.hide());
    this.playerEvents.listen('fullscreentoggled', (isFullscreen) => {
      if (!isFullscreen) this.close();
    });
    // The panel starts hidden. `show` must run before the viewer sees it, and that also requests
    // the sites.
    this.hide();
  }

  override show(): void {
    // Must be read before `super.show()` changes it. Calling `show` on an open panel refreshes the
    // content, but doesn't raise the event a second time.
    const wasShown = this.isPopupShown();
    super.show();
    this.refreshSharePanel();
    if (!wasShown) this.api.raiseApiEvent('onSharePanelOpened');
  }

  override close(): void {
    super.close();
    this.host.tooltip.hideTooltipWithin(this.element);
  }

  override focus(): void {
    this.shareLink.focus();
  }

  /** Shows the video's address, and requests the list of sites to share it on. */
  private refreshSharePanel(): void {
    const { api } = this;
    const videoId = api.getVideoData()?.videoId ?? '';
    const listId = api.getPlaylistId();
    // When a checkbox is clicked, the browser changes `checked` before the listeners run, so this
    // is already the new choice. With the list 'PL1', a checked box gives 'PL1', and an unchecked
    // one gives null.
    const includedListId = this.includePlaylistCheckbox.checked ? listId : null;
    // Depends on `listId`, not on `includedListId`. Otherwise, unchecking the box would make the
    // panel look as if there were no playlist at all.
    setElementClass(this.element, 'zvp-share-panel-has-playlist', Boolean(listId));
    const link = getPlayerConfig(api).getVideoUrl(videoId, includedListId, null, true);
    this.update({ link, linkText: link });
    // Comes after `update`, so that the selection covers the new address.
    selectElementText(this.shareLink);
    this.requestServices(videoId, includedListId);
  }

  private requestServices(videoId: string, listId: string | null): void {
    const { baseZvUrl, authUser, pageId } = getPlayerConfig(this.api);
    this.showProgress('loading');
    // Replacing `request` is what makes earlier answers stale: the callbacks compare the request
    // that they belong to with this field. An earlier request isn't aborted, and its answer may
    // still arrive later.
    this.request = sendAjaxRequest(`${baseZvUrl || '/'}share_ajax`, {
      method: 'GET',
      withCredentials: true,
      queryParams: {
        action_get_share_info: 1,
        feature: 'player_embedded',
        video_id: videoId,
        authuser: authUser || undefined,
        pageid: pageId || undefined,
        list: listId || undefined,
      },
      onSuccess: (request, reply) => request === this.request && this.showServices(reply as ShareReply),
      onError: (request) => request === this.request && this.showProgress('fail'),
    });
  }

  /**
   * Without an argument, both classes are removed, which is the state for a finished answer with
   * buttons. The two classes are never set together.
   */
  private showProgress(state?: 'loading' | 'fail'): void {
    setElementClass(this.element, 'zvp-share-panel-loading', state === 'loading');
    setElementClass(this.element, 'zvp-share-panel-fail', state === 'fail');
  }

  private showServices({ links, more }: ShareReply): void {
    // The buttons of the previous answer go first. Otherwise they would count towards the limit
    // and show again beside the new ones.
    this.clearServiceButtons();
    for (const link of Array.isArray(links) ? (links as ServiceLink[]) : []) {
      // Counts buttons that were made, not entries that were read. An entry that `addService`
      // skips therefore doesn't take a place: with one unknown site followed by three known ones,
      // all three known ones appear.
      if (this.serviceButtons.length < MAXIMUM_SERVICES) this.addService(link);
    }
    if (isUsableUrl(more)) this.addMoreButton(more);
    this.updateValue('buttons', this.serviceButtons);
    // A button for more ways is enough to count as success, even if no site was usable.
    this.showProgress(this.serviceButtons.length ? undefined : 'fail');
  }

  private addService(service: ServiceLink): void {
    // An entry may be null, and each value may be missing or have an unexpected type. An entry
    // without a known icon or a usable address is skipped, while a missing name only leaves the
    // title empty.
    const { img, url, sname } = service ?? {};
    const icon = getShareServiceIcon(String(img));
    if (!icon || !isUsableUrl(url)) return;
    this.addButton(url, String(sname ?? ''), icon).listen('click', (event) => openServicePopup(url, event));
  }

  private addMoreButton(url: string): void {
    const icon = { tag: 'span', class: 'zvp-share-panel-service-button-more', children: [makeShareMoreIcon()] };
    const button = this.addButton(url, getLocalizedMessage('ZVP_MORE'), icon);
    button.listen('click', (event: LinkClick) => {
      // The event is raised only if `handleOutboundLinkClick` returns a truthy value for this
      // click.
      if (handleOutboundLinkClick(url, this.api, event)) this.api.raiseApiEvent('SHARE_CLICKED');
    });
  }

  private addButton(url: string, title: string, icon: UiTemplate): UiElement {
    const button = new UiElement({
      tag: 'a',
      classes: ['zvp-share-panel-service-button', 'zvp-button'],
      attributes: { href: '{{url}}', target: '_blank', rel: 'noopener', title: '{{title}}' },
      children: [icon],
    });
    button.update({ url, title });
    // Tied to the button's disposal, so the tooltip is detached whenever `clearServiceButtons`
    // drops the button.
    button.addDisposeCallback(this.host.tooltip.attachTooltip(button.element));
    this.serviceButtons.push(button);
    return button;
  }

  private clearServiceButtons(): void {
    // `splice(0)` empties the array and returns its former content in one step, so the field never
    // holds buttons that are already disposed of.
    for (const button of this.serviceButtons.splice(0)) button.dispose();
  }

  /** Closes the panel if the viewer has clicked outside its content. */
  private onPanelClick(event: MouseEvent): void {
    const target = getEventPathTarget(event) as Node | null;
    // The close button lies outside the inner content but has its own listener. Without the second
    // check, a click on it would close the panel twice.
    if (!this.innerContent.contains(target) && !this.closeButton.contains(target)) this.close();
  }

  protected override releaseResources(): void {
    // No request equals undefined, so an answer that arrives after disposal can't create new
    // buttons.
    this.request = undefined;
    this.clearServiceButtons();
    super.releaseResources();
  }
}

/** Returns false for an empty address, and for one that would run a script. */
function isUsableUrl(url: unknown): url is string {
  return typeof url === 'string' && url !== '' && isSafeUrl(url);
}

function openServicePopup(url: string, event: MouseEvent): void {
  // Other clicks, such as those with a modifier key, keep the browser's own handling of the link.
  if (!isPlainLeftClick(event)) return;
  event.preventDefault();
  const access = isServicePage(url) ? '' : ',noopener';
  // With `noopener`, `window.open` returns null even when the window opens, hence the `?.`.
  window.open(sanitizeUrl(url), 'Zuvio', `width=600,height=600${access}`)?.focus();
}
