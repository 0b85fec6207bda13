import { subscribeOnceToTimingSent, unsubscribePubSub2 } from '../../base/events/typed-topics';
import { hasTimingTick, tickVideoToAd } from '../../base/logging/latency-timing';
import { nowMs } from '../../base/page/page-clock';
import type { MediaElement } from '../../media/element/media-element';
import type { ApplicationContext } from './application-context';

/** Fraction of the embedded players that log when a video starts by itself. */
const AUTOPLAY_SAMPLE = 0.01;
/** Seconds of buffered media at which the latency tick "l2s" is recorded. */
const ENOUGH_BUFFERED = 2;

/** Records latency ticks while a playback starts, and replaces the media element if its picture stays hidden. */
export class StartUpSignals {
  /** Whether the viewer has pressed the play button. */
  startedByViewer = false;
  private isFirstPlayback = true;
  /** Id of the subscription to the page's latency report, or 0. */
  private timingSubscription = 0;

  private readonly elementHandlers: Readonly<Record<string, (element: MediaElement) => void>> = {
    loadedmetadata: () => {
      this.tickStart('fvb');
      this.application.layoutTimer.start();
    },
    loadstart: () => this.tickStart('gv'),
    progress: (element) => this.checkBuffer(element),
    timeupdate: (element) => this.checkBuffer(element),
    playing: (element) => {
      if (this.isPictureHidden(element)) this.onPictureHidden();
    },
  };

  constructor(private readonly application: ApplicationContext) {}

  onMediaElementEvent({ type }: { readonly type: string }): void {
    const { mediaElement } = this.application.elements;
    if (mediaElement) this.elementHandlers[type]?.(mediaElement);
  }

  private tickStart(name: string): void {
    if (!hasTimingTick(name)) this.application.csiTimer.tick(name);
    tickVideoToAd(name);
  }

  private checkBuffer(element: MediaElement): void {
    if (!hasTimingTick('l2s') && element.getLastBufferedEnd() >= ENOUGH_BUFFERED) this.application.csiTimer.tick('l2s');
  }

  // The start of playback

  onPlaybackStarted(): void {
    const { csiTimer, players } = this.application;
    this.timingSubscription ||= subscribeOnceToTimingSent(({ aftTime }) => this.recordAboveFoldTime(aftTime));
    csiTimer.startPlayerCsiTiming(players.getVideoData(), this.computePlaybackStartTime());
    if (this.isFirstPlayback) this.logAutoplaySample();
    this.isFirstPlayback = false;
  }

  /** Stops waiting for the latency report of the current playback. */
  cancelTimingSubscription(): void {
    unsubscribePubSub2(this.timingSubscription);
    this.timingSubscription = 0;
  }

  private recordAboveFoldTime(time: number): void {
    this.timingSubscription = 0;
    if (time > 0) this.application.players.mainPlayer.statsReporter?.qoe.recordAboveFoldTime(time);
  }

  /**
   * Returns when playback began, in milliseconds. The player may notice this late, so the time that has been played is
   * subtracted.
   */
  private computePlaybackStartTime(): number {
    const { players } = this.application;
    const playedSeconds = players.getCurrentTime() - players.getVideoData().startSeconds;
    return nowMs() - Math.max(1000 * playedSeconds, 0);
  }

  private logAutoplaySample(): void {
    const { commands, config, hostApi, players } = this.application;
    const isSampled =
      config.isEmbed &&
      players.getMainVideoData().getPageType(config) === 'embedded' &&
      commands.isAutoplayRequested() &&
      Math.random() < AUTOPLAY_SAMPLE;
    if (isSampled) hostApi.logToGel('autoplayTriggered', { intentional: this.startedByViewer });
  }

  // The hidden picture

  private isPictureHidden(element: MediaElement): boolean {
    const { config, modules, players, rootView } = this.application;
    const isHiddenOnPurpose =
      config.isTvClient() ||
      config.blackout ||
      !config.deviceHasDisplay ||
      element.getElement() === document.pictureInPictureElement ||
      Boolean(modules.slots.webgl) ||
      (players.getVideoData().audioOnly && config.isTrustedEmbedder) ||
      !rootView.isVideoVisible();
    if (isHiddenOnPurpose) return false;
    const { width, height } = element.getElementSize();
    return width * height === 0 || getComputedStyle(element.getElement()).display === 'none';
  }

  /** Replaces the media element, which often brings the picture back. Does this only once for a video. */
  private onPictureHidden(): void {
    const { loading, players } = this.application;
    const player = players.presentingPlayer;
    player?.diagnostics.logQoeValue('hidden', '1', true);
    if (!player || players.getVideoData().reloadCount) return;
    // The element plays already, but the state may still say "paused": the new element would then stay paused.
    if (player.mediaElement?.isPaused() || player.playback.leavePause()) loading.replaceElement('hidden');
  }
}
