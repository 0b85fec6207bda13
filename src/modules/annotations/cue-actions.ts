import type { DisposableLike } from '../../base/events/disposable';
import type { PlayerModuleApi } from '../../player/api/module-api';
import { CueRange, type CueRangeOptions } from '../../player/cues/cue-range';
import { addPlayerCueRanges, removePlayerCueRanges } from '../../player/modules/player-facade';
import type { PlayerType } from '../../player/video/player-context';

/** An action for one part of the video. Times are in milliseconds. */
export interface CueAction extends CueRangeOptions {
  readonly start: number;
  readonly end: number;
  readonly onEnter: () => void;
  readonly onExit?: () => void;
}

/** Runs actions when playback enters and leaves parts of one video. */
export class CueActions implements DisposableLike {
  private ranges: CueRange[] = [];

  /** `playerType`: the player whose position in the video starts the actions. */
  constructor(
    private readonly api: PlayerModuleApi,
    private readonly playerType: PlayerType,
    private readonly namespace = 'annotations_module',
  ) {}

  /** Adds actions. If playback is already in an action's part of the video, the action runs at once. */
  add(...actions: readonly CueAction[]): void {
    const { namespace } = this;
    const added = actions.map(({ start, end, onEnter, onExit, ...options }) => {
      const range = new CueRange(start, end, { ...options, namespace });
      range.subscribe('onEnter', onEnter);
      if (onExit) range.subscribe('onExit', onExit);
      return range;
    });
    this.ranges.push(...added);
    addPlayerCueRanges(this.api, added, this.playerType);
  }

  /** Removes the actions with this id. Without an id, removes all. */
  remove(id?: string): void {
    const removed = this.ranges.filter((range) => id === undefined || range.id === id);
    this.ranges = this.ranges.filter((range) => !removed.includes(range));
    removePlayerCueRanges(this.api, removed, this.playerType);
    for (const range of removed) range.dispose();
  }

  dispose(): void {
    this.remove();
  }
}
