import { Disposable } from '../../base/events/disposable';
import { logWarning } from '../../base/logging/error-log';
import { OneShotTimer } from '../../base/timing/timers';
import { HAVE_CURRENT_DATA, HAVE_FUTURE_DATA, type MediaElement } from '../../media/element/media-element';
import { StateFlag } from '../state/player-state';
import type { PlayerContext } from '../video/player-context';

/** Within these milliseconds the element's own events set things right. */
const GRACE = 1000;
/** Seconds by which a seek may end beside its target. */
const SEEK_TOLERANCE = 2;

interface Fault {
  readonly name: string;
  isThere(player: PlayerContext, element: MediaElement): boolean;
  mend(player: PlayerContext, element: MediaElement): void;
}

const { Ended, Paused, PausedForSeek, Playing, Seeking, SeekPending, Suspended } = StateFlag;

/** Nothing holds the playback, and nobody drags it about. */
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
 * A net under the playback: the media element does what the state says, also where an event got lost that it should have
 * followed from. What is caught here is reported, for its cause lies elsewhere.
 */
export class ElementWatch extends Disposable {
  private readonly timer = this.registerDisposable(new OneShotTimer(() => this.mendFault(), GRACE));
  private suspected: Fault | undefined;

  constructor(private readonly player: PlayerContext) {
    super();
  }

  /** Due after each change of the state and with each look at the progress. */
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
