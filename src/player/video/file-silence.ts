import { Disposable } from '../../base/events/disposable';
import { OneShotTimer } from '../../base/timing/timers';
import { HAVE_CURRENT_DATA, HAVE_FUTURE_DATA, NETWORK_LOADING } from '../../media/element/media-element';
import { isHlsFormat } from '../../media/media-format';
import type { PlayerContext } from './player-context';

/** Milliseconds without a byte after which a file is asked for once more, and then given up. */
const PATIENCE = 15_000;

/** After these the element waits for its file, or has got some of it. */
const signs: readonly string[] = ['loadstart', 'play', 'progress', 'seeking', 'waiting'];

/** A media element that fetches a single file by itself would wait for an answer for ever. */
export class FileSilence extends Disposable {
  private readonly timer = this.registerDisposable(new OneShotTimer(() => this.onSilence(), PATIENCE));
  /** Where the element stood when it was last heard of. */
  private lastPosition = Number.NaN;
  private isSecondTry = false;

  constructor(private readonly player: PlayerContext) {
    super();
  }

  /** A new video begins. */
  reset(): void {
    this.timer.stop();
    this.isSecondTry = false;
  }

  onElementEvent(type: string): void {
    // What a cache still has of the file is no answer.
    if (type === 'playing' || type === 'seeked') {
      this.isSecondTry = false;
      this.player.fileFailure.onSuccess();
    }
    if (signs.includes(type) && this.isSingleFile()) this.startWaiting();
  }

  /** Platforms that play HLS have a patience of their own, and tell little of what comes. */
  private isSingleFile(): boolean {
    const { fileFailure, videoData } = this.player;
    return fileFailure.isFetchedByElement() && !(videoData.videoFormat && isHlsFormat(videoData.videoFormat));
  }

  private startWaiting(): void {
    this.lastPosition = this.player.mediaElement?.getCurrentTime() ?? Number.NaN;
    this.timer.start();
  }

  private onSilence(): void {
    const { fileFailure } = this.player;
    if (!this.isFileMissing()) return;
    if (navigator.onLine === false || this.hasPlayed()) {
      this.startWaiting();
    } else if (this.isSecondTry) {
      fileFailure.giveUp({ silence: '1' });
    } else {
      this.isSecondTry = true;
      fileFailure.askAgain();
    }
  }

  /** Somebody waits for it. */
  private isFileMissing(): boolean {
    const { mediaElement: element, states } = this.player;
    if (!element?.getSrc() || states.state.isError()) return false;
    const isLoading = element.getNetworkState() === NETWORK_LOADING && element.getReadyState() < HAVE_FUTURE_DATA;
    return isLoading && (states.state.isEffectivelyPlaying() || states.state.isAwaitingPicture());
  }

  /** After a seek some elements play on, yet never say again that they have what they play. */
  private hasPlayed(): boolean {
    const { mediaElement: element } = this.player;
    if (!element || element.getReadyState() < HAVE_CURRENT_DATA) return false;
    return element.getCurrentTime() !== this.lastPosition;
  }
}
