import type { DomListenerGroup } from '../../base/dom/dom-listener-group';
import { translateMessage } from '../../base/page/message-table';
import { nowMs } from '../../base/page/page-clock';
import { isSafari } from '../../base/page/user-agent';
import { PlayerTypes } from '../../base/values/player-numbers';
import { HAVE_FUTURE_DATA, type MediaElement, type MediaEvent } from '../../media/element/media-element';
import { getGpuRendererName, getMediaElementErrorCode, type PlayerErrorInfo } from '../state/playback-error';
import { StateFlag } from '../state/player-state';
import { type ElementCondition, END_TOLERANCE, getFlagsAfterEvent } from './element-transitions';
import type { PlayerContext } from './player-context';
import { StartPosition } from './start-position';

const ELEMENT_EVENTS: readonly string[] = [
  'loadstart',
  'loadeddata',
  'loadedmetadata',
  'play',
  'playing',
  'progress',
  'pause',
  'ended',
  'suspend',
  'seeking',
  'seeked',
  'timeupdate',
  'durationchange',
  'ratechange',
  'error',
  'waiting',
  'resize',
];

// Error codes of an element that can't play its source.
const NETWORK_FAILURE = 2;
const UNPLAYABLE = 4;
/**
 * Fraction of the errors that are reported with the GPU's name. Only a few are, because reading the name costs a WebGL
 * context.
 */
const GPU_SAMPLE = 0.001;
const GENERIC_ERROR = 'ZVP_ERROR_GENERIC_WITHOUT_LINK';

type EventAction = (element: MediaElement) => void;
type EventTest = (element: MediaElement) => boolean;

/** Turns events of the media element into states and events of the player. */
export class ElementEvents {
  /** Whether the element has reported a time above zero for this video. */
  timeSeen = false;
  /** Whether there is another device on which the element could play now. */
  airPlayAvailable = false;
  private listeners!: DomListenerGroup;
  private readonly startPosition: StartPosition;
  private lastForcedPlayPosition = Number.NaN;
  private forcePlay = false;

  /** Functions by type of event. If the function returns true, the event is ignored. */
  private readonly dismissals: Readonly<Record<string, EventTest>> = {
    error: (element) => this.isErrorHandled(element),
    timeupdate: (element) => !element.getCurrentTime() && (!this.timeSeen || !element.getReadyState()),
    // Some browsers fire "playing" before the jump over a hole in the media is done. This event is ignored, unless it
    // ends a pause.
    playing: (element) => this.player.silentSeek.isUnderWay(element) && !this.player.states.state.isPausedByViewer(),
    waiting: (element) => this.isStartingToPlay(element) || this.player.holeJump.onWaiting(element),
    // Browsers pause an element that has failed. This event is ignored, because the viewer hasn't paused the video.
    pause: (element) => Boolean(element.getErrorCode()) || this.isPlayRefusedByBrowser(),
    seeking: (element) =>
      this.player.playback.hasEndedAt(element.getCurrentTime()) ||
      this.isBackAtEnd(element) ||
      this.player.silentSeek.isUnderWay(element),
  };

  private readonly actions: Readonly<Record<string, EventAction>> = {
    durationchange: (element) => this.takeDuration(element.getDuration()),
    ratechange: (element) => this.followPlaybackRate(element.getPlaybackRate()),
    loadedmetadata: (element) => this.onLoadedMetadata(element),
    loadstart: () => this.watchForStart(),
    play: () => {
      this.watchForStart();
      this.player.resources.catchUpNudge();
    },
    progress: (element) => {
      this.startPosition.applyPending(element, this.listeners);
      this.followLoading(element);
    },
    suspend: (element) => this.followLoading(element),
    seeking: (element) => {
      this.startPosition.followSeek(element);
      this.player.holeJump.reset();
      this.player.seeking.followElementSeek();
    },
    seeked: (element) => {
      this.startPosition.confirm(element);
      this.player.resources.loader?.onPictureShown();
      this.player.seeking.clearPendingSeek();
      this.player.quality.shown.follow();
    },
    loadeddata: () => {
      this.player.resources.loader?.onPictureShown();
      this.player.quality.shown.follow();
    },
    playing: () => this.onPlaying(),
    timeupdate: (element) => this.onTimeUpdate(element),
    resize: () => this.onResize(),
  };

  constructor(private readonly player: PlayerContext) {
    this.startPosition = new StartPosition(player);
  }

  /** Forgets what the element has reported about the last video. Called when a new one begins. */
  reset(): void {
    this.timeSeen = false;
    this.startPosition.reset();
  }

  listenToMediaElement(element: MediaElement, listeners: DomListenerGroup): void {
    this.listeners = listeners;
    const onEvent = (event: MediaEvent) => this.onMediaElementEvent(event);
    listeners.listenMultipleDomEvents(element, ELEMENT_EVENTS, onEvent);
    listeners.listen(window, 'pageshow', ({ persisted }: PageTransitionEvent) => {
      if (persisted) this.player.background.onPageReturn();
    });
    if (!this.player.config.airplayAvailable || !element.isHtml5()) return;
    listeners.listen(element, 'webkitplaybacktargetavailabilitychanged', (event: MediaEvent) =>
      this.onPlaybackTargetAvailabilityChange(event),
    );
    listeners.listen(element, 'webkitcurrentplaybacktargetiswirelesschanged', () =>
      this.player.background.onAirPlayActiveChange(),
    );
  }

  private onPlaybackTargetAvailabilityChange({ domEvent }: MediaEvent): void {
    const isAvailable = (domEvent as { availability?: string } | null)?.availability === 'available';
    if (isAvailable === this.airPlayAvailable) return;
    this.airPlayAvailable = isAvailable;
    this.player.publish('airplayavailabilitychange');
  }

  onMediaElementEvent(event: MediaEvent): void {
    const { player } = this;
    const element = player.mediaElement;
    const source = element?.getSrc();
    // Ignores events of a source that has been replaced in the meantime.
    if (!element || !source || (event.target as MediaElement).getSrc() !== source) return;
    const { type } = event;
    player.diagnostics.recordRebufferEvent(type);
    player.fileWatch.onElementEvent(type, element);
    this.forcePlay = false;
    if (this.dismissals[type]?.(element)) return;
    this.actions[type]?.(element);

    if (!this.isCurrent(element, source)) return;
    player.publish('videoelementevent', event);
    this.changeState(type, element);
    if (this.forcePlay) element.play()?.catch(() => {});
  }

  private isCurrent(element: MediaElement, source: string): boolean {
    return this.player.mediaElement === element && element.getSrc() === source;
  }

  // The state

  private changeState(type: string, element: MediaElement): void {
    const { states, config, diagnostics } = this.player;
    const { state } = states;
    const flags = getFlagsAfterEvent(type, state.flags, this.describe(element), {
      endsOnWaiting: config.experiments.isEnabled('html5_waiting_before_ended'),
      buffersOnlyWhilePlaying: config.experiments.isEnabled('html5_seeking_buffering_only_playing'),
      settlesWhileSeeking: config.experiments.isEnabled('html5_seeking_fix_killswitch'),
    });
    if (flags === state.flags) return;
    const newState = state.nextPlayerState(flags, flags & StateFlag.Error ? this.describeError(element) : null);
    if (newState.isBuffering() && !state.isBuffering()) diagnostics.logRebufferReason(`evt_${type}`);
    states.setPlayerState(newState);
  }

  private describe(element: MediaElement): ElementCondition {
    const { seeking, silentSeek, progress } = this.player;
    const position = seeking.getCurrentTime();
    return {
      isEnded: element.isEnded(),
      isAtEnd: element.isEnded() || element.getCurrentTime() >= element.getDuration() - END_TOLERANCE,
      isPaused: element.isPaused(),
      isSeeking: element.isSeeking() && !silentSeek.isUnderWay(element),
      hasMedia: element.getNetworkState() > 0 && Boolean(element.getSrc()),
      hasError: getMediaElementErrorCode(element) !== undefined,
      isNearLast: progress.stallDetector.isNearStallPosition(position),
      isStalled: () =>
        progress.stallDetector.isPlaybackStalled(position, nowMs(), element.getBufferedAheadOfCurrentTime()),
    };
  }

  private describeError(element: MediaElement): PlayerErrorInfo | null {
    const errorCode = getMediaElementErrorCode(element);
    if (!errorCode) return null;
    const message = element.getErrorMessage();
    const gpu = Math.random() < GPU_SAMPLE ? `;gpu.${getGpuRendererName()}` : '';
    return {
      errorCode,
      errorDetail: `mediaElem.1${message ? `;msg.${message}` : ''}${gpu}`,
      message: translateMessage(GENERIC_ERROR),
      messageKey: GENERIC_ERROR,
      subreason: '',
    };
  }

  /** Shows the element's error, because nothing more can be done about it. */
  onFinalError(element: MediaElement): void {
    if (!this.isTakenAway(element)) this.changeState('error', element);
  }

  // Events that don't change the state

  private isErrorHandled(element: MediaElement): boolean {
    const { fileWatch, recovery } = this.player;
    const code = element.getErrorCode() ?? 0;
    if (fileWatch.awaitsNetwork()) return true;
    const details = { msg: element.getErrorMessage() };
    if (code > 0 && recovery.tryRestartPlayback(getMediaElementErrorCode(element) ?? '', details)) return true;
    if ((code === NETWORK_FAILURE || code === UNPLAYABLE) && fileWatch.isServerSuspected(element)) return true;
    return this.isTakenAway(element);
  }

  /**
   * Some systems take the media away from a page in the background. If this has happened, pauses the video instead of
   * showing an error, and returns true.
   */
  private isTakenAway(element: MediaElement): boolean {
    const { playback, playerType, states, videoData } = this.player;
    if (element.getErrorCode() !== UNPLAYABLE || !this.player.isPageBackground()) return false;
    // The file of an ad that has never played is missing. The ad must fail, or the video would never follow.
    if (playerType === PlayerTypes.Ad && !videoData.playbackStarted) return false;
    playback.stopVideo();
    states.markDomPaused('unplayable');
    return true;
  }

  /**
   * Whether a "waiting" event right after the start can be ignored: the wait is over already, or the element has
   * nothing buffered for a moment although the loader delivers media.
   */
  private isStartingToPlay(element: MediaElement): boolean {
    const time = element.getCurrentTime();
    const isOver = !this.timeSeen && time > 0 && element.getReadyState() >= HAVE_FUTURE_DATA;
    const hasRunDry = element.getPlayed().length > 0 && !element.getBuffered().length;
    return isOver || (hasRunDry && time > 0 && time < 5 && this.player.resources.loader !== null);
  }

  /**
   * Whether the element is only seeking back to the end of an ended video, because it got a new source. The video then
   * stays ended.
   */
  private isBackAtEnd(element: MediaElement): boolean {
    return this.player.states.state.hasStateFlag(StateFlag.Ended) && this.startPosition.isUnderWay(element);
  }

  private isPlayRefusedByBrowser(): boolean {
    const { playbackStart, states, seeking } = this.player;
    const isPlaying = states.state.isPlaying() && !states.state.hasStateFlag(StateFlag.PausedByPage);
    if (!playbackStart.playRejected || !isPlaying || seeking.getCurrentTime() || !isSafari()) return false;
    states.markDomPaused('safari_autoplay_disabled');
    return true;
  }

  // Reactions to single events

  private takeDuration(duration: number): void {
    const { player } = this;
    const { isLivePlayback, lengthSeconds } = player.videoData;
    const isKnown = player.resources.mediaSource ? Number.isFinite(duration) && duration > 0 : !Number.isNaN(duration);
    // Ignores the length of a live video's media source, which is only a placeholder.
    if (isLivePlayback || !isKnown || duration === 1 || duration === lengthSeconds) return;
    player.videoData.lengthSeconds = duration;
    player.raiseVideoDataChange();
  }

  private followPlaybackRate(rate: number): void {
    const { resources, cueRanges } = this.player;
    resources.loader?.setPlaybackRate(Math.max(rate, 1));
    cueRanges.start();
  }

  private onLoadedMetadata(element: MediaElement): void {
    if (!this.startPosition.apply(element)) return;
    this.player.publish('onLoadedMetadata');
    this.watchForStart();
  }

  private watchForStart(): void {
    const { playbackStart, videoData } = this.player;
    playbackStart.stopPolling();
    if (!videoData.playbackStarted && !playbackStart.checkPlaybackStarted()) playbackStart.startPolling();
  }

  private followLoading(element: MediaElement): void {
    const { player } = this;
    player.progress.syncProgress();
    player.publish('onLoadProgress', player, player.progress.getLoadedFraction());
    if (player.states.state.isPlaying()) this.forcePlay = this.needsForcedPlay(element.getCurrentTime());
  }

  /**
   * Returns whether the element has to be told to play again, because some elements stop without an event when they
   * suspend loading.
   */
  private needsForcedPlay(position: number): boolean {
    const { experiments } = this.player.config;
    if (experiments.isEnabled('html5_force_play_on_suspend_event')) return true;
    if (!experiments.isEnabled('html5_force_play_on_suspend_event_limited')) return false;
    if (position <= this.lastForcedPlayPosition + 1) return false;
    this.lastForcedPlayPosition = position;
    return true;
  }

  private onPlaying(): void {
    const { diagnostics, live, progress, quality, seeking } = this.player;
    diagnostics.tick('plev');
    quality.shown.follow();
    progress.syncProgress();
    if (!live.seekToHeadOnPlaying) return;
    live.seekToHeadOnPlaying = false;
    if (live.isAtLiveHead()) return;
    seeking.seekTo(Number.POSITIVE_INFINITY, true);
    diagnostics.logSeekReason('onPlaying');
  }

  private onTimeUpdate(element: MediaElement): void {
    const { player } = this;
    const source = element.getSrc();
    this.timeSeen ||= element.getCurrentTime() > 0;
    player.playbackStart.checkPlaybackStarted();
    player.quality.shown.follow();
    player.holeJump.follow();
    player.networkWait.followPlayback(element);
    player.seeking.clearPendingSeek();
    player.progress.syncProgress();
    if (!this.isCurrent(element, source)) return;
    const isEnded = player.states.state.hasStateFlag(StateFlag.Ended);
    // After a seek to the end, the element itself is still at its old position, so the player's time is reported.
    const time = isEnded ? player.seeking.getCurrentTime() : player.seeking.toPlayerTime(element.getCurrentTime());
    player.publish('onVideoProgress', player, time);
  }

  private onResize(): void {
    const { player } = this;
    player.quality.shown.follow(true);
    if (player.videoData.videoFormat?.video?.quality === 'auto') {
      player.publish('internalvideoformatchange', player.videoData, false);
    }
  }
}
