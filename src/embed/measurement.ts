import { type AppCall, AppCalls } from './app-calls';
import type { HostPlayer } from './app-player';
import { FirstQuality } from './first-quality';
import { unknownQuality } from './widget-messages';

export const otherError = 5;
const unstarted = -1;
const ended = 0;
const playing = 1;
const buffering = 3;
const stopped = 5;

type State =
  /** The app waits for the video. It has heard nothing yet, or errors. */
  | 'loading'
  /** The app was told error 5, because the player has been silent for too long. */
  | 'silent'
  /** The app was told that the video is ready. */
  | 'ready'
  /** The app has stopped the video, which wasn't ready. */
  | 'stopping'
  /** The app was told the end of the measurement without the player. That may still come, and stop. */
  | 'over'
  /** The app has stopped the video, which was ready. */
  | 'stopped';

type MeasurementEvent =
  /** The video can be played, and its duration is known. The app's call is `onPlayerReady`. */
  | 'playable'
  /** The player has another state or quality: `onPlayerStateChange` or `onPlaybackQualityChange`. */
  | 'change'
  /** The player reports an error: `onPlayerError`. */
  | 'error'
  /** The player has been silent for too long. The app has just been told error 5. */
  | 'silence'
  /** The app calls `stopVideo()`. */
  | 'appStop'
  /** The player has stopped: `onPlayerStateChange` with state 5. */
  | 'playerStop';

/** What the app hears of an event: the method of `AppCalls` that gets the event's call. */
type Hearing =
  /** The app gets the call at once. Calls that wait go on waiting. */
  | 'now'
  /** The app gets the call, then all that wait. */
  | 'first'
  /** The app gets all calls that wait, then this one. */
  | 'last'
  /** The app gets nothing yet. The call waits, if there is one. */
  | 'later'
  /** The app gets nothing. All calls that wait are dropped. */
  | 'drop'
  /** The app gets the states -1 and 5 from this page, because the player is silent. */
  | 'end';

/**
 * For each state and event: what the app hears, and the next state if that is another. Events that aren't listed change
 * nothing, and the app doesn't hear of them.
 */
const steps: Record<State, Partial<Record<MeasurementEvent, [hearing: Hearing, next?: State]>>> = {
  loading: {
    playable: ['first', 'ready'],
    change: ['later'],
    error: ['now'],
    silence: ['later', 'silent'],
    appStop: ['later', 'stopping'],
  },
  silent: {
    playable: ['first', 'ready'],
    change: ['later'],
    error: ['now', 'loading'],
    appStop: ['end', 'over'],
  },
  ready: {
    change: ['last'],
    error: ['now'],
    appStop: ['later', 'stopped'],
  },
  stopping: {
    playable: ['first', 'stopped'],
    change: ['later'],
    error: ['now'],
    silence: ['end', 'over'],
    playerStop: ['last'],
  },
  over: {
    playerStop: ['drop', 'stopping'],
  },
  stopped: {
    change: ['last'],
    error: ['now'],
    playerStop: ['last'],
  },
};

/** Decides what the phone app is told of one video, and when. */
export class Measurement {
  private state: State = 'loading';
  private readonly calls: AppCalls;
  private readonly firstQuality = new FirstQuality<AppCall>((call) => this.step('change', call));

  constructor(callApp: (call: AppCall) => void) {
    this.calls = new AppCalls(callApp);
  }

  /** Whether the app has called `stopVideo()`. */
  get isStopped(): boolean {
    return !steps[this.state].appStop;
  }

  /**
   * Reports to the app that the player is ready, once the video's duration and quality are known. A duration alone isn't
   * enough: refused videos can have one, too.
   *
   * `isPlayable`: an event has shown that the video can be played. The player then counts as ready even if the quality
   * is unknown or the duration is 0.
   */
  onReady(player: HostPlayer, isPlayable = false): void {
    const duration = isLive(player) ? 0 : player.getDuration();
    const isKnown = duration && player.getPlaybackQuality() !== unknownQuality;
    // Does nothing while the duration is undefined, as it is right after another video was requested.
    if (duration === undefined || !(isKnown || (isPlayable && !this.isStopped))) return;
    this.step('playable', (app) => app.onPlayerReady(duration));
  }

  onStateChange(player: HostPlayer, state: number, isNetworkSlow: boolean): void {
    const isEnd = state === stopped;
    // In a web view without autoplay, the player is "stopped" until the viewer starts the video. The app isn't told,
    // because its measurement goes on. If the measurement is over, the app already knows that the player has stopped.
    if (isEnd && (!this.isStopped || this.state === 'over')) {
      this.step('playerStop');
      return;
    }
    if (state === unstarted) this.calls.onUnstarted();
    if (state === buffering) this.judgeQuality(player, isNetworkSlow);
    this.onReady(player, state === playing);
    const isUnknown = player.getPlaybackQuality() === unknownQuality;
    if (isUnknown) this.firstQuality.reset();
    // A video that is paused before its first picture is "unstarted" again. The player may still replace its quality.
    if (state !== buffering && state !== unstarted) this.firstQuality.settle();
    const tell: AppCall = (app) => {
      const quality = player.getPlaybackQuality();
      // Doesn't report an event that arrives after the video was stopped, when its quality is no longer known.
      const isLate = this.isStopped && state !== unstarted && !isEnd && quality === unknownQuality;
      if (!isLate) app.onPlayerStateChange(state, this.firstQuality.isOpen ? unknownQuality : quality);
    };
    // A video that was just loaded has no quality yet. The call to the app waits until the next event, so that it can
    // report a quality.
    if (state === buffering && isUnknown) this.calls.later(tell);
    else this.step(isEnd ? 'playerStop' : 'change', tell);
  }

  onQualityChange(player: HostPlayer, quality: string, isNetworkSlow: boolean): void {
    this.judgeQuality(player, isNetworkSlow);
    this.onReady(player, quality !== unknownQuality);
    this.firstQuality.tell((app) => app.onPlaybackQualityChange(quality, player.getCurrentTime()));
    // The event "buffering" may have waited for this quality.
    this.step('change');
  }

  onError(code: number): void {
    this.calls.onError();
    this.firstQuality.drop();
    // The app already knows error 5 if the player was silent before.
    const isKnown = this.state === 'silent' && code === otherError;
    this.step('error', (app) => isKnown || app.onPlayerError(code));
  }

  /** Called when the player has been silent for too long. */
  onSilentPlayer(): void {
    this.onError(otherError);
    // Comes after the error: if the app calls `stopVideo()` when it hears that, it is told the end as well.
    this.step('silence');
  }

  /** Called when the app ends the measurement. */
  stop(): void {
    this.step('appStop');
  }

  /** Judges the video's first quality, if it has one already. */
  private judgeQuality(player: HostPlayer, isNetworkSlow: boolean): void {
    if (player.getPlaybackQuality() !== unknownQuality) this.firstQuality.judge(isNetworkSlow);
  }

  private step(event: MeasurementEvent, ...calls: AppCall[]): void {
    const step = steps[this.state][event];
    if (!step) return;
    const [hearing, next = this.state] = step;
    // Sets the state first, because the app may call `stopVideo()` as soon as it hears something.
    this.state = next;
    this.calls[hearing](...calls);
  }
}

/**
 * Whether the video is live. Only the service's own pages get `isLive` from the player. On other pages, a video counts
 * as live if it is at its end, but hasn't ended.
 */
function isLive(player: HostPlayer): boolean {
  const isAtEnd = player.getCurrentTime() >= player.getDuration()! && player.getPlayerState?.() !== ended;
  return player.getVideoData?.()?.isLive ?? isAtEnd;
}
