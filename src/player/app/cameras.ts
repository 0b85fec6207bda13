import { buildQueryString } from '../../base/net/query-strings';
import { PlayerTypes } from '../../base/values/player-numbers';
import type { PlayerType } from '../video/player-context';
import type { ApplicationContext } from './application-context';

export const isOtherCamera = (type?: PlayerType) => type === PlayerTypes.Camera;

/**
 * Switches between cameras that show the same moment. Each camera is a video of its own: the first one plays in the
 * main player, any other in a second player.
 */
export class Cameras {
  constructor(private readonly application: ApplicationContext) {}

  /** Type of the player with the video that is watched: the main one, unless another camera shows. */
  get playerType(): PlayerType {
    return isOtherCamera(this.application.players.presentingPlayer?.playerType) ? PlayerTypes.Camera : PlayerTypes.Main;
  }

  /** Continues at the same time with the camera at `index` in the video's list. */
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
      // The argument `start` would mark the video as a clip that begins there.
      startSeconds: time,
      // The service sends the list of cameras only with the main video.
      multifeed_metadata_list: feeds.map(buildQueryString).join(),
    };
    loading.loadVideoFromVars(vars, PlayerTypes.Camera, true);
  }

  setRate(rate: number): void {
    this.application.players.getPlayerByType(PlayerTypes.Camera)?.setRate(rate);
  }

  /** Ends the other cameras, which belong to the last video. */
  returnToMainPlayer(): void {
    const { players } = this.application;
    players.presentPlayer(players.mainPlayer);
    players.removePlayer(PlayerTypes.Camera);
  }
}
