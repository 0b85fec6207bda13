/*
 * Gives playback 15 seconds to begin, counted from the call that starts the timer. If it hasn't
 * begun by then, a stall despite buffered media is recorded first, then the statistics get their
 * report, and only then may the media be attached again, so the report describes the element
 * before that. Listeners are told last.
 */
import { Disposable } from '../../base/events/disposable';
import { OneShotTimer } from '../../base/timing/timers';
import { formatErrorDetails } from '../state/playback-error';
import { StateFlag } from '../state/player-state';
import type { PlayerContext } from '../video/player-context';

const TIMEOUT = 15000;
/** Seconds. If at least this much media is buffered, playback isn't waiting for data. */
const ENOUGH_AHEAD = 5;

/** Reports a playback that hasn't started in time. In an experiment, its media is also loaded again. */
export class LoadTimeout extends Disposable {
  private readonly timer = this.registerDisposable(new OneShotTimer(() => this.onLoadSoftTimeout(), TIMEOUT));
  /** How often the media was loaded again, in all videos of this player. */
  private reattachCount = 0;

  constructor(private readonly player: PlayerContext) {
    super();
  }

  start(): void {
    this.timer.start();
  }

  stop(): void {
    this.timer.stop();
  }

  private onLoadSoftTimeout(): void {
    const { player } = this;
    const isOver = player.videoData.playbackStarted || player.states.state.isError();
    // A timeout dropped here isn't made up for later, for instance when the page returns to the
    // foreground, unless the timer is started again.
    if (isOver || !player.mediaElement || player.isPageBackground()) return;
    const isStalled = this.isStalledWithMedia();
    if (isStalled) this.reportStall();
    this.reportTimeout(isStalled);
    // With a limit of 2, the first two timeouts attach the media again and later ones only report.
    // Starting or stopping the timer doesn't reset the count.
    if (this.reattachCount < player.config.experiments.getNumber('html5_reattach_resource_after_timeout_limit')) {
      this.reattachCount++;
      player.recovery.reattachResource();
    }
    player.publish('loadsofttimeout');
  }

  private isStalledWithMedia(): boolean {
    const { mediaElement, videoData } = this.player;
    // An element without metadata, or media that isn't adaptive, doesn't count as stalled, however
    // much is buffered.
    if (!mediaElement?.getReadyState() || !videoData.formatSet?.isAdaptive()) return false;
    return mediaElement.getBufferedAheadOfCurrentTime() >= ENOUGH_AHEAD;
  }

  private reportStall(): void {
    const { states, diagnostics } = this.player;
    states.setPlayerState(states.state.addStateFlags(StateFlag.Buffering));
    diagnostics.logRebufferReason('load_soft_timeout');
    this.player.publish('playbackstalledatstart');
  }

  private reportTimeout(isStalled: boolean): void {
    const { statsReporter, loading, resources, mediaElement, diagnostics } = this.player;
    // Without a reporter the rebuffer records aren't flushed either, but the caller goes on with
    // the other steps.
    if (!statsReporter) return;
    diagnostics.flushRebufferRecords();
    const details: Record<string, unknown> = { restartmsg: isStalled ? '1' : '0' };
    if (loading.hasPlaybackHold()) details.prerolls = loading.playbackHolds.join(',');
    // Where keys coincide, the element's values replace those of the loader. A missing loader or
    // element adds nothing.
    Object.assign(details, resources.loader?.getLoaderDebugInfo(), mediaElement?.getDebugInfo());
    statsReporter.onError('qoe.start15s', formatErrorDetails(details));
  }
}
