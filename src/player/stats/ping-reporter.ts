import { Disposable } from '../../base/events/disposable';
import { logWarning } from '../../base/logging/error-log';
import { type PingCallback, sendPing } from '../../base/net/pings';
import { addUrlParams } from '../../base/net/query-strings';
import { isSameOriginUrl } from '../../base/net/request-headers';
import { sendAjaxRequest } from '../../base/net/requests';
import { mainWebHost } from '../../base/page/service-settings';
import { clearGuardedTimeout, setGuardedInterval, setGuardedTimeout, type TimerHandle } from '../../base/timing/timers';
import { type PlayerStateChange, StateFlag } from '../state/player-state';
import { type PingKind, PlaybackPing } from './playback-ping';
import { QoeStatsReporter } from './qoe-report';
import { getFormatItags } from './report-identity';
import type { PlaybackStatsContext } from './stats-context';
import { isEmptySegment, snapshotWatchTimeSegment, type WatchTimeSegment, WatchTimeTracker } from './watch-time';

/** Number of a page that only embeds a player, in the service's log of what viewers see. */
const EMBED_PAGE_VE_TYPE = 16623;
const HEARTBEAT_INTERVAL = 30000;
/** After this many pings about the watched time, no further one is scheduled. */
const MAX_SCHEDULED_PINGS = 400;

/** Sends the service the statistics of one playback: its start, the watched time and the quality report. */
export class StatsPingReporter extends Disposable {
  readonly qoe: QoeStatsReporter;
  readonly watchTime: WatchTimeTracker;
  /** Whether the ping "playback" has been sent, which reports the start. */
  begun = false;
  private watchState: 'playing' | 'paused' = 'paused';
  private watchTimeTimer: TimerHandle | undefined;
  /** Seconds between the pings about the watched time. The last number is used for all further pings. */
  private schedule: readonly number[] = [10, 10, 10, 40];
  private scheduleIndex = 0;
  private watchTimePingCount = 0;
  private delayPingSent = false;
  private readonly sentRemarketing = new Set<string>();
  private heartbeat: TimerHandle | undefined;
  /**
   * Sends everything when the browser keeps the page for a possible return of the viewer. Browsers may discard such a
   * page later without any event.
   */
  private readonly onPageHide = ({ persisted }: PageTransitionEvent) => {
    if (!persisted) return;
    this.buildWatchTimePing().send(undefined, true);
    this.qoe.setViewerAway(true);
    this.qoe.sendQoeReport(undefined, true);
  };
  private readonly onPageShow = () => this.qoe.setViewerAway(false);

  constructor(readonly context: PlaybackStatsContext) {
    super();
    this.qoe = this.registerDisposable(new QoeStatsReporter(context));
    this.watchTime = this.registerDisposable(new WatchTimeTracker(context));
  }

  createPlaybackPing(kind: PingKind): PlaybackPing {
    const { config, sources, videoData } = this.context;
    const options = { ...this.context.getCommonStatsParams(), state: this.watchState };
    const ping = new PlaybackPing(videoData, config, kind, options);
    const time = sources.getCurrentTime();
    ping.mediaTime = time;
    if (!videoData.isLivePlayback) ping.duration = sources.getDuration();
    ping.liveIngestionOffset =
      (videoData.manifest?.getIngestionTimeAt(sources.toMediaTime(time)) ?? Number.NaN) - time || 0;
    ping.statsTime = this.context.getStatsClockTime();
    ping.segments = [snapshotWatchTimeSegment(this.context)];
    return ping;
  }

  createWatchTimePing(segments: readonly WatchTimeSegment[]): PlaybackPing {
    const ping = this.createPlaybackPing('watchtime');
    ping.segments = segments;
    ping.mediaTime = this.watchTime.position;
    return ping;
  }

  /** Creates a ping about everything that was watched and hasn't been reported yet. */
  buildWatchTimePing(): PlaybackPing {
    this.watchTime.updateWatchTime();
    return this.createWatchTimePing(this.watchTime.takeWatchTimeSegments());
  }

  /**
   * Schedules the next ping about the watched time, and returns when it is due. With `inChain`, the ping contains this
   * time: the first ping after a pause doesn't. `base` is the time at which the last ping was due, by default now.
   */
  scheduleWatchTimePing(inChain: boolean, base?: number): number {
    const now = this.context.getStatsClockTime();
    const pause = this.schedule[this.scheduleIndex];
    let due = Math.ceil(base ?? now) + pause;
    // If a sleeping device has missed pings, they aren't sent later.
    if (due < now) due = Math.ceil(now) + pause;
    if (this.scheduleIndex < this.schedule.length - 1) this.scheduleIndex++;
    this.stopWatchTimeTimer();
    this.watchTimeTimer = setGuardedTimeout(() => this.sendWatchTimePing(due, inChain), 1000 * (due - now));
    return due;
  }

  sendWatchTimePing(due: number, inChain: boolean): void {
    if (this.isDisposed()) return;
    this.stopWatchTimeTimer();
    const ping = this.buildWatchTimePing();
    if (inChain) ping.dueTime = due;
    const isIdle = ping.segments.length === 1 && isEmptySegment(ping.segments[0]);
    if (!isIdle && this.watchTimePingCount <= MAX_SCHEDULED_PINGS) {
      ping.nextPingTime = this.scheduleWatchTimePing(true, due);
    }
    ping.send();
    this.watchTimePingCount++;
  }

  /** Sends the first pings, and schedules the next one. Called when playback has really started. */
  beginReporting(): void {
    const { config, videoData } = this.context;
    if (
      videoData.rootVeType === EMBED_PAGE_VE_TYPE &&
      !config.experiments.isEnabled('disable_embedpage_playback_logging')
    ) {
      logWarning(new Error('Playback for EmbedPage'));
    }
    const ping = this.createPlaybackPing('playback');
    const { idpj, ldpj } = videoData;
    this.schedule = [10 + idpj, 10, 10, 40 + ldpj - idpj, 40];
    this.watchTime.start();
    ping.nextPingTime = this.scheduleWatchTimePing(true);
    ping.send();
    this.sendPartnerTrackingPing();
    if (videoData.enableVemmet) {
      this.sendLiveMetricPing('playback');
      if (!this.heartbeat) this.startLiveHeartbeat();
    }
    if (!videoData.delaySeconds) this.sendRemarketingPings();
    this.begun = true;
    this.watchTime.alignToPosition();
    window.addEventListener('pagehide', this.onPageHide);
    window.addEventListener('pageshow', this.onPageShow);
  }

  /** Updates all reports when the state of the playback changes. */
  onStateChange(change: PlayerStateChange): void {
    const { state } = change;
    const isEnded = state.hasStateFlag(StateFlag.Ended);
    this.watchState = state.hasStateFlag(StateFlag.Playing) && !isEnded ? 'playing' : 'paused';
    if (this.begun) {
      const isDragging = state.hasStateFlag(StateFlag.SeekPending);
      this.watchTime.setSeeking(isDragging || state.hasStateFlag(StateFlag.Seeking), isDragging);
    }
    this.watchTime.setPlaying(this.watchState === 'playing');
    if (this.begun && change.getStateFlagChange(StateFlag.Ended) > 0) this.buildWatchTimePing().send();
    if (this.begun && this.watchState === 'playing' && !this.watchTimeTimer) this.scheduleWatchTimePing(false);
    this.qoe.recordQoePlaybackState(state);
    if (state.isError() && this.heartbeat) {
      this.sendLiveMetricPing('error-100');
      // Stops the regular pings, but keeps the value of `heartbeat`, so that a further error is reported, too.
      clearGuardedTimeout(this.heartbeat);
    }
  }

  /**
   * Counts the watched time and the dropped frames. If the video has a delay, sends a ping when that many seconds have
   * been watched. Called regularly during playback.
   */
  updateWatchTime(): void {
    this.watchTime.updateWatchTime();
    this.qoe.countDroppedFrames();
    const { videoData } = this.context;
    const { delaySeconds } = videoData;
    if (!delaySeconds || this.delayPingSent || !videoData.isReadyToPlay()) return;
    if (this.watchTime.getTotalWatchedSeconds() < delaySeconds) return;
    if (this.begun) {
      this.createPlaybackPing('delayplay').send();
      this.delayPingSent = true;
    }
    this.sendRemarketingPings();
  }

  /** Pings each remarketing address of the video, but only once per playback. */
  sendRemarketingPings(): void {
    const { config, videoData } = this.context;
    const { remarketingUrl, zuvioRemarketingUrl, norbixRemarketingUrl, ppvRemarketingUrl } = videoData;
    this.sendRemarketingPing('video', remarketingUrl);
    this.sendRemarketingPing('zuvio', zuvioRemarketingUrl);
    this.sendRemarketingPing('norbix', norbixRemarketingUrl);
    this.sendRemarketingPing('ppv', ppvRemarketingUrl);
    const isPromoted = Boolean(videoData.pzvBillableUrl);
    Object.assign(videoData.conversionParams, {
      eventLabel: videoData.getPageType(config),
      playerStyle: config.playerStyle,
      vid: videoData.videoId,
      isAd: videoData.isAd() || isPromoted,
    });
    if (isPromoted) videoData.conversionParams.feature = 'pzv';
  }

  /** Sends a ping by which the service counts the viewers of a live video. */
  sendLiveMetricPing(metric: string): void {
    const { config, sources, videoData } = this.context;
    const url = addUrlParams(this.getLiveMetricUrl(), {
      ns: config.statsNamespace,
      el: videoData.getPageType(config),
      eurl: config.embedUrl,
      fmt: getFormatItags(videoData).fmt ?? '0',
      html5: 1,
      list: videoData.playlistId,
      plid: videoData.playbackId,
      cpn: videoData.clientPlaybackNonce,
      ei: videoData.eventId,
      ps: config.playerStyle,
      noflv: 1,
      st: String(sources.getCurrentTime()),
      video_id: videoData.videoId,
      metric,
      autoplay: videoData.isAutoplayPlayback(config) ? '1' : undefined,
      tpmt: metric === 'heartbeat' ? String(this.watchTime.getTotalWatchedSeconds()) : undefined,
      ...config.clientInfo,
    });
    this.sendPingWithVisitorId(url);
  }

  startLiveHeartbeat(): void {
    this.stopLiveHeartbeat();
    this.heartbeat = setGuardedInterval(() => this.sendLiveMetricPing('heartbeat'), HEARTBEAT_INTERVAL);
  }

  /** Sends a ping. Adds the visitor's id if the address is on the page's own origin. */
  sendPingWithVisitorId(url: string, onDone?: PingCallback): void {
    const { config, videoData } = this.context;
    if (config.sendVisitorIdHeader && videoData.visitorData && isSameOriginUrl(url)) {
      const headers = { 'X-Norb-Visitor-Id': videoData.visitorData };
      sendAjaxRequest(url, { headers, onComplete: () => onDone?.() });
    } else {
      sendPing(url, onDone);
    }
  }

  /** Adds an error to the quality report. `details` is a text from `formatErrorDetails`. */
  onError(code: string, details?: string): void {
    if (!this.isDisposed()) this.qoe.onError(code, details);
  }

  /** Sends the last pings and the last report. Called when the playback is over. */
  finishReporting(): void {
    if (this.isDisposed()) return;
    if (this.begun) {
      this.watchState = 'paused';
      const ping = this.buildWatchTimePing();
      ping.isFinal = true;
      ping.send();
      this.qoe.finishReport();
    }
    this.dispose();
  }

  private sendRemarketingPing(kind: string, url: string | undefined): void {
    if (!url || this.sentRemarketing.has(kind)) return;
    this.sentRemarketing.add(kind);
    this.sendPingWithVisitorId(url);
  }

  private sendPartnerTrackingPing(): void {
    const { config, videoData } = this.context;
    if (!videoData.partnerTrackingToken) return;
    const url = addUrlParams(`${config.baseZvUrl}ptracking`, {
      html5: '1',
      video_id: videoData.videoId,
      cpn: videoData.clientPlaybackNonce,
      plid: videoData.playbackId,
      ei: videoData.eventId,
      ptk: videoData.partnerTrackingToken,
      oid: videoData.partnerTrackingOid,
      ptchn: videoData.partnerTrackingChannel,
      pltype: videoData.partnerTrackingPlayerType,
      content_v: videoData.getContentVideoIdForAd(config),
    });
    this.sendPingWithVisitorId(url);
  }

  private getLiveMetricUrl(): string {
    const { config } = this.context;
    const usesWebHost = config.isMobile && config.experiments.isEnabled('Vemmet_base_url_killswitch');
    return `${usesWebHost ? `${config.protocol}://${mainWebHost}/` : config.baseZvUrl}live_204`;
  }

  private stopWatchTimeTimer(): void {
    clearGuardedTimeout(this.watchTimeTimer);
    this.watchTimeTimer = undefined;
  }

  private stopLiveHeartbeat(): void {
    clearGuardedTimeout(this.heartbeat);
    this.heartbeat = undefined;
  }

  protected override releaseResources(): void {
    window.removeEventListener('pagehide', this.onPageHide);
    window.removeEventListener('pageshow', this.onPageShow);
    this.stopWatchTimeTimer();
    this.stopLiveHeartbeat();
    super.releaseResources();
  }
}
