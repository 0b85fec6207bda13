import { StateFlag } from '../state/player-state';
import { PlayerApi } from './player-api';

/** The player's API for the scripts of ads. Commands such as `playVideo` act on the ad, not on the video. */
export class AdPlayerApi extends PlayerApi {
  override playVideo(): void {
    const { commands } = this.application;
    if (this.states?.state.hasStateFlag(StateFlag.Unstarted)) this.markWaiting(false);
    commands.markScriptedPlayback(true, this.playerType);
    commands.startPlayback(this.playerType);
  }

  override pauseVideo(): void {
    this.application.commands.pausePlayback(this.playerType);
    if (this.states?.state.isNotStarted()) this.markWaiting(true);
  }

  private get states() {
    return this.application.players.getPlayerByType(this.playerType)?.states;
  }

  /** Shows an ad that hasn't started yet as paused, because the controls then offer the viewer a way to start it. */
  private markWaiting(isWaiting: boolean): void {
    const { states } = this;
    const added = isWaiting ? StateFlag.Paused : 0;
    states?.setPlayerState(states.state.updateStateFlags(added, isWaiting ? 0 : StateFlag.Paused));
  }

  override seekTo(seconds: number, allowSeekAhead?: boolean | number, delayMs?: number): void {
    const { commands } = this.application;
    commands.markScriptedPlayback(true, this.playerType);
    commands.seekPlayer(seconds, allowSeekAhead, delayMs, this.playerType);
  }

  override seekBy(seconds: number, allowSeekAhead?: boolean | number, delayMs?: number): void {
    this.seekTo(this.application.players.getCurrentTime() + seconds, allowSeekAhead, delayMs);
  }

  /** Stops the ad and the video that it belongs to. */
  override stopVideo(): void {
    this.application.loading.stopPlayback();
  }
}
