import { Disposable } from '../../base/events/disposable';
import { OneShotTimer } from '../../base/timing/timers';
import { HAVE_FUTURE_DATA, type MediaElement } from '../../media/element/media-element';
import { isHlsFormat } from '../../media/media-format';
import { type ErrorDetails, PlaybackError } from '../state/playback-error';
import type { PlayerContext, PlayerType } from './player-context';

/** Milliseconds without a byte after which a file is asked for once more, and then given up. */
const PATIENCE = 15_000;
const NETWORK_LOADING = 2;
/** Milliseconds, doubled at each further try, and their number: together as long as for a silent file. */
const FIRST_WAIT = 1000;
const TRIES = 4;
/** Ads have a patience of their own. */
const AD_PLAYER: PlayerType = 2;

/** After these the element waits for its file, or has got some of it. */
const signs: readonly string[] = ['loadstart', 'play', 'progress', 'seeking', 'waiting'];

/**
 * A media element that fetches a single file by itself would wait for an answer for ever, and takes a network that is away,
 * or a busy server, for a broken file. The streaming loader looks after all other media.
 */
export class FileSilence extends Disposable {
  private readonly timer = this.registerDisposable(new OneShotTimer(() => this.onSilence(), PATIENCE));
  private isSecondTry = false;
  private readonly retryTimer = this.registerDisposable(new OneShotTimer(() => this.askAgain()));
  private failureCount = 0;
  /** The server has it, and yet the element can't play it. */
  private brokenFile = '';
  private readonly onOnline = () => this.askAgain();

  constructor(private readonly player: PlayerContext) {
    super();
  }

  /** A new video begins. */
  reset(): void {
    this.timer.stop();
    this.retryTimer.stop();
    this.isSecondTry = false;
    this.failureCount = 0;
    this.brokenFile = '';
    window.removeEventListener('online', this.onOnline);
  }

  onElementEvent(type: string): void {
    // What a cache still has of the file is no answer.
    if (type === 'playing' || type === 'seeked') {
      this.isSecondTry = false;
      this.failureCount = 0;
    }
    if (signs.includes(type) && this.isSingleFile()) this.timer.start();
  }

  /** Answers whether a failure is only the missing network's: then the file is asked for again when that is back. */
  awaitsNetwork(): boolean {
    if (navigator.onLine !== false || !this.isFetchedByElement()) return false;
    window.addEventListener('online', this.onOnline, { once: true });
    return true;
  }

  /** Answers whether the server may be to blame. That is asked, and the file is tried again or has failed for good. */
  isServerSuspected(element: MediaElement): boolean {
    const url = element.getSrc();
    if (!this.isFetchedByElement() || url === this.brokenFile) return false;
    isServerFailing(url).then((isFailing) => {
      const isCurrent = this.player.mediaElement === element && element.getSrc() === url && element.getErrorCode();
      if (this.isDisposed() || !isCurrent) return;
      if (isFailing) {
        this.onServerFailure();
      } else {
        this.brokenFile = url;
        element.dispatchEvent('error');
      }
    });
    return true;
  }

  private onServerFailure(): void {
    if (this.failureCount < TRIES) this.retryTimer.start(FIRST_WAIT * 2 ** this.failureCount++);
    else this.fail({ server: '1' });
  }

  private fail(details: ErrorDetails): void {
    this.player.recovery.onPlaybackError(new PlaybackError('progressive.net.retryexhausted', true, details));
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
      this.fail({ silence: '1' });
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

/** Pages may not read what every server answers, but always learn whether it does. */
async function isServerFailing(url: string): Promise<boolean> {
  const ask = (mode: RequestMode) => fetch(url, { method: 'HEAD', mode });
  const answer = ask('cors').then(
    ({ status }) => status >= 500,
    () => ask('no-cors').then(() => false),
  );
  const silence = new Promise<boolean>((resolve) => setTimeout(resolve, PATIENCE, true));
  return Promise.race([answer, silence]).catch(() => true);
}
