/*
 * Connects one media element with one current video and leaves most of the work to helpers, which
 * get this object and reach each other through it. A video comes in through `setVideoData` and an
 * element through `attachMediaElement`; either can be replaced while the other stays. Events of
 * the element and of the video data are passed on to the helpers, and news for the application
 * leaves through `publish` and `host`. Ending a video and detaching an element both depend on
 * their order of steps, because positions and last pings must be taken before their sources go
 * away.
 */
import { DomListenerGroup } from '../../base/dom/dom-listener-group';
import { EventPublisher } from '../../base/events/event-publisher';
import { getStoredValue } from '../../base/storage/stored-values';
import { AutonavStates, PlayerTypes } from '../../base/values/player-numbers';
import type { MediaElement } from '../../media/element/media-element';
import { VideoData } from '../../videodata/video-data';
import type { CueRange } from '../cues/cue-range';
import { CueRangeManager } from '../cues/cue-range-manager';
import { AddressRenewal } from '../rescue/address-renewal';
import { ElementWatch } from '../rescue/element-watch';
import { FileWatch } from '../rescue/file-watch';
import { HoleJump } from '../rescue/hole-jump';
import { LoadTimeout } from '../rescue/load-timeout';
import { NetworkWait } from '../rescue/network-wait';
import { Recovery } from '../rescue/recovery';
import { SilentSeek } from '../rescue/silent-seek';
import { PlayerState, StateFlag } from '../state/player-state';
import { addVisibilityChangeListener, removeVisibilityChangeListener } from '../state/player-visibility';
import { StatsPingReporter } from '../stats/ping-reporter';
import { PlaybackStatsContext, type PlaybackStatsOptions } from '../stats/stats-context';
import { StatsSampler } from '../stats/stats-sampler';
import { chooseAdFormat } from './ad-format';
import { BackgroundPlayback } from './background-playback';
import { Diagnostics } from './diagnostics';
import { ElementEvents } from './element-events';
import { InfoRequests } from './info-requests';
import { LivePosition } from './live-position';
import { Loading } from './loading';
import { MediaResources } from './media-resources';
import { Playback } from './playback';
import { PlaybackStart } from './playback-start';
import type { PlayerContext, PlayerHost, PlayerType, VideoDataChangeReason, VideoPlayerEvents } from './player-context';
import { Progress } from './progress';
import { Quality } from './quality';
import { Seeking } from './seeking';
import { StateChanges } from './state-changes';

/** Plays one video at a time: the content, an ad or another camera's picture. */
export class VideoPlayer extends EventPublisher<VideoPlayerEvents> implements PlayerContext {
  /**
   * The initialisers read `this.host`, so the constructor's parameter properties must be assigned
   * before the fields are. Settings that define class fields natively would break this.
   */
  readonly config = this.host.config;
  readonly visibility = this.host.visibility;
  videoData = new VideoData();
  mediaElement: MediaElement | null = null;
  statsReporter: StatsPingReporter | null = null;
  playbackRate = 1;
  loop = false;

  /**
   * Each helper gets the player while the fields declared below it are still undefined, so its
   * constructor can't use them.
   */
  readonly states = new StateChanges(this);
  readonly loading = new Loading(this);
  readonly playback = new Playback(this);
  readonly playbackStart = new PlaybackStart(this);
  readonly background = new BackgroundPlayback(this);
  readonly resources = new MediaResources(this);
  readonly loadTimeout: LoadTimeout = this.registerDisposable(new LoadTimeout(this));
  readonly fileWatch: FileWatch = this.registerDisposable(new FileWatch(this));
  readonly infoRequests = new InfoRequests(this);
  readonly networkWait: NetworkWait = this.registerDisposable(new NetworkWait(this));
  readonly elementEvents = new ElementEvents(this);
  readonly elementWatch: ElementWatch = this.registerDisposable(new ElementWatch(this));
  readonly progress = new Progress(this);
  readonly live = new LivePosition(this);
  readonly quality = new Quality(this);
  readonly recovery = new Recovery(this);
  readonly addressRenewal = new AddressRenewal(this);
  readonly diagnostics = new Diagnostics(this);
  readonly seeking = new Seeking(this);
  readonly silentSeek: SilentSeek = this.registerDisposable(new SilentSeek(this));
  readonly holeJump: HoleJump = this.registerDisposable(new HoleJump(this));

  readonly cueRanges = this.registerDisposable(
    new CueRangeManager({
      getCurrentTime: () => this.seeking.getCurrentTime(),
      // The element's own rate comes first. The requested rate stands in only while there is no
      // element.
      getPlaybackRate: () => this.mediaElement?.getPlaybackRate() ?? this.playbackRate,
      getState: () => this.states.state,
      raiseCueRangeEvent: (name, range) => this.onCueRangeEvent(name, range),
    }),
  );
  readonly sampler = this.registerDisposable(new StatsSampler());
  private readonly elementListeners = this.registerDisposable(new DomListenerGroup(this));
  /**
   * Kept in a field because removing a listener needs the same function object that was added.
   */
  private readonly onVisibilityChange = () => this.background.onVisibilityChange();

  constructor(
    readonly playerType: PlayerType,
    readonly host: PlayerHost,
  ) {
    super();
    this.startSampling();
    addVisibilityChangeListener(this.onVisibilityChange);
    this.visibility.subscribe('visibilitystatechange', this.onVisibilityChange);
    this.seeking.createPlaybackTimeline();
  }

  private startSampling(): void {
    const { sampler, config } = this;
    // The callbacks look up the element and the helpers at each sample, so they stay valid when
    // the element or the video is replaced.
    sampler.addStat('bufferhealth', () => this.mediaElement?.getBufferedAheadOfCurrentTime() ?? 0);
    sampler.addStat('bandwidth', () => this.diagnostics.getBandwidthEstimate());
    sampler.addStat('networkactivity', () => config.schedule.totalBytes, true);
    sampler.addStat('livelatency', () => this.live.getLiveLatency());
  }

  private onCueRangeEvent(name: string, range: CueRange): void {
    // While a seek is pending, reaching the end range doesn't end or repeat the video, but the
    // host still gets the event. `loop` is read inside the callback, so its value at that moment
    // counts.
    if (name === 'crn_endcr' && !this.states.state.hasStateFlag(StateFlag.SeekPending)) {
      this.cueRanges.whenEvaluated(() => {
        // Repeats the video here, because the element's own loop only works at the end of the media, not at the end of
        // a clip.
        if (this.loop) this.seeking.seekTo(0, true);
        else this.playback.endPlayback();
      });
    }
    this.host.raiseCueRangeEvent(name, range);
  }

  // The video

  /** Replaces the current video. `getStatsOptions` returns what the application adds to the statistics. */
  setVideoData(videoData: VideoData, getStatsOptions: () => PlaybackStatsOptions, allowVideoInfo = true): void {
    // The order matters: `endLastVideo` works on `this.videoData` while it is still the last
    // video, and `prepareVideoData` reads captions and autonav state from it before
    // `installVideoData` replaces it.
    this.endLastVideo();
    this.loading.reset(allowVideoInfo);
    this.prepareVideoData(videoData);
    this.installVideoData(videoData);
    this.createStatsReporter(getStatsOptions);
    this.raiseVideoDataChange('newdata');
    this.states.setPlayerState(new PlayerState());
  }

  /**
   * Unloads the element but keeps it attached, so that the next video can use it. The last pings
   * go out before the video data is disposed of, because the statistics context refers to it.
   */
  private endLastVideo(): void {
    this.loading.reset();
    this.seeking.reset();
    this.elementEvents.reset();
    this.recovery.reset();
    this.addressRenewal.reset();
    this.fileWatch.reset();
    this.networkWait.end();
    this.quality.shown.reset();
    this.mediaElement?.stopAndUnload();
    this.finishStatsReporter();
    this.resources.disposeLoader();
    this.progress.cancelProgressCheck();
    this.sampler.clear();
    this.live.reset();
    this.videoData.dispose();
  }

  /** Sets those values of the new video that depend on the player or on the last video. */
  private prepareVideoData(videoData: VideoData): void {
    const { config } = this;
    const isAdPlayer = this.playerType === PlayerTypes.Ad;
    const former = this.videoData;
    // After a reload the viewer's caption track is carried over. If the last video had none
    // chosen, the one it had itself taken over is passed on, so the choice survives several
    // reloads.
    if (videoData.reloadCount) {
      videoData.formerCaptionTrack = former.getAudioTrack().chosenCaptionTrack ?? former.formerCaptionTrack;
    }
    if (isAdPlayer || config.isTrustedAdDomain) videoData.allowExternalMedia = true;
    if (isAdPlayer) videoData.isAutoplay = true;
    videoData.adFormat = chooseAdFormat(videoData.playerArgs, config);
    if (config.isEmbed || this.visibility.isFullscreen()) videoData.autonavState = this.getAutonavState();
  }

  /**
   * A stored 0 counts as no stored value because of `||`. The fallback outside embeds is the state
   * of the last video, since `this.videoData` hasn't been replaced yet when this is called.
   */
  private getAutonavState(): number {
    const fallback = this.config.isEmbed ? AutonavStates.On : this.videoData.autonavState;
    return getStoredValue<number>('zv-player-autonavstate') || fallback;
  }

  private installVideoData(videoData: VideoData): void {
    // Assigned first, because `raiseVideoDataChange` publishes `this.videoData` and
    // `createPlaybackTimeline` isn't given the video as an argument.
    this.videoData = videoData;
    videoData.subscribe('dataupdated', () => this.raiseVideoDataChange());
    videoData.subscribe('dataloaded', () => this.loading.continueLoad());
    videoData.subscribe('dataloaderror', (error) => this.recovery.onPlaybackError(error));
    videoData.subscribe('onStatusFail', (answer) => this.recovery.onStatusFail(answer));
    this.seeking.createPlaybackTimeline();
    // An end that isn't after the start is ignored: 30 to 90 sets an end range at 90, but 30 to 20
    // plays on to the end of the media.
    if (videoData.endSeconds > videoData.startSeconds) this.seeking.setEndCueRange(videoData.endSeconds);
  }

  raiseVideoDataChange(reason: VideoDataChangeReason = 'dataupdated'): void {
    this.publish('internalvideodatachange', reason, this, this.videoData);
  }

  // Statistics

  private createStatsReporter(getStatsOptions: () => PlaybackStatsOptions): void {
    this.finishStatsReporter();
    const { videoData, config, host } = this;
    // External media gets no reporter, so `statsReporter` can be null during playback and its
    // users must allow for that.
    if (videoData.externalMedia) return;
    // The context is bound to this video, but asks for everything else when needed. A change of
    // element therefore needs no new reporter.
    const context = new PlaybackStatsContext(videoData, config, {
      getStatsOptions,
      getDuration: () => this.seeking.getDuration(),
      getCurrentTime: () => this.seeking.getCurrentTime(),
      toMediaTime: (time) => this.seeking.toMediaTime(time),
      getStreamingStats: () => this.diagnostics.getStreamingStats(),
      getPlayerSize: () => host.sizeSource.getPlayerSize(),
      getAudioTrack: () => this.quality.getAudioTrack(),
      getPlaybackRate: () => this.playbackRate,
      getFrameStats: () => this.mediaElement?.getVideoPlaybackQuality() ?? {},
      getVisibilityNumber: () => host.getVisibilityNumber(),
      onConnectionIssue: () => this.onConnectionIssue(),
      onClockStarted: () => host.csiTimer.tick('qoes'),
    });
    this.statsReporter = new StatsPingReporter(context);
  }

  /** Ends the statistics of the playback with their last pings. */
  finishStatsReporter(): void {
    // Clearing the field makes a further call harmless. Ending a video, creating a reporter and
    // disposing of the player all come through here.
    this.statsReporter?.finishReporting();
    this.statsReporter = null;
  }

  /** Reports that the viewer's connection is too slow. Not for live videos, which also stall for other reasons. */
  private onConnectionIssue(): void {
    if (!this.videoData.isLivePlayback) this.publish('connectionissue');
  }

  // The media element, which belongs to the application

  attachMediaElement(element: MediaElement): void {
    // If there is another element, detaching it may add the Suspended flag, which `resumeState`
    // then takes away. Loop and rate are set again because a new element doesn't know them.
    this.detachMediaElement();
    this.resumeState();
    this.mediaElement = element;
    element.setLoop(this.loop);
    element.setPlaybackRate(this.playbackRate);
    this.elementEvents.listenToMediaElement(element, this.elementListeners);
    this.resources.prewarmMediaSource();
    this.seeking.timeline?.setTimelineMediaElement(element);
  }

  /**
   * Called when the player gets an element again. A video that was playing is shown as buffering until the element has
   * media.
   */
  private resumeState(): void {
    const { state } = this.states;
    if (state.isError()) return;
    const isKillswitchOn = this.config.experiments.isEnabled('htlm5_ended_buffering_killswitch');
    // A state with both Playing and Ended isn't shown as buffering unless the experiment is on.
    // Playing with Suspended becomes Playing with Buffering; a state without Playing only loses
    // Suspended.
    const mayBuffer = isKillswitchOn || !state.hasStateFlag(StateFlag.Ended);
    const isBuffering = state.hasStateFlag(StateFlag.Playing) && mayBuffer;
    this.states.setPlayerState(state.updateStateFlags(isBuffering ? StateFlag.Buffering : 0, StateFlag.Suspended));
  }

  detachMediaElement(): void {
    const { timeline } = this.seeking;
    if (timeline) {
      // Must run before the timeline loses its element. A current time of 0 doesn't overwrite the
      // known one: if 42 was remembered, it stays 42.
      timeline.lastKnownTime = timeline.getCurrentTime() || timeline.lastKnownTime;
      timeline.setTimelineMediaElement(null);
    }
    this.resources.disposeMediaSource();
    // The loader is only paused here, so it outlives the change of element. It is disposed of when
    // the video or the player ends.
    const { loader } = this.resources;
    loader?.pumpSoonTimer.startTimerIfIdle();
    loader?.pauseLoader(true);
    this.loadTimeout.stop();
    if (this.mediaElement) this.releaseMediaElement(this.mediaElement);
  }

  private releaseMediaElement(element: MediaElement): void {
    const { state } = this.states;
    if (this.loading.playbackRequested && !state.hasStateFlag(StateFlag.Error | StateFlag.Ended)) {
      this.states.setPlayerState(state.addStateFlags(StateFlag.Suspended));
    }
    // The listeners go first, so that events caused by unloading aren't taken for events of the
    // playback. The position is read next, while the element still has its media.
    this.elementListeners.removeAllDomListeners();
    this.rememberPosition(element);
    this.seeking.leaveToNextElement();
    element.stopAndUnload();
    this.mediaElement = null;
  }

  /** Remembers the exact position, even in the first seconds, because playback continues there after an ad. */
  private rememberPosition(element: MediaElement): void {
    const { elementEvents, seeking, videoData } = this;
    // A timeline keeps its own `lastKnownTime`. Without one, a position counts only if the element
    // has reported a time and has media; otherwise the planned start would be overwritten. If an
    // ad interrupts at 12.5, both fields become 12.5.
    if (seeking.timeline || !elementEvents.timeSeen || !element.getReadyState()) return;
    videoData.startSeconds = videoData.lastMediaTime = seeking.getCurrentTime();
  }

  getVideoElement(): HTMLVideoElement | null {
    return this.mediaElement?.isHtml5() ? (this.mediaElement.getElement() as HTMLVideoElement) : null;
  }

  setRate(rate: number): void {
    // Stored even without an element, so that `attachMediaElement` can apply it later. It must be
    // set before `followSettings`, because the statistics read the speed from this field.
    this.playbackRate = rate;
    this.mediaElement?.setPlaybackRate(rate);
    this.statsReporter?.watchTime.followSettings();
  }

  setLoop(loop: boolean): void {
    this.loop = loop;
    this.mediaElement?.setLoop(loop);
  }

  isPageBackground(): boolean {
    return this.visibility.isBackground();
  }

  protected override releaseResources(): void {
    // The last pings need the element for their frame statistics, so they come before detaching.
    // Detaching still uses the timeline and the registered listener group, so `seeking` and the
    // superclass are released after it.
    this.playbackStart.stopPolling();
    removeVisibilityChangeListener(this.onVisibilityChange);
    this.visibility.unsubscribe('visibilitystatechange', this.onVisibilityChange);
    this.finishStatsReporter();
    this.resources.disposeLoader();
    this.progress.cancelProgressCheck();
    this.detachMediaElement();
    this.seeking.dispose();
    this.addressRenewal.reset();
    this.quality.shown.reset();
    this.live.reset();
    this.videoData.dispose();
    super.releaseResources();
  }
}
