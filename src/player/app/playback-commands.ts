import { setStoredValue } from '../../base/storage/stored-values';
import { AppStates, PlayerTypes } from '../../base/values/player-numbers';
import { getSharedVideoElement } from '../../media/mime-support';
import { type ErrorDetails, PlaybackError } from '../state/playback-error';
import { StateFlag } from '../state/player-state';
import type { PlayerType } from '../video/player-context';
import type { VideoPlayer } from '../video/video-player';
import { Layer } from '../view/layers';
import type { ApplicationContext, StatsPanel } from './application-context';

const PUBLIC_PLAYBACK_RATES: readonly number[] = [0.25, 0.5, 0.75, 1, 1.25, 1.5, 2];
const NORMAL_RATE_ONLY: readonly number[] = [1];

/** Play, pause, seek and the other commands that the API, the controls and the modules give. */
export class PlaybackCommands {
  /**
   * The overlay with technical facts about the playback. Null until the menus' script has loaded, which contains the
   * overlay.
   */
  private statsPanel: StatsPanel | null = null;
  private isStatsPanelWanted = false;
  /**
   * Whether the host page, and not the viewer, made the last seek. Some seeks only show their target time, without
   * moving the playback. After such a seek by the page, a play command moves the playback there. After one by the
   * viewer it doesn't, because viewers may press play while they still drag the slider.
   */
  isHostSeek = false;

  constructor(private readonly application: ApplicationContext) {}

  startPlayback(type?: PlayerType): void {
    const { config, loading, players, states } = this.application;
    const player = players.getPlayerByType(type);
    if (!player) return;
    if (this.isHostSeek && player.states.state.hasStateFlag(StateFlag.SeekPending)) player.seeking.completeSeek();
    const { state } = player.states;
    if (states.appState === AppStates.Cued) {
      loading.startInitialPlayback();
    } else if (state.isError() && config.experiments.isEnabled('html5_restore_userreload_killswitch')) {
      loading.reloadVideo('user');
    } else {
      if (this.statsPanel?.visible) this.statsPanel.start();
      const isEnded = state.hasStateFlag(StateFlag.Ended);
      if (isEnded) this.seekPlayer(0);
      // After the end, the seek to the start begins the playback by itself, unless the video was paused at its end.
      if (!isEnded || !state.hasStateFlag(StateFlag.Playing)) player.playback.playVideo();
    }
  }

  pausePlayback(type?: PlayerType): void {
    this.forgetPlayWish(type)?.playback.pauseVideo();
  }

  /** Pauses the video and ends all requests for its media. */
  stopLoading(type?: PlayerType): void {
    this.forgetPlayWish(type)?.playback.stopLoading();
  }

  /** Keeps the player from starting by itself when the network is back. Returns the player. */
  private forgetPlayWish(type?: PlayerType): VideoPlayer | null {
    const player = this.application.players.getPlayerByType(type);
    if (player) player.networkWait.isPlayWanted = false;
    return player;
  }

  /**
   * Seeks to this time. If `allowSeekAhead` is false, only shows the time, without moving the playback. With `delayMs`,
   * the playback moves there after that many milliseconds.
   */
  seekPlayer(seconds: number, allowSeekAhead?: boolean | number, delayMs?: number, type?: PlayerType): void {
    const { loading, players, states } = this.application;
    if (!players.getPlayerByType(type)) return;
    if (states.appState === AppStates.Cued) loading.startInitialPlayback();
    // Looks the player up again, because the start may have replaced it with one that was prepared for the video.
    const player = players.getPlayerByType(type);
    player?.live.place.leave();
    player?.seeking.seekTo(seconds, isSeekAheadAllowed(allowSeekAhead), delayMs);
  }

  seekFromApi(seconds: number, allowSeekAhead?: boolean | number, delayMs?: number, type?: PlayerType): void {
    const { modules, players } = this.application;
    const player = players.getPlayerByType(type);
    if (player && (player.playerType === PlayerTypes.Ad || player.videoData.isLiveWithoutDvr())) return;
    if (players.computePresentingPlayerType() === PlayerTypes.Remote) {
      modules.slots.remote?.sendControlCommand('control_seek', seconds, isSeekAheadAllowed(allowSeekAhead));
    } else {
      this.seekPlayer(seconds, allowSeekAhead, delayMs, type);
    }
  }

  getAvailablePlaybackRates(): readonly number[] {
    return this.application.config.supportsPlaybackRate ? PUBLIC_PLAYBACK_RATES : NORMAL_RATE_ONLY;
  }

  /** Returns the allowed rate that is nearest to `rate`, in the direction of normal speed. */
  snapPlaybackRate(rate: number): number {
    const rates = this.getAvailablePlaybackRates();
    if (rate < 1) return rates.find((allowed) => allowed >= rate)!;
    return rates.filter((allowed) => allowed <= rate).pop()!;
  }

  applyPlaybackRate(rate: number, store = false): void {
    if (typeof rate !== 'number' || Number.isNaN(rate)) return;
    const { cameras, config, events, players } = this.application;
    const allowedRate = this.snapPlaybackRate(rate);
    if (players.mainPlayer.playbackRate === allowedRate) return;
    players.mainPlayer.setRate(allowedRate);
    cameras.setRate(allowedRate);
    if (store && !config.isEmbed) setStoredValue('zv-player-playback-rate', allowedRate);
    events.raiseApiEvent('onPlaybackRateChange', allowedRate);
  }

  setMainPlayerLoop(loop: boolean): void {
    const { events, players } = this.application;
    const { mainPlayer } = players;
    if (players.presentingPlayer !== mainPlayer || mainPlayer.loop === loop) return;
    mainPlayer.setLoop(loop);
    events.raiseInternalEvent('loopchange', loop);
  }

  /** Stores whether the next video starts by itself. `state` is one of `AutonavStates`. */
  storeAutonavState(state: number): void {
    const { events, players } = this.application;
    players.getMainVideoData().autonavState = state;
    setStoredValue('zv-player-autonavstate', state);
    events.raiseInternalEvent('autonavchange', state);
  }

  markScriptedPlayback(flag: boolean, type?: PlayerType): void {
    const { players } = this.application;
    if (flag && players.getPlayerByType(type) === players.mainPlayer) players.getMainVideoData().startedByApi = true;
  }

  setVideoInfoVisible(show: boolean): void {
    this.isStatsPanelWanted = show;
    this.updateStatsPanel();
    if (show) this.application.players.presentingPlayer?.diagnostics.logQoeValue('sfn', '1', true);
  }

  /** Shows or hides the statistics panel. Loads its script when somebody first wants to see it. */
  updateStatsPanel(): void {
    const { modules } = this.application;
    if (this.isStatsPanelWanted) modules.loadMenus();
    const panel = (this.statsPanel ??= this.createStatsPanel());
    if (!panel) return;
    const wasVisible = panel.visible;
    if (this.isStatsPanelWanted) panel.show();
    else panel.hide();
    const { remote } = modules.slots;
    if (remote?.loaded && panel.visible !== wasVisible) remote.sendStatsDebugCommand();
  }

  /** Stops updating the statistics panel until the next play command. */
  stopVideoInfoRefresh(): void {
    this.statsPanel?.stop();
  }

  private createStatsPanel(): StatsPanel | null {
    const { menus } = this.application.modules.slots;
    if (!menus) return null;
    const panel = this.application.registerDisposable(menus.createStatsPanel());
    this.application.rootView.insertIntoPlayerLayer(panel.element, Layer.Overlay);
    // A new panel is visible, but its values aren't updated: hides it until `show` is called.
    panel.hide();
    return panel;
  }

  reportMainPlayerError(code: string, details: ErrorDetails = {}): void {
    this.application.players.mainPlayer.recovery.onPlaybackError(new PlaybackError(code, false, details));
  }

  canPlayMimeType(type: string): boolean {
    return Boolean(getSharedVideoElement().canPlayType?.(type));
  }

  isAutoplayRequested(): boolean {
    const { config, players } = this.application;
    return players.getMainVideoData().isAutoplayOrDetailPage(config);
  }
}

function isSeekAheadAllowed(flag: boolean | number | undefined): boolean {
  return flag !== false && flag !== 0;
}
