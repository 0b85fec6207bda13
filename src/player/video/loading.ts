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

/** Takes a video from its arguments to a playback that may begin. */
export class Loading {
  /** Modules that must release the playback before it may begin. */
  playbackHolds: string[] = [];
  /** The load ends with the first media, before anybody asked to play. */
  preloadOnly = false;
  playbackRequested = false;
  playbackReady = false;
  /** The first media had been asked for before playback became ready. */
  prefetchedBeforePlay = false;
  private loadStarted = false;
  /** It is known which formats the device can play. */
  capabilitiesKnown = false;
  private allowVideoInfo = true;

  constructor(private readonly player: PlayerContext) {}

  /** `allowVideoInfo`: the service may be asked for what the data lacks. */
  reset(allowVideoInfo = true): void {
    this.playbackHolds = [];
    this.loadStarted = this.capabilitiesKnown = this.playbackRequested = this.playbackReady = false;
    this.allowVideoInfo = allowVideoInfo;
  }

  /** Loads once per video. */
  startLoad(preloadOnly = false): void {
    this.preloadOnly = preloadOnly;
    if (!this.validateVideoData() || this.loadStarted) return;
    this.loadStarted = true;
    this.player.statsReporter?.qoe.startReport();
    this.continueLoad();
  }

  /** False after it has set the error of a video that can't be loaded. */
  validateVideoData(): boolean {
    if (this.player.videoData.hasVideoIdOrMedia()) return true;
    this.player.recovery.setPlayerError('api.invalidparam', '', 'invalidVideodata.1');
    return false;
  }

  /** One step towards formats. Each answer of the service brings the next. */
  continueLoad(): void {
    this.attempt(() => this.takeNextStep());
  }

  /** What is thrown here would otherwise leave the viewer waiting for ever. */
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
      // This comes back here, with a manifest.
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
    // A video that plays as an ad gets no ads of its own: nobody would release it.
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

  /** Answers whether a live stream got a manifest that needs no fetching. Each video tries it once. */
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
    // Nothing else would be left of a video that brings only these formats.
    if (isUnwanted && (videoData.dashManifestUrl || videoData.hlsvp)) {
      manifest.dispose();
      return false;
    }
    videoData.needsManifestFetch = false;
    videoData.setVideoManifest(manifest);
    manifest.subscribe('cuepointsadded', () => videoData.publishNewCuePoints());
    return true;
  }

  /** The formats are known, or it is known that there are none. */
  private onStreamsReady(): void {
    const { player } = this;
    const { videoData } = player;
    if (videoData.hasVideoFormats()) this.prepareStreams();
    this.runStep(() => this.finishLoad());
  }

  /** Nothing comes of it once another video has taken the place of this one. */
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
      // The broadcast is over by now. Its recording has other times.
      videoData.startSeconds = 0;
    }
    if (videoData.formatSet?.isAdaptive()) resources.createStreamingLoader();
    quality.applyQualityConstraint('i');
  }

  /** Streams that are fetched by number find their head by themselves, so that they always start there. */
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
    // An element without a source is loaded, which lets it play later without a gesture.
    mediaElement?.setSource(null);
    this.startLoad();
    if (states.state.isError() || !this.validateVideoData()) return;
    if (!this.playbackRequested) {
      this.playbackRequested = true;
      states.setPlayerState(states.state.addStateFlags(StateFlag.Playing | StateFlag.Buffering));
    }
    this.updatePlaybackReady();
  }

  /** A page that has just heard of its player may want it mute. What shows already would be heard before that. */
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
    // Nobody watches: the head moves on until playback is seen again.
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

  /** An ad break before the content holds it, too. */
  hasPlaybackHold(): boolean {
    const [firstRange] = this.player.cueRanges.getCueRanges();
    return this.playbackHolds.length > 0 || firstRange?.start <= BEFORE_MEDIA_START;
  }
}
