/*
 * Keeps a title overlay in step with the loaded video. Player events lead to a refresh that reads
 * the video data anew and then fills in a channel, fills in a channel with further texts, or
 * clears both. Values reach the page through the template's placeholders, while classes on the
 * player's root element switch the logo and the subtitle. The logo is a UI element of its own
 * inside the template, so its link and name are set apart from those of the bar. Whether the title
 * can be followed is decided at each refresh and read again when it is clicked.
 */
import { setElementClass } from '../../../base/dom/element-classes';
import { isPlainLeftClick } from '../../../base/dom/normalized-event';
import { PlayerTypes } from '../../../base/values/player-numbers';
import type { PlayerModuleApi } from '../../../player/api/module-api';
import {
  getPlayerConfig,
  getPlayerRootElement,
  logVisualElementClick,
  registerVisualElement,
  setVisualElementShown,
} from '../../../player/modules/player-facade';
import { setBackgroundImage } from '../../../ui/background-image';
import { UiElement, type UiTemplate } from '../../../ui/ui-component';
import type { VideoData } from '../../../videodata/video-data';
import { handleOutboundLinkClick, type LinkClick } from '../../link-clicks';
import { PlayerElement } from '../../player-element';
import { type ChannelButtons, setUpSubscribeLayout } from './subscribe-layouts';

const TITLE_BAR_TYPE = 23851;
const CHANNEL_LOGO_TYPE = 36925;

/** Shows the video's title and, in the new info bar, its channel with a subscribe button. */
export class TitleBar extends PlayerElement {
  /**
   * Field initializers run after `super` returns, so `this.api` is already set here.
   */
  private readonly config = getPlayerConfig(this.api);
  /**
   * The player's root, not this bar's own element. The classes set on it lie outside the bar's
   * template.
   */
  private readonly root = getPlayerRootElement(this.api).element;
  private readonly logo: UiElement;
  /**
   * Null if no subscribe layout was set up, hence the optional calls to `followVideo`.
   */
  private readonly channelButtons: ChannelButtons | null;
  private hasVideoLink = false;

  constructor(api: PlayerModuleApi) {
    // Built before `super` because the template contains it. `this` can't be used yet, so it is
    // held in a local variable first.
    const logo = new UiElement({
      tag: 'a',
      class: 'zvp-title-channel-logo',
      attributes: { href: '{{channelLink}}', target: '_blank', 'aria-label': '{{channelName}}' },
    });
    super(api, makeTemplate(logo));
    this.logo = this.registerDisposable(logo);
    registerVisualElement(api, this.element, this, TITLE_BAR_TYPE);
    registerVisualElement(api, logo.element, logo, CHANNEL_LOGO_TYPE);
    logo.listen('click', () => logVisualElementClick(api, logo.element));
    this.listenOn(this.namedElements['zvp-title-link'], 'click', this.handleTitleLinkClick);
    // Comes after `super`, as the layout is given the finished bar.
    const layout = setUpSubscribeLayout(this);
    this.channelButtons = layout && this.registerDisposable(layout);
    for (const event of ['videodatachange', 'videoplayerreset'] as const) {
      this.playerEvents.listen(event, () => this.refreshTitleBar());
    }
    // The video may have been loaded before the listeners were added, so the first state is read
    // directly.
    this.refreshTitleBar();
  }

  /**
   * The title and its link are set in every case. The branches below decide only about the
   * channel, the further texts and the subscribe buttons.
   */
  refreshTitleBar(): void {
    const { api, config } = this;
    const videoData = api.getVideoData();
    this.hasVideoLink = Boolean(videoData?.videoId) && !config.hidesServiceLinks;
    this.update({ title: videoData?.title, url: this.hasVideoLink ? api.getVideoUrl(true) : null });

    // Needs an id, a channel path and a picture. If one of them is missing or empty, no channel is
    // shown.
    const hasChannel = videoData?.videoId && videoData.channelPath && videoData.profilePicture;
    if (api.getPresentingPlayerType() === PlayerTypes.Ad) {
      // Must come before `showChannel`, which it would otherwise undo. It removes the subtitle and
      // expanded texts of the video before, and detaches the subscribe buttons, which stay
      // detached during an ad.
      this.clearTitleBar();
      if (hasChannel && videoData.isListed && videoData.author) this.showChannel(videoData, true);
    } else if (hasChannel && config.useNewInfoBar) {
      // The experiment decides only about the logo. The channel's name and link are filled in
      // either way.
      this.showChannel(videoData, config.experiments.isEnabled('embed_info_bar_show_avatar'));
      this.showTexts(videoData);
      this.channelButtons?.followVideo(videoData);
    } else {
      this.clearTitleBar();
    }
  }

  /**
   * The name goes to both the logo, as its label, and the bar, as visible text, because each has
   * its own template values.
   */
  private showChannel({ author, channelPath, profilePicture }: VideoData, hasLogo: boolean): void {
    this.setChannelLogoShown(hasLogo, channelPath, profilePicture);
    this.logo.updateValue('channelName', author);
    this.update({ channelName: author, channelLink: this.getChannelUrl(channelPath) });
  }

  private showTexts({ subtitle, expandedTitle, expandedSubtitle, channelPath }: VideoData): void {
    this.update({ subtitle, expandedTitle, expandedSubtitle, expandedLink: this.getChannelUrl(channelPath) });
    setElementClass(this.root, 'zvp-title-show-subtitle', subtitle !== '');
  }

  /**
   * Leaves `title` and `url` alone, since `refreshTitleBar` has set them just before.
   */
  clearTitleBar(): void {
    this.setChannelLogoShown(false);
    this.update({ channelName: '', channelLink: null, subtitle: '', expandedTitle: '', expandedSubtitle: '' });
    setElementClass(this.root, 'zvp-title-show-subtitle', false);
    this.channelButtons?.followVideo(null);
  }

  /**
   * When hiding, the logo keeps its last link and picture. Only the class on the root and the
   * logged visibility change, so a caller can leave out the other arguments.
   */
  setChannelLogoShown(shown: boolean, channelPath = '', picture = ''): void {
    if (shown) {
      this.logo.updateValue('channelLink', this.getChannelUrl(channelPath));
      setBackgroundImage(this.logo.element, picture);
    }
    setElementClass(this.root, 'zvp-title-enable-channel-logo', shown);
    setVisualElementShown(this.api, this.logo.element, shown);
  }

  /**
   * Returns the channel's address, or null unless `path` really is a path: any other text could lead to another host.
   */
  private getChannelUrl(path: string): string | null {
    const { protocol } = this.config;
    // One slash must come first, and no second one may follow: '/c/news' is appended to the host,
    // while '//c/news', 'c/news' and '' give null.
    return /^\/(?!\/)/.test(path) ? `${protocol}://${this.config.getCanonicalHost()}${path}` : null;
  }

  /**
   * Called for a click on the title. Opens the video's page on the service at the current position. If the viewer opens
   * it in a new tab or window, it starts at the beginning.
   */
  private handleTitleLinkClick(event: LinkClick): void {
    // The listener stays attached for the bar's whole life, so a click without a link is ignored
    // here, before it is logged.
    if (!this.hasVideoLink) return;
    logVisualElementClick(this.api, this.element);
    // The address is made at the time of the click because the position changes during playback. A
    // plain left click passes false first, which keeps the position. Other clicks pass true, as
    // `refreshTitleBar` does for the link's `href`.
    handleOutboundLinkClick(this.api.getVideoUrl(!isPlainLeftClick(event), false, true), this.api, event);
  }
}

/**
 * Class names are also lookup keys: the constructor finds the title link as 'zvp-title-link'. The
 * `channelLink` and `channelName` used here belong to the bar, and the logo fills placeholders of
 * the same names by itself.
 */
function makeTemplate(logo: UiElement): UiTemplate {
  return {
    tag: 'div',
    class: 'zvp-title',
    children: [
      {
        tag: 'div',
        class: 'zvp-title-channel',
        children: [
          logo,
          {
            tag: 'div',
            class: 'zvp-title-expanded',
            children: [
              {
                tag: 'div',
                class: 'zvp-title-expanded-heading',
                children: [
                  {
                    tag: 'h2',
                    class: 'zvp-title-expanded-title',
                    children: [
                      {
                        tag: 'a',
                        attributes: { href: '{{expandedLink}}', target: '_blank', dir: 'auto' },
                        text: '{{expandedTitle}}',
                      },
                    ],
                  },
                  { tag: 'h3', class: 'zvp-title-expanded-subtitle', text: '{{expandedSubtitle}}' },
                ],
              },
            ],
          },
        ],
      },
      {
        tag: 'div',
        class: 'zvp-title-text',
        children: [
          {
            tag: 'a',
            classes: ['zvp-title-link', 'zv-uix-sessionlink'],
            attributes: { target: '_blank', href: '{{url}}', 'data-sessionlink': 'feature=player-title', dir: 'auto' },
            text: '{{title}}',
          },
          {
            tag: 'div',
            class: 'zvp-title-subtext',
            children: [
              {
                tag: 'a',
                class: 'zvp-title-channel-name',
                attributes: { href: '{{channelLink}}', target: '_blank', dir: 'auto' },
                text: '{{channelName}}',
              },
              { tag: 'span', class: 'zvp-title-inline-subscribe', text: '{{inlineSubscribe}}' },
              { tag: 'span', class: 'zvp-title-inline-notify', text: '{{inlineNotify}}' },
              { tag: 'span', class: 'zvp-title-subtitle', attributes: { dir: 'auto' }, text: '{{subtitle}}' },
            ],
          },
        ],
      },
      {
        tag: 'div',
        class: 'zvp-title-top-right-subscribe',
        children: [
          { tag: 'span', text: '{{topRightSubscribe}}' },
          { tag: 'span', text: '{{topRightNotify}}' },
        ],
      },
    ],
  };
}
