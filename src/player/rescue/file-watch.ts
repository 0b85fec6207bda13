import { Disposable } from '../../base/events/disposable';
import { isRefusal } from '../../base/net/xhr';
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
import { getTotalLength } from '../../media/time-ranges';
import { type ErrorDetails, PlaybackError } from '../state/playback-error';
import { StateFlag } from '../state/player-state';
import type { PlayerContext } from '../video/player-context';

/** Milliseconds without data, or without an answer from the server, after which the file is requested again. */
const PATIENCE = 15_000;
/** Milliseconds. If a timer fires later than planned by this much, the page was suspended meanwhile. */
const STANDSTILL = 2000;
/**
 * Milliseconds before the first of `TRIES` retries. Each wait is twice as long as the one before, so that all of them
 * together take about `PATIENCE`.
 */
const FIRST_WAIT = 1000;
const TRIES = 4;
/** Seconds. If two failures are closer together in the video than this, they count as the same place. */
const SAME_PLACE = 1;
// HTTP statuses. `FAILURE` is the lowest one of all failures.
const FAILURE = 400;
const FORBIDDEN = 403;
const SERVER_FAILURE = 500;

/** Events after which the element waits for its file, or has got a part of it. */
const signs: readonly string[] = ['loadstart', 'play', 'progress', 'seeking', 'waiting'];

enum FileState {
  /** The element is loading the file, or has all that it needs. */
  Waiting,
  /** The element has failed. The server is asked for the reason, and the file may then be requested again. */
  Asking,
  /** The file has failed for good, and not because of the server. */
  Broken,
}

/**
 * Watches over videos that are a single file, which the media element loads by itself. The element would wait for the
 * server for ever, and it reports a missing network or a busy server as a broken file. Other media is requested by the
 * streaming loader, which has its own retries.
 */
export class FileWatch extends Disposable {
  private state = FileState.Waiting;
  /** Fires when no data has come for too long, or when it is time for the next retry. */
  private readonly timer = this.registerDisposable(new OneShotTimer(() => this.onTimer()));
  /** The element's position when it last began to wait for data. */
  private lastPosition = Number.NaN;
  private wasSilent = false;
  private waitingSince = 0;
  /** How many times in a row the server has failed. */
  private failureCount = 0;
  /** The position at which the file last failed although the server has it. */
  private doubtfulTime = Number.NaN;
  /** Whether the file has got a new address since it first failed at that position. */
  private isRenewed = false;
  private readonly onOnline = () => this.askAgain();

  constructor(private readonly player: PlayerContext) {
    super();
  }

  /** Forgets the failures of the last video. Called when a new video begins. */
  reset(): void {
    this.state = FileState.Waiting;
    this.timer.stop();
    this.wasSilent = false;
    this.failureCount = 0;
    this.doubtfulTime = Number.NaN;
    window.removeEventListener('online', this.onOnline);
  }

  onElementEvent(type: string, element: MediaElement): void {
    // Only these events prove that the file arrives. "progress" can also come from data in a cache.
    if (type === 'playing' || type === 'seeked') {
      this.wasSilent = false;
      this.failureCount = 0;
    }
    // Once the file has played on, its last failure is over. The next one may need a new address at the same position.
    if (type === 'timeupdate' && getTotalLength(element.getPlayed()) > SAME_PLACE) this.doubtfulTime = Number.NaN;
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
    // If the element has no error any more, it has got another source by now, which must not be stopped.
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

  /** Whether the viewer is waiting for data of the file. */
  private isFileMissing(element: MediaElement): boolean {
    const { states } = this.player;
    // HLS files aren't watched: the platform itself decides how long to wait, and reports little about its progress.
    const isWatched = element.getSrc() && !this.isPlaylist();
    if (!isWatched || states.state.isError()) return false;
    const isLoading = element.getNetworkState() === NETWORK_LOADING && element.getReadyState() < HAVE_FUTURE_DATA;
    return isLoading && (states.state.isEffectivelyPlaying() || states.state.isAwaitingPicture());
  }

  private isPlaylist(): boolean {
    const { videoFormat } = this.player.videoData;
    return !!videoFormat && isHlsFormat(videoFormat);
  }

  /** Whether playback moves on. After a seek, some elements play although `readyState` says that they lack media. */
  private hasPlayed(element: MediaElement): boolean {
    return element.getReadyState() >= HAVE_CURRENT_DATA && element.getCurrentTime() !== this.lastPosition;
  }

  // An element that has failed

  /**
   * Returns whether the file failed only because the device is offline. If so, requests it again when the browser is
   * back online.
   */
  awaitsNetwork(): boolean {
    if (navigator.onLine !== false || !this.isFetchedByElement()) return false;
    window.addEventListener('online', this.onOnline, { once: true });
    this.showWaiting();
    return true;
  }

  /**
   * Returns whether the server may be the reason for the failure. If so, asks the server for its status. Depending on
   * the answer, the file is requested again or fails for good.
   */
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
    const { addressRenewal, elementEvents } = this.player;
    if (addressRenewal.isUnderWay()) {
      // The file is requested again with its new address. Until then, the failed element must not keep the old one: it
      // wouldn't load the same address again.
      element.stopAndUnload();
      return;
    }
    if (status >= FAILURE && !isRefusal(status)) {
      if (this.failureCount < TRIES) this.timer.start(FIRST_WAIT * 2 ** this.failureCount++);
      else this.giveUp({ server: '1' });
      return;
    }
    const isFirstFailure = this.isFirstFailureHere();
    if (isFirstFailure) this.isRenewed = false;
    if (status < FAILURE && isFirstFailure) {
      this.askAgain();
    } else if (this.isAddressDoubtful(status)) {
      this.isRenewed = true;
      this.player.recovery.keepPosition();
      element.stopAndUnload();
      addressRenewal.start();
    } else {
      this.state = FileState.Broken;
      elementEvents.onFinalError(element);
    }
  }

  /**
   * Whether the service may have a valid address for the file, for instance because the device has changed to another
   * network. If the file is a playlist, its status shows nothing about the addresses in it.
   */
  private isAddressDoubtful(status: number): boolean {
    const { addressRenewal, videoData } = this.player;
    const isSuspect = status === FORBIDDEN || (status < FAILURE && this.isPlaylist());
    const isFromService = videoData.videoId && !videoData.externalMedia;
    return isSuspect && !this.isRenewed && !!isFromService && addressRenewal.isWorthTrying();
  }

  /** Shows the playback as buffering, because a failed element stops without an event. */
  private showWaiting(): void {
    const { progress, seeking, states } = this.player;
    progress.stallDetector.onElementFailed(seeking.getCurrentTime());
    if (states.state.isEffectivelyPlaying()) states.setPlayerState(states.state.addStateFlags(StateFlag.Buffering));
  }

  /**
   * Whether the file fails at this position for the first time. It then gets another try, because the server may have
   * recovered before it was asked.
   */
  private isFirstFailureHere(): boolean {
    const time = this.player.seeking.getCurrentTime();
    const isFirst = !(Math.abs(time - this.doubtfulTime) < SAME_PLACE);
    this.doubtfulTime = time;
    return isFirst;
  }

  // Retries and the final error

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
 * Returns the HTTP status of the file. Uses GET, as the element does, because signed addresses may refuse other
 * methods. An answer that the page can't read counts as a failure of the server: busy servers leave out the headers
 * that would allow the page to read it.
 */
async function askStatus(url: string): Promise<number> {
  const answer = fetch(url, { cache: 'no-store' }).then(({ body, status }) => {
    body?.cancel().catch(() => {});
    return status;
  });
  const silence = new Promise<number>((resolve) => setTimeout(resolve, PATIENCE, SERVER_FAILURE));
  return Promise.race([answer, silence]).catch(() => SERVER_FAILURE);
}
