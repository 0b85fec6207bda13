import { addElementClasses, setElementClass } from '../../base/dom/element-classes';
import type { TopicCallback } from '../../base/events/pub-sub';
import { setMessages } from '../../base/page/message-table';
import { isIos } from '../../base/page/user-agent';
import type { Size } from '../../base/values/geometry';
import { isMediaSourceManaged } from '../../media/mime-support';
import { UiElement, type UiTemplate } from '../../ui/ui-component';
import { parseAspectRatio } from '../../videodata/argument-parsers';
import type { PlayerLaunchConfig } from '../../videodata/launch-config';
import type { VideoData } from '../../videodata/video-data';
import type { ApplicationContext, Rect } from '../app/application-context';
import type { PlayerEvent, PlayerEventMap } from '../app/player-event-map';
import { Layer } from './layers';
import { defaultMessages } from './messages';
import { PlayerSize } from './player-size';
import { VideoPlacement } from './video-placement';

const CONTAINER_CLASS = 'html5-video-container';

function makeTemplate({ assets, attrs }: PlayerLaunchConfig): UiTemplate {
  return {
    tag: 'div',
    // These classes hide the controls until they have loaded.
    classes: ['html5-video-player', 'zvp-hide-controls', 'zvp-hide-info-bar'],
    attributes: { tabindex: '-1', id: attrs.id as string, 'data-version': assets.js },
    children: [{ tag: 'div', class: CONTAINER_CLASS, attributes: { 'data-layer': `${Layer.Picture}` } }],
  };
}

/**
 * The player's element in the page. Contains the media element and, in layers above it, everything else that is
 * visible. Listen to browser events through this object: on the element itself, the host API replaces
 * `addEventListener`.
 */
export class PlayerRootElement extends UiElement {
  videoElement: HTMLMediaElement | null = null;
  useFastSizing = this.application.config.useFastSizing;
  /** The size that the host page has set, in pixels. NaN if it has set none. */
  internalSize: Size = { width: Number.NaN, height: Number.NaN };
  crop = Number.NaN;
  nativeControlsSuppressed = false;
  /** Whether the browser's controls replace those of the player, which have failed to load. */
  usesBrowserControls = false;
  /**
   * Whether the last picture stays visible after the end, because the controls that would show something else haven't
   * loaded.
   */
  keepsLastPicture = false;

  // The host API replaces these two methods on the element, so the original ones are kept here.
  readonly addEventListener = this.element.addEventListener.bind(this.element);
  readonly removeEventListener = this.element.removeEventListener.bind(this.element);

  private readonly container = this.namedElements[CONTAINER_CLASS];
  private readonly playerSize = new PlayerSize(this, this.application);
  private readonly placement = new VideoPlacement(this, this.application);
  private readonly redirectFocus = () => this.focus();

  constructor(private readonly application: ApplicationContext) {
    super(makeTemplate(application.launchConfig));
    if (application.config.transparentBackground) this.addClasses('zvp-transparent');
    if (application.config.fillsWindow) this.fillWindow();
    setMessages(defaultMessages);
    this.watchPlayerEvents();
  }

  /** Makes the player fill its frame. Removes the scroll bars, because the frame's page shows nothing else. */
  private fillWindow(): void {
    this.addClasses('zvp-fills-window');
    document.documentElement.style.overflow = 'hidden';
  }

  /** Does nothing: only the browser may raise events on this element. */
  dispatchEvent(): boolean {
    return true;
  }

  addClasses(...names: string[]): void {
    addElementClasses(this.element, names);
  }

  /**
   * Inserts the element in front of all others of the same or a lower layer. Each child has its layer's number in
   * `data-layer`.
   */
  insertIntoPlayerLayer(element: Element, layer: Layer): void {
    const { children } = this.element;
    let left = 0;
    let right = children.length;
    while (left < right) {
      const middle = (left + right) >> 1;
      const childLayer = Number.parseInt(children[middle].getAttribute('data-layer') ?? '', 10);
      if (layer < childLayer) right = middle;
      else left = middle + 1;
    }
    this.element.insertBefore(element, children[left] ?? null);
    element.setAttribute('data-layer', String(layer));
  }

  attachVideoElement(element: HTMLMediaElement): void {
    this.videoElement = element;
    if (!element.parentNode) this.container.insertBefore(element, this.container.firstChild);
    this.placement.reset();
    this.placement.placeVideoElement(this.computePlayerSize());
    this.updateNativeControls();
  }

  detachVideoElement(): void {
    const element = this.videoElement;
    if (!element) return;
    element.removeEventListener('focus', this.redirectFocus);
    element.parentNode?.removeChild(element);
    this.videoElement = null;
  }

  computePlayerSize(): Size {
    return this.playerSize.computePlayerSize();
  }

  updatePlayerSize(): void {
    const size = this.computePlayerSize();
    if (!this.videoElement || !size.width || !size.height) return;
    const hasNewPlacement = this.placement.placeVideoElement(size);
    const { width, height } = this.placement.contentRect;
    const hasBars = width !== size.width || height !== size.height;
    const { config, events } = this.application;
    // If there are bars beside the picture, "resize" fires at every call, so that everything over the picture is laid
    // out again.
    if (hasNewPlacement || hasBars || config.isOnServiceSite) events.raiseInternalEvent('resize', { ...size });
  }

  getVideoAspectRatio(): number {
    return this.placement.getVideoAspectRatio();
  }

  computeVideoContentRect(visibleOnly?: boolean): Rect {
    return this.placement.computeVideoContentRect(this.computePlayerSize(), visibleOnly);
  }

  isVideoVisible(): boolean {
    return this.placement.isVideoVisible();
  }

  updateNativeControls(): void {
    const element = this.videoElement;
    if (!element) return;
    const { config, volume } = this.application;
    const usesBrowserControls = config.controlsMode === '3' || this.usesBrowserControls;
    const isWanted = usesBrowserControls && !this.nativeControlsSuppressed && !volume.mutedAutoplay;
    const hadFocus = element.controls && element === document.activeElement;
    element.controls = isWanted && this.isVideoVisible();
    element.tabIndex = element.controls ? 0 : -1;
    setElementClass(this.element, 'zvp-native-controls', element.controls);
    if (element.controls) element.removeEventListener('focus', this.redirectFocus);
    else if (!config.experiments.isEnabled('disable_focus_redirect')) {
      element.addEventListener('focus', this.redirectFocus);
    }
    // If a button of the browser's controls had the focus, the player takes the focus. Otherwise the page would get it.
    if (hadFocus && !element.controls) this.focus();
  }

  private watchPlayerEvents(): void {
    this.watch('initializingmode', () => this.placement.reset());
    this.watch('videoplayerreset', (player) => {
      if (player?.videoData) this.applyVideoDataToElement(player.videoData);
    });
    this.watch('videodatachange', (_kind, videoData) => this.applyVideoDataToElement(videoData));
    this.watch('presentingplayerstatechange', () => {
      this.updateNativeControls();
      if (this.isVideoVisible() !== this.placement.videoShown) this.updatePlayerSize();
    });
    this.watch('mutedautoplaychange', () => this.updateNativeControls());
  }

  private watch<E extends PlayerEvent>(event: E, callback: TopicCallback<PlayerEventMap[E]>): void {
    const { internalChannel } = this.application.events;
    const key = internalChannel.subscribe(event, callback);
    this.addDisposeCallback(() => internalChannel.unsubscribeByKey(key));
  }

  /** Updates everything in the view that depends on the video. */
  private applyVideoDataToElement(videoData: VideoData): void {
    if (this.videoElement) this.applyVideoAttributes(this.videoElement, videoData);
    // Clears the colour before it is set, because the browser ignores an invalid one, and would keep that of the last
    // video.
    this.container.style.backgroundColor = '';
    this.container.style.backgroundColor = videoData.getKeywordValue('zv:bgcolor') ?? '';
    this.placement.stretch = parseAspectRatio(videoData.getKeywordValue('zv:stretch') ?? '');
    this.crop = parseAspectRatio(videoData.getKeywordValue('zv:crop') ?? '', true);
    setElementClass(this.element, 'zvp-dni', videoData.isDni);
    this.updatePlayerSize();
  }

  private applyVideoAttributes(element: HTMLMediaElement, videoData: VideoData): void {
    const { config } = this.application;
    if (isIos()) setAttribute(element, 'title', videoData.title || null);
    // In browsers with a `ManagedMediaSource`, `Html5MediaElement` sets these attributes whenever the element gets a
    // source.
    if (!isMediaSourceManaged()) {
      if (isIos()) element.setAttribute('x-webkit-airplay', 'allow');
      if (!config.experiments.isEnabled('html5_no_360_remote_killswitch')) {
        setAttribute(element, 'disableremoteplayback', videoData.hasProjectedStream() ? '' : null);
      }
    }
    element.setAttribute('controlslist', 'nodownload');
    if (config.showsPosterOnElement && videoData.videoId) {
      setAttribute(element, 'poster', videoData.getThumbnailUrlByName(config, 'default.jpg') ?? null);
    }
  }

  protected override releaseResources(): void {
    this.detachVideoElement();
    super.releaseResources();
  }
}

function setAttribute(element: Element, name: string, value: string | null): void {
  if (value === null) element.removeAttribute(name);
  else element.setAttribute(name, value);
}
