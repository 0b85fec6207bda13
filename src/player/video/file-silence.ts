import { Disposable } from '../../base/events/disposable';
import { OneShotTimer } from '../../base/timing/timers';
import { HAVE_FUTURE_DATA } from '../../media/element/media-element';
import { isHlsFormat } from '../../media/media-format';
import { PlaybackError } from '../state/playback-error';
import type { PlayerContext, PlayerType } from './player-context';

/** Milliseconds without a byte after which a file is asked for once more, and then given up. */
const PATIENCE = 15_000;
const NETWORK_LOADING = 2;
/** Ads have a patience of their own. */
const AD_PLAYER: PlayerType = 2;

/** After these the element waits for its file, or has got some of it. */
const signs: readonly string[] = ['loadstart', 'play', 'progress', 'seeking', 'waiting'];

/**
 * A media element that fetches a single file by itself would wait for an answer for ever, and takes a network that is away
 * for a broken file. The streaming loader looks after all other media.
 */
export class FileSilence extends Disposable {
  private readonly timer = this.registerDisposable(new OneShotTimer(() => this.onSilence(), PATIENCE));
  private isSecondTry = false;
  private readonly onOnline = () => this.askAgain();

  constructor(private readonly player: PlayerContext) {
    super();
  }

  /** A new video begins. */
  reset(): void {
    this.timer.stop();
    this.isSecondTry = false;
    window.removeEventListener('online', this.onOnline);
  }

  onElementEvent(type: string): void {
    // What a cache still has of the file is no answer.
    if (type === 'playing' || type === 'seeked') this.isSecondTry = false;
    if (signs.includes(type) && this.isSingleFile()) this.timer.start();
  }

  /** Answers whether a failure is only the missing network's: then the file is asked for again when that is back. */
  awaitsNetwork(): boolean {
    if (navigator.onLine !== false || !this.isFetchedByElement()) return false;
    window.addEventListener('online', this.onOnline, { once: true });
    return true;
  }

  private isFetchedByElement(): boolean {
    const { playerType, videoData } = this.player;
    return playerType !== AD_PLAYER && videoData.formatSet?.isAdaptive() === false;
  }

  /** Platforms that play HLS have a patience of their own, and tell little of what comes. */
  private isSingleFile(): boolean {
    const { videoFormat } = this.player.videoData;
    return this.isFetchedByElement() && !(videoFormat && isHlsFormat(videoFormat));
  }

  private onSilence(): void {
    if (!this.isFileMissing()) return;
    if (navigator.onLine === false) {
      this.timer.start();
    } else if (this.isSecondTry) {
      this.player.recovery.onPlaybackError(new PlaybackError('progressive.net.retryexhausted', true, { silence: '1' }));
    } else {
      this.isSecondTry = true;
      this.askAgain();
    }
  }

  /** Somebody waits for it. */
  private isFileMissing(): boolean {
    const { mediaElement: element, states } = this.player;
    if (!element?.getSrc() || states.state.isError()) return false;
    const isLoading = element.getNetworkState() === NETWORK_LOADING && element.getReadyState() < HAVE_FUTURE_DATA;
    return isLoading && (states.state.isEffectivelyPlaying() || states.state.isAwaitingPicture());
  }

  private askAgain(): void {
    const { mediaElement, recovery } = this.player;
    if (!mediaElement) return;
    recovery.keepPosition();
    mediaElement.stopAndUnload();
    recovery.restorePlayback();
  }

  protected override releaseResources(): void {
    this.reset();
    super.releaseResources();
  }
}
