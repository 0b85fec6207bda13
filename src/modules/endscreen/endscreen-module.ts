import { setElementClass } from '../../base/dom/element-classes';
import { disposeAll } from '../../base/events/disposable';
import { whenStyled } from '../../controls/style-sheet-wait';
import type { PlayerModuleApi } from '../../player/api/module-api';
import { AFTER_MEDIA_END, CueRange } from '../../player/cues/cue-range';
import { FirstPictureWait, PICTURE_PATIENCE } from '../../player/modules/first-picture';
import type { EndscreenModule as EndscreenModuleApi } from '../../player/modules/module-types';
import {
  addPlayerCueRanges,
  getModuleManager,
  getPlayerChrome,
  getPlayerConfig,
  getPlayerRootElement,
  removeCueRangeNamespace,
} from '../../player/modules/player-facade';
import { PlayerListeners } from '../../player/modules/player-listeners';
import { PlayerModule } from '../../player/modules/player-module';
import { Layer } from '../../player/view/layers';
import type { PlayerConfig } from '../../videodata/player-config';
import { BaseEndscreen } from './base-endscreen';
import { SubscribeCardEndscreen } from './subscribe-card';
import { VideoWallEndscreen } from './video-wall';

const NAMESPACE = 'endscreen';
const PRELOAD_SECONDS = 10;
const LOAD_PRIORITY = 6;

/** Builds the end screen shortly before the video ends, and shows it while the video is at its end. */
export class EndscreenModule extends PlayerModule implements EndscreenModuleApi {
  private readonly config = getPlayerConfig(this.api);
  private readonly endscreen = this.registerDisposable(this.makeEndscreen());
  private ranges: CueRange[] = [];
  private pictureWait: FirstPictureWait | undefined;
  private isStyled = false;

  constructor(api: PlayerModuleApi) {
    super(api);
    getPlayerRootElement(api).insertIntoPlayerLayer(this.endscreen.element, Layer.Overlay);
    const playerEvents = this.registerDisposable(new PlayerListeners(api));
    playerEvents.listen('videodatachange', () => this.awaitVideoEnd());
    for (const event of ['controlsready', 'controlsmissing'] as const) {
      playerEvents.listen(event, () => this.tryAgain());
    }
    playerEvents.listen('crn_endscreen', (range) => this.onRangeEntered(range));
    playerEvents.listen('crx_endscreen', ({ id }) => {
      if (id === 'load' && this.loaded) this.unload();
    });
    whenStyled(this, () => {
      this.isStyled = true;
      this.tryAgain();
    });
  }

  private makeEndscreen(): BaseEndscreen {
    if (usesVideoWall(this.config)) return new VideoWallEndscreen(this.api);
    return this.config.isProfilePage() ? new SubscribeCardEndscreen(this.api) : new BaseEndscreen(this.api);
  }

  /**
   * Shows the end screen if it was waiting for the controls or the style sheet. Called when either has loaded or
   * failed.
   */
  private tryAgain(): void {
    if (!this.loaded && this.ranges.length) this.awaitVideoEnd();
  }

  /**
   * Waits for the end of the video. If the video has ended already, the end screen shows at once. So call this only
   * after the player knows this module.
   */
  awaitVideoEnd(): void {
    this.pictureWait?.dispose();
    this.removeRanges();
    const preloadTime = ((this.api.getVideoData()?.lengthSeconds ?? 0) - PRELOAD_SECONDS) * 1000;
    this.ranges = [
      new CueRange(Math.max(preloadTime, 0), AFTER_MEDIA_END, { id: 'preload', namespace: NAMESPACE }),
      new CueRange(AFTER_MEDIA_END, AFTER_MEDIA_END, { id: 'load', namespace: NAMESPACE, priority: LOAD_PRIORITY }),
    ];
    addPlayerCueRanges(this.api, this.ranges);
  }

  private removeRanges(): void {
    removeCueRangeNamespace(this.api, NAMESPACE);
    disposeAll(this.ranges);
  }

  private onRangeEntered({ id }: CueRange): void {
    if (!this.willHandleVideoEnd()) return;
    if (id === 'load') {
      // The end screen fills the space between the bars of the controls, so it waits for them. Some players have no
      // controls.
      const areBarsKnown = getPlayerChrome(this.api) || !getModuleManager(this.api).areControlsExpected;
      if (this.isStyled && areBarsKnown) this.load();
    }
    // Prepares the end screen in the last seconds. If the viewer has jumped there, waits until the video shows a frame.
    else
      this.pictureWait = this.registerDisposable(new FirstPictureWait(this.api, () => this.create(), PICTURE_PATIENCE));
  }

  private create(): void {
    if (!this.endscreen.created) this.endscreen.create();
  }

  /**
   * Whether the end screen will show when the video ends. It won't if a list moves to its next video by itself, or if
   * there is nothing to show.
   */
  willHandleVideoEnd(): boolean {
    const hasContent = Boolean(this.api.getVideoData()?.suggestions?.length) || !usesVideoWall(this.config);
    return hasContent && !this.api.application.playlists.hasNextVideo();
  }

  override load(): void {
    this.create();
    super.load();
    this.endscreen.show();
    this.markShown(true);
    this.api.application.events.raiseInternalEvent('endscreenshown');
  }

  override unload(): void {
    super.unload();
    this.markShown(false);
    this.endscreen.hide();
    this.endscreen.destroy();
  }

  /** Sets the class by which the style sheet hides ads over the video. They stay if the end screen is empty. */
  private markShown(isShown: boolean): void {
    const isEmpty = this.endscreen.element.matches('.base-endscreen, .zvp-endscreen-empty');
    setElementClass(getPlayerRootElement(this.api).element, 'zvp-endscreen-shown', isShown && !isEmpty);
  }

  isAutoplayShowing(): boolean {
    return this.endscreen.isAutoplayShown();
  }

  isCountdownRunning(): boolean {
    return this.isAutoplayShowing() && this.endscreen.isCountdownRunning();
  }

  protected override releaseResources(): void {
    this.removeRanges();
    super.releaseResources();
  }
}

function usesVideoWall(config: PlayerConfig): boolean {
  return config.showRelatedVideos && !config.isProfilePage();
}
