import { setElementClass } from '../../base/dom/element-classes';
import { nowMs } from '../../base/page/page-clock';
import type { Size } from '../../base/values/geometry';
import {
  getModuleManager,
  getPlayerConfig,
  getPlayerRootElement,
  getPresentingPlayerState,
} from '../../player/modules/player-facade';
import { type PlayerState, StateFlag } from '../../player/state/player-state';
import { getLocalizedMessage } from '../../player/view/messages';
import { FadeAnimation } from '../../ui/fade-animation';
import { passFocusOn } from '../../ui/focus-passing';
import { makeSmallCloseIcon } from '../../ui/icons';
import type { UiTemplate } from '../../ui/ui-component';
import type { VideoData } from '../../videodata/video-data';
import type { ControlsHost } from '../controls-host';
import type { LinkClick } from '../link-clicks';
import { ClickThrough } from './click-through';
import { type StripLayout, SuggestionStrip } from './suggestion-strip';

const FADE_MS = 100;
const GAP = 8;
/**
 * This many pixels below the middle of the picture stay free, because viewers who have paused there click there again.
 */
const FREE_BELOW_MIDDLE = 24;
/** The narrowest tile whose text can be read, as a share of the usual width. */
const SMALLEST_SHARE = 0.55;
/** In a player narrower than this, in pixels, there is no room for the buttons beside the row. */
const MINIMUM_WIDTH = 480;
/**
 * Clicks on tiles are ignored for this long: the tiles appear under the pointer of a viewer who only wanted to pause.
 */
const CLICK_GUARD_MS = 1000;

/** In these states, the video wasn't paused by the viewer: it has ended, hasn't started, or the page has paused it. */
const NO_PAUSE = StateFlag.Ended | StateFlag.Unstarted | StateFlag.PausedByPage;
const CHANGING = StateFlag.Buffering | StateFlag.Seeking | StateFlag.SeekPending;

/** Suggests other videos above the control bar of a paused embedded player. */
export class PauseOverlay extends SuggestionStrip {
  private readonly fade = this.registerDisposable(new FadeAnimation(this, FADE_MS));
  private readonly clickThrough = this.registerDisposable(new ClickThrough(this.element, this.host, CLICK_GUARD_MS));
  private collapsedByViewer = false;
  private isExpanded = false;
  /** Time at which the overlay appeared, in milliseconds, or 0 while it is hidden. */
  private showTime = 0;
  // True if the videos or the player's size have changed since the last pause. Both are only read when the viewer
  // pauses, because most playbacks never pause.
  private hasNewVideos = true;
  private hasNewSize = true;
  private hasRoom = false;

  constructor(private readonly host: ControlsHost) {
    super(host.api, 'zvp-pause-overlay', [
      {
        tag: 'button',
        classes: ['zvp-button', 'zvp-collapse'],
        attributes: { 'aria-label': getLocalizedMessage('ZVP_CLOSE') },
        children: [makeSmallCloseIcon()],
      },
      { tag: 'button', classes: ['zvp-button', 'zvp-expand'], text: getLocalizedMessage('ZVP_MORE_VIDEOS') },
    ]);
    const { 'zvp-collapse': collapse, 'zvp-expand': expand } = this.namedElements;
    this.listenOn(collapse, 'click', () => {
      this.setCollapsed(true);
      expand.focus();
    });
    this.listenOn(expand, 'click', () => {
      this.setCollapsed(false);
      collapse.focus();
    });

    this.playerEvents.listen('presentingplayerstatechange', ({ state }) => this.followState(state));
    this.playerEvents.listen('videodatachange', () => {
      this.hasNewVideos = true;
      if (this.visible) this.refreshPauseSuggestions();
    });
    this.playerEvents.listen('captionschanged', () => {
      if (!this.showTime || !this.isExpanded || !this.hasCaptions()) return;
      passFocusOn(this.element);
      this.setExpanded(false);
    });
    for (const event of ['appresize', 'fullscreentoggled'] as const) {
      this.playerEvents.listen(event, () => {
        this.hasNewSize = true;
        this.followState(getPresentingPlayerState(this.api));
      });
    }
    this.followState(getPresentingPlayerState(this.api));
  }

  private followState(state: PlayerState): void {
    if (state.hasStateFlag(CHANGING)) return;
    if (state.hasStateFlag(StateFlag.Paused) && !state.hasStateFlag(NO_PAUSE)) this.offerVideos();
    else this.withdrawVideos();
  }

  private offerVideos(): void {
    this.refreshPauseSuggestions();
    if (!this.suggestions.length) return;
    this.layoutPauseOverlay();
    if (!this.hasRoom) {
      this.withdrawVideos();
      return;
    }
    this.fade.show();
    // If the overlay was already shown, for example before a seek, the panel stays as it was: open or closed.
    this.setExpanded(this.showTime ? this.isExpanded : !this.collapsedByViewer && !this.hasCaptions());
    if (this.showTime) return;
    this.showTime = nowMs();
    this.clickThrough.begin();
  }

  /**
   * Returns whether captions are visible. The panel then starts closed, because many viewers pause to read the
   * captions.
   */
  private hasCaptions(): boolean {
    const { element } = getPlayerRootElement(this.api);
    // Also looks for visible captions, because some are shown although the viewer hasn't switched them on.
    return getModuleManager(this.api).captions.areOn() || element.querySelector('.caption-window') !== null;
  }

  private withdrawVideos(): void {
    this.showTime = 0;
    this.fade.hide();
  }

  override hide(): void {
    this.setRootClasses(false, false);
    super.hide();
  }

  private setCollapsed(collapsed: boolean): void {
    this.collapsedByViewer = collapsed;
    this.setExpanded(!collapsed);
  }

  private setExpanded(expanded: boolean): void {
    this.isExpanded = expanded;
    this.setRootClasses(expanded, !expanded);
    if (expanded) this.restoreOffset();
  }

  /** Sets the classes by which other overlays make room for the panel, or for the button that opens it. */
  private setRootClasses(isPanelShown: boolean, isButtonShown: boolean): void {
    const { element } = getPlayerRootElement(this.api);
    setElementClass(element, 'zvp-expand-pause-overlay', isPanelShown);
    setElementClass(element, 'zvp-collapse-pause-overlay', isButtonShown);
  }

  private refreshPauseSuggestions(): void {
    if (!this.hasNewVideos) return;
    this.hasNewVideos = false;
    this.refreshRelatedSuggestions('ZVP_MORE_VIDEOS');
  }

  private layoutPauseOverlay(): void {
    if (!this.hasNewSize) return;
    this.hasNewSize = false;
    const layout = computePauseLayout(getPlayerRootElement(this.api).computePlayerSize(), this.host.isBigMode());
    this.hasRoom = layout !== null;
    if (layout) this.layoutStrip(layout);
  }

  protected override onTileClick(index: number, event: LinkClick): void {
    const isGuarded = !getPlayerConfig(this.api).experiments.isEnabled('absorb_pause_overlay_click_killswitch');
    if (isGuarded && nowMs() - this.showTime < CLICK_GUARD_MS) {
      event.preventDefault();
      passFocusOn(this.element);
    } else {
      super.onTileClick(index, event);
    }
  }

  protected override makeTileContent(): UiTemplate[] {
    return [
      { tag: 'div', class: 'zvp-suggestion-image' },
      {
        tag: 'div',
        class: 'zvp-suggestion-overlay',
        children: [
          { tag: 'div', class: 'zvp-suggestion-title', text: '{{title}}' },
          { tag: 'div', class: 'zvp-suggestion-author', text: '{{details}}' },
          { tag: 'div', class: 'zvp-suggestion-duration', text: '{{duration}}' },
        ],
      },
    ];
  }

  protected override describeVideo({ author, shortViewCount }: VideoData): string {
    return shortViewCount ? `${author} • ${shortViewCount}` : author;
  }
}

/**
 * Computes the tiles' size. Returns null if the tiles would cover the middle of the picture. `isBig` says whether the
 * controls are large.
 */
export function computePauseLayout({ width, height }: Size, isBig: boolean): StripLayout | null {
  // `bottom` is the distance from the player's lower edge to the tiles, as in the style sheet.
  const [sides, usualWidth, bottom, padding] = isBig ? [112, 320, 126, 32] : [58, 192, 77, 16];
  const stripWidth = width - sides;
  const highestImage = height / 2 - FREE_BELOW_MIDDLE - bottom;
  const widestTile = Math.min(usualWidth, (highestImage * 16) / 9 + GAP);
  const tileWidth = stripWidth / Math.ceil(stripWidth / widestTile) - GAP;
  if ((!isBig && width < MINIMUM_WIDTH) || widestTile <= 0 || tileWidth < SMALLEST_SHARE * usualWidth) return null;
  const imageHeight = Math.floor((tileWidth * 9) / 16);
  return { stripWidth, tileWidth, imageHeight, gap: GAP, buttonBottom: imageHeight / 2 + padding };
}
