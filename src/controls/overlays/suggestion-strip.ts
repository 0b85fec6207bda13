import { setElementClass } from '../../base/dom/element-classes';
import { isLeftToRightText, isRightToLeftText } from '../../base/dom/text-direction';
import { disposeAll } from '../../base/events/disposable';
import { formatTime } from '../../base/page/message-table';
import { clamp } from '../../base/values/geometry';
import type { PlayerModuleApi } from '../../player/api/module-api';
import { getPlayerConfig } from '../../player/modules/player-facade';
import { getLocalizedMessage } from '../../player/view/messages';
import { setBackgroundImage } from '../../ui/background-image';
import { EasedValueAnimator } from '../../ui/eased-value-animator';
import { isFocusVisible } from '../../ui/focus-visibility';
import { makeChevronBackIcon, makeChevronForwardIcon } from '../../ui/icons';
import { type UiChild, UiElement, type UiTemplate } from '../../ui/ui-component';
import type { Playlist } from '../../videodata/playlist';
import { createPlaylistOrVideoData } from '../../videodata/suggestions';
import type { VideoData } from '../../videodata/video-data';
import { handleVideoLinkClick, type LinkClick } from '../link-clicks';
import { PlayerElement } from '../player-element';

const MAX_TILES = 16;
const SCROLL_MS = 1000;

/** Sizes of the row in pixels. The tiles lie side by side, each with the gap behind it. */
export interface StripLayout {
  stripWidth: number;
  tileWidth: number;
  imageHeight: number;
  gap: number;
  /** Distance from the overlay's lower edge to the scroll buttons. */
  buttonBottom: number;
}

/** A row of suggested videos that can be scrolled. Subclasses decide what a tile shows and how large it is. */
export abstract class SuggestionStrip extends PlayerElement {
  protected suggestions: (Playlist | VideoData)[] = [];
  private readonly strip = this.namedElements['zvp-suggestions'];
  private readonly tiles: SuggestionTile[] = [];
  private readonly animator = this.registerDisposable(new EasedValueAnimator((offset) => this.scrollTo(offset)));
  private layout: StripLayout = { stripWidth: 0, tileWidth: 0, imageHeight: 0, gap: 0, buttonBottom: 0 };
  /**
   * The scroll position: 0 at the start, negative towards the end. While a button scrolls the row, this is already the
   * position at the end of the movement.
   */
  private offset = 0;

  constructor(api: PlayerModuleApi, className: string, buttons: readonly UiChild[] = []) {
    super(api, {
      tag: 'div',
      class: className,
      children: [
        { tag: 'h2', class: 'zvp-related-title', text: '{{title}}' },
        { tag: 'div', class: 'zvp-suggestions' },
        makeScrollButton('zvp-previous', 'ZVP_PREVIOUS', makeChevronBackIcon()),
        makeScrollButton('zvp-next', 'ZVP_NEXT', makeChevronForwardIcon()),
        ...buttons,
      ],
    });
    const { 'zvp-previous': previous, 'zvp-next': next } = this.namedElements;
    this.listenOn(previous, 'click', () => this.scrollRelatedSuggestions(this.offset + this.layout.stripWidth));
    this.listenOn(next, 'click', () => this.scrollRelatedSuggestions(this.offset - this.layout.stripWidth));
    this.listenOn(this.strip, 'scroll', this.onScroll);
  }

  /**
   * Returns a tile's contents. Their texts may contain the placeholders "title", "hover_title", "details" and
   * "duration".
   */
  protected abstract makeTileContent(): UiTemplate[];

  /** Returns the text below the title. */
  protected abstract describeVideo(video: VideoData): string;

  protected getLink(video: VideoData): string {
    return video.getWatchUrl(getPlayerConfig(this.api));
  }

  /** Reads the service's suggestions for the current video. */
  protected refreshRelatedSuggestions(titleKey: string): void {
    const videoData = this.api.getVideoData();
    disposeAll(this.suggestions);
    this.suggestions = (videoData?.suggestions ?? [])
      .filter((record) => !('list' in record))
      .slice(0, MAX_TILES)
      .map(createPlaylistOrVideoData);
    const title = videoData?.isDni
      ? getLocalizedMessage('ZVP_MORE_FROM_CHANNEL', { DNI_RELATED_CHANNEL: videoData.author })
      : getLocalizedMessage(titleKey);
    this.update({ title });
    this.scrollToStart();
    this.fillRelatedSuggestions();
  }

  private fillRelatedSuggestions(): void {
    const config = getPlayerConfig(this.api);
    this.suggestions.forEach((suggestion, i) => {
      const tile = (this.tiles[i] ??= this.addTile(i));
      const video = getVideo(suggestion);
      tile.setComponentVisible(Boolean(video));
      if (video) {
        tile.showVideo(video, this.describeVideo(video), this.getLink(video), video.getThumbnailUrlByName(config));
      }
    });
    for (const tile of this.tiles.slice(this.suggestions.length)) tile.hide();
    this.updateRelatedScrollButtons();
    this.loadImages();
  }

  private addTile(index: number): SuggestionTile {
    const tile = this.registerDisposable(new SuggestionTile(index, this.makeTileContent()));
    tile.listen('click', (event: MouseEvent) => this.onTileClick(index, event));
    tile.listen('focus', () => isFocusVisible(tile.element) && this.revealTile(index));
    tile.attachTo(this.strip);
    return tile;
  }

  protected onTileClick(index: number, event: LinkClick): void {
    const suggestion = this.suggestions[index];
    const isExternal = getPlayerConfig(this.api).isEmbed && !this.api.getVideoData()?.isDni;
    if (!handleVideoLinkClick(event, this.api, isExternal, suggestion.sessionData)) return;
    const videoId = getVideo(suggestion)?.videoId;
    this.api.application.loading.openVideo(videoId, suggestion.sessionData, suggestion.getPlaylistId());
  }

  protected layoutStrip(layout: StripLayout): void {
    this.layout = layout;
    const { style } = this.element;
    style.setProperty('--zvp-tile-width', `${layout.tileWidth}px`);
    style.setProperty('--zvp-tile-height', `${layout.imageHeight}px`);
    style.setProperty('--zvp-tile-gap', `${layout.gap}px`);
    style.setProperty('--zvp-scroll-button-bottom', `${layout.buttonBottom}px`);
    this.scrollToStart();
    this.updateRelatedScrollButtons();
    this.loadImages();
  }

  private scrollToStart(): void {
    this.animator.stop();
    this.offset = 0;
    this.scrollTo(0);
  }

  /**
   * Scrolls to the right position again. Must be called when the row appears, because the browser restores an old
   * position then, even if the row has been scrolled while hidden.
   */
  protected restoreOffset(): void {
    if (!this.animator.isMoving()) this.scrollTo(this.offset);
  }

  private scrollTo(offset: number): void {
    this.strip.scrollLeft = -offset;
  }

  /** Scrolls until the whole tile is visible. Browsers don't scroll to a tile of which 32 pixels are visible. */
  private revealTile(index: number): void {
    const { stripWidth, tileWidth, gap } = this.layout;
    const left = index * (tileWidth + gap);
    this.animator.stop();
    this.scrollTo(clamp(this.offset, -left, stripWidth - tileWidth - left));
  }

  private scrollRelatedSuggestions(target: number): void {
    const from = this.offset;
    this.offset = Math.min(Math.max(target, this.getLowestOffset()), 0);
    this.animator.start(from, this.offset, SCROLL_MS);
    this.updateRelatedScrollButtons();
    this.loadImages();
  }

  private getLowestOffset(): number {
    const { stripWidth, tileWidth, gap } = this.layout;
    return stripWidth - this.suggestions.length * (tileWidth + gap);
  }

  private updateRelatedScrollButtons(): void {
    setElementClass(this.element, 'zvp-scroll-min', this.offset >= 0);
    // Browsers may stop scrolling before the gap behind the last tile. So the row counts as scrolled to its end one gap
    // earlier.
    setElementClass(this.element, 'zvp-scroll-max', this.offset <= this.getLowestOffset() + this.layout.gap);
  }

  /**
   * Called when the row scrolls. Updates the buttons if the viewer has scrolled by finger, or by moving the keyboard's
   * focus.
   */
  private onScroll(): void {
    if (this.animator.isMoving()) return;
    this.offset = -this.strip.scrollLeft;
    this.updateRelatedScrollButtons();
    this.loadImages();
  }

  /** Loads the images in the visible part of the row, and in the next part of the same width. */
  private loadImages(): void {
    const { stripWidth, tileWidth, gap } = this.layout;
    const end = 2 * stripWidth - this.offset;
    for (const tile of this.tiles.slice(0, Math.ceil(end / (tileWidth + gap)))) tile.loadImage();
  }

  protected override releaseResources(): void {
    disposeAll(this.suggestions);
    super.releaseResources();
  }
}

class SuggestionTile extends UiElement {
  private imageUrl: string | undefined;

  constructor(index: number, children: readonly UiTemplate[]) {
    super({
      tag: 'a',
      class: 'zvp-suggestion-link',
      attributes: {
        href: '{{link}}',
        target: '_blank',
        'aria-label': '{{aria_label}}',
        // Each tile appears a little later than the previous one.
        style: `transition-delay: ${index / 20}s`,
      },
      children,
    });
  }

  showVideo(video: VideoData, details: string, link: string, imageUrl: string | undefined): void {
    const { title, lengthSeconds } = video;
    setTextDirection(this.namedElements['zvp-suggestion-title'], title);
    setTextDirection(this.namedElements['zvp-suggestion-author'], details);
    this.update({
      title,
      hover_title: title,
      details,
      duration: lengthSeconds ? formatTime(lengthSeconds) : '',
      link,
      aria_label: video.ariaLabel || null,
    });
    this.imageUrl = imageUrl;
    setBackgroundImage(this.image, null);
  }

  loadImage(): void {
    if (!this.imageUrl) return;
    setBackgroundImage(this.image, this.imageUrl);
    this.imageUrl = undefined;
  }

  private get image(): HTMLElement {
    return this.namedElements['zvp-suggestion-image'];
  }
}

function makeScrollButton(className: string, messageKey: string, icon: UiTemplate): UiTemplate {
  return {
    tag: 'button',
    classes: ['zvp-button', className],
    attributes: { 'aria-label': getLocalizedMessage(messageKey) },
    children: [icon],
  };
}

/** Returns the suggested video. If a playlist is suggested, returns its current video. */
function getVideo(suggestion: Playlist | VideoData): VideoData | null {
  return 'getVideoDataAt' in suggestion ? suggestion.getVideoDataAt() : suggestion;
}

/** Sets the direction in which the text is written. A text without letters doesn't change it. */
function setTextDirection(element: HTMLElement, text: string): void {
  if (isRightToLeftText(text)) element.dir = 'rtl';
  else if (isLeftToRightText(text)) element.dir = 'ltr';
}
