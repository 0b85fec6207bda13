import { addUrlParams } from '../../base/net/query-strings';
import { getMessage } from '../../base/page/message-table';
import { nowMs } from '../../base/page/page-clock';
import { mainWebHost } from '../../base/page/service-settings';
import { userAgentContains } from '../../base/page/user-agent';
import { isLocked } from '../../media/quality-constraint';
import { PathProbe } from '../../streaming/requests/path-probe';
import type { PlayerArgs } from '../../videodata/argument-parsers';
import { SIGNATURE_TIMESTAMP } from '../../videodata/early-video-info';
import { isErrorMessageKey } from '../state/error-message-keys';
import { type ErrorDetails, formatErrorDetails, PlaybackError } from '../state/playback-error';
import { PlayerState, StateFlag } from '../state/player-state';
import type { PlayerContext } from '../video/player-context';

/** Milliseconds after a restart in which a second failure doesn't lead to another restart. */
const RESTART_INTERVAL = 30_000;
const MAX_BROKEN_INSTANCES = 10;
/** Milliseconds (a week). A player that was loaded longer ago counts as outdated. */
const MAX_PLAYER_AGE = 604_800_000;

/** Failures of the media that a new media element or other formats may solve. */
const MEDIA_ERRORS: readonly string[] = ['html5.invalidstate', 'fmt.unplayable', 'fmt.unparseable'];

function isExpiredAddressError({ errorCode, details }: PlaybackError): boolean {
  return Number(details.rc) === 403 && ['net.badstatus', 'manifest.net.retryexhausted'].includes(errorCode);
}

/**
 * Whether other formats may help, because the server refuses these or the secure connection fails. If the whole network
 * is missing, they wouldn't help.
 */
function isFormatFallbackError({ errorCode, details }: PlaybackError): boolean {
  return errorCode === 'net.retryexhausted' && ['net.badstatus', 'net.ssl'].includes(String(details.e));
}

/** Handles all failures of a playback: recovers from them quietly, or shows an error. */
export class Recovery {
  private lastRestart = Number.NaN;

  constructor(private readonly player: PlayerContext) {}

  /** Forgets the last restart. Called when a new video begins. */
  reset(): void {
    this.lastRestart = Number.NaN;
  }

  // Failures that end playback

  setPlayerError(errorCode: string, keyOrMessage = '', errorDetail?: string, subreason = ''): void {
    this.player.networkWait.end();
    this.enterError(errorCode, keyOrMessage, errorDetail, subreason);
  }

  private enterError(errorCode: string, keyOrMessage: string, errorDetail?: string, subreason = ''): void {
    const { player } = this;
    const { experiments } = player.config;
    player.addressRenewal.cancel();
    const isText = keyOrMessage !== '' && !isErrorMessageKey(keyOrMessage);
    const messageKey = isText ? undefined : keyOrMessage || 'ZVP_ERROR_GENERIC_WITHOUT_LINK';
    const message = messageKey ? (getMessage(messageKey) ?? '') : keyOrMessage;
    const isChangeRaised =
      experiments.isEnabled('enable_brevlo_error_screen') &&
      !experiments.isEnabled('publish_video_data_change_on_error_killswitch');
    if (isChangeRaised) player.raiseVideoDataChange('dataloaderror');
    // The state changes at once, but listeners hear of it only after these steps: a listener may load another video,
    // which the steps must not stop.
    player.states.tellAfter(() => {
      player.states.setPlayerState(
        new PlayerState(StateFlag.Error, { errorCode, errorDetail, message, messageKey, subreason }),
      );
      player.resources.disposeLoader();
      player.progress.cancelProgressCheck();
      player.playback.stopVideo();
    });
  }

  /** Shows an error, because the service has refused to describe the video. */
  onStatusFail({ reason, errordetail, errorcode, subreason }: PlayerArgs): void {
    const detail = errordetail ? String(errordetail) : `sec.${errorcode}`;
    this.setPlayerError('auth', unescapeText(reason), detail, subreason ? String(subreason) : '');
  }

  // Failures that may have a remedy

  onPlaybackError({ errorCode, fatal, details }: PlaybackError): void {
    const error = new PlaybackError(errorCode, fatal, { ...details });
    this.addMediaErrorDetails(error);
    if (MEDIA_ERRORS.includes(errorCode) && this.tryRestartPlayback(errorCode, error.details)) return;
    if (isExpiredAddressError(error) && this.recoverExpiredAddress(error)) return;
    if (isFormatFallbackError(error) && this.useFallbackFormats(error)) return;
    if (fatal) {
      this.onFatalError(error);
      return;
    }
    this.report(error);
    const isProbed = this.player.videoData.clientPlaybackNonce.startsWith('pp');
    if (isProbed && errorCode === 'manifest.net.connect') this.probeServicePath();
  }

  /**
   * Shows an error, because playback can't go on. If the network is the reason, playback continues when the network is
   * back.
   */
  onFatalError(error: PlaybackError): void {
    const { addressRenewal, loading, mediaElement, networkWait, resources, states } = this.player;
    // While an ad has the media element, the video needs no media, so no error is shown. After the ad, a new loader
    // requests the media.
    if (!mediaElement && loading.playbackRequested && resources.loader) {
      addressRenewal.cancel();
      resources.disposeLoader();
      return;
    }
    const isQualityLocked = this.isQualityLocked() && isFormatFallbackError(error);
    const messageKey = isQualityLocked ? 'ZVP_ERROR_FORMAT_UNAVALIABLE' : '';
    const info = [error.errorCode, messageKey, formatErrorDetails(error.details)] as const;
    if (!networkWait.begin(error)) this.setPlayerError(...info);
    // Listeners hear of the error only when everything is done, because one of them may play again at once.
    else if (!states.state.isError()) states.tellAfter(() => this.enterError(...info));
  }

  private report({ errorCode, details }: PlaybackError): void {
    this.player.statsReporter?.onError(errorCode, formatErrorDetails(details));
  }

  private addMediaErrorDetails({ errorCode, details }: PlaybackError): void {
    const { mediaElement } = this.player;
    if (!mediaElement || !['fmt.unplayable', 'html5.invalidstate'].includes(errorCode)) return;
    details.merr = String(mediaElement.getErrorCode() ?? 0);
    details.msg = mediaElement.getErrorMessage();
  }

  private isQualityLocked(): boolean {
    const { loader } = this.player.resources;
    return loader !== null && isLocked(loader.formatSelector.constraint);
  }

  /** Tests the connection to the service, and reports the result. Called when not even the manifest could be loaded. */
  private probeServicePath(): void {
    const { config, videoData, diagnostics } = this.player;
    const params = { cpn: videoData.clientPlaybackNonce, t: Date.now() };
    const url = addUrlParams(`${config.protocol}://${mainWebHost}/generate_204`, params);
    const onResult = (result: string) => diagnostics.logQoeValue('pathprobe', result);
    new PathProbe(url, 'manifest', onResult, (error) => this.report(error)).send();
  }

  private useFallbackFormats(error: PlaybackError): boolean {
    const { videoData, resources, diagnostics } = this.player;
    if (!videoData.formatSet?.fallback) return false;
    this.report(error);
    diagnostics.logQoeValue('highrepfallback', '1', true);
    videoData.useFallbackFormatSet();
    this.keepPosition();
    resources.disposeLoader();
    this.restoreSource();
    return true;
  }

  // Expired addresses

  /** Gets new addresses for the media. Returns false if they can't help. */
  private recoverExpiredAddress(error: PlaybackError): boolean {
    const { addressRenewal } = this.player;
    if (addressRenewal.isUnderWay()) return true;
    error.details.sts = SIGNATURE_TIMESTAMP;
    if (!addressRenewal.isWorthTrying()) {
      this.retireOldPlayer();
      return false;
    }
    const details = error.fatal ? { ...error.details, e: error.errorCode } : error.details;
    this.report(new PlaybackError(error.fatal ? 'qoe.restart' : error.errorCode, false, details));
    addressRenewal.startOrPutOff();
    return true;
  }

  /** Reloads a page that is older than a week, because the service may no longer support its player. */
  private retireOldPlayer(): void {
    const { config } = this.player;
    const { experiments } = config;
    if (Date.now() - config.createdAt < MAX_PLAYER_AGE) return;
    if (!experiments.isEnabled('html5_retire_by_reload_killswitch')) {
      try {
        window.location.reload();
        return;
      } catch {
        // A page in a frame may not be allowed to reload. In an experiment, a TV's player window is then closed below.
      }
    }
    if (experiments.isEnabled('tvhtml5_retire_old_players') && config.isTvClient()) this.closePlayerWindow();
  }

  private closePlayerWindow(): void {
    if (this.player.config.clientInfo.cplatform === 'GAME_CONSOLE') return;
    try {
      window.close();
    } catch {
      // If the browser refuses to close the window, it stays open.
    }
  }

  // Quiet restarts

  /**
   * Restarts the playback without showing an error. Returns false if the failure isn't handled, because the last
   * restart was only a moment ago.
   */
  tryRestartPlayback(errorCode: string, details: ErrorDetails = {}): boolean {
    const { player } = this;
    const now = nowMs();
    if (now - this.lastRestart < RESTART_INTERVAL) return this.giveUpBrokenInstance(details);
    this.lastRestart = now;

    const { addressRenewal, resources } = player;
    const { mediaSource, loader } = resources;
    const isStale = addressRenewal.isFileExpired();
    const report: ErrorDetails = { ...details, e: errorCode };
    if (mediaSource) report.msopened = mediaSource.isMediaSourceOpen() ? '1' : '0';
    if (isStale) report.staleprog = '1';
    this.report(new PlaybackError('qoe.restart', false, report));

    if (isStale && addressRenewal.isWorthTrying()) {
      addressRenewal.start();
      return true;
    }
    if (userAgentContains('philips')) this.closePlayerWindow();
    if (loader?.videoTrack) {
      const { representation } = loader.videoTrack;
      representation.restartCount++;
      loader.formatSelector.markFormatFailed(representation);
    }
    this.requestNewElement();
    return true;
  }

  /**
   * Counts the playbacks that have failed before they started. Returns true if there are so many that the player stops
   * trying.
   */
  private giveUpBrokenInstance(details: ErrorDetails): boolean {
    const { config, videoData } = this.player;
    if (!config.experiments.isEnabled('html5_exile_broken_instances') || videoData.playbackStarted) return false;
    config.brokenInstanceCount++;
    if (config.brokenInstanceCount <= MAX_BROKEN_INSTANCES) return false;
    this.report(new PlaybackError('qoe.start15s', false, { ...details, exiled: config.brokenInstanceCount }));
    this.player.publish('playbackstalledatstart');
    return true;
  }

  requestNewElement(): void {
    const { player } = this;
    player.resources.disposeLoader();
    player.publish('newelementrequired');
    const { state } = player.states;
    // Continues the playback, unless the video is paused or has ended.
    if (state.isEffectivelyPlaying()) player.playback.playVideo();
    // A paused video gets its picture back. This isn't done in the background, where some systems would remove the
    // picture again.
    else if (state.isPausedByViewer() && !player.isPageBackground()) player.resources.ensureElementSource();
  }

  reattachResource(): void {
    const { mediaElement, resources, videoData, playback } = this.player;
    if (!mediaElement) return;
    if (resources.mediaSource) {
      resources.disposeLoader();
      resources.createMediaSource();
    } else {
      videoData.currentFormatSource?.switchToFallback();
      mediaElement.stopAndUnload();
    }
    playback.playVideo();
  }

  /** Continues at the current position with a new media source. Called when the loader needs one. */
  onReattachRequired(): void {
    const { states, resources } = this.player;
    this.keepPosition();
    resources.disposeMediaSource();
    states.setPlayerState(states.state.addStateFlags(StateFlag.Seeking));
    this.restoreSource();
  }

  /** Continues at the current position with a new source. */
  restorePlayback(): void {
    this.keepPosition();
    this.restoreSource();
  }

  /** Stores the current position, so that the next source continues there. */
  keepPosition(): void {
    const { progress, seeking, videoData } = this.player;
    videoData.lastMediaTime = seeking.getCurrentTime();
    progress.rememberStart(videoData.lastMediaTime);
  }

  /** Gives the element a source. Plays only if the video was playing: a paused video stays paused. */
  private restoreSource(): void {
    const { resources, states, playback } = this.player;
    resources.ensureElementSource();
    if (states.state.isEffectivelyPlaying()) playback.playVideo();
  }
}

function unescapeText(value: unknown): string {
  const text = String(value ?? '').replace(/\+/g, ' ');
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}
