/*
 * Makes the tile for one suggestion: a link with image, texts and list labels that opens the video
 * in the player. The wall keeps its tiles across layouts, so `place` and `showSuggestion` can run
 * many times on the same tile. Clicks pass through the shared link handler, which decides whether
 * the player opens the video. Enter and Space skip that handler and go straight to
 * `playSuggestion`.
 */
import { getEventKeyCode } from '../../base/dom/normalized-event';
import { translateMessage } from '../../base/page/message-table';
import { isBrisaBrowser, isWebKitBrowser } from '../../base/page/user-agent';
import { KeyCode } from '../../controls/keyboard/key-codes';
import { handleVideoLinkClick } from '../../controls/link-clicks';
import type { PlayerModuleApi } from '../../player/api/module-api';
import { getPlayerConfig, logVisualElementClick } from '../../player/modules/player-facade';
import { UiElement, type UiTemplate } from '../../ui/ui-component';
import type { PlayerConfig } from '../../videodata/player-config';
import { getCurrentVideo, type Suggestion, updateSuggestionView } from './suggestion-view';
import type { TilePlace } from './wall-layout';

const CLASS = 'zvp-videowall-still';

function makeTemplate({ isMobile, isEmbed }: PlayerConfig): UiTemplate {
  const makeSpan = (name: string, ...children: (UiTemplate | string)[]): UiTemplate => ({
    tag: 'span',
    class: `${CLASS}-${name}`,
    children,
  });
  const makeText = (name: string, text: string): UiTemplate => ({
    ...makeSpan(name),
    attributes: { dir: 'auto' },
    text,
  });
  // A tile contains both kinds of label, whatever it shows. The regular one is filled with the
  // list's length, while a mix has a fixed text.
  const makeListLabel = (kind: string, icon: string, text: string, length: UiTemplate): UiTemplate => ({
    tag: 'span',
    classes: [`${CLASS}-listlabel-${kind}`, `${CLASS}-listlabel`],
    children: [makeSpan(icon), translateMessage(text), length],
  });
  // `will-change` lets the browser prepare a layer of its own for the fading text. The style is
  // set in these two browsers alone.
  const isFadedByLayer = isBrisaBrowser() || isWebKitBrowser();
  return {
    tag: 'a',
    classes: isMobile ? [CLASS, 'zvp-videowall-show-text'] : [CLASS],
    attributes: {
      href: '{{url}}',
      target: isEmbed ? '_blank' : '',
      'aria-label': '{{aria_label}}',
      'data-is-live': '{{is_live}}',
      'data-is-list': '{{is_list}}',
      'data-is-mix': '{{is_mix}}',
    },
    children: [
      { tag: 'div', class: `${CLASS}-image`, attributes: { style: '{{background}}' } },
      makeSpan(
        'info',
        makeSpan('info-bg', {
          ...makeSpan(
            'info-content',
            makeText('info-title', '{{title}}'),
            makeText('info-author', '{{author_and_views}}'),
            makeSpan('info-live', translateMessage('Live')),
            makeSpan('info-duration', '{{duration}}'),
          ),
          attributes: isFadedByLayer ? { style: 'will-change: opacity' } : {},
        }),
      ),
      makeListLabel(
        'regular',
        'listlabel-icon',
        'Playlist',
        makeSpan('listlabel-length', ' (', { tag: 'span', text: '{{playlist_length}}' }, ')'),
      ),
      makeListLabel('mix', 'listlabel-mix-icon', 'Mix', makeSpan('listlabel-length', ' (50+)')),
    ],
  };
}

/** A tile for a suggested video or list. */
export class VideoWallTile extends UiElement {
  /**
   * Null until the first `showSuggestion`. The handlers have to cope with that.
   */
  private suggestion: Suggestion | null = null;
  private readonly config = getPlayerConfig(this.api);

  constructor(private readonly api: PlayerModuleApi) {
    // The `config` field can't be used here, because fields are set only after `super` has
    // returned.
    super(makeTemplate(getPlayerConfig(api)));
    this.listen('click', this.onClick);
    this.listen('keydown', this.onKeyDown);
    if (this.config.interactionLoggingEnabled) api.application.visualElements.trackVisualElement(this.element, this);
  }

  showSuggestion(suggestion: Suggestion): void {
    // A resize lays out the wall again with the same suggestions, and then the texts and the image
    // needn't be touched.
    if (suggestion === this.suggestion) return;
    this.suggestion = suggestion;
    updateSuggestionView(this, suggestion, this.config);
    const trackingParams = suggestion.sessionData?.itct;
    // Uses the same condition as the constructor, so an element that isn't tracked doesn't get a
    // name.
    if (trackingParams && this.config.interactionLoggingEnabled) {
      this.api.application.visualElements.nameServerElement(this.element, String(trackingParams));
    }
  }

  place({ left, top, width, height, delay }: TilePlace): void {
    const { style } = this.element;
    style.left = `${left}px`;
    style.top = `${top}px`;
    style.width = `${width}px`;
    style.height = `${height}px`;
    // The delay grows with column and row: the tile in the third column and second row waits (2 +
    // 1) / 10 = 0.3 seconds.
    style.transitionDelay = `${delay}s`;
  }

  private onClick(event: MouseEvent): void {
    // Without video data the second condition holds, so an embedded player asks for a new window.
    const opensWindow = this.config.isEmbed && !this.api.getVideoData()?.isDni;
    const { sessionData } = this.suggestion ?? {};
    // The player opens the suggestion only if the handler returns true. Otherwise nothing more
    // happens here.
    if (handleVideoLinkClick(event, this.api, opensWindow, sessionData)) this.playSuggestion();
  }

  /**
   * Handles the key before the browser turns it into a click, which would open a new window from an embedded player.
   */
  private onKeyDown(event: KeyboardEvent): void {
    const keyCode = getEventKeyCode(event);
    if (event.defaultPrevented || (keyCode !== KeyCode.Enter && keyCode !== KeyCode.Space)) return;
    // Keeps Enter from also causing a click, which would run `onClick` for the same key press, and
    // keeps Space from scrolling the page.
    event.preventDefault();
    this.playSuggestion();
  }

  private playSuggestion(): void {
    const { api, suggestion } = this;
    if (!suggestion) return;
    // The click is logged before the video opens, while the tile still shows this suggestion.
    logVisualElementClick(api, this.element);
    // May be undefined if a list has no current video. The list's id is passed along as well.
    const videoId = getCurrentVideo(suggestion)?.videoId;
    api.application.loading.openVideo(videoId, suggestion.sessionData, suggestion.getPlaylistId());
  }
}
