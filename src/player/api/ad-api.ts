import { PlayerApi } from './player-api';

/** What the ads' scripts get instead of the player: its commands act on the ad. */
export class AdPlayerApi extends PlayerApi {
  override playVideo(): void {
    const { commands } = this.application;
    commands.markScriptedPlayback(true, this.playerType);
    commands.startPlayback(this.playerType);
  }

  override pauseVideo(): void {
    this.application.commands.pausePlayback(this.playerType);
  }

  override seekTo(seconds: number, allowSeekAhead?: boolean | number, delayMs?: number): void {
    const { commands } = this.application;
    commands.markScriptedPlayback(true, this.playerType);
    commands.seekPlayer(seconds, allowSeekAhead, delayMs, this.playerType);
  }

  override seekBy(seconds: number, allowSeekAhead?: boolean | number, delayMs?: number): void {
    this.seekTo(this.application.players.getCurrentTime() + seconds, allowSeekAhead, delayMs);
  }

  /** Ends the ad with the video that it belongs to. */
  override stopVideo(): void {
    this.application.loading.stopPlayback();
  }
}
