import { StateFlag } from '../state/player-state';
import { PlayerApi } from './player-api';

/** What the ads' scripts get instead of the player: its commands act on the ad. */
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

  /** An ad that waits with its start for the viewer shows as paused: they need the controls to let it begin. */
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

  /** Ends the ad with the video that it belongs to. */
  override stopVideo(): void {
    this.application.loading.stopPlayback();
  }
}
