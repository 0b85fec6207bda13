import type { PlayerModuleApi } from '../../player/api/module-api';
import type { PlayerType } from '../../player/video/player-context';

/** What a progress bar reads, in seconds. */
export interface ProgressState {
  current: number;
  duration: number;
  isPeggedToLive: boolean;
  /** End of the media that is loaded around the position. */
  loaded: number;
  seekableStart: number;
  seekableEnd: number;
}

export function getProgressState(api: PlayerModuleApi, type?: PlayerType): ProgressState {
  return api.getProgressState(type) as unknown as ProgressState;
}
