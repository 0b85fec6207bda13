import { Disposable } from '../../base/events/disposable';
import { nowMs } from '../../base/page/page-clock';
import { OneShotTimer } from '../../base/timing/timers';
import { PlayerTypes } from '../../base/values/player-numbers';
import {
  HAVE_CURRENT_DATA,
  HAVE_FUTURE_DATA,
  type MediaElement,
  NETWORK_LOADING,
} from '../../media/element/media-element';
import { isHlsFormat } from '../../media/media-format';
import { type ErrorDetails, PlaybackError } from '../state/playback-error';
import { StateFlag } from '../state/player-state';
import type { PlayerContext } from '../video/player-context';

/** Milliseconds without a byte, or without a word from the server, after which it is asked again. */
const PATIENCE = 15_000;
/** A timer that is so much later tells that the page stood still. */
const STANDSTILL = 2000;
/** Milliseconds before the first further try, doubled at each, and their number: they take as long as a silent file. */
const FIRST_WAIT = 1000;
const TRIES = 4;
/** Seconds. */
const SAME_PLACE = 1;
// The first status of each kind.
const REFUSAL = 400;
const SERVER_FAILURE = 500;

/** After these the element waits for its file, or has got some of it. */
const signs: readonly string[] = ['loadstart', 'play', 'progress', 'seeking', 'waiting'];

enum FileState {
  /** The element fetches the file, or has what it needs. */
  Waiting,
  /** The element has failed. The server is asked why, and then for the file again. */
  Asking,
  /** The server is not to blame. */
  Broken,
}

/**
 * A media element that fetches a single file by itself would wait for an answer for ever, and takes a network that is away,
 * or a busy server, for a broken file. The streaming loader looks after all other media.
 */
export class FileWatch extends Disposable {
  private state = FileState.Waiting;
  /** Ends the patience with a silent file, or the wait before the next try. */
  private readonly timer = this.registerDisposable(new OneShotTimer(() => this.onTimer()));
  /** Where the element stood when it was last heard of. */
  private lastPosition = Number.NaN;
  private wasSilent = false;
  private waitingSince = 0;
  /** How often in a row the server has failed. */
  private failureCount = 0;
  /** Where playback stood when the file failed although the server had it. */
  private doubtfulTime = Number.NaN;
  private readonly onOnline = () => this.askAgain();

  constructor(private readonly player: PlayerContext) {
    super();
  }

  /** A new video begins. */
  reset(): void {
    this.state = FileState.Waiting;
    this.timer.stop();
    this.wasSilent = false;
    this.failureCount = 0;
    this.doubtfulTime = Number.NaN;
    window.removeEventListener('online', this.onOnline);
  }

  onElementEvent(type: string, element: MediaElement): void {
    // What a cache still has of the file is no answer.
    if (type === 'playing' || type === 'seeked') {
      this.wasSilent = false;
      this.failureCount = 0;
    }
    if (signs.includes(type) && !element.getErrorCode() && this.isFetchedByElement()) this.wait(element);
  }

  private isFetchedByElement(): boolean {
    const { playerType, videoData } = this.player;
    return playerType !== PlayerTypes.Ad && videoData.formatSet?.isAdaptive() === false;
  }

  private wait(element: MediaElement): void {
    this.state = FileState.Waiting;
    this.lastPosition = element.getCurrentTime();
    this.waitingSince = nowMs();
    this.timer.start(PATIENCE);
  }

  private onTimer(): void {
    const { mediaElement: element } = this.player;
    if (!element) return;
    if (this.state === FileState.Waiting) this.onSilence(element);
    // Meanwhile the element may have got another source, which nothing here may stop.
    else if (element.getErrorCode()) this.askAgain();
  }

  // A file that doesn't come

  private onSilence(element: MediaElement): void {
    if (!this.isFileMissing(element)) return;
    if (navigator.onLine === false || this.hasPlayed(element)) {
      this.wait(element);
    } else if (this.wasSilent && nowMs() - this.waitingSince < PATIENCE + STANDSTILL) {
      this.giveUp({ silence: '1' });
    } else {
      this.wasSilent = true;
      this.askAgain();
    }
  }

  /** Somebody waits for it. */
  private isFileMissing(element: MediaElement): boolean {
    const { states, videoData } = this.player;
    // Platforms that play HLS have a patience of their own, and tell little of what comes.
    const isWatched = element.getSrc() && !(videoData.videoFormat && isHlsFormat(videoData.videoFormat));
    if (!isWatched || states.state.isError()) return false;
    const isLoading = element.getNetworkState() === NETWORK_LOADING && element.getReadyState() < HAVE_FUTURE_DATA;
    return isLoading && (states.state.isEffectivelyPlaying() || states.state.isAwaitingPicture());
  }

  /** After a seek some elements play on, yet never say again that they have what they play. */
  private hasPlayed(element: MediaElement): boolean {
    return element.getReadyState() >= HAVE_CURRENT_DATA && element.getCurrentTime() !== this.lastPosition;
  }

  // An element that has failed

  /** Answers whether a failure is only the missing network's: then the file is asked for again when that is back. */
  awaitsNetwork(): boolean {
    if (navigator.onLine !== false || !this.isFetchedByElement()) return false;
    window.addEventListener('online', this.onOnline, { once: true });
    this.showWaiting();
    return true;
  }

  /** Answers whether the server may be to blame. That is asked, and the file is tried again or has failed for good. */
  isServerSuspected(element: MediaElement): boolean {
    if (this.state === FileState.Broken || !this.isFetchedByElement()) return false;
    this.state = FileState.Asking;
    this.timer.stop();
    this.showWaiting();
    const url = element.getSrc();
    askStatus(url).then((status) => {
      const isCurrent = this.player.mediaElement === element && element.getSrc() === url && element.getErrorCode();
      if (isCurrent && !this.isDisposed()) this.onAnswer(element, status);
    });
    return true;
  }

  private onAnswer(element: MediaElement, status: number): void {
    if (status >= SERVER_FAILURE) {
      if (this.failureCount < TRIES) this.timer.start(FIRST_WAIT * 2 ** this.failureCount++);
      else this.giveUp({ server: '1' });
    } else if (status < REFUSAL && this.isFirstFailureHere()) {
      this.askAgain();
    } else {
      this.state = FileState.Broken;
      this.player.elementEvents.onFinalError(element);
    }
  }

  /** A failed element stands still, whatever it has of the file, and tells nothing of it. */
  private showWaiting(): void {
    const { progress, seeking, states } = this.player;
    progress.stallDetector.onElementFailed(seeking.getCurrentTime());
    if (states.state.isEffectivelyPlaying()) states.setPlayerState(states.state.addStateFlags(StateFlag.Buffering));
  }

  /** A server that fails only now and then may answer well when it is asked what was wrong. */
  private isFirstFailureHere(): boolean {
    const time = this.player.seeking.getCurrentTime();
    const isFirst = !(Math.abs(time - this.doubtfulTime) < SAME_PLACE);
    this.doubtfulTime = time;
    return isFirst;
  }

  // What becomes of it

  private giveUp(details: ErrorDetails): void {
    this.player.recovery.onPlaybackError(new PlaybackError('progressive.net.retryexhausted', true, details));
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

/**
 * Asked as the element asks: an address may be good for nothing else. What the page can't read is taken for a failure, as
 * busy servers leave out the headers that would let it.
 */
async function askStatus(url: string): Promise<number> {
  const answer = fetch(url, { cache: 'no-store' }).then(({ body, status }) => {
    body?.cancel().catch(() => {});
    return status;
  });
  const silence = new Promise<number>((resolve) => setTimeout(resolve, PATIENCE, SERVER_FAILURE));
  return Promise.race([answer, silence]).catch(() => SERVER_FAILURE);
}
