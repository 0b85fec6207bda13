import type { PlayerRegistry } from '../../../player/app/player-registry';
import { BEFORE_MEDIA_START, type CueRange } from '../../../player/cues/cue-range';
import type { PlayerListeners } from '../../../player/modules/player-listeners';
import { type PlayerState, StateFlag } from '../../../player/state/player-state';
import { AD_NAMESPACE } from './ad-cue-range';

/**
 * Delays breaks while the viewer drags the progress bar or has paused. Afterwards, only the break at the new position
 * is shown.
 */
export class DueRanges {
  private isWaiting = false;

  constructor(
    private readonly players: PlayerRegistry,
    private readonly playerEvents: PlayerListeners,
    private readonly onDue: (range: CueRange) => void,
  ) {}

  enter(range: CueRange, seekEnd: 'endseeking' | 'applicationplayerstatechange' = 'endseeking'): void {
    const { state } = this.players.mainPlayer.states;
    if (state.hasStateFlag(StateFlag.SeekPending)) this.waitFor(seekEnd);
    else if (state.isPausedByViewer() || this.isEnding(state)) this.waitFor('applicationplayerstatechange');
    else this.onDue(range);
  }

  /** Returns true after a seek to the very end of the video. The break there waits until the video has ended. */
  private isEnding(state: PlayerState): boolean {
    const { seeking } = this.players.mainPlayer;
    return state.hasStateFlag(StateFlag.PausedForSeek) && seeking.getCurrentTime() >= seeking.getDuration();
  }

  private waitFor(event: 'endseeking' | 'applicationplayerstatechange'): void {
    if (this.isWaiting) return;
    this.isWaiting = true;
    const key = this.playerEvents.listen(event, () => {
      this.playerEvents.unlisten(key);
      this.isWaiting = false;
      this.enterAll();
    });
  }

  private enterAll(): void {
    const { cueRanges, seeking } = this.players.mainPlayer;
    const time = 1000 * seeking.getCurrentTime();
    // The break before the video is due at any position, because it delays the start.
    const isDue = ({ start }: CueRange) => start <= BEFORE_MEDIA_START;
    const ranges = cueRanges
      .getCueRanges()
      .filter((one) => one.namespace === AD_NAMESPACE && (isDue(one) || one.contains(time)));
    // After a drag to the very end, the break there waits for the next change of the video's state: the video is about
    // to end.
    for (const range of ranges) this.enter(range, 'applicationplayerstatechange');
  }
}
