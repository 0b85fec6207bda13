import { Disposable } from '../../../base/events/disposable';
import type { PlayerState } from '../../../player/state/player-state';
import { adErrors, createAdPlayError } from '../../toolkit/core/ad-errors';
import type { AdsManager } from '../../toolkit/managers/ads-manager';
import { AdLogError, AdLogEvent, describeAdError } from '../ad-log';
import type { AdModule } from '../ad-module';
import type { InstreamAdReports } from './instream-ad-reports';
import { PausableTimeout } from './pausable-timeout';
import { announceAd } from './player-ad';

/** An ad is given up after it has buffered for this many milliseconds in total. */
const BUFFER_LIMIT = 15_000;

/** One ad that plays in place of the video. Its start and its end are each reported once to host and service. */
export class InstreamAdRun extends Disposable {
  /** True from the ad's start to its end, also while it is paused. */
  isRunning = false;
  /** True while the ad runs and isn't paused. */
  isPlaying = false;
  isSkipped = false;
  /** True once the ad's end or failure has been reported. */
  isOver = false;
  private isAbandoned = false;
  private readonly bufferLimit = getBufferLimit(this.module);
  private readonly bufferTimeout = this.registerDisposable(new PausableTimeout(() => this.giveUp(), this.bufferLimit));

  constructor(
    private readonly module: AdModule,
    private readonly adsManager: AdsManager,
    private readonly reports: InstreamAdReports,
  ) {
    super();
  }

  // Playing

  /** Called when the ad starts, and when it goes on after a pause. */
  start(): void {
    if (!this.isRunning) this.begin();
    this.setPlaying(true);
  }

  private begin(): void {
    this.isRunning = true;
    this.reports.log(AdLogEvent.Started);
    this.module.setAdStarted(true);
    this.suppressNativeControls(true);
    this.reports.recordStart();
    announceAd(this.module, 'ADS_INSTREAM_FIRST_PLAY');
  }

  setPlaying(isPlaying: boolean): void {
    if (this.isPlaying === isPlaying) return;
    this.isPlaying = isPlaying;
    this.module.setAdState(isPlaying ? 1 : 2);
  }

  /** Hides the browser's controls during an ad, because the ad has its own. */
  private suppressNativeControls(isSuppressed: boolean): void {
    const { adConfig, application } = this.module;
    const { config, rootView } = application;
    if (!adConfig.useVideoAdUi || config.controlsMode !== '3') return;
    rootView.nativeControlsSuppressed = isSuppressed;
    rootView.updateNativeControls();
  }

  /**
   * Called when the viewer can skip the ad. If an experiment allows it, the ad may buffer without a limit from now on.
   */
  onSkippable(): void {
    const { experiments } = this.module.application.config;
    if (experiments.isEnabled('html5_ad_no_buffer_abort_after_skippable')) this.bufferTimeout.dispose();
    announceAd(this.module, 'ADS_INSTREAM_SKIPPABLE');
  }

  onPlayerState(state: PlayerState): void {
    if (state.isBuffering() && !state.isPausedByViewer()) this.bufferTimeout.start();
    else this.bufferTimeout.pause();
    if (!state.isError() || this.isOver) return;
    const cause = this.module.toolkit.errors.getAdVideoErrorText();
    this.adsManager.failCurrentAd(createAdPlayError(adErrors.videoPlay, undefined, cause));
  }

  /** Gives up an ad that hangs. It is reported to the service as aborted, and to the ad's own servers as timed out. */
  giveUp(): void {
    this.abort();
    this.adsManager.failCurrentAd(createAdPlayError(adErrors.mediaLoadTimeout, undefined, this.bufferLimit / 1000));
  }

  // The end

  /** Reports that the viewer has left the ad. The ad may go on if the viewer comes back. */
  abandon(): void {
    if (!this.isRunning || this.isOver || this.isAbandoned) return;
    this.isAbandoned = true;
    this.adsManager.abandon();
    this.reports.log(AdLogEvent.Abandoned);
    this.suppressNativeControls(false);
  }

  finish(isSkipped: boolean): void {
    this.isSkipped = isSkipped;
    this.reports.log(isSkipped ? AdLogEvent.Skipped : AdLogEvent.Completed);
    if (this.module.application.config.isTrustedEmbedder) {
      this.module.raiseApiEvent(isSkipped ? 'onAdSkip' : 'onAdComplete');
    }
    this.reports.recordEnd();
    this.end();
  }

  abort(): void {
    if (this.isOver) return;
    this.reports.log(AdLogEvent.Error, { ad_error: AdLogError.Aborted });
    this.reports.recordEnd();
    this.end();
  }

  fail(error: unknown): void {
    if (this.isOver) return;
    this.reports.log(AdLogEvent.Error, { ad_error: AdLogError.Failed, ...describeAdError(error) });
    this.end();
  }

  private end(): void {
    const { isRunning, module } = this;
    this.isOver = true;
    this.isRunning = this.isPlaying = false;
    module.setAdState(0);
    // The host is told that the ad has ended only if it was told that the ad has started.
    if (isRunning) module.setAdStarted(false);
    this.suppressNativeControls(false);
  }

  /**
   * Ends an ad whose manager hasn't reported its end. Interactive ads may stop without an event, and so may scheduled
   * ones that fail.
   */
  protected override releaseResources(): void {
    if (this.isRunning) this.end();
    super.releaseResources();
  }
}

function getBufferLimit({ application }: AdModule): number {
  const { experiments } = application.config;
  return experiments.isEnabled('use_variable_buffer_timeout')
    ? experiments.getNumber('variable_buffer_timeout_ms')
    : BUFFER_LIMIT;
}
