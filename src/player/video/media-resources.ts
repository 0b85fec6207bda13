import { logWarning } from '../../base/logging/error-log';
import { PLAYBACK_PRIORITY, setSchedulerPriorityThreshold } from '../../base/timing/job-scheduler';
import { throwLater } from '../../base/timing/timers';
import type { MediaElement } from '../../media/element/media-element';
import type { StreamManifest } from '../../media/manifest/stream-manifest';
import type { MediaFormat } from '../../media/media-format';
import type { MediaSourceWrapper, SourceUrlHandle } from '../../media/media-source';
import { hasMediaSourceTypeCheck } from '../../media/mime-support';
import { buildLoaderPolicy } from '../../streaming/build-loader-policy';
import { StreamingLoader } from '../../streaming/streaming-loader';
import { PlaybackError } from '../state/playback-error';
import { StateFlag } from '../state/player-state';
import type { PlayerContext } from './player-context';

/** Seconds. The media source of a live stream gets this length while the real one is unknown. */
const LIVE_DURATION = 3600;

/** Owns the streaming loader and the media source that feed the current element. */
export class MediaResources {
  loader: StreamingLoader | null = null;
  mediaSource: MediaSourceWrapper | null = null;
  /** The loader's `lastSeekTime` when a nudge was put off; NaN if none waits. */
  private seekTimeBeforeNudge = Number.NaN;

  constructor(private readonly player: PlayerContext) {}

  /** Gives the element its source. Returns true only if this source is a new one. */
  ensureElementSource(): boolean {
    const { mediaElement: element, videoData } = this.player;
    if (!element || !videoData.formatSet) return false;
    // Reads the old address before the new source is created, because the element may get the new one at once.
    const previousUrl = element.getSource()?.url;
    const source = videoData.formatSet.isAdaptive() ? this.getMediaSourceHandle() : this.getProgressiveHandle();
    const isNew = !source || source.url !== previousUrl;
    if (isNew) this.giveSource(element, source);
    this.resumeAtLastPosition(element);
    return isNew;
  }

  private getMediaSourceHandle(): SourceUrlHandle | null {
    if (!this.mediaSource || this.mediaSource.isDisposed()) this.createMediaSource();
    // Keeps the loader waiting while new addresses are being requested, because it would still use the old ones.
    if (!this.player.addressRenewal.isUnderWay()) this.loader?.resume();
    return this.mediaSource?.sourceUrl ?? null;
  }

  private getProgressiveHandle(): SourceUrlHandle | null {
    this.disposeLoader();
    return this.player.videoData.currentFormatSource?.getSourceUrlHandle() ?? null;
  }

  private giveSource(element: MediaElement, source: SourceUrlHandle | null): void {
    const { diagnostics, seeking, states, videoData, loadTimeout } = this.player;
    diagnostics.tick('vta');
    const { timeline } = seeking;
    if (timeline) timeline.lastKnownTime = timeline.getCurrentTime() || timeline.lastKnownTime;
    element.setSource(source);
    if (this.mediaSource) setSchedulerPriorityThreshold(PLAYBACK_PRIORITY);
    if (!videoData.playbackStarted && states.state.isEffectivelyPlaying()) loadTimeout.start();
  }

  /**
   * If the player has a timeline, seeks to the last position in the new source. In other players, `StartPosition` does
   * this.
   */
  private resumeAtLastPosition(element: MediaElement): void {
    const { seeking, states, config } = this.player;
    const { timeline } = seeking;
    const mayResume =
      !states.state.hasStateFlag(StateFlag.Ended) || config.experiments.isEnabled('html5_resume_if_ended_killswitch');
    if (!timeline || !mayResume || !Number.isNaN(timeline.targetTime)) return;
    if (timeline.lastKnownTime > 0 && !(element.getCurrentTime() > 0)) timeline.startSeek(timeline.lastKnownTime);
  }

  // The loader

  createStreamingLoader(): void {
    const { videoData, config, loading, quality, seeking, live, cueRanges } = this.player;
    const { manifest, formatSet } = videoData;
    if (!manifest || !formatSet) return;
    live.place.keep();
    this.disposeLoader();
    this.signRequests(manifest);
    const policy = buildLoaderPolicy(config, videoData);
    const loader = new StreamingLoader(config.schedule, policy, manifest, formatSet, {
      getCueRanges: () => cueRanges.getCueRanges(),
      toMediaTime: (time) => seeking.toMediaTime(time),
    });
    this.loader = loader;
    this.listenToLoader(loader);

    const isOnlyPrepared = loading.preloadOnly && !config.experiments.isEnabled('html5_preload_media');
    const startsPaused = isOnlyPrepared || loading.playbackHolds.includes('zenicast');
    const constraint = quality.computeQualityConstraint();
    loader.initialize(
      seeking.toMediaTime(videoData.startSeconds),
      constraint,
      startsPaused,
      this.getChosenAudioFormat(),
    );
    if (videoData.probeUrl) loader.pathProbeUrl = videoData.probeUrl;
    if (loading.playbackHolds.length || loading.preloadOnly) loader.pauseLoader();
    seeking.timeline?.setTimelineLoader(loader);
    live.readahead?.sendToLoader(loader);
  }

  /** Adds the ids of the playback and the client to the addresses of all media requests. */
  signRequests(manifest: StreamManifest): void {
    const { config, videoData } = this.player;
    const { c, cver } = config.clientInfo;
    manifest.setStreamUrlParams({ cpn: videoData.clientPlaybackNonce, c, cver });
  }

  /** Returns the format of the chosen audio track, or null for the default track. */
  private getChosenAudioFormat(): MediaFormat | null {
    const track = this.player.quality.getAudioTrack();
    if (!track || track.languageInfo.isDefault) return null;
    return this.player.videoData.formatSet?.audioInfos.find(({ id }) => id === track.id) ?? null;
  }

  private listenToLoader(loader: StreamingLoader): void {
    const { quality, recovery, diagnostics, seeking, holeJump, live } = this.player;
    loader.subscribe('videoformatchange', (choice) => quality.onLoaderVideoFormatChange(choice));
    loader.subscribe('audioformatchange', (choice) => quality.onLoaderAudioFormatChange(choice));
    loader.subscribe('constraint', (qualityName) => quality.onLoaderConstraint(qualityName));
    loader.subscribe('error', (error) => recovery.onPlaybackError(error));
    loader.subscribe('reattachrequired', () => recovery.onReattachRequired());
    loader.subscribe('ctmp', (key, value, once) => diagnostics.logQoeValue(key, value, once));
    loader.subscribe('livesilence', () => live.askWhetherOver());
    loader.subscribe('holeahead', (hole) => holeJump.expect(hole));
    // With the experiment's `PlaybackTimeline`, that object handles the loader's seeks.
    if (seeking.timeline) return;
    loader.subscribe('seekelementrequired', () => this.nudgeElement());
    loader.subscribe('seekplayerrequired', (time, mayReachHead) =>
      live.goOnAt(seeking.toPlayerTime(time), mayReachHead),
    );
  }

  /** During a pause, the seek waits until the video goes on: it would change the paused picture. */
  private nudgeElement(): void {
    const { mediaElement, silentSeek } = this.player;
    const isPaused = mediaElement?.isPaused();
    this.seekTimeBeforeNudge = isPaused ? this.loader!.lastSeekTime : Number.NaN;
    if (mediaElement && !isPaused) silentSeek.nudge(mediaElement);
  }

  /**
   * Call when the element begins to play. Makes up for the seek that has waited, unless another seek was made since. If
   * the element is already paused again, the seek goes on waiting.
   */
  catchUpNudge(): void {
    if (this.loader?.lastSeekTime === this.seekTimeBeforeNudge) this.nudgeElement();
  }

  private ensureLoader(): void {
    const { seeking } = this.player;
    // The seek fails only if the loader is disposed. Nobody needs the seek then, so the error is ignored.
    if (this.loader) this.loader.seek(seeking.toMediaTime(seeking.getCurrentTime())).catch(() => {});
    else this.createStreamingLoader();
  }

  /** Disposes the loader and its media source. */
  disposeLoader(): void {
    this.seekTimeBeforeNudge = Number.NaN;
    if (this.loader) {
      this.loader.dispose();
      this.loader = null;
      this.player.holeJump.reset();
      this.player.seeking.timeline?.setTimelineLoader(null);
    }
    this.disposeMediaSource();
  }

  // The media source

  /** Whether the loader is created before the media source. By default it is created after it. */
  private isLoaderFirst(): boolean {
    return this.player.config.experiments.isEnabled('html5_disable_loader_reorder');
  }

  createMediaSource(): void {
    const { player } = this;
    if (this.isLoaderFirst()) this.ensureLoader();
    if (player.config.experiments.isEnabled('html5_application_media_source')) {
      player.publish('requestmediasource', player);
      return;
    }
    const source = this.takeElementSource();
    if (source) this.attachMediaSource(source);
  }

  private takeElementSource(): MediaSourceWrapper | null {
    try {
      return this.player.mediaElement?.takeMediaSource() ?? null;
    } catch (error) {
      logWarning(error);
      // Throws the error in a task of its own, so that the page's error handling gets it.
      throwLater(new Error('window.URL object overwritten by external code'));
      const messageKey = 'ZVP_HTML5_NO_AVAILABLE_FORMATS_FALLBACK';
      this.player.recovery.setPlayerError('html5.missingapi', messageKey, 'updateMs.1');
      return null;
    }
  }

  attachMediaSource(source: MediaSourceWrapper): void {
    if (!this.isLoaderFirst()) this.ensureLoader();
    this.mediaSource = source;
    source.whenMediaSourceOpen(() => this.onMediaSourceOpen(source));
  }

  private onMediaSourceOpen(source: MediaSourceWrapper): void {
    const { player, loader } = this;
    const { seeking, videoData } = player;
    const isAnyTaken = player.config.experiments.isEnabled('html5_mse_fix_killswitch');
    if (source !== this.mediaSource && !isAnyTaken) return;
    try {
      const known = seeking.toMediaTime(seeking.getDuration());
      const duration = known > 0 || !videoData.isManifestless() ? known : LIVE_DURATION;
      source.setDuration(duration + (loader?.policy.viewOffset ?? 0));
      loader?.attachMediaSource(source);
    } catch (error) {
      logWarning(error);
      const details = { msi: '1', ename: (error as Error).name };
      player.recovery.onPlaybackError(new PlaybackError('fmt.unplayable', true, details));
    }
  }

  disposeMediaSource(): void {
    this.mediaSource?.dispose();
    this.mediaSource = null;
  }

  /** Opens the media source ahead of time, because opening one takes a while. */
  prewarmMediaSource(): void {
    const { config, videoData, mediaElement } = this.player;
    const isWanted = config.experiments.isEnabled('html5_prewarm_mse') && hasMediaSourceTypeCheck();
    if (!isWanted || videoData.isMediaSourceDisabled()) return;
    try {
      mediaElement?.ensureMediaSource();
    } catch {
      // Ignores the error here: playback will fail in the same way, and report it.
    }
  }
}
