import { listenDomEvent } from '../../base/dom/dom-events';
import { addElementClasses } from '../../base/dom/element-classes';
import { Html5MediaElement } from '../../media/element/html5-element';
import type { MediaElement } from '../../media/element/media-element';
import { getViewOffset, ShiftedMediaElement } from '../../media/element/shifted-element';
import { getVideoTagPool } from '../../media/element/video-tag-pool';
import type { VideoPlayer } from '../video/video-player';
import type { ApplicationContext } from './application-context';

/** Creates the application's only media element, and gives it to the player that is to be shown. */
export class MediaElementOwner {
  mediaElement: MediaElement | null = null;
  /** The last element that was replaced while a picture-in-picture window showed it. */
  private lastInWindow: Element | null = null;

  constructor(private readonly application: ApplicationContext) {}

  createMainMediaElement(): void {
    const { config, players, rootView } = this.application;
    const tag = getVideoTagPool().getTag(true, !config.deviceHasDisplay);
    const element = new Html5MediaElement(tag);
    this.mediaElement = element;
    if (players.presentingPlayer) this.attachMediaElementToPlayer(players.presentingPlayer);
    if (!this.tryStep('setvolume', () => this.setUpVolume(element))) return;
    rootView.attachVideoElement(tag);
    this.markTag(tag);
    // Loads the empty element. If this happens during a tap, browsers let the element play later without another tap.
    this.tryStep('activate', () => element.setSource(null));
    this.movePictureInPicture(tag as HTMLVideoElement);
  }

  /** Shows the new element in the picture-in-picture window. Browsers would keep the last picture of the old one. */
  private movePictureInPicture(tag: HTMLVideoElement): void {
    const { lastInWindow } = this;
    if (!lastInWindow) return;
    const move = () => {
      if (document.pictureInPictureElement === lastInWindow) tag.requestPictureInPicture().catch(() => {});
    };
    tag.addEventListener('loadedmetadata', move, { once: true });
  }

  /**
   * Runs the step. If it throws, shows an error and returns false: on broken platforms even the simplest calls throw.
   */
  private tryStep(name: string, step: () => void): boolean {
    try {
      step();
      return true;
    } catch (error) {
      const message = String((error as Error | null)?.message).replace(/[;:,]/g, '_');
      const { recovery } = this.application.players.mainPlayer;
      recovery.setPlayerError('html5.missingapi', 'ZVP_ERROR_UNSUPPORTED_DEVICE', `${name}.1;emsg.${message}`);
      return false;
    }
  }

  private setUpVolume(element: MediaElement): void {
    const { config, volume } = this.application;
    if (!config.usesMediaVolume) {
      element.setVolume(volume.state.volume / 100);
      element.setMuted(volume.state.muted);
    }
    volume.followElementVolume(element);
    element.listen('ratechange', () => this.adoptSpeed(element));
  }

  /**
   * Takes over a speed that was set on the element itself, for example by the browser's controls. Ignores speeds that
   * the player doesn't offer.
   */
  private adoptSpeed(element: MediaElement): void {
    const { commands, players } = this.application;
    const rate = element.getPlaybackRate();
    const isOfVideo = players.presentingPlayer === players.mainPlayer;
    if (isOfVideo && commands.getAvailablePlaybackRates().includes(rate)) commands.applyPlaybackRate(rate, true);
  }

  private markTag(tag: HTMLMediaElement): void {
    const { config } = this.application;
    addElementClasses(tag, ['video-stream', 'html5-main-video']);
    if (config.fullscreenDisabled) tag.setAttribute('data-no-fullscreen', 'true');
    if (config.playsInline) {
      tag.setAttribute('webkit-playsinline', '');
      tag.setAttribute('playsinline', '');
    }
    if (config.playsOnElementClick) listenDomEvent(tag, 'click', () => this.mediaElement?.play());
  }

  attachMediaElementToPlayer(player: VideoPlayer): void {
    const element = this.mediaElement;
    if (!element) return;
    const { experiments } = this.application.config;
    const isView = experiments.isEnabled('html5_use_media_element_view');
    player.attachMediaElement(isView ? new ShiftedMediaElement(element, getViewOffset(experiments)) : element);
  }

  releaseMediaElement(): void {
    const { players, rootView, volume } = this.application;
    const element = this.mediaElement;
    if (!element) return;
    const tag = element.getElement();
    if (tag === document.pictureInPictureElement) this.lastInWindow = tag;
    volume.followElementVolume(null);
    players.presentingPlayer?.detachMediaElement();
    rootView.detachVideoElement();
    this.mediaElement = null;
    if (element.isHtml5()) getVideoTagPool().releaseTag(tag);
    element.dispose();
  }
}
