import {
  isEdge,
  isEngineVersionAtLeast,
  isInternetExplorer,
  isIos,
  isMacintosh,
  isSafari,
  isWindowsPhone,
} from '../../base/page/user-agent';
import { isSameRect, type Size } from '../../base/values/geometry';
import type { VideoData } from '../../videodata/video-data';
import type { ApplicationContext, Rect } from '../app/application-context';
import { StateFlag } from '../state/player-state';
import type { PlayerRootElement } from './root-element';
import { type FittedPicture, fitVideoSize, snapAspectRatio } from './video-fitting';

const SPHERICAL_RATIO = 16 / 9;
const NOWHERE: Rect = { left: 0, top: 0, width: 0, height: 0 };

/** The place of the media element, and the factor by which its picture is stretched in width. */
interface Placement {
  rect: Rect;
  scale: number;
}

/** Puts the media element where its picture belongs in the player, or out of sight while there is nothing to show. */
export class VideoPlacement {
  /** The ratio to which the video wants to be stretched. NaN if it doesn't want this. */
  stretch = Number.NaN;
  /** Whether the video was visible after the last placement. */
  videoShown = false;
  /** The picture's place after the last placement. */
  contentRect = NOWHERE;
  private elementRect = NOWHERE;

  constructor(
    private readonly view: Pick<PlayerRootElement, 'crop' | 'keepsLastPicture' | 'videoElement'>,
    private readonly application: ApplicationContext,
  ) {}

  /** Forgets the last placement, so that the next one counts as a change. */
  reset(): void {
    this.elementRect = NOWHERE;
    this.contentRect = NOWHERE;
  }

  /** Returns the picture's width divided by its height, or NaN if this is unknown. */
  getVideoAspectRatio(): number {
    const { config, players } = this.application;
    const videoData = players.getVideoData();
    if (isSpherical(videoData)) return SPHERICAL_RATIO;

    const usesFormat = config.experiments.isEnabled('html5_aspect_from_adaptive_format');
    const format = usesFormat ? videoData.formatSet?.videoInfos[0]?.video : null;
    if (format) return snapAspectRatio(format.width, format.height);
    const element = this.view.videoElement as HTMLVideoElement | null;
    if (element) return snapAspectRatio(element.videoWidth, element.videoHeight);
    return usesFormat ? SPHERICAL_RATIO : Number.NaN;
  }

  computeVideoContentRect(size: Size, visibleOnly?: boolean): Rect {
    return centre(size, this.fit(size, this.getVideoAspectRatio(), visibleOnly));
  }

  isVideoVisible(): boolean {
    const { config, states } = this.application;
    const state = states.appState === 1 ? null : this.getPresentingState();
    if (!state) return false;
    const countsPagePause = !config.experiments.isEnabled('dompaused_video_visible_killswitch');
    const hidden = StateFlag.Ended | (countsPagePause ? StateFlag.PausedByPage : 0);
    return (this.view.keepsLastPicture || !state.hasStateFlag(hidden)) && !state.isNotStarted();
  }

  /** Places the media element. Returns whether the element or its picture has moved. */
  placeVideoElement(size: Size): boolean {
    const element = this.view.videoElement;
    if (!element) return false;
    const videoRatio = this.getVideoAspectRatio();
    const picture = this.fit(size, videoRatio);
    this.videoShown = this.isVideoVisible();
    const { rect, scale } = this.videoShown ? this.placeShown(size, picture, videoRatio) : placeHidden(size);
    if (isWindowsPhone()) element.style.display = this.videoShown ? '' : 'none';

    const hasMoved = !isSameRect(rect, this.elementRect);
    if (hasMoved) {
      this.elementRect = rect;
      this.applyRect(element, rect);
    }
    element.style.transform = scale === 1 ? '' : `scaleX(${scale})`;

    const contentRect = centre(size, picture);
    const hasNewContent = !isSameRect(contentRect, this.contentRect);
    this.contentRect = contentRect;
    return hasMoved || hasNewContent;
  }

  private fit(size: Size, videoRatio: number, visibleOnly?: boolean): FittedPicture {
    return fitVideoSize(size, videoRatio, { stretch: this.stretch, crop: this.view.crop }, visibleOnly);
  }

  private getPresentingState() {
    const { modules, players, states } = this.application;
    const remote = states.isRemotePlaybackLoaded() ? modules.slots.remote : null;
    return remote ? remote.presentingState : players.presentingPlayer?.states.state;
  }

  private placeShown(size: Size, picture: FittedPicture, videoRatio: number): Placement {
    const isOldIos = isIos() && !isEngineVersionAtLeast(601);
    const fillsPlayer =
      Number.isNaN(videoRatio) ||
      isEdge() ||
      (isSafari() && isMacintosh()) ||
      (!isOldIos && this.application.config.controlsMode === '3');
    if (fillsPlayer) return { rect: { left: 0, top: 0, ...size }, scale: 1 };

    // The element keeps the video's own ratio, because the browser would add black bars for any other. `scale` then
    // stretches it.
    const elementRatio = isOldIos ? picture.aspectRatio : videoRatio;
    const scale = picture.aspectRatio / elementRatio;
    const rect = centre(size, { width: picture.width / scale, height: picture.height });
    if (scale === 1 && isSafari()) growOverGap(rect, rect.width - size.height * elementRatio);
    return { rect, scale };
  }

  private applyRect({ style }: HTMLElement, { left, top, width, height }: Rect): void {
    // The page of the live TV client sets a size for the element itself. "important" overrides it.
    const priority = this.application.config.isLiveTvWebClient() ? 'important' : '';
    style.setProperty('width', `${width}px`, priority);
    style.setProperty('height', `${height}px`, priority);
    style.left = `${left}px`;
    style.top = `${top}px`;
  }
}

function isSpherical(videoData: VideoData): boolean {
  return videoData.hasEquirectangularStream() || videoData.hasEquirectangular3dStream() || videoData.hasMeshStream();
}

/** Returns a place above the player, where the element can't be seen or touched. */
function placeHidden(size: Size): Placement {
  let top = -size.height;
  if (isIos()) top *= window.devicePixelRatio;
  else if (isInternetExplorer()) top -= window.screen.height;
  return { rect: { left: 0, top, ...size }, scale: 1 };
}

/** Makes the picture a little larger, to close the thin gap that rounding leaves beside it. */
function growOverGap(rect: Rect, gap: number): void {
  if (gap <= 0) return;
  rect.width += gap;
  rect.height += gap;
}

function centre(outer: Size, { width, height }: Size): Rect {
  return { left: (outer.width - width) / 2, top: (outer.height - height) / 2, width, height };
}
