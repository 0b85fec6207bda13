import { setElementClass } from '../../base/dom/element-classes';
import { addUrlParams } from '../../base/net/query-strings';
import type { Size } from '../../base/values/geometry';
import type { PlayerModuleApi } from '../../player/api/module-api';
import type { UiTemplate } from '../../ui/ui-component';
import type { VideoData } from '../../videodata/video-data';
import { isLargeWidth, isSmallSize } from '../frame/root-classes';
import { type StripLayout, SuggestionStrip } from './suggestion-strip';

const MIN_PLAYER_SIDE = 150;
const MIN_TILE_WIDTH = 50;
/** Images narrower than this, in pixels, don't show the video's length. */
const MIN_WIDTH_WITH_DURATION = 100;
/** Pixels that must be free below the error's text, in addition to the height of the images. */
const RESERVED_HEIGHT = 100;
const PADDING = 24;

/** Suggests other videos below the text of an error. */
export class RelatedOnErrorOverlay extends SuggestionStrip {
  constructor(api: PlayerModuleApi) {
    super(api, 'zvp-related-on-error-overlay');
    const refresh = () => this.refreshRelatedSuggestions('ZVP_MORE_ON_ZUVIO');
    this.playerEvents.listen('videodatachange', refresh);
    refresh();
  }

  /** Fits the videos into the available height, or hides them if they don't fit. */
  layoutRelatedSuggestions(player: Size, availableHeight = Number.POSITIVE_INFINITY): void {
    const layout = computeRelatedLayout(player, this.suggestions.length, availableHeight);
    this.setComponentVisible(layout !== null);
    if (!layout) return;
    setElementClass(this.element, 'zvp-narrow-tiles', layout.tileWidth < MIN_WIDTH_WITH_DURATION);
    this.layoutStrip(layout);
  }

  protected override makeTileContent(): UiTemplate[] {
    return [
      {
        tag: 'div',
        class: 'zvp-suggestion-image',
        children: [{ tag: 'div', class: 'zvp-suggestion-duration', text: '{{duration}}' }],
      },
      { tag: 'div', class: 'zvp-suggestion-title', attributes: { title: '{{hover_title}}' }, text: '{{title}}' },
      { tag: 'div', class: 'zvp-suggestion-author', text: '{{details}}' },
    ];
  }

  protected override describeVideo({ shortViewCount, author }: VideoData): string {
    return shortViewCount || author;
  }

  protected override getLink(video: VideoData): string {
    return addUrlParams(super.getLink(video), { feature: 'player_embedded_brevlo' });
  }
}

/** Computes the size of the tiles with the suggested videos. Returns null if they don't fit. */
export function computeRelatedLayout(
  player: Size,
  count: number,
  availableHeight = Number.POSITIVE_INFINITY,
): StripLayout | null {
  const { width, height } = player;
  if (Math.min(width, height) <= MIN_PLAYER_SIDE || count === 0) return null;
  const isWide = isLargeWidth(width);
  const gap = isWide ? 16 : 8;
  const stripWidth = width - 2 * (PADDING + (isWide ? 28 : 8));
  const getTileWidth = (columns: number) => stripWidth / columns - gap;
  let tileWidth = getTileWidth(Math.min(3, Math.ceil(stripWidth / 150)));
  if (toImageHeight(tileWidth) + RESERVED_HEIGHT > availableHeight && tileWidth > MIN_TILE_WIDTH) {
    const widestTile = (16 / 9) * (availableHeight - RESERVED_HEIGHT) + gap;
    if (widestTile <= 0) return null;
    tileWidth = getTileWidth(Math.ceil(stripWidth / widestTile));
  }
  if (tileWidth < MIN_TILE_WIDTH) return null;

  const [textHeight, padding, buttonSize] = isSmallSize(player) ? [36, 12, 24] : [46, 16, 36];
  const imageHeight = toImageHeight(tileWidth);
  const buttonBottom = textHeight + padding + (imageHeight - buttonSize) / 2;
  return { stripWidth, tileWidth, imageHeight, gap, buttonBottom };
}

function toImageHeight(width: number): number {
  return Math.floor((width * 9) / 16);
}
