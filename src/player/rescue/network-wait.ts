import { Disposable } from '../../base/events/disposable';
import { nowMs } from '../../base/page/page-clock';
import { RetryTimer } from '../../base/timing/retry-timer';
import { PlayerTypes } from '../../base/values/player-numbers';
import type { PlaybackError } from '../state/playback-error';
import { PlayerState, StateFlag } from '../state/player-state';
import type { PlayerContext } from '../video/player-context';

/** Milliseconds between two requests, however impatient somebody is. */
const SHORTEST_WAIT = 1000;

/** What the service itself refuses stays refused. A busy one passes, and a live stream goes on after what it has lost. */
function isPassingFailure({ errorCode, details }: PlaybackError, isLive: boolean): boolean {
  if (errorCode.startsWith('manifest.')) return details.rc !== 400 && !details.successButUnplayable;
  const status = Number(details.rc);
  const isPassing = details.e !== 'net.badstatus' || status >= 500 || (isLive && status === 404);
  return errorCode.endsWith('net.retryexhausted') && isPassing;
}

/**
 * What only the network did is never final. While an error shows for it, the service is asked again and again, and at once
 * when somebody plays. With its answer the video goes on.
 */
export class NetworkWait extends Disposable {
  private readonly timer = this.registerDisposable(new RetryTimer(() => this.ask()));
  private lastRequestTime = 0;
  private isOn = false;
  /** The video plays as soon as it can. */
  isPlayWanted = false;

  constructor(private readonly player: PlayerContext) {
    super();
  }

  /** Another video begins, or another error is final. */
  end(): void {
    this.timer.stop();
    this.timer.failureCount = 0;
    this.isOn = false;
  }

  /** The error that shows will pass. */
  isErrorPassing(): boolean {
    return this.isOn && this.player.states.state.isError();
  }

  /** Answers whether a failure may pass. An ad gives way to the video. */
  begin(error: PlaybackError): boolean {
    const { playerType, states, videoData } = this.player;
    const isAd = playerType === PlayerTypes.Ad || videoData.isAd();
    if (isAd || !isPassingFailure(error, videoData.isLivePlayback)) return false;
    if (!states.state.isError()) this.isPlayWanted = states.state.isEffectivelyPlaying();
    this.isOn = true;
    // After a reload the record is another one.
    this.timer.failureCount = Math.max(this.timer.failureCount, videoData.reloadCount);
    this.timer.startAfterFailure();
    return true;
  }

  /** Somebody plays. Whoever is being asked needn't be asked again. */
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
      // Its addresses may have expired meanwhile.
      if (this.isPlayWanted) this.player.publish('reloadrequired');
      return;
    }
    videoData.isLoading = false;
    loading.continueLoad();
  }

  /** The answer is there. */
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
