import { buildQueryString } from '../../base/net/query-strings';
import { PlayerTypes } from '../../base/values/player-numbers';
import type { PlayerArgs } from '../../videodata/argument-parsers';
import type { PlayerType } from '../video/player-context';
import type { ApplicationContext } from './application-context';

export const isOtherCamera = (type?: PlayerType) => type === PlayerTypes.Camera;

/** Writes the list of cameras as an argument for another camera, because the service sends it only with the main video. */
export const writeCameraList = (feeds: readonly PlayerArgs[]) => feeds.map(buildQueryString).join();

/**
 * Switches between cameras that film the same event. Each camera is a separate video: the first one plays in the main
 * player, any other in a second player.
 */
export class Cameras {
  constructor(private readonly application: ApplicationContext) {}

  /** Type of the player that the viewer watches: the main player, unless another camera is shown. */
  get playerType(): PlayerType {
    return isOtherCamera(this.application.players.presentingPlayer?.playerType) ? PlayerTypes.Camera : PlayerTypes.Main;
  }

  /** Shows another camera at the same time of the event. `index` is the camera's place in the video's list. */
  switchToCamera(index: number): void {
    const { commands, loading, players } = this.application;
    const { multifeedMetadataList: feeds, videoId } = players.getVideoData();
    const { id } = feeds[index];
    if (id === videoId) return;
    const mainVideo = players.getMainVideoData();
    const time = mainVideo.isLivePlayback ? undefined : players.getCurrentTime();
    if (id === mainVideo.videoId) {
      this.returnToMainPlayer();
      if (time !== undefined) {
        commands.isHostSeek = false;
        commands.seekFromApi(time);
      }
      // If an ad is due at this time, it has the screen now, and the video goes on after it.
      if (players.presentingPlayer === players.mainPlayer) commands.startPlayback();
      return;
    }
    players.setPresentingPlayer(PlayerTypes.Camera);
    this.setRate(players.mainPlayer.playbackRate);
    const vars = {
      video_id: id,
      title: mainVideo.title,
      // Not named `start`, because that argument would mark the video as a clip that begins there.
      startSeconds: time,
      multifeed_metadata_list: writeCameraList(feeds),
    };
    loading.loadVideoFromVars(vars, PlayerTypes.Camera, true);
  }

  setRate(rate: number): void {
    this.application.players.getPlayerByType(PlayerTypes.Camera)?.setRate(rate);
  }

  /**
   * Shows the main player again and removes the second one: a new video may have no other cameras, and the next camera
   * must not report the state of the last one.
   */
  returnToMainPlayer(): void {
    const { players } = this.application;
    players.presentPlayer(players.mainPlayer);
    players.removePlayer(PlayerTypes.Camera);
  }
}
