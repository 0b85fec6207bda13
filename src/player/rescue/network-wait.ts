import { Disposable } from '../../base/events/disposable';
import { isRefusal } from '../../base/net/xhr';
import { nowMs } from '../../base/page/page-clock';
import { RetryTimer } from '../../base/timing/retry-timer';
import { PlayerTypes } from '../../base/values/player-numbers';
import type { MediaElement } from '../../media/element/media-element';
import { getTotalLength } from '../../media/time-ranges';
import type { PlaybackError } from '../state/playback-error';
import { PlayerState, StateFlag } from '../state/player-state';
import type { PlayerContext } from '../video/player-context';

/** Milliseconds that have to pass between two requests, however often the viewer presses play. */
const SHORTEST_WAIT = 1000;
/** Seconds. Once a reloaded video has played for this long, the failure before the reload is over. */
const RECOVERED_SECONDS = 10;

/**
 * Whether the failure may soon be over. A refusal by the service is final, but a busy server isn't, nor is a missing
 * segment of a live stream.
 */
function isPassingFailure({ errorCode, details }: PlaybackError, isLive: boolean): boolean {
  if (errorCode.startsWith('manifest.')) return details.rc !== 400 && !details.successButUnplayable;
  const status = Number(details.rc);
  const isPassing = details.e !== 'net.badstatus' || !isRefusal(status) || (isLive && status === 404);
  return errorCode.endsWith('net.retryexhausted') && isPassing;
}

/**
 * Handles failures of the network, which are never final. While the error is shown, the service is asked again and
 * again, and at once when somebody presses play. When the service answers, the video continues.
 */
export class NetworkWait extends Disposable {
  private readonly timer = this.registerDisposable(new RetryTimer(() => this.ask()));
  private lastRequestTime = 0;
  private isOn = false;
  /** The video's `reloadCount` when its last failure was over. */
  private earlierReloads = 0;
  /** Whether the video is to play as soon as the failure is over. */
  isPlayWanted = false;

  constructor(private readonly player: PlayerContext) {
    super();
  }

  /** Stops asking the service. Called when another video begins, or when another error is final. */
  end(): void {
    this.timer.stop();
    this.timer.failureCount = 0;
    this.isOn = false;
  }

  /** Whether the player shows an error that may soon be over. */
  isErrorPassing(): boolean {
    return this.isOn && this.player.states.state.isError();
  }

  /**
   * If the failure may soon be over, starts to ask the service again and returns true. Always returns false for ads,
   * because the video simply follows a failed ad.
   */
  begin(error: PlaybackError): boolean {
    const { playerType, states, videoData } = this.player;
    const isAd = playerType === PlayerTypes.Ad || videoData.isAd();
    if (isAd || !isPassingFailure(error, videoData.isLivePlayback)) return false;
    if (!states.state.isError()) this.isPlayWanted = states.state.isEffectivelyPlaying();
    this.isOn = true;
    // The delay grows with `failureCount`, which a reload has reset. So this takes the number of tries from the reloads.
    this.timer.failureCount = Math.max(this.timer.failureCount, this.countReloads());
    this.timer.startAfterFailure();
    return true;
  }

  /** Returns how often the video was loaded again since its last failure was over. */
  countReloads(): number {
    const { reloadCount } = this.player.videoData;
    // Another video begins to count anew.
    this.earlierReloads = Math.min(this.earlierReloads, reloadCount);
    return reloadCount - this.earlierReloads;
  }

  /** Called at each update of the position. Notices that the last failure is over. */
  followPlayback(element: MediaElement): void {
    const { reloadCount } = this.player.videoData;
    if (reloadCount === this.earlierReloads) return;
    if (getTotalLength(element.getPlayed()) >= RECOVERED_SECONDS) this.earlierReloads = reloadCount;
  }

  /** Asks the service at once, unless a request is running. Called when somebody presses play. */
  playNow(): void {
    if (!this.isErrorPassing()) return;
    this.isPlayWanted = true;
    if (this.player.videoData.formatSet) {
      this.ask();
      return;
    }
    this.leaveError();
    if (this.timer.isActive()) this.timer.start(Math.max(0, this.lastRequestTime + SHORTEST_WAIT - nowMs()));
  }

  private ask(): void {
    const { loading, videoData } = this.player;
    this.lastRequestTime = nowMs();
    if (videoData.formatSet) {
      // The media's addresses may have expired meanwhile, so the whole video is loaded again.
      if (this.isPlayWanted) this.player.publish('reloadrequired');
      return;
    }
    videoData.isLoading = false;
    loading.continueLoad();
  }

  /** Removes the error, if one is shown. Called when the service has answered. */
  onAnswer(): void {
    if (this.isErrorPassing()) this.leaveError();
    this.end();
  }

  private leaveError(): void {
    const { loading, states } = this.player;
    const { Buffering, Playing, Unstarted } = StateFlag;
    loading.playbackRequested = this.isPlayWanted;
    states.setPlayerState(new PlayerState(this.isPlayWanted ? Unstarted | Playing | Buffering : Unstarted));
  }
}
