import { Disposable } from '../../base/events/disposable';
import { logWarning } from '../../base/logging/error-log';
import { OneShotTimer } from '../../base/timing/timers';
import { HAVE_CURRENT_DATA, HAVE_FUTURE_DATA, type MediaElement } from '../../media/element/media-element';
import { StateFlag } from '../state/player-state';
import type { PlayerContext } from '../video/player-context';

/**
 * Milliseconds that a fault has to last before it is corrected. The element's own events correct most faults sooner.
 */
const GRACE = 1000;
/** Seconds by which the element may miss the target of a seek. */
const SEEK_TOLERANCE = 2;

interface Fault {
  readonly name: string;
  isThere(player: PlayerContext, element: MediaElement): boolean;
  mend(player: PlayerContext, element: MediaElement): void;
}

const { Ended, Paused, PausedForSeek, Playing, Seeking, SeekPending, Suspended } = StateFlag;

/** Whether the video should be playing now: no module holds it back, and nobody drags the slider. */
function isPlaybackWanted({ loading, states }: PlayerContext): boolean {
  const { state } = states;
  return loading.playbackReady && state.isEffectivelyPlaying() && !state.hasStateFlag(SeekPending | Suspended);
}

function isBesideSeekTarget({ seeking, states }: PlayerContext, element: MediaElement): boolean {
  if (seeking.timeline || states.state.hasStateFlag(Ended | SeekPending)) return false;
  const distance = element.getCurrentTime() - seeking.toMediaTime(seeking.pendingTarget);
  return Number.isFinite(distance) && Math.abs(distance) > SEEK_TOLERANCE;
}

const faults: readonly Fault[] = [
  {
    name: 'has forgotten a seek',
    isThere: (player, element) => !element.isSeeking() && isBesideSeekTarget(player, element),
    mend: ({ seeking }) => seeking.completeSeek(),
  },
  {
    name: "didn't tell that its seek is over",
    isThere: ({ states }, element) =>
      states.state.hasStateFlag(Seeking) && !element.isSeeking() && element.getReadyState() >= HAVE_CURRENT_DATA,
    mend: ({ states }) => states.setPlayerState(states.state.removeStateFlags(Seeking)),
  },
  {
    name: 'stands still',
    isThere: (player, element) =>
      isPlaybackWanted(player) && element.isPaused() && element.getReadyState() >= HAVE_FUTURE_DATA,
    mend: ({ playback, states }) => {
      states.setPlayerState(states.state.removeStateFlags(PausedForSeek));
      playback.playVideo();
    },
  },
  {
    name: 'plays unasked',
    isThere: ({ states }, element) => {
      const { state } = states;
      const isUnwanted = state.hasStateFlag(Ended) || (state.hasStateFlag(Paused) && !state.hasStateFlag(Playing));
      return isUnwanted && !element.isPaused() && !element.isEnded();
    },
    mend: (_player, element) => element.pause(),
  },
];

/**
 * Makes the media element do what the state says, even if an event got lost. Each correction is logged, because its
 * cause is a fault elsewhere.
 */
export class ElementWatch extends Disposable {
  private readonly timer = this.registerDisposable(new OneShotTimer(() => this.mendFault(), GRACE));
  private suspected: Fault | undefined;

  constructor(private readonly player: PlayerContext) {
    super();
  }

  /**
   * Looks for a fault, and corrects it if it lasts. Called after each change of the state, and regularly during
   * playback.
   */
  look(): void {
    const fault = this.findFault();
    if (fault && fault === this.suspected) return;
    this.suspected = fault;
    if (fault) this.timer.start();
    else this.timer.stop();
  }

  private findFault(): Fault | undefined {
    const { mediaElement, states } = this.player;
    if (!mediaElement?.getReadyState() || mediaElement.getErrorCode() || states.state.isError()) return undefined;
    return faults.find((fault) => fault.isThere(this.player, mediaElement));
  }

  private mendFault(): void {
    const { mediaElement } = this.player;
    const fault = this.findFault();
    const isLasting = fault === this.suspected;
    this.suspected = undefined;
    if (fault && mediaElement && isLasting) {
      logWarning(new Error(`The media element ${fault.name}`));
      fault.mend(this.player, mediaElement);
    }
    this.look();
  }
}
