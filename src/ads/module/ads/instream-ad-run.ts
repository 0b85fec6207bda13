import { Disposable } from '../../../base/events/disposable';
import type { PlayerState } from '../../../player/state/player-state';
import { adErrors, createAdPlayError } from '../../toolkit/core/ad-errors';
import type { AdsManager } from '../../toolkit/managers/ads-manager';
import { AdLogError, AdLogEvent, describeAdError } from '../ad-log';
import type { AdModule } from '../ad-module';
import type { InstreamAdReports } from './instream-ad-reports';
import { PausableTimeout } from './pausable-timeout';
import { announceAd } from './player-ad';

/** Milliseconds for which an ad may wait for its media in all. */
const BUFFER_LIMIT = 15_000;

/** One ad that plays in place of the video. Host and service hear once of its start, and once of its end. */
export class InstreamAdRun extends Disposable {
  /** From its start to its end. */
  isRunning = false;
  /** It runs, and isn't paused. */
  isPlaying = false;
  isSkipped = false;
  /** Its end, or its failure, was told. */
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

  /** The first time, or after a pause. */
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

  /** The ad has controls of its own. */
  private suppressNativeControls(isSuppressed: boolean): void {
    const { adConfig, application } = this.module;
    const { config, rootView } = application;
    if (!adConfig.useVideoAdUi || config.controlsMode !== '3') return;
    rootView.nativeControlsSuppressed = isSuppressed;
    rootView.updateNativeControls();
  }

  /** Whoever can skip needs no limit. */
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

  /** The service knows such an ad as aborted, its own servers as one whose file didn't come in time. */
  giveUp(): void {
    this.abort();
    this.adsManager.failCurrentAd(createAdPlayError(adErrors.mediaLoadTimeout, undefined, this.bufferLimit / 1000));
  }

  // The end

  /** The viewer leaves, if not for ever: the ad may still go on. */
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
    // Nobody has heard of an ad that never started.
    if (isRunning) module.setAdStarted(false);
    this.suppressNativeControls(false);
  }

  /** Not all ads tell of their end: programs may stop without a word, and in a schedule some fail like that. */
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
