/*
 * Plays an ad that is a program of its own, by exchanging messages with it through a
 * `CreativeChannel`. `init` opens a frame, or asks the host page for one, and once that is ready
 * `initCreative` sends the program its data. Replies arrive in `onMessage`, which looks up their
 * type in two tables and turns them into tracking, events for listeners and changes of state. The
 * program is told to start when both `start` and its `AdLoaded` have happened, in either order.
 * From then on it is polled for its remaining time, and a linear ad that shows no progress is
 * ended as failed. Videos that the program asks for run in the ad player, whose events are relayed
 * back to it.
 */
import { toWebUrl } from '../../../../base/net/safe-urls';
import { splitUrl } from '../../../../base/net/url-parts';
import { surveyScriptPattern, toolkitHost } from '../../../../base/page/ad-server-settings';
import { PatienceTimer } from '../../../../base/timing/patience-timer';
import { clearGuardedTimeout, setGuardedInterval, type TimerHandle } from '../../../../base/timing/timers';
import { hasOwn } from '../../../../base/values/own-properties';
import { passFocusOn } from '../../../../ui/focus-passing';
import { type AdsRenderingSettings, adsSdkSettings } from '../../core/settings';
import type { DisplayContainerView } from '../../display/ad-display-container';
import { type AdVideoPlayer, forwardedMediaEvents } from '../../display/ad-video-player';
import { buildTrackingMacros } from '../../model/ad-macros';
import type { VastAd } from '../../model/vast-ad';
import { getLatencyLogger } from '../../tracking/latency-logger';
import { sendAdsSdkLogPing } from '../../tracking/log-ping';
import { sendTrackingPing, upgradeToHttpsIfAllowed } from '../../tracking/tracking-urls';
import type { AdContent, ViewMode } from '../ads-manager';
import type { AdEventData, AdEventType } from '../ads-manager-events';
import { showIconOverlay } from '../video/icon-overlay';
import { CreativeChannel, type CreativeMessage } from './creative-channel';
import { ProgramAdsManager } from './program-ads-manager';
import { buildCreativeData, localizeSurveyUrl } from './survey-creative';

/**
 * With `MAX_IDLE_POLLS` at 20, the 21st poll without progress ends the program, which is 21 × 500
 * ms = 10.5 seconds after the last sign of progress.
 */
const POLL_MS = 500;
/**
 * The program is asked every half second how much time is left. After this many times without an answer or progress, it
 * counts as failed.
 */
const MAX_IDLE_POLLS = 20;
/** Remaining time that a program reports if its end depends on the viewer. */
const TIME_UNKNOWN = -2;
/** The value of `vpaidMode` with which the host page runs the program. */
const HOST_DELEGATED = 2;
/** This page loads programs that consist of a script only. */
const loaderPagePath = '/sitead/js/loader13.html';

const logIds = { start: 29, impression: 51, started: 52, incomplete: 56 };

/** Events of the program that are reported to the ad's servers and to listeners. */
const reportedEvents: Readonly<Record<string, Exclude<AdEventType, keyof AdEventData>>> = {
  AdClickThru: 'click',
  AdSkippableStateChange: 'skippableStateChanged',
  AdUserClose: 'userClose',
  AdVideoFirstQuartile: 'firstquartile',
  AdVideoMidpoint: 'midpoint',
  AdVideoThirdQuartile: 'thirdquartile',
};

/** Translates events of the ad player into those of a media element. All others have the same name. */
const mediaEventNames: Readonly<Record<string, string>> = {
  end: 'ended',
  loaded: 'loadstart',
  mediaLoadTimeout: 'stalled',
  play: 'playing',
  timeUpdate: 'timeupdate',
};
const playerEvents = [
  'click',
  'end',
  'error',
  'loaded',
  'mediaLoadTimeout',
  'pause',
  'play',
  'timeUpdate',
  'volumeChange',
];

/** Runs an ad's program in a frame. The program may ask for videos, which the ad player plays. */
export class VpaidAdsManager extends ProgramAdsManager {
  readonly kind = 'vpaid';
  /**
   * Read once, so that a later change of the setting can't switch the mode halfway. It must stay
   * above `channel`, whose second argument is evaluated while the fields are initialized.
   */
  private readonly isHostDelegated = adsSdkSettings.vpaidMode === HOST_DELEGATED;
  /**
   * Stays undefined if the host page runs the program, so code that touches it has to check.
   */
  private frame: HTMLIFrameElement | undefined;
  /**
   * The target window is looked up through a function because the frame doesn't exist yet when the
   * channel is created.
   */
  private readonly channel = this.registerDisposable(
    new CreativeChannel(
      () => (this.isHostDelegated ? window.parent : this.frame?.contentWindow),
      this.isHostDelegated,
      (message) => this.onMessage(message),
    ),
  );
  /**
   * Runs from `init` until `AdLoaded`. If it expires first, the ad ends with a timeout error.
   */
  private readonly loadTimer = this.registerDisposable(new PatienceTimer(() => this.endWithLoadTimeout()));
  private poll: TimerHandle | undefined;
  /**
   * Polls since the last sign of progress. `pollCreative` counts it up and `onMessage` sets it
   * back to 0.
   */
  private idlePolls = 0;
  private isLoaded = false;
  private isStarted = false;
  /**
   * Follows what the program reports with `AdPaused` and `AdPlaying`, not what the owner has asked
   * for.
   */
  private isPaused = false;
  private isImpressionSeen = false;
  private isVideoStartSeen = false;
  /**
   * In seconds as the program tells them, like `remainingTime`. For both, -1 means that nothing
   * has been told yet.
   */
  private duration = -1;
  private remainingTime = -1;
  /** Whether the program has ever reported how much time is left. Some never do. */
  private isTimeTold = false;
  /** Host of the program's script. Empty if the program is a page. */
  private domain = '';
  /**
   * Address of the last video the program asked for, which tells a new video from a repeated
   * `play`.
   */
  private mediaSource = '';

  /**
   * Keyed by the `type` of the message. `onMessage` looks here only if `reportedEvents` has no
   * entry for the type, so a type listed in both would never reach its handler here.
   */
  private readonly messageHandlers: Readonly<Record<string, (message: CreativeMessage) => void>> = {
    friendlyReady: () => this.initCreative(),
    videoCall: (message) => this.onVideoCall(message),
    // The value comes from the program and may be anything. A missing one becomes NaN, for which
    // `duration > 0` is false, so `isStuckAt` then never sees a standstill.
    returnDuration: ({ duration }) => {
      this.duration = Number(duration);
    },
    returnRemainingTime: ({ remainingTime }) => {
      this.remainingTime = Number(remainingTime);
    },
    AdLoaded: ({ companions }) => this.onCreativeLoaded(companions),
    AdStarted: () => {
      this.tracker.trackEvent('creativeview');
      this.log(logIds.started);
    },
    AdImpression: () => this.onImpression(),
    AdVideoStart: () => {
      this.isVideoStartSeen = true;
      this.reportAdEvent('start');
    },
    AdVideoComplete: () => this.onVideoComplete(),
    AdPaused: () => {
      this.isPaused = true;
      this.reportAdEvent('pause');
    },
    AdPlaying: () => {
      this.isPaused = false;
      this.reportAdEvent('resume');
    },
    AdDurationChange: (message) => this.onDurationChange(message),
    // The elapsed time is counted against the duration of the ad, not the one the program told:
    // with an ad of 20 and a remaining time of 15, the UI gets 5 of 20.
    AdRemainingTimeChange: ({ remainingTime }) => {
      this.remainingTime = Number(remainingTime);
      const duration = this.currentAd?.getDuration() ?? -1;
      this.updateAdUiTime(duration - this.remainingTime, duration);
    },
    AdExpandedChange: () => this.dispatchAdEvent('expandedChanged'),
    AdLinearChange: ({ isLinear }) => this.onLinearChange(Boolean(isLinear)),
    // The ad player gets the same volume, so that videos the program asks for are as loud as the
    // program itself.
    AdVolumeChange: ({ volume }) => {
      this.onVolumeTold(Number(volume));
      this.videoPlayer?.setVolume(Number(volume));
    },
    AdInteraction: ({ id }) => this.dispatchAdEvent('interaction', { id }),
    AdUserAcceptInvitation: () => this.tracker.trackEvent(`acceptinvitation${this.linear ? 'linear' : ''}`),
    AdUserMinimize: () => this.tracker.trackEvent('collapse'),
    Ping: ({ url }) => sendTrackingPing(String(url ?? '')),
    // The skip is reported first, because `stop` ends the manager and takes its frame away.
    AdSkipped: () => {
      this.reportAdEvent('skip');
      this.stop();
    },
    AdStopped: () => this.onStopped(),
    AdError: ({ message }) => this.endWithProgramError(String(message)),
  };

  constructor(ads: readonly VastAd[]) {
    super(ads);
    this.volume = 1;
  }

  // Before the start

  override configure(
    display: DisplayContainerView,
    settings?: Partial<AdsRenderingSettings>,
    content?: AdContent,
  ): void {
    // A second call must do nothing, or the player's events would be relayed twice.
    if (this.isConfigured()) return;
    super.configure(display, settings, content);
    // If the host page runs the program, `callWrapper` sends nothing, so there is no use in
    // listening to the player.
    if (!this.isHostDelegated) {
      this.events.listen(this.player, [...playerEvents, ...forwardedMediaEvents], this.relayMediaEvent);
    }
  }

  override init(viewMode?: ViewMode): void {
    super.init(viewMode);
    // Started before the frame is opened, so that the time the page itself needs to load counts
    // too.
    this.loadTimer.start(this.renderingSettings.loadTimeout);
    if (this.isHostDelegated) this.dispatchHostRequest('createFriendlyIframe');
    else this.openFrame();
  }

  /**
   * The session id goes along so that the host page can tell which channel the request belongs to.
   */
  private dispatchHostRequest(action: 'createFriendlyIframe' | 'destroyFriendlyIframe'): void {
    this.dispatchAdEvent('vpaidEvent', { action, sessionId: this.channel.sessionId });
  }

  /**
   * The frame is hidden until `start`, so that the program can load without covering the content.
   * Its `load` listener is added before the frame enters the document, since loading may begin at
   * that moment.
   */
  private openFrame(): void {
    const frame = document.createElement('iframe');
    this.frame = frame;
    frame.allowFullscreen = true;
    frame.setAttribute('allowtransparency', 'true');
    frame.style.cssText =
      'position:absolute;display:none;width:100%;height:100%;border:0;background:transparent;pointer-events:auto';
    // `toWebUrl` is applied last, to the finished address. For one that begins with `javascript:`
    // it yields an `about:invalid` address, so the frame doesn't run it.
    frame.src = toWebUrl(upgradeToHttpsIfAllowed(this.getFrameUrl()));
    this.events.listen(frame, 'load', () => {
      const types = this.player.getSupportedMimeTypes();
      // A player that names no types would leave the program without a choice, so the types from
      // the rendering settings take their place.
      const supportedMimeTypes = types.length > 0 ? types : this.renderingSettings.mimeTypes;
      this.callWrapper('supportedMimeTypes', { supportedMimeTypes });
      this.initCreative();
    });
    this.display.getCreativeContainer().appendChild(frame);
  }

  private getFrameUrl(): string {
    const url = this.getProgramUrl();
    if (/\.html(\?|$)/.test(url)) return localizeSurveyUrl(url, this.renderingSettings.contentId);
    const { host = '', scheme } = splitUrl(url);
    this.domain = host;
    return `${scheme === 'https' ? 'https' : 'http'}://${toolkitHost}${loaderPagePath}?${encodeURIComponent(url)}`;
  }

  private getProgramUrl(): string {
    return this.currentAd?.getJavaScriptVpaidUrl() ?? '';
  }

  /** Sends the program its data. Runs again if the program asks for its data once more. */
  private initCreative(): void {
    const ad = this.currentAd;
    if (!ad) return;
    const adUrl = this.getProgramUrl();
    const creativeData = buildCreativeData(ad, adUrl, this.renderingSettings);
    this.selectProgramFile(adUrl);
    this.channel.begin({
      desiredBitrate: this.renderingSettings.bitrate,
      creativeData,
      viewMode: this.viewMode,
      clickThroughUrl: ad.getClickThroughUrl() ?? '',
      adUrl,
      volume: this.volume,
    });
  }

  /**
   * `isLoaded` has to be set before `startIfReady`, which does nothing without it. If `start` was
   * called earlier, the program is told to start here.
   */
  private onCreativeLoaded(companions: unknown): void {
    this.loadTimer.stop();
    this.isLoaded = true;
    this.takeCompanions(companions);
    this.startIfReady();
    this.reportAdEvent('loaded');
  }

  override start(): void {
    super.start();
    const { display, frame, player, renderingSettings, tracker } = this;
    const ad = this.getCurrentAd();
    // This log entry is left out in service player mode.
    if (!adsSdkSettings.servicePlayerMode) sendAdsSdkLogPing(logIds.start, this.buildLogFields());
    tracker.trackAd(ad, ad.selectedCreative, buildTrackingMacros(ad, player));
    player.startTracking();
    tracker.trackEvent('show_ad');
    // The duration is still -1 here if the program hasn't told it.
    this.adUi = showIconOverlay(ad, player, display.getUiContainer(), renderingSettings, this.duration);
    if (this.adUi) this.events.listen(this.adUi, 'videoIconClicked', this.onVideoIconClicked);
    if (frame) frame.style.display = 'block';
    player.setVolume(this.volume ?? 1);
    // Set before the event below, whose listeners may end the manager: `releaseResources` stops
    // the player's tracking only if this is true.
    this.isStarted = true;
    if (this.linear) this.dispatchAdEvent('contentPauseRequested');
    this.startIfReady();
  }

  /**
   * Called by both `start` and `onCreativeLoaded`; the first call returns early and the second one
   * does the work. A listener may have ended the manager in between, and a disposed manager must
   * not begin to poll.
   */
  private startIfReady(): void {
    if (!this.isLoaded || !this.isStarted || this.isDisposed()) return;
    this.channel.queue('startAd');
    // If the program reports `AdLoaded` again, the old interval is replaced, so that polls aren't
    // counted twice as fast.
    clearGuardedTimeout(this.poll);
    this.poll = setGuardedInterval(() => this.pollCreative(), POLL_MS);
    if (!this.linear) {
      this.channel.queue('becameNonlinear');
      this.channel.queue('getAdRemainingTime');
    }
    this.channel.queue('getAdDuration');
  }

  /** Asks for the remaining time, and ends a program that has stopped working, so that the content resumes. */
  private pollCreative(): void {
    // Counted before the reply can arrive; a reply that shows progress sets it back to 0.
    // Nonlinear ads are polled too but never ended here, since the content isn't waiting for them.
    this.idlePolls++;
    if (this.linear && this.idlePolls > MAX_IDLE_POLLS) this.endWithProgramError('The program has stopped working.');
    else this.channel.queue('getAdRemainingTime');
  }

  // Videos that the program asks for

  private get player(): AdVideoPlayer {
    // Valid only after `configure`. Code that may run earlier, such as `releaseResources`, uses
    // `videoPlayer` and checks it.
    return this.videoPlayer!;
  }

  /**
   * `load` and `play` are handled alike: both show the video and play it. An address is loaded
   * only if it differs from the last one, so a `play` after a `pause` goes on where the video
   * stopped instead of loading it again.
   */
  private onVideoCall({ func, mimetype, src }: CreativeMessage): void {
    const { display, player } = this;
    if (func === 'pause') player.pause();
    if (func !== 'load' && func !== 'play') return;
    display.showVideoDisplay();
    if (typeof src === 'string' && src !== this.mediaSource) {
      this.mediaSource = src;
      player.load(src, String(mimetype ?? ''));
    }
    player.play();
  }

  /**
   * Details are looked up by the player's name of the event, and only then is the name translated:
   * `timeUpdate` is sent as `timeupdate` with both times. Events without an entry are sent with
   * their name alone.
   */
  private relayMediaEvent({ type }: { type: string }): void {
    const duration = this.player.getDuration();
    const members: Readonly<Record<string, object>> = {
      timeUpdate: { duration, currentTime: this.player.getCurrentTime() },
      loadedmetadata: { duration },
    };
    this.callWrapper(mediaEventNames[type] ?? type, members[type]);
  }

  private callWrapper(messageType: string, members?: object): void {
    if (!this.isHostDelegated) this.channel.post('wrapperCall', { ...members, messageType });
  }

  // Messages from the program

  private onMessage(message: CreativeMessage): void {
    // Messages are delivered asynchronously, so one may still arrive after the manager has ended.
    if (this.isDisposed()) return;
    const { type } = message;
    // Has to be kept before the handler runs, since that overwrites `remainingTime`.
    const timeBefore = this.remainingTime;
    const tellsTime = type === 'returnRemainingTime' || type === 'AdRemainingTimeChange';
    // `hasOwn` keeps a type such as `constructor` from finding a member that each object inherits.
    // Unknown types are ignored, but still count as a sign of life below.
    if (hasOwn(reportedEvents, type)) this.reportAdEvent(reportedEvents[type]);
    else if (hasOwn(this.messageHandlers, type)) this.messageHandlers[type](message);
    // A message about anything but the remaining time proves that the program works. A report of
    // the time does so only if the time has moved: 4 after 5 resets the count, 4 after 4 doesn't.
    if (!tellsTime || !this.isStuckAt(timeBefore)) this.idlePolls = 0;
  }

  /**
   * Whether the remaining time should have changed, but hasn't. In a survey, the time may stop while the survey waits
   * for an answer.
   */
  private isStuckAt(time: number): boolean {
    const { duration, isPaused, remainingTime } = this;
    // Comes before the early return, so that a time told during a pause, or before the duration is
    // known, is remembered too.
    this.isTimeTold ||= remainingTime >= 0;
    // `!(duration > 0)` covers -1, 0 and NaN alike. A program that has only ever answered -1 isn't
    // held to be stuck, as it may not support the remaining time at all.
    if (isPaused || !(duration > 0) || !this.isTimeTold || remainingTime === TIME_UNKNOWN) return false;
    // Reaching 0 is progress, but staying there or counting on isn't: -0.5 after 0.5 gives false,
    // -1.5 after -0.5 gives true. This holds for surveys as well, since it comes before their
    // exemption.
    if (remainingTime <= 0) return time <= 0;
    return remainingTime === time && !surveyScriptPattern.test(this.getProgramUrl());
  }

  private onImpression(): void {
    // If `showCompanions` returns false, the impression is neither remembered nor reported.
    if (!this.showCompanions()) return;
    this.isImpressionSeen = true;
    this.log(logIds.impression);
    this.reportAdEvent('impression');
  }

  /**
   * Completion is reported in any case. The log entry only notes which of the two earlier
   * messages, `AdImpression` and `AdVideoStart`, never came.
   */
  private onVideoComplete(): void {
    const { isImpressionSeen, isVideoStartSeen } = this;
    if (!isImpressionSeen || !isVideoStartSeen) {
      this.log(logIds.incomplete, { aic: isImpressionSeen, avc: isVideoStartSeen });
    }
    this.reportAdEvent('complete');
  }

  /**
   * After loading, this is the regular end. Before it, the program can't have shown anything, so
   * the ad counts as failed.
   */
  private onStopped(): void {
    this.tracker.trackEvent('stop');
    if (this.isLoaded) this.stop();
    else this.endWithProgramError('The program has stopped before it was loaded.');
  }

  private onDurationChange({ duration, remainingTime }: CreativeMessage): void {
    this.duration = Number(duration);
    this.remainingTime = Number(remainingTime);
    const creative = this.currentAd?.selectedCreative;
    // The selected creative takes over the new value, so that code reading the duration from there
    // agrees with the program.
    if (creative) creative.duration = this.duration;
    this.dispatchAdEvent('durationChange');
  }

  /**
   * The program gets a reply only if the state has really changed, while listeners hear
   * `linearChanged` each time.
   */
  private onLinearChange(isLinear: boolean): void {
    const hasChanged = this.setLinear(isLinear);
    if (hasChanged && isLinear) this.channel.queue('becameLinear');
    if (hasChanged && !isLinear) {
      for (const type of ['becameNonlinear', 'getAdRemainingTime', 'getAdDuration']) this.channel.queue(type);
    }
    this.dispatchAdEvent('linearChanged');
  }

  // Called by the owner

  override pause(): void {
    // The flag changes once the program answers with `AdPaused`, so `isPlaying` stays true until
    // then.
    if (!this.isPaused) this.channel.queue('pauseAd');
  }

  override resume(): void {
    if (!this.isPaused) return;
    this.channel.queue('resumeAd');
    this.callWrapper('play');
  }

  override resize(width: number, height: number, viewMode: ViewMode): void {
    super.resize(width, height, viewMode);
    this.channel.queue('resizeAd', { width, height, viewMode });
  }

  override setVolume(volume: number): void {
    super.setVolume(volume);
    this.channel.queue('setAdVolume', { value: volume });
  }

  /**
   * Means only that the program hasn't reported a pause, so it is true before the start as well.
   */
  override isPlaying(): boolean {
    return !this.isPaused;
  }

  override getDuration(): number {
    return this.duration;
  }

  override getRemainingTime(): number {
    return this.remainingTime;
  }

  /**
   * Computed from the two times told: a duration of 5 with 4 remaining gives 1. While either is
   * still -1, the result is -1 too.
   */
  override getCurrentTime(): number {
    const { duration, remainingTime } = this;
    return duration === -1 || remainingTime === -1 ? -1 : duration - remainingTime;
  }

  // The toolkit's log

  private buildLogFields(): Record<string, unknown> {
    return { dn: this.domain, if: this.isHostDelegated, pid: getLatencyLogger().publisherId };
  }

  /**
   * `fields` is spread last, so an entry can add to the common fields or override them.
   */
  private log(logId: number, fields?: object): void {
    const xy = this.currentAd?.getWrapperCreativeIds().join() ?? '';
    sendAdsSdkLogPing(logId, { ...this.buildLogFields(), xy, ...fields }, true);
  }

  protected override releaseResources(): void {
    // Uses the field `videoPlayer`, which is undefined if the manager is destroyed before it was
    // configured.
    const { frame, isLoaded, isStarted, videoPlayer } = this;
    clearGuardedTimeout(this.poll);
    // Sent before `super.releaseResources`, while the manager can still dispatch events.
    if (this.isHostDelegated) this.dispatchHostRequest('destroyFriendlyIframe');
    if (frame) {
      // Focus has to be handed on while the frame is still in the document, as a browser drops it
      // when the focused element is removed.
      passFocusOn(frame);
      frame.remove();
    }
    // Only a loaded linear ad can have left a video running that has to be paused; a player that
    // is paused or has ended is left alone.
    if (this.linear && isLoaded && videoPlayer && !videoPlayer.isPaused() && !videoPlayer.isEnded())
      videoPlayer.pause();
    if (isStarted) videoPlayer?.stopTracking();
    super.releaseResources();
  }
}
