import type { PlayerTime } from '../../media/time-lines';
import type { ApplicationContext } from '../app/application-context';
import { StateFlag } from '../state/player-state';
import type { PlayerType } from '../video/player-context';
import type { VideoPlayer } from '../video/video-player';

/** The values that a progress bar shows, in seconds. */
export interface ProgressState {
  allowSeeking: boolean;
  clipEnd: number;
  clipStart: number;
  current: number;
  displayedStart: number;
  duration: number;
  ingestionTime: number | undefined;
  isPeggedToLive: boolean;
  /** End of the loaded media around the current position. */
  loaded: number;
  seekableEnd: number;
  seekableStart: number;
}

export function describeProgress(
  application: ApplicationContext,
  type?: PlayerType,
): Omit<ProgressState, 'current' | 'duration'> {
  const { players } = application;
  const { clipEnd, clipStart } = players.getVideoData();
  const player = players.getPlayerByType(type) ?? players.mainPlayer;
  const { live, seeking } = player;
  return {
    allowSeeking: application.allowsSeeking(),
    clipEnd,
    clipStart,
    displayedStart: -1,
    ingestionTime: live.getLiveIngestionTime(),
    isPeggedToLive: live.isAtLiveHead(),
    loaded: getLoadedEnd(players.presentingPlayer),
    seekableEnd: isHeldAtHead(player) ? seeking.getCurrentTime() : seeking.getSeekableEnd(),
    seekableStart: seeking.getSeekableStart(),
  };
}

/** Returns the end of the loaded media around the current position or, if nothing is loaded there, the position. */
function getLoadedEnd(player: VideoPlayer | null): PlayerTime {
  if (!player) return 0;
  const end = player.mediaElement?.getBufferedEndAtCurrentTime() ?? Number.NaN;
  return Number.isNaN(end) ? player.seeking.getCurrentTime() : player.seeking.toPlayerTime(end);
}

/** Whether a live video plays its newest part. The progress bar then ends at the current time. */
function isHeldAtHead({ live, states, videoData }: VideoPlayer): boolean {
  if (!videoData.isLivePlayback || states.state.hasStateFlag(StateFlag.Unstarted)) return false;
  return live.isAtLiveHead() || live.isPeggedToLive() || videoData.isLiveWithoutDvr();
}
