import { buildQueryString } from '../../base/net/query-strings';
import { PlayerTypes } from '../../base/values/player-numbers';
import type { PlayerType } from '../video/player-context';
import type { ApplicationContext } from './application-context';

export const isOtherCamera = (type?: PlayerType) => type === PlayerTypes.Camera;

/**
 * The same moment from other cameras. Each of them is a video of its own. The first one's belongs to the main player, that
 * of any other to a player beside it.
 */
export class Cameras {
  constructor(private readonly application: ApplicationContext) {}

  /** Type of the player with the video that is watched: the main one, unless another camera shows. */
  get playerType(): PlayerType {
    return isOtherCamera(this.application.players.presentingPlayer?.playerType) ? PlayerTypes.Camera : PlayerTypes.Main;
  }

  /** The other camera goes on where this one is. */
  switchToCamera(index: number): void {
    const { commands, loading, players } = this.application;
    const { multifeedMetadataList: feeds, videoId } = players.getVideoData();
    const { id } = feeds[index];
    if (id === videoId) return;
    const mainVideo = players.getMainVideoData();
    const time = mainVideo.isLivePlayback ? undefined : players.getCurrentTime();
    if (id === mainVideo.videoId) {
      players.setPresentingPlayer(PlayerTypes.Main);
      if (time !== undefined) {
        commands.isHostSeek = false;
        commands.seekFromApi(time);
      }
      commands.startPlayback();
      return;
    }
    players.setPresentingPlayer(PlayerTypes.Camera);
    this.setRate(players.mainPlayer.playbackRate);
    const vars = {
      video_id: id,
      title: mainVideo.title,
      // Not "start", which would mark the rest as a clip.
      startSeconds: time,
      // The service tells it only with the main video.
      multifeed_metadata_list: feeds.map(buildQueryString).join(),
    };
    loading.loadVideoFromVars(vars, PlayerTypes.Camera, true);
  }

  setRate(rate: number): void {
    this.application.players.getPlayerByType(PlayerTypes.Camera)?.setRate(rate);
  }

  /** For another video: the other cameras were the last one's. */
  returnToMainPlayer(): void {
    const { players } = this.application;
    players.presentPlayer(players.mainPlayer);
    players.removePlayer(PlayerTypes.Camera);
  }
}
