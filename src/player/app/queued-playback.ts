import { AFTER_MEDIA_END, CueRange } from '../cues/cue-range';
import type { PlayerType } from '../video/player-context';
import type { VideoPlayer } from '../video/video-player';
import type { ApplicationContext, PlayerVars } from './application-context';

interface QueuedVideo {
  readonly vars: PlayerVars;
  readonly type: PlayerType;
  readonly range: CueRange;
  /** The player whose time decides. */
  readonly player: VideoPlayer;
}

/** One video that is prepared while another plays, and takes over at a media time. */
export class QueuedPlayback {
  private queued: QueuedVideo | null = null;
  /** Loads the queued video already. */
  private preparedPlayer: VideoPlayer | null = null;

  constructor(private readonly application: ApplicationContext) {}

  /** Prepares a video that starts at a media time of the presenting player. */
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

  /** The queued video's time has come ("crn_queued"). */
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

  /** Hands over the player that was prepared for the queued video; the queue forgets it. */
  takeQueuedPlayer(type: PlayerType, videoId: string | undefined): VideoPlayer | null {
    const player = this.preparedPlayer;
    if (!player || player.playerType !== type || player.videoData.videoId !== videoId) return null;
    this.preparedPlayer = null;
    return player;
  }
}
