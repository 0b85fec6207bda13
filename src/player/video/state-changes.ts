import { PlayerState, PlayerStateChange, StateFlag } from '../state/player-state';
import type { PlayerContext } from './player-context';

/** Seconds. If playback stalls although at least this much media is buffered, the decoder must be too slow. */
const DECODER_STALL_AHEAD = 5;

/** Holds the state of a playback, updates what depends on the state, and reports its changes in the right order. */
export class StateChanges {
  state = new PlayerState();
  /** Functions that report changes. The first one is running now, and its listeners may cause further changes. */
  private readonly queue: (() => void)[] = [];

  constructor(private readonly player: PlayerContext) {}

  setPlayerState(state: PlayerState): void {
    if (state.isSameState(this.state)) return;
    const change = new PlayerStateChange(state, this.state);
    this.state = state;
    const isOutermost = !this.queue.length;
    this.queue.push(() => this.publishChange(change));
    try {
      this.followChange(change);
      if (isOutermost) this.tellAll();
    } finally {
      if (isOutermost) this.queue.length = 0;
    }
  }

  private followChange(change: PlayerStateChange): void {
    const { player } = this;
    if (change.getStateFlagChange(StateFlag.Buffering) > 0) this.checkRebuffer(change);
    this.followLoadTimeout(change);
    if (isSeekToResume(change)) player.playback.playVideo();
    if (change.state.hasStateFlag(StateFlag.Ended) && player.videoData.isLiveWithDvr()) this.fixLiveLength();
    this.followLiveManifest(change);
    if (player.statsReporter && !player.statsReporter.isDisposed()) player.statsReporter.onStateChange(change);
  }

  /**
   * Called when playback stalls. If there is enough media, the device is too slow for the quality, which may then be
   * lowered.
   */
  private checkRebuffer({ state, previous }: PlayerStateChange): void {
    const { resources, mediaElement, videoData, quality, diagnostics } = this.player;
    const isSeek = previous.hasStateFlag(StateFlag.Seeking) || mediaElement?.isSeeking();
    if (isSeek || !state.isPlaying() || !resources.loader) return;
    resources.loader.rebuffered = true;
    diagnostics.flushRebufferRecords();
    const ahead = mediaElement?.getBufferedAheadOfCurrentTime() ?? 0;
    if (ahead < DECODER_STALL_AHEAD || !videoData.videoFormat) return;
    if (quality.policy.recordPlaybackStall(videoData.videoFormat)) quality.applyQualityConstraint('b');
  }

  private followLoadTimeout(change: PlayerStateChange): void {
    const { loadTimeout, videoData } = this.player;
    const playing = change.getStateFlagChange(StateFlag.Playing);
    if (playing < 0 || change.getStateFlagChange(StateFlag.PausedByPage) > 0) loadTimeout.stop();
    const isHeldByPage = change.state.hasStateFlag(StateFlag.PausedByPage);
    if (playing > 0 && !videoData.playbackStarted && !isHeldByPage) loadTimeout.start();
  }

  /** Corrects the length of a live video, which is known only at its end. */
  private fixLiveLength(): void {
    const { player } = this;
    const end = player.seeking.getCurrentTime();
    if (end !== player.videoData.lengthSeconds) {
      player.videoData.lengthSeconds = end;
      player.raiseVideoDataChange();
    }
    player.progress.syncProgress(true);
  }

  private followLiveManifest(change: PlayerStateChange): void {
    const { isLivePlayback, manifest } = this.player.videoData;
    if (!isLivePlayback || !manifest) return;
    const playing = change.getStateFlagChange(StateFlag.Playing);
    if (playing < 0) manifest.refreshTimer?.stop();
    else if (playing > 0) manifest.resume();
  }

  /** Runs `action` at once or, while changes are being reported, after all of them. */
  whenTold(action: () => void): void {
    if (this.queue.length) this.queue.push(action);
    else action();
  }

  /** Runs `action`. Listeners hear of its changes only when `action` has finished. */
  tellAfter(action: () => void): void {
    if (this.queue.length) {
      action();
      return;
    }
    this.queue.push(action);
    try {
      this.tellAll();
    } finally {
      this.queue.length = 0;
    }
  }

  private tellAll(): void {
    // This loop also runs what listeners add to the queue in the meantime.
    for (const tell of this.queue) if (!this.player.isDisposed()) tell();
    this.player.elementWatch.look();
  }

  private publishChange(change: PlayerStateChange): void {
    const { player } = this;
    player.cueRanges.evaluateCueRanges();
    if (change.previous.hasStateFlag(StateFlag.Seeking)) player.cueRanges.evaluateAfterSeek();
    player.publish('statechange', change);
  }

  /** Marks the video as paused by the page or the browser, which have paused the media or have refused to play it. */
  markDomPaused(reason: string): void {
    const added = StateFlag.PausedByPage | StateFlag.Paused;
    this.setPlayerState(this.state.updateStateFlags(added, StateFlag.Playing | StateFlag.Buffering));
    this.player.diagnostics.logQoeValue('dompaused', reason);
    this.player.publish('onDompaused');
  }
}

function isSeekToResume(change: PlayerStateChange): boolean {
  return (
    change.getStateFlagChange(StateFlag.Seeking) < 0 &&
    change.state.hasStateFlag(StateFlag.Playing) &&
    !change.state.hasStateFlag(StateFlag.SeekPending | StateFlag.Ended | StateFlag.Suspended)
  );
}
