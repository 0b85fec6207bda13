import { logError } from '../../base/logging/error-log';
import { hasTimingTick } from '../../base/logging/latency-timing';
import { isStellinAppleTv } from '../../base/page/user-agent';
import { PlayerTypes } from '../../base/values/player-numbers';
import { hasEarlyPicture, runStartStep } from '../../media/early-picture';
import { createManifestFromFormats } from '../../media/manifest/adaptive-formats';
import { isClockTime } from '../../media/time-lines';
import { parseAdaptiveFormats } from '../../videodata/loaded-formats';
import { isOtherCamera } from '../app/cameras';
import { BEFORE_MEDIA_START } from '../cues/cue-range';
import { StateFlag } from '../state/player-state';
import type { PlayerContext } from './player-context';

/** Loads a video from its arguments to the point where playback may begin. */
export class Loading {
  /** The names of the modules for which playback still has to wait. */
  playbackHolds: string[] = [];
  /** Whether to load only the first media, before anybody wants to play. */
  preloadOnly = false;
  playbackRequested = false;
  playbackReady = false;
  /** Whether the first media had arrived before playback became ready. */
  prefetchedBeforePlay = false;
  private loadStarted = false;
  /** Whether the player has found out which formats the device can play. */
  capabilitiesKnown = false;
  private allowVideoInfo = true;

  constructor(private readonly player: PlayerContext) {}

  /** Prepares for a new video. `allowVideoInfo` tells whether the service may be asked for missing data. */
  reset(allowVideoInfo = true): void {
    this.playbackHolds = [];
    this.loadStarted = this.capabilitiesKnown = this.playbackRequested = this.playbackReady = false;
    this.allowVideoInfo = allowVideoInfo;
  }

  /** Starts to load the video, unless that has been done already. */
  startLoad(preloadOnly = false): void {
    this.preloadOnly = preloadOnly;
    if (!this.validateVideoData() || this.loadStarted) return;
    this.loadStarted = true;
    this.player.statsReporter?.qoe.startReport();
    this.continueLoad();
  }

  /**
   * Whether the video can be loaded. If its arguments name neither an id nor media, shows an error and returns false.
   */
  validateVideoData(): boolean {
    if (this.player.videoData.hasVideoIdOrMedia()) return true;
    this.player.recovery.setPlayerError('api.invalidparam', '', 'invalidVideodata.1');
    return false;
  }

  /** Takes the next step towards the video's formats. Called again after each answer of the service. */
  continueLoad(): void {
    this.attempt(() => this.takeNextStep());
  }

  /** Runs the step. If it throws, shows an error, because the viewer would otherwise wait for ever. */
  private attempt(step: () => void): void {
    try {
      step();
    } catch (error) {
      logError(error);
      this.player.recovery.setPlayerError('player.exception', '', 'loading.1');
    }
  }

  private takeNextStep(): void {
    const { videoData, states, infoRequests, networkWait } = this.player;
    if (videoData.isDisposed() || (states.state.isError() && !networkWait.isErrorPassing())) return;
    if (this.buildLiveManifest()) {
      // This leads to another call of `continueLoad`, now with a manifest.
      videoData.notifyDataLoaded();
    } else if (videoData.isReadyToPlay()) {
      networkWait.onAnswer();
      this.loadFormats();
    } else if (videoData.needsManifestFetch) {
      infoRequests.requestManifest();
    } else if (!videoData.isLoading && this.allowVideoInfo) {
      infoRequests.requestVideoInfo();
    }
  }

  private loadFormats(): void {
    const { player } = this;
    const { videoData, config, diagnostics } = player;
    const isProbed = config.experiments.isEnabled('html5_probe_media_capabilities');
    if (!isProbed && !hasEarlyPicture()) this.capabilitiesKnown = true;
    this.allowVideoInfo = true;
    if (!isOtherCamera(player.playerType)) this.playbackHolds = [...videoData.requiredModules];
    // A video that plays as an ad doesn't wait for the ad module: it has no ads of its own, so the module would never
    // let it start.
    if (player.playerType === PlayerTypes.Ad) this.playbackHolds = this.playbackHolds.filter((name) => name !== 'ad');

    const onSettled = () => {
      const isStillLoading = player.videoData === videoData && !player.states.state.isError();
      if (isStillLoading && !player.isDisposed()) this.attempt(() => this.onStreamsReady());
    };
    const goOn = () => runStartStep(onSettled);
    videoData.loadVideoFormats(config, player.background.isAirPlayActive()).then(goOn, goOn);
    const { relativeLoudness, initialStartSeconds } = videoData;
    if (!Number.isNaN(relativeLoudness)) diagnostics.logQoeValue('loudness', relativeLoudness.toFixed(3), true);
    if (initialStartSeconds) diagnostics.logQoeValue('startSeconds', String(initialStartSeconds));
  }

  /**
   * Creates a live stream's manifest from its formats, so that it needn't be fetched. Returns false if this isn't
   * possible or wanted, or has been done already.
   */
  private buildLiveManifest(): boolean {
    const { videoData, config } = this.player;
    const { experiments } = config;
    const isPossible = videoData.isLivePlayback && videoData.adaptiveFormats && !videoData.liveManifestBuilt;
    if (!isPossible || isStellinAppleTv() || videoData.isMediaSourceDisabled()) return false;
    videoData.liveManifestBuilt = true;

    const manifest = createManifestFromFormats(parseAdaptiveFormats(videoData.adaptiveFormats), 0, true, experiments);
    const hasCaptions = videoData.captionTracks.length > 0 || manifest.hasCaptionStreams();
    const isUnwanted =
      (videoData.hasLiveVp9Stream(manifest) && !experiments.isEnabled('html5_manifestless_vp9')) ||
      (hasCaptions && !experiments.isEnabled('html5_manifestless_captions'));
    // Drops the new manifest if the service has another one. Without another one, the video couldn't play at all.
    if (isUnwanted && (videoData.dashManifestUrl || videoData.hlsvp)) {
      manifest.dispose();
      return false;
    }
    videoData.needsManifestFetch = false;
    videoData.setVideoManifest(manifest);
    manifest.subscribe('cuepointsadded', () => videoData.publishNewCuePoints());
    return true;
  }

  /** Called when the formats are known, or when it is known that there are none. */
  private onStreamsReady(): void {
    const { player } = this;
    const { videoData } = player;
    if (videoData.hasVideoFormats()) this.prepareStreams();
    this.runStep(() => this.finishLoad());
  }

  /**
   * Runs the step at once or, if a picture is already shown, in a later task. Does nothing if the player has another
   * video by then.
   */
  private runStep(step: () => void): void {
    const { player } = this;
    const { videoData } = player;
    runStartStep(() => {
      if (player.videoData === videoData && !player.isDisposed()) this.attempt(step);
    });
  }

  private finishLoad(): void {
    const { player } = this;
    const { videoData, states } = player;
    if (this.preloadOnly) player.resources.ensureElementSource();
    if (videoData.endSeconds > videoData.startSeconds) player.seeking.setEndCueRange(videoData.endSeconds);
    this.capabilitiesKnown = true;
    player.raiseVideoDataChange('dataloaded');
    this.startPlayback();
    if (!this.playbackRequested && this.preloadOnly)
      states.setPlayerState(states.state.addStateFlags(StateFlag.Suspended | StateFlag.Buffering));
    this.logSmoothHeights();
  }

  private prepareStreams(): void {
    const { videoData, live, resources, quality } = this.player;
    if (videoData.isLivePlayback) {
      live.createLiveReadahead();
      const clockStart = live.place.take();
      if (!this.startsInsideLiveStream()) this.seekForReason(this.player.seeking.getSeekableEnd(), 'playbackData');
      else if (!Number.isNaN(clockStart)) this.player.seeking.seekTo(clockStart, true);
    } else if (isClockTime(videoData.startSeconds)) {
      // The broadcast is over, and its recording starts at 0. A time of the wall clock doesn't fit the recording.
      videoData.startSeconds = 0;
    }
    if (videoData.formatSet?.isAdaptive()) resources.createStreamingLoader();
    quality.applyQualityConstraint('i');
  }

  /**
   * Whether a live stream starts at a given time, not at its live head. Streams without a manifest file always start at
   * the live head.
   */
  private startsInsideLiveStream(): boolean {
    const { videoData } = this.player;
    return Boolean(videoData.initialStartSeconds) && !videoData.isManifestless();
  }

  private seekForReason(target: number, reason: string): void {
    this.player.seeking.seekTo(target, true);
    this.player.diagnostics.logSeekReason(reason);
  }

  private logSmoothHeights(): void {
    const formats = this.player.videoData.formatSet?.videoInfos ?? [];
    const smoothFormat = formats.find((format) => format.isSmooth);
    if (!smoothFormat || formats[0].isSmooth === null) return;
    const best = formats[0].video!.height;
    const smooth = smoothFormat.video!.height;
    const value = `bestHeight.${best};bestSmoothHeight.${smooth};updateConstraint.${smooth < best}`;
    this.player.diagnostics.logQoeValue('mediacapabilities', value);
  }

  requestPlayback(): void {
    const { mediaElement, states } = this.player;
    // Loads the empty element. If this happens during a tap, browsers let the element play later without another tap.
    mediaElement?.setSource(null);
    this.startLoad();
    if (states.state.isError() || !this.validateVideoData()) return;
    if (!this.playbackRequested) {
      this.playbackRequested = true;
      states.setPlayerState(states.state.addStateFlags(StateFlag.Playing | StateFlag.Buffering));
    }
    this.updatePlaybackReady();
  }

  /**
   * Starts playback if somebody has requested this. If a picture is already shown, waits for a later task, so that the
   * page can first mute the player that it has just got.
   */
  private startPlayback(): void {
    if (this.playbackRequested) this.runStep(() => this.updatePlaybackReady());
  }

  private updatePlaybackReady(): void {
    const { states, cueRanges } = this.player;
    if (this.playbackReady || !this.capabilitiesKnown || states.state.isError() || this.playbackHolds.length) return;
    cueRanges.start();
    if (this.hasPlaybackHold()) return;
    this.playbackReady = true;
    this.prefetchedBeforePlay = this.hasFirstMedia();
    if (this.player.videoData.isLivePlayback) this.goToLiveHead();
    this.reportReadiness();
    this.player.publish('playbackready', this.player);
    if (!hasTimingTick('pbr')) this.player.diagnostics.tick('pbr');
  }

  private hasFirstMedia(): boolean {
    const { loader } = this.player.resources;
    return Boolean(loader?.firstVideoResponseUrl && loader.firstAudioResponseUrl);
  }

  private goToLiveHead(): void {
    if (this.startsInsideLiveStream()) return;
    this.seekForReason(Number.POSITIVE_INFINITY, 'readying');
    // A hidden page may play much later. In this case, the player seeks to the live head again when it plays.
    if (this.player.isPageBackground()) this.player.live.seekToHeadOnPlaying = true;
  }

  private reportReadiness(): void {
    const { statsReporter, videoData } = this.player;
    if (!statsReporter) return;
    if (videoData.enableVemmet && videoData.enableVemmetBeforePlayback) {
      statsReporter.sendLiveMetricPing('connected');
      statsReporter.startLiveHeartbeat();
    }
    if (!videoData.isLivePlayback) return;
    if (videoData.isManifestless()) statsReporter.qoe.addQoeCategory('manifestless');
    const segmentSeconds = videoData.manifest?.getAverageSegmentDuration();
    if (segmentSeconds) statsReporter.qoe.addQoeCategory(`live-segment-${segmentSeconds.toFixed(1)}`);
  }

  releasePlaybackHold(moduleName: string): void {
    this.playbackHolds = this.playbackHolds.filter((name) => name !== moduleName);
    this.startPlayback();
  }

  /** Whether playback still has to wait for a module, or for an ad break before the video. */
  hasPlaybackHold(): boolean {
    const [firstRange] = this.player.cueRanges.getCueRanges();
    return this.playbackHolds.length > 0 || firstRange?.start <= BEFORE_MEDIA_START;
  }
}
