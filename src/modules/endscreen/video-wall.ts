/*
 * Covers the player with a grid of suggested videos and passes the first of them to the up-next
 * overlay, which counts down to it. `create` reads the suggestions, lays out the tiles and starts
 * listening to the player, and `destroy` undoes this. `show` decides whether a countdown may run,
 * and `hide` pauses it. Changes of size, page or video end in `layoutTiles`, which reuses the
 * tiles and assigns the suggestions to them. A cancellation is remembered by playback, so it holds
 * when the same playback ends again but not for another one.
 */
import { hasElementClass, setElementClass } from '../../base/dom/element-classes';
import { disposeAll } from '../../base/events/disposable';
import { OneShotTimer } from '../../base/timing/timers';
import type { Size } from '../../base/values/geometry';
import { AutonavStates } from '../../base/values/player-numbers';
import type { PlayerModuleApi } from '../../player/api/module-api';
import {
  cancelAutoplay,
  getPlayerChrome,
  getPlayerConfig,
  getPlayerContentBounds,
  getPlayerRootElement,
  isAutonavAllowed,
  setVisualElementShown,
} from '../../player/modules/player-facade';
import { PlayerListeners } from '../../player/modules/player-listeners';
import { Layer } from '../../player/view/layers';
import { getLocalizedMessage } from '../../player/view/messages';
import { makeChevronBackIcon, makeChevronForwardIcon } from '../../ui/icons';
import { UiElement, type UiTemplate } from '../../ui/ui-component';
import { createPlaylistOrVideoData } from '../../videodata/suggestions';
import type { VideoData } from '../../videodata/video-data';
import { BaseEndscreen } from './base-endscreen';
import { preloadThumbnail, type Suggestion } from './suggestion-view';
import { UP_NEXT_THUMBNAIL, UpNextOverlay } from './up-next-overlay';
import { computeWallLayout } from './wall-layout';
import { VideoWallTile } from './wall-tile';

const SHOW_TILES_CLASS = 'zvp-show-tiles';

/** Width of the buttons that turn the wall's pages, one on either side. */
const PAGE_BUTTON_WIDTH = 32;
const BIG_PAGE_BUTTON_WIDTH = 48;

/** Height of the bars above and below the wall. The wall leaves this space free until the controls have loaded. */
const BARS_HEIGHT = 98;
const BIG_BARS_HEIGHT = 141;

/** Half the height of the play button that some browsers show in the middle of the picture. */
const BROWSER_BUTTON_ROOM = 40;

const VISIBILITY_BACKGROUND = 3;

function makePageButton(className: string, messageKey: string, icon: UiTemplate): UiElement {
  return new UiElement({
    tag: 'button',
    classes: ['zvp-button', className],
    attributes: { 'aria-label': getLocalizedMessage(messageKey) },
    children: [icon],
  });
}

/** Shows the videos that the service suggests. If automatic playback is on, the first of them starts by itself. */
export class VideoWallEndscreen extends BaseEndscreen {
  private readonly content = new UiElement({ tag: 'div', class: 'zvp-endscreen-content' });
  private readonly overlay = this.registerDisposable(new UpNextOverlay(this.api));
  private readonly showTilesTimer = this.registerDisposable(new OneShotTimer(() => this.showTiles(true)));
  /**
   * Exists from `create` to `destroy`, so the player's events reach the wall only in between.
   */
  private createdListeners: PlayerListeners | null = null;
  /**
   * The index of a tile is that of its place in the layout. The wall owns the tiles and disposes
   * them.
   */
  private tiles: VideoWallTile[] = [];
  /** Index of the suggestion on the first tile. */
  private pageOffset = 0;
  private suggestions: Suggestion[] = [];
  /** The video that the suggestions belong to. */
  private videoData: VideoData | null = null;
  /** Id of the playback during which the viewer has cancelled the next video. */
  private cancelledNonce = '';
  /** Whether the viewer has asked for automatic playback after cancelling the next video. */
  private isAutonavRequested = false;
  /**
   * The state last announced by `updateAutonavVisibility`.
   */
  private wasAutoplayShown = false;

  constructor(api: PlayerModuleApi) {
    super(api, 'videowall-endscreen');
    const previous = makePageButton('zvp-endscreen-previous', 'ZVP_PREVIOUS', makeChevronBackIcon());
    const next = makePageButton('zvp-endscreen-next', 'ZVP_NEXT', makeChevronForwardIcon());
    // Reads the number of tiles at the time of the click, so a page is as long as the wall then
    // shows.
    previous.listen('click', () => this.turnPage(-this.tiles.length));
    next.listen('click', () => this.turnPage(this.tiles.length));
    for (const part of [previous, this.content, next]) {
      this.registerDisposable(part);
      part.attachTo(this.element);
    }
    // The overlay isn't a child of the wall, because it also shows a second screen's countdown
    // while the wall is hidden.
    getPlayerRootElement(api).insertIntoPlayerLayer(this.overlay.element, Layer.Overlay);
    // `transitionend` bubbles, so the ends of the tiles' own transitions arrive here as well and
    // have to be left out.
    this.listen('transitionend', ({ target }: Event) => {
      if (this.created && target === this.element) this.layoutTiles();
    });
    this.hide();
  }

  override create(): void {
    super.create();
    this.readSuggestions();
    this.layoutTiles();
    // Comes after `layoutTiles`, because without a countdown the number of tiles decides how many
    // images are loaded.
    if (!this.visible) this.preloadThumbnails();
    const listeners = new PlayerListeners(this.api);
    this.createdListeners = listeners;
    listeners.listen('appresize', () => this.layoutTiles());
    listeners.listen('controlsready', () => this.layoutTiles());
    listeners.listen('controlsmissing', () => this.layoutTiles());
    listeners.listen('onVideoAreaChange', () => this.layoutTiles());
    listeners.listen('videodatachange', () => this.onVideoDataChange());
    listeners.listen('autonavchange', (state) => this.onAutonavChange(state));
    listeners.listen('autonavcancel', (byViewer) => this.onAutonavCancel(Boolean(byViewer)));
  }

  /**
   * Leaves `cancelledNonce` alone, so that a cancellation still holds if the wall is created again
   * for the same playback.
   */
  override destroy(): void {
    this.setEmpty(false);
    this.createdListeners?.dispose();
    this.createdListeners = null;
    disposeAll(this.tiles);
    this.tiles = [];
    disposeAll(this.suggestions);
    this.suggestions = [];
    // Stops the timer before the class is removed. A pending timer would set the class again.
    this.showTilesTimer.stop();
    this.showTiles(false);
    super.destroy();
  }

  private readSuggestions(): void {
    // The wall owns the objects it made from the video's suggestions, so it disposes them before
    // making new ones.
    disposeAll(this.suggestions);
    this.videoData = this.api.getVideoData();
    this.suggestions = (this.videoData?.suggestions ?? []).map(createPlaylistOrVideoData);
  }

  private onVideoDataChange(): void {
    // The event can also report changes within the same object. In that case the viewer stays on
    // the current page.
    if (this.api.getVideoData() === this.videoData) return;
    this.pageOffset = 0;
    this.readSuggestions();
    this.layoutTiles();
  }

  /**
   * Loads only the images that are seen first. During a countdown, that is the image of the next video. If there is no
   * countdown, the images on the tiles are seen first.
   */
  private preloadThumbnails(): void {
    const config = getPlayerConfig(this.api);
    if (this.isCountdownEligible()) {
      // `slice` returns an empty list if there are no suggestions, so this case needs no check.
      for (const suggestion of this.suggestions.slice(0, 1)) preloadThumbnail(suggestion, config, UP_NEXT_THUMBNAIL);
    } else {
      for (const suggestion of this.suggestions.slice(0, this.tiles.length)) preloadThumbnail(suggestion, config);
    }
  }

  // The next video

  override isAutonavEnabled(): boolean {
    // The paused state counts as enabled. The overlay then appears, but without a running
    // countdown.
    return this.videoData !== null && this.videoData.autonavState !== AutonavStates.Off;
  }

  private isCountdownEligible(): boolean {
    return isAutonavAllowed(this.api) && this.isAutonavEnabled() && !this.cancelledNonce;
  }

  override isAutoplayShown(): boolean {
    // A second screen's countdown counts even while the wall is hidden. One of the player's own
    // needs the visible wall.
    return this.overlay.isScreenCountingDown() || (this.visible && this.isCountdownEligible());
  }

  override isCountdownRunning(): boolean {
    return this.overlay.isCountdownRunning();
  }

  private updateAutonavVisibility(): void {
    const isShown = this.isAutoplayShown();
    if (isShown === this.wasAutoplayShown) return;
    // Stored before the event is raised, so that a listener that leads back here doesn't raise it
    // again.
    this.wasAutoplayShown = isShown;
    this.api.application.events.raiseInternalEvent('autonavvisibility');
  }

  override show(): void {
    super.show();
    // Removing the class first lets the tiles appear anew when the timer sets it again.
    this.showTiles(false);
    if (getPlayerConfig(this.api).isMobile) this.showTilesTimer.fireTimerNow();
    else this.showTilesTimer.start();

    // If the viewer cancelled during playback A, the wall stays without a countdown whenever A
    // ends. After playback B the ids differ, and the cancellation is lifted.
    const isOtherPlayback = this.cancelledNonce && this.cancelledNonce !== this.videoData?.clientPlaybackNonce;
    // Has to come before the eligibility check, which depends on the recorded cancellation.
    if (this.isAutonavRequested || isOtherPlayback) cancelAutoplay(this.api, false);
    const isEligible = this.isCountdownEligible();
    if (!isEligible) cancelAutoplay(this.api, true);
    // Lets the overlay update its visibility before its countdown starts.
    this.updateAutonavVisibility();
    if (isEligible) this.startAutoplay();
  }

  /**
   * In the background nobody sees a countdown, so with the experiment the next video starts at
   * once. The paused state is excluded from this.
   */
  private startAutoplay(): void {
    const { api, overlay } = this;
    const { experiments } = getPlayerConfig(api);
    const isInBackground = api.getVisibilityState() === VISIBILITY_BACKGROUND;
    const isOn = this.videoData?.autonavState === AutonavStates.On;
    if (isOn && isInBackground && experiments.isEnabled('fast_autonav_in_background')) overlay.autoplayNextVideo(true);
    else this.followAutonavState(this.videoData?.autonavState);
  }

  private followAutonavState(state?: number): void {
    if (state === AutonavStates.On) this.overlay.startAutoplayCountdown();
    else if (state === AutonavStates.Paused) this.overlay.pauseAutoplayCountdown();
  }

  override hide(): void {
    super.hide();
    // Comes before the visibility update, which would otherwise still find a second screen's
    // countdown running.
    this.overlay.pauseAutoplayCountdown();
    this.updateAutonavVisibility();
  }

  private onAutonavChange(state: number): void {
    // Turning autoplay on again doesn't clear `cancelledNonce`. The countdown therefore stays off
    // for now, and the next `show` lifts the cancellation because of this field.
    this.isAutonavRequested = state !== AutonavStates.Off;
    if (state === AutonavStates.Off) {
      this.cancelledNonce = this.videoData?.clientPlaybackNonce ?? '';
      this.overlay.stopAutoplayCountdown();
      if (this.visible) this.layoutTiles();
    } else if (this.isAutoplayShown()) {
      this.followAutonavState(state);
    }
  }

  private onAutonavCancel(byViewer: boolean): void {
    // Has to be read first: the layout below can hide the overlay, and a hidden element loses the
    // focus.
    const hadFocus = this.overlay.element.contains(document.activeElement);
    if (byViewer) {
      for (const { element } of this.tiles) setVisualElementShown(this.api, element, true);
      this.onAutonavChange(AutonavStates.Off);
    } else {
      this.cancelledNonce = '';
      this.isAutonavRequested = false;
    }
    this.layoutTiles();
    // Gives the focus a new place after the cancel button has gone, so that keyboard users can go
    // on in the wall. An empty wall has no tile to take it.
    if (hadFocus && byViewer) this.tiles[0]?.focus();
  }

  // The wall

  private showTiles(areShown: boolean): void {
    setElementClass(this.element, SHOW_TILES_CLASS, areShown);
  }

  private turnPage(step: number): void {
    // May become negative or exceed the number of suggestions. `layoutTiles` wraps it around.
    this.pageOffset += step;
    this.layoutTiles();
  }

  /**
   * For bounds of 640 × 360 outside fullscreen, the page buttons leave a width of 640 - 64 = 576.
   * The height is 360 with the player's chrome, 360 - 98 = 262 while its bars are still to come,
   * and 360 - 220 = 140 with the browser's controls.
   */
  private getArea(): Size {
    const { api } = this;
    const { width, height } = getPlayerContentBounds(api, true);
    const { element, usesBrowserControls } = getPlayerRootElement(api);
    const chrome = getPlayerChrome(api);
    const isBig = api.isFullscreen();
    const buttonWidth = isBig ? BIG_PAGE_BUTTON_WIDTH : PAGE_BUTTON_WIDTH;
    const hasFirstBar = !chrome && !hasElementClass(element, 'zvp-hide-controls');
    let room = 0;
    if (usesBrowserControls) room = height / 2 + BROWSER_BUTTON_ROOM;
    else if (hasFirstBar) room = isBig ? BIG_BARS_HEIGHT : BARS_HEIGHT;
    return {
      width: Math.max(width - (chrome || hasFirstBar || usesBrowserControls ? 2 * buttonWidth : 0), 0),
      height: Math.max(height - room, 0),
    };
  }

  private layoutTiles(): void {
    const count = this.suggestions.length;
    // The index calculation below divides by `count`, so an empty list must not get that far.
    if (!count) return;
    const area = this.getArea();
    const { width, height, tiles: places } = computeWallLayout(area, count);
    // Ends the wall above the browser's own controls if the player uses them.
    this.element.style.height = getPlayerRootElement(this.api).usesBrowserControls ? `${area.height}px` : '';
    const { style } = this.content.element;
    style.width = `${width}px`;
    style.height = `${height}px`;
    // Negative margins of half the size put the centre of the content where its corner would be.
    style.marginLeft = `${-width / 2}px`;
    style.marginTop = `${-height / 2}px`;

    // The overlay gets the first suggestion whatever page is shown, since turning pages doesn't
    // change what plays next.
    this.overlay.setUpNextSuggestion(this.suggestions[0]);
    setElementClass(this.element, 'zvp-endscreen-takeover', this.isCountdownEligible());
    this.updateAutonavVisibility();
    // With 6 places for 12 suggestions, the page buttons are needed. An empty wall gets none.
    setElementClass(this.element, 'zvp-endscreen-paginate', places.length > 0 && places.length < count);
    this.setEmpty(places.length === 0);

    // `splice` removes the surplus tiles from the list and returns them: going from 6 places to 4
    // disposes the last two.
    disposeAll(this.tiles.splice(places.length));
    places.forEach((place, i) => {
      const tile = (this.tiles[i] ??= this.addTile());
      tile.place(place);
      // The double remainder also handles negative offsets. With 12 suggestions and an offset of
      // -6, the first tile gets (-6 + 12) % 12 = 6. With 10 suggestions and an offset of 6, the
      // sixth tile gets 11 % 10 = 1, so the last page continues with the first suggestions.
      tile.showSuggestion(this.suggestions[(((i + this.pageOffset) % count) + count) % count]);
    });
  }

  /**
   * If the wall is empty, keeps the video's last frame visible, and the ads over it. Players without controls keep the
   * frame anyway.
   */
  private setEmpty(isEmpty: boolean): void {
    setElementClass(this.element, 'zvp-endscreen-empty', isEmpty);
    const rootView = getPlayerRootElement(this.api);
    if (this.visible) setElementClass(rootView.element, 'zvp-endscreen-shown', !isEmpty);
    // The size is updated only if the state changes. The new state is stored before the update, so
    // a layout that results from it ends here.
    if (!getPlayerChrome(this.api) || isEmpty === rootView.keepsLastPicture) return;
    rootView.keepsLastPicture = isEmpty;
    rootView.updatePlayerSize();
  }

  private addTile(): VideoWallTile {
    const tile = new VideoWallTile(this.api);
    tile.attachTo(this.content.element);
    return tile;
  }

  protected override releaseResources(): void {
    // Comes first, because it still uses the element and the timer, which belong to this object.
    this.destroy();
    super.releaseResources();
  }
}
