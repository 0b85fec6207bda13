import { AFTER_MEDIA_END, CueRange } from '../cues/cue-range';
import type { PlayerType } from '../video/player-context';
import type { VideoPlayer } from '../video/video-player';
import type { ApplicationContext, PlayerVars } from './application-context';

interface QueuedVideo {
  readonly vars: PlayerVars;
  readonly type: PlayerType;
  readonly range: CueRange;
  /** The player during whose playback the queued video starts. */
  readonly player: VideoPlayer;
}

/** Prepares one video while another plays, and starts it when the playing video reaches a given time. */
export class QueuedPlayback {
  private queued: QueuedVideo | null = null;
  /** The player that loads the queued video in advance. */
  private preparedPlayer: VideoPlayer | null = null;

  constructor(private readonly application: ApplicationContext) {}

  /** Prepares a video that starts when the playing one reaches `startMs`, by default at its end. */
  enqueueVideo(vars: PlayerVars, type?: PlayerType, startMs = Number.POSITIVE_INFINITY): void {
    this.clearQueuedPlayback();
    const { loading, players } = this.application;
    const player = players.presentingPlayer ?? players.mainPlayer;
    const playerType = type || player.playerType;
    if (startMs <= players.getCurrentTime() * 1000) {
      players.setPresentingPlayer(playerType);
      loading.loadVideoFromVars(vars, playerType);
      return;
    }
    const start = Number.isFinite(startMs) ? startMs : AFTER_MEDIA_END;
    const range = new CueRange(start, AFTER_MEDIA_END, { namespace: 'queued' });
    this.queued = { vars, type: playerType, range, player };
    this.preparedPlayer = this.application.preloaded.preparePlayer(vars, playerType);
    this.preparedPlayer.loading.startLoad(true);
    player.cueRanges.addCueRanges([range]);
  }

  isQueueEmpty(): boolean {
    return !this.queued;
  }

  /** Plays the queued video. Called when the playing video has reached the chosen time. */
  startQueuedVideo(): void {
    if (!this.queued) return;
    const { vars, type } = this.queued;
    this.application.players.setPresentingPlayer(type);
    this.application.loading.loadVideoFromVars(vars, type);
    this.clearQueuedPlayback();
  }

  clearQueuedPlayback(): void {
    this.queued?.player.cueRanges.removeCueRanges(this.queued.range);
    this.queued = null;
    this.preparedPlayer?.dispose();
    this.preparedPlayer = null;
  }

  /**
   * Returns the player that was prepared for the queued video. From now on, it belongs to the caller. Returns null if
   * another video is queued.
   */
  takeQueuedPlayer(type: PlayerType, videoId: string | undefined): VideoPlayer | null {
    const player = this.preparedPlayer;
    if (!player || player.playerType !== type || player.videoData.videoId !== videoId) return null;
    this.preparedPlayer = null;
    return player;
  }
}
