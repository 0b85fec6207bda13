import { Disposable } from '../../base/events/disposable';
import { OneShotTimer } from '../../base/timing/timers';
import type { MediaElement } from '../../media/element/media-element';
import { type ErrorDetails, PlaybackError } from '../state/playback-error';
import { StateFlag } from '../state/player-state';
import type { PlayerContext, PlayerType } from './player-context';

/** Milliseconds before the first further try, doubled at each, and their number: they take as long as a silent file. */
const FIRST_WAIT = 1000;
const TRIES = 4;
/** Milliseconds after which a server that doesn't say what is wrong has failed. */
const PATIENCE = 15_000;
/** Seconds. */
const SAME_PLACE = 1;
// The first status of each kind.
const REFUSAL = 400;
const SERVER_FAILURE = 500;
/** Ads have a patience of their own. */
const AD_PLAYER: PlayerType = 2;

/**
 * A media element that fetches a single file by itself takes a network that is away, or a busy server, for a broken file.
 * The streaming loader looks after all other media.
 */
export class FileFailure extends Disposable {
  private readonly retryTimer = this.registerDisposable(new OneShotTimer(() => this.retry()));
  private failureCount = 0;
  /** Where playback stood when the file failed although the server had it. */
  private doubtfulTime = Number.NaN;
  /** The server is not to blame. */
  private brokenFile = '';
  private readonly onOnline = () => this.askAgain();

  constructor(private readonly player: PlayerContext) {
    super();
  }

  /** A new video begins. */
  reset(): void {
    this.retryTimer.stop();
    this.failureCount = 0;
    this.doubtfulTime = Number.NaN;
    this.brokenFile = '';
    window.removeEventListener('online', this.onOnline);
  }

  /** Some of the file has come. */
  onSuccess(): void {
    this.failureCount = 0;
  }

  isFetchedByElement(): boolean {
    const { playerType, videoData } = this.player;
    return playerType !== AD_PLAYER && videoData.formatSet?.isAdaptive() === false;
  }

  /** Answers whether a failure is only the missing network's: then the file is asked for again when that is back. */
  awaitsNetwork(): boolean {
    if (navigator.onLine !== false || !this.isFetchedByElement()) return false;
    window.addEventListener('online', this.onOnline, { once: true });
    this.showWaiting();
    return true;
  }

  /** Answers whether the server may be to blame. That is asked, and the file is tried again or has failed for good. */
  isServerSuspected(element: MediaElement): boolean {
    const url = element.getSrc();
    if (!this.isFetchedByElement() || url === this.brokenFile) return false;
    this.showWaiting();
    askStatus(url).then((status) => {
      const isCurrent = this.player.mediaElement === element && element.getSrc() === url && element.getErrorCode();
      if (this.isDisposed() || !isCurrent) return;
      if (status >= SERVER_FAILURE) {
        this.onServerFailure();
      } else if (status < REFUSAL && this.isFirstFailureHere()) {
        this.askAgain();
      } else {
        this.brokenFile = url;
        element.dispatchEvent('error');
      }
    });
    return true;
  }

  /** A failed element stands still, whatever it has of the file, and tells nothing of it. */
  private showWaiting(): void {
    const { progress, seeking, states } = this.player;
    progress.stallDetector.lastPosition = seeking.getCurrentTime();
    if (states.state.isEffectivelyPlaying()) states.setPlayerState(states.state.addStateFlags(StateFlag.Buffering));
  }

  /** A server that fails only now and then may answer well when it is asked what was wrong. */
  private isFirstFailureHere(): boolean {
    const time = this.player.seeking.getCurrentTime();
    const isFirst = !(Math.abs(time - this.doubtfulTime) < SAME_PLACE);
    this.doubtfulTime = time;
    return isFirst;
  }

  private onServerFailure(): void {
    if (this.failureCount < TRIES) this.retryTimer.start(FIRST_WAIT * 2 ** this.failureCount++);
    else this.giveUp({ server: '1' });
  }

  giveUp(details: ErrorDetails): void {
    this.player.recovery.onPlaybackError(new PlaybackError('progressive.net.retryexhausted', true, details));
  }

  /** Meanwhile the element may have got another source, which nothing here may stop. */
  private retry(): void {
    if (this.player.mediaElement?.getErrorCode()) this.askAgain();
  }

  askAgain(): void {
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
async function askStatus(url: string): Promise<number> {
  const ask = (mode: RequestMode) => fetch(url, { method: 'HEAD', mode }).then(({ status }) => status);
  const silence = new Promise<number>((resolve) => setTimeout(resolve, PATIENCE, SERVER_FAILURE));
  return Promise.race([ask('cors').catch(() => ask('no-cors')), silence]).catch(() => SERVER_FAILURE);
}
