import { PlayerState, PlayerStateChange, StateFlag } from '../state/player-state';
import type { PlayerContext } from './player-context';

/** With this many seconds buffered it is the decoder that playback waits for. */
const DECODER_STALL_AHEAD = 5;

/** Holds the state of a playback, keeps what depends on it in step, and tells of each change in order. */
export class StateChanges {
  state = new PlayerState();
  /** What is still to be told, the change that is being told first: a subscriber may make further ones. */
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

  /** Playback ran dry, or the device can't keep up with the quality. */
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

  /** Only its end tells how long a live video was. */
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

  /** Runs at once, or after the changes so far while one of them is being told. */
  whenTold(action: () => void): void {
    if (this.queue.length) this.queue.push(action);
    else action();
  }

  /** Tells of nothing that `action` changes before all of it is done: whoever hears of one thing finds the others, too. */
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
    // The queue may grow meanwhile.
    for (const tell of this.queue) if (!this.player.isDisposed()) tell();
    this.player.elementWatch.look();
  }

  private publishChange(change: PlayerStateChange): void {
    const { player } = this;
    player.cueRanges.evaluateCueRanges();
    if (change.previous.hasStateFlag(StateFlag.Seeking)) player.cueRanges.evaluateAfterSeek();
    player.publish('statechange', change);
  }

  /** The page or the browser paused the media, or refused to play it. */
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
