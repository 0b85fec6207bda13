/*
 * Builds the screen with an error's text in one of two layouts: plain text over noise, or, for
 * embedded players in an experiment, text with an icon, suggested videos and a small link to the
 * site. `showError` fills in the text and shows the screen, and `resizeErrorScreen` adapts it to a
 * new player size. Both end in `layoutErrorScreen`, which measures the rendered text, so the text
 * must be in place before it runs. The noise is optional: once drawing it fails, the screen goes
 * on without it.
 */
import { DomListenerGroup } from '../../base/dom/dom-listener-group';
import { setElementClass } from '../../base/dom/element-classes';
import type { Size } from '../../base/values/geometry';
import type { PlayerModuleApi } from '../../player/api/module-api';
import { getPlayerConfig, getPlayerRootElement, toggleFullscreen } from '../../player/modules/player-facade';
import type { PlayerErrorInfo } from '../../player/state/playback-error';
import { getLocalizedMessage } from '../../player/view/messages';
import { makeErrorIcon, makeSmallLogoIcon } from '../../ui/icons';
import type { UiTemplate } from '../../ui/ui-component';
import type { PlayerConfig } from '../../videodata/player-config';
import { hasBarsOnError } from '../frame/modules-in-front';
import { handleVideoLinkClick } from '../link-clicks';
import { PlayerElement } from '../player-element';
import { buildLinkedText, describeError } from './error-texts';
import { RelatedOnErrorOverlay } from './related-videos';
import { TvStaticNoise } from './tv-static';

/** The service's number for its article about player errors. */
const HELP_ARTICLE_ID = 1_000_001;
/** Two heights count as equal if they differ by no more than this, in pixels: browsers may round them differently. */
const ROUNDING = 1;

/** Covers the player and says why the video doesn't play. In embedded players it can suggest other videos. */
export class ErrorScreen extends PlayerElement {
  private readonly config = getPlayerConfig(this.api);
  /**
   * Null in the plain layout. `tvStatic` is its counterpart and stays null in the layout with
   * suggestions.
   */
  private readonly related: RelatedOnErrorOverlay | null;
  private tvStatic: TvStaticNoise | null = null;
  /**
   * Holds the listeners for the current error's links, so that they can be removed together when
   * another error replaces the text.
   */
  private readonly linkListeners = this.registerDisposable(new DomListenerGroup(this));

  constructor(api: PlayerModuleApi) {
    // The field `config` isn't set until `super()` returns, but the template has to be chosen
    // before that.
    const config = getPlayerConfig(api);
    const relatedLayout = config.isEmbed && config.experiments.isEnabled('enable_brevlo_error_screen');
    super(api, relatedLayout ? makeRelatedTemplate(config) : plainTemplate);
    this.related = relatedLayout ? this.registerDisposable(new RelatedOnErrorOverlay(api)) : null;
    if (this.related) this.related.attachTo(this.element);
    else this.addTvStatic();
    this.resizeErrorScreen(this.getPlayerSize());
  }

  private getPlayerSize(): Size {
    return getPlayerRootElement(this.api).computePlayerSize();
  }

  /**
   * The order matters: the update creates the links that `offerHelpArticle` looks for, and `show`
   * measures the finished text. The subreason appears only in the layout with suggestions, because
   * the plain template has no place for it.
   */
  showError(error: PlayerErrorInfo): void {
    this.linkListeners.removeAllDomListeners();
    const { clientPlaybackNonce = '' } = this.api.getVideoData() ?? {};
    this.update({
      content: describeError(error, this.config, clientPlaybackNonce),
      subreason: buildLinkedText(error.subreason),
    });
    if (error.messageKey === 'ZVP_ERROR_GENERIC_WITHOUT_LINK' && this.config.isOnServiceSite) this.offerHelpArticle();
    this.show();
  }

  override show(): void {
    super.show();
    this.tryTvStatic((tvStatic) => tvStatic.show());
    // Measures only after the element is shown, because an element without a box has a scroll
    // height of 0.
    this.layoutErrorScreen(this.getPlayerSize());
  }

  override hide(): void {
    super.hide();
    this.tryTvStatic((tvStatic) => tvStatic.hide());
  }

  resizeErrorScreen(size: Size): void {
    this.tryTvStatic((tvStatic) => tvStatic.prepareStaticNoise(size.width, size.height));
    this.layoutErrorScreen(size);
  }

  /**
   * Divides the height between the text and the suggestions. For example, a height of 360 with 48
   * of padding and a text of 150 leaves 162 for the suggestions. If the text's box then gets only
   * 130, 20 are missing, and the second pass offers the suggestions 142.
   */
  private layoutErrorScreen(size: Size): void {
    const { api, element, related } = this;
    const content = this.namedElements['zvp-error-content'];
    setElementClass(element, 'zvp-controls-on-error', hasBarsOnError(api));
    // Removes the class from an earlier layout first. Otherwise the text would be measured in its
    // dense form, and a player that has grown could keep it.
    setElementClass(element, 'zvp-error-dense', false);
    if (related) {
      const { paddingTop, paddingBottom } = getComputedStyle(element);
      // The fallback applies to the whole sum: if either padding can't be parsed, the sum is NaN
      // and counts as 0.
      const barsHeight = Number.parseFloat(paddingTop) + Number.parseFloat(paddingBottom) || 0;
      const leftHeight = size.height - barsHeight - content.scrollHeight;
      related.layoutRelatedSuggestions(size, leftHeight);
      // If the text doesn't fit, makes the pictures smaller. If it still doesn't fit, makes the text smaller, too.
      const missingHeight = content.scrollHeight - content.clientHeight;
      if (missingHeight > ROUNDING) related.layoutRelatedSuggestions(size, leftHeight - missingHeight);
    }
    const isDense = content.scrollHeight - content.clientHeight > ROUNDING;
    setElementClass(element, 'zvp-error-dense', isDense);
    // An empty value removes the inline style and leaves the link's display to the style sheet.
    // The link is forced to show only if no suggestions are visible and the text isn't dense.
    if (related) this.namedElements['zvp-small-redirect'].style.display = related.visible || isDense ? '' : 'inline';
  }

  private addTvStatic(): void {
    try {
      this.tvStatic = this.registerDisposable(new TvStaticNoise());
      // Index 0 puts the noise before the text in the element.
      this.tvStatic.attachTo(this.element, 0);
    } catch {
      // The browser can't draw the noise behind the error's text. The text alone is enough.
    }
  }

  /**
   * Runs an action on the noise if there is any. The first action that throws disposes of the
   * noise and clears the field, so later calls do nothing.
   */
  private tryTvStatic(action: (tvStatic: TvStaticNoise) => void): void {
    if (!this.tvStatic) return;
    try {
      action(this.tvStatic);
    } catch {
      this.tvStatic.dispose();
      this.tvStatic = null;
    }
  }

  private offerHelpArticle(): void {
    for (const link of Array.from(this.element.querySelectorAll('a'))) {
      this.linkListeners.listen(link, 'click', this.openErrorHelpArticle);
    }
  }

  /**
   * Called for a click on the link to the help article. On the watch page, the page shows the article beside the
   * player. On other pages, the browser follows the link.
   */
  private openErrorHelpArticle(event: MouseEvent): void {
    const { api } = this;
    if (!handleVideoLinkClick(event, api, !this.config.isWatchPagePlayer())) return;
    api.application.events.raiseApiEvent('onFeedbackArticleRequest', {
      articleId: HELP_ARTICLE_ID,
      helpContext: 'player_error',
      productData: { as3: false, html5: true, player: true, cpn: api.getVideoData()?.clientPlaybackNonce },
    });
    // Leaves fullscreen, since the page that shows the article can't be seen behind a fullscreen
    // player.
    if (api.isFullscreen()) toggleFullscreen(api);
  }
}

/**
 * The constructor may use this constant although it stands below the class, because it runs only
 * after the module has been evaluated.
 */
const plainTemplate: UiTemplate = {
  tag: 'div',
  class: 'zvp-error',
  attributes: { role: 'alert' },
  children: [
    {
      tag: 'div',
      class: 'zvp-error-content',
      children: [{ tag: 'div', class: 'zvp-error-content-wrap', text: '{{content}}' }],
    },
  ],
};

/**
 * A function, because the link's address depends on the configuration. `layoutErrorScreen` finds
 * `zvp-error-content` and `zvp-small-redirect` by their class names, so these must match there.
 */
function makeRelatedTemplate(config: PlayerConfig): UiTemplate {
  return {
    tag: 'div',
    classes: ['zvp-error', 'zvp-related-on-error'],
    attributes: { role: 'alert' },
    children: [
      {
        tag: 'div',
        class: 'zvp-error-content',
        children: [
          { tag: 'div', class: 'zvp-error-icon-container', children: [makeErrorIcon()] },
          {
            tag: 'div',
            class: 'zvp-error-content-wrap',
            children: [
              { tag: 'div', class: 'zvp-error-content-wrap-reason', text: '{{content}}' },
              { tag: 'div', class: 'zvp-error-content-wrap-subreason', text: '{{subreason}}' },
            ],
          },
        ],
      },
      {
        tag: 'div',
        class: 'zvp-small-redirect',
        children: [
          {
            tag: 'a',
            class: 'zvp-small-redirect-link',
            attributes: {
              href: `${config.protocol}://${config.getSiteHost()}`,
              target: '_blank',
              'aria-label': getLocalizedMessage('ZVP_VISIT_ZUVIO'),
            },
            children: [makeSmallLogoIcon()],
          },
        ],
      },
    ],
  };
}
