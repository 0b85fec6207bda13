import { Disposable } from '../../base/events/disposable';
import { logWarning } from '../../base/logging/error-log';
import { sendBeaconPing, whenOnline } from '../../base/net/pings';
import { addUrlParams } from '../../base/net/query-strings';
import { sendAjaxRequest, sendLastRequest } from '../../base/net/requests';
import { clearGuardedTimeout, OneShotTimer, setGuardedInterval, type TimerHandle } from '../../base/timing/timers';
import type { MediaFormat } from '../../media/media-format';
import { getGpuRendererName } from '../state/playback-error';
import { type PlayerState, StateFlag } from '../state/player-state';
import { getQoeStateLetter, type PhaseLetter, RebufferWatch } from './playback-phase';
import { QoeEntries } from './qoe-entries';
import { QoeSamples } from './qoe-samples';
import { CLIENT_BUILD, getFormatItags, getIdentityHeaders, getLiveKind } from './report-identity';
import type { PlaybackStatsContext, StreamingStats } from './stats-context';

const SEND_INTERVAL = 10000;
/** Characters. A longer report is sent at once, without waiting for the interval. */
const LARGE_REPORT = 1000;
/** Seconds. After this time, a report is sent even if there is nothing new, to show that the playback still runs. */
const KEEP_ALIVE_SECONDS = 30;
const REPORT_LIMIT = 7000;
/** If more frames than this seem to be dropped between two reports, the browser's counter must be broken. */
const MAX_DROPPED_FRAMES = 5000;
/** The visibility number that stands for a page in the background. */
const BACKGROUND = 3;

/** Phases that can last long. If the current phase is one of these, every report repeats it. */
const ONGOING_PHASES: readonly PhaseLetter[] = ['PL', 'B', 'S'];

/**
 * Records the quality of one playback as events, labels and values, and sends them every ten seconds. All times are
 * seconds of the playback's statistics clock.
 */
export class QoeStatsReporter extends Disposable {
  readonly entries = new QoeEntries();
  private readonly samples: QoeSamples;
  private readonly rebufferWatch = new RebufferWatch();
  private readonly flushTimer = this.registerDisposable(new OneShotTimer(() => this.sendQoeReport()));
  private sendInterval: TimerHandle | undefined;
  private sequence = 1;

  private letter: PhaseLetter = 'N';
  /** The phase that belongs to the playback's state. While the viewer is away, `letter` can differ from it. */
  private stateLetter: PhaseLetter = 'N';
  private isViewerAway = false;
  private lastLetterTime = 0;
  private lastVpsTime = 0;
  private lastDroppedFrames = 0;
  private lastTotalFrames = 0;
  /** Frames that were dropped since the last report. */
  private newlyDropped = 0;
  private videoFormatId = '';
  private audioFormatId = '';
  private firstFormatSeen = false;
  private userIntentRecorded = false;
  private readonly usedKeys = new Set<string>();

  constructor(private readonly context: PlaybackStatsContext) {
    super();
    this.samples = new QoeSamples(context, this.entries);
    this.entries.recordQoeEvent(0, 'vps', [this.letter]);
  }

  /** Records the basic facts about a video that begins to load. From now on, a report is sent every ten seconds. */
  startReport(): void {
    const { videoData } = this.context;
    this.context.getStatsClockTime();
    if (videoData.qoeCategory) this.addQoeCategory(videoData.qoeCategory);
    if (videoData.isPreload) this.addQoeCategory('prefetch');
    else this.recordUserIntent('0');
    if (videoData.reloadCount > 0) {
      this.addQoeCustomValue('reload', videoData.reloadReason);
      this.addQoeCustomValue('reloadcount', String(videoData.reloadCount));
    }
    if (videoData.isLiveMonitor) this.addQoeCategory('monitor');
    if (videoData.isLivePlayback) this.addQoeCategory('live');
    if (videoData.chapterMarkers.length) this.addQoeCategory('chaptermarkers');
    this.addExperimentValues();
    this.recordGpu();
    clearGuardedTimeout(this.sendInterval);
    this.sendInterval = setGuardedInterval(() => this.sendQoeReport(), SEND_INTERVAL);
  }

  recordQoeEvent(time: number, key: string, values: readonly (string | number)[]): void {
    this.entries.recordQoeEvent(time, key, values);
  }

  recordQoeSample(time = this.now()): void {
    const stats = this.context.sources.getStreamingStats();
    if (this.context.videoData.highResLogging && stats.bandwidthInfo) {
      this.addQoeCustomValue('bwinfo', stats.bandwidthInfo);
    }
    this.samples.record(time, stats);
  }

  recordQoeBufferHealth(time: number, stats: StreamingStats): void {
    this.samples.recordQoeBufferHealth(time, stats);
  }

  addQoeCategory(label: string): void {
    this.entries.add('cat', label);
  }

  /**
   * Records a value. With `onceOnly`, only the first value of each key counts. Without it, each value is recorded with
   * its time.
   */
  addQoeCustomValue(key: string, value: string, onceOnly = false): void {
    const wasUsed = this.usedKeys.has(key);
    this.usedKeys.add(key);
    if (onceOnly && wasUsed) return;
    const prefix = onceOnly ? '' : `t.${Math.round(this.now() * 1000)};`;
    this.entries.add('ctmp', `${key}:${prefix}${value}`);
    this.scheduleQoeFlushIfLarge();
  }

  recordQoeError(time: number, code: string, details?: string): void {
    const values = [code, this.context.sources.getCurrentTime().toFixed(3)];
    if (details) values.push(details);
    this.recordQoeEvent(time, 'error', values);
  }

  /** Records an error. `details` is a text from `formatErrorDetails`. */
  onError(code: string, details?: string): void {
    const time = this.now();
    this.recordQoeError(time, code, details);
    this.recordQoeSample(time);
    this.scheduleQoeFlushIfLarge();
  }

  reportLiveReadahead(seconds: number): void {
    this.recordQoeEvent(this.now(), 'lra', [seconds]);
    this.addQoeCustomValue('live-readahead-seconds', String(seconds));
  }

  /** Records how many milliseconds the page needed until its visible part was shown. */
  recordAboveFoldTime(milliseconds: number): void {
    this.entries.set('aft', String(milliseconds));
  }

  /**
   * Records the new format of the video. `optimalItag` is the number of the best format that the player may choose by
   * itself.
   */
  recordVideoFormat(format: MediaFormat, optimalItag: string, reason: string): void {
    const time = this.now();
    this.recordQoeEvent(time, 'vfs', [format.id, optimalItag, this.videoFormatId, reason]);
    this.videoFormatId = format.id;
    this.recordPlayerSize(time);
    if (!this.firstFormatSeen && this.context.videoData.highResLogging) this.addQoeCategory('rqs');
    this.firstFormatSeen = true;
    this.recordPhase(time);
    this.sendQoeReport(time);
  }

  recordAudioFormat(format: MediaFormat, reason: string): void {
    if (format.id === this.audioFormatId) return;
    this.recordQoeEvent(this.now(), 'afs', [format.id, this.audioFormatId, reason]);
    this.audioFormatId = format.id;
  }

  getQoeStateLetter(state: PlayerState): PhaseLetter {
    const { config, sources } = this.context;
    return getQoeStateLetter(state, config.isTvClient() && sources.getVisibilityNumber() === BACKGROUND);
  }

  recordQoePlaybackState(state: PlayerState): void {
    const time = this.now();
    this.stateLetter = this.getQoeStateLetter(state);
    this.followPhase(time);

    if (state.errorInfo) this.recordQoeError(time, state.errorInfo.errorCode, state.errorInfo.errorDetail);
    if (state.hasStateFlag(StateFlag.Ended | StateFlag.Error)) this.sendQoeReport(time);
    const isPlaying = state.hasStateFlag(StateFlag.Playing);
    if (isPlaying && this.context.videoData.isPreload && !this.userIntentRecorded) this.recordUserIntent(String(time));
    this.scheduleQoeFlushIfLarge();
  }

  /**
   * Called when the viewer leaves a page that the browser keeps, and when the viewer comes back. The time between counts
   * as suspended: the video neither plays nor waits for media.
   */
  setViewerAway(isAway: boolean): void {
    this.isViewerAway = isAway;
    this.followPhase(this.now());
  }

  private followPhase(time: number): void {
    const letter = this.isViewerAway && ONGOING_PHASES.includes(this.stateLetter) ? 'SU' : this.stateLetter;
    if (letter !== this.letter) this.changePhase(letter, time);
  }

  /** Sends the last report. Called when the playback is over. */
  finishReport(): void {
    if (this.letter === 'PL') this.letter = 'N';
    const time = this.now();
    this.recordPhase(time);
    this.sendQoeReport(time, true);
  }

  scheduleQoeFlushIfLarge(): void {
    if (!this.isDisposed() && this.entries.getSize() > LARGE_REPORT) this.flushTimer.startTimerIfIdle();
  }

  /**
   * Sends what has been recorded since the last report. While the video plays, buffers or seeks, sends a report even if
   * nothing is new, either after `KEEP_ALIVE_SECONDS` or with `isLast`. With `isLast`, the report is sent even if the
   * page ends right now.
   */
  sendQoeReport(time = this.now(), isLast = false): void {
    if (this.isDisposed()) return;
    const isDue = isLast || !this.entries.isEmpty() || time >= this.lastVpsTime + KEEP_ALIVE_SECONDS;
    if (isDue && ONGOING_PHASES.includes(this.letter)) this.recordPhase(time);
    if (this.entries.isEmpty()) return;
    this.recordQoeSample(time);
    this.recordDroppedFrames(time);

    const url = this.buildUrl();
    if (!this.isOverLimit()) this.send(url, isLast);
    this.entries.clear();
  }

  private now(): number {
    return this.context.getStatsClockTime();
  }

  private recordPhase(time: number): void {
    this.recordQoeEvent(time, 'vps', [this.letter]);
    this.lastVpsTime = time;
  }

  private changePhase(letter: PhaseLetter, time: number): void {
    const { config, sources, videoData } = this.context;
    // In this experiment, buffering counts only since the last report (`lastVpsTime`), not since the buffering began
    // (`lastLetterTime`).
    const countsFromLastReport = this.letter === 'B' && config.experiments.isEnabled('html5_disable_last_state_change');
    const since = countsFromLastReport ? this.lastVpsTime : this.lastLetterTime;
    if (this.rebufferWatch.changePhase(this.letter, letter, Math.max(time - since, 0))) {
      sources.onConnectionIssue();
      this.entries.set('qoealert', '1');
    }
    if ((letter === 'B' && this.letter === 'PL') || videoData.highResLogging) this.recordQoeSample(time);
    else this.samples.recordMediaTime(time);
    this.letter = letter;
    this.lastLetterTime = time;
    this.recordPhase(time);
  }

  private recordUserIntent(value: string): void {
    this.entries.set('user_intent', value);
    this.userIntentRecorded = true;
  }

  private addExperimentValues(): void {
    const { ctrlValue, zvrValue, playerArgs } = this.context.videoData;
    if (ctrlValue) this.addQoeCustomValue('ctrl', ctrlValue, true);
    if (zvrValue) this.addQoeCustomValue('zvp', zvrValue, true);
    if (playerArgs.zvrexp) this.addQoeCustomValue('zvrexp', String(playerArgs.zvrexp).replace(/,/g, '.'), true);
  }

  /**
   * Records the GPU's name. Reading the name costs a WebGL context, so this is only done for playbacks that use WebGL,
   * and for a small sample of all other playbacks.
   */
  private recordGpu(): void {
    const { config, videoData } = this.context;
    const { experiments } = config;
    if (experiments.isEnabled('html5_disable_gpu_reporting')) return;
    const isWanted =
      ['enable_white_noise', 'enable_webgl_noop', 'enable_gpu_logging'].some((flag) => experiments.isEnabled(flag)) ||
      videoData.hasProjectedStream() ||
      videoData.clientPlaybackNonce.startsWith('gp');
    const name = isWanted && getGpuRendererName();
    if (name) this.entries.set('gpu', name);
  }

  private recordPlayerSize(time: number): void {
    const { width, height } = this.context.sources.getPlayerSize();
    if (!(width > 0 && height > 0)) return;
    const values = [Math.round(width), Math.round(height)];
    if (window.devicePixelRatio > 1) values.push(window.devicePixelRatio);
    this.recordQoeEvent(time, 'view', values);
  }

  /**
   * Counts the frames that were dropped since the last call. This has to be called regularly during playback, because
   * the browser counts from 0 again with each new source.
   */
  countDroppedFrames(): void {
    const { droppedVideoFrames: dropped = 0, totalVideoFrames: total = 0 } = this.context.sources.getFrameStats();
    this.newlyDropped += total < this.lastTotalFrames ? dropped : dropped - this.lastDroppedFrames;
    this.lastDroppedFrames = dropped;
    this.lastTotalFrames = total;
  }

  private recordDroppedFrames(time: number): void {
    this.countDroppedFrames();
    const { lastDroppedFrames: dropped, lastTotalFrames: total, newlyDropped } = this;
    this.newlyDropped = 0;
    if (dropped > total || newlyDropped > MAX_DROPPED_FRAMES) {
      this.onError('html5.badframedropcount', `df.${dropped};tf.${total}`);
    } else if (newlyDropped > 0) {
      this.recordQoeEvent(time, 'df', [newlyDropped]);
    }
  }

  private buildUrl(): string {
    const { config, videoData } = this.context;
    return addUrlParams(`//${config.statsHost}/api/stats/qoe`, {
      event: 'streamingstats',
      ...getFormatItags(videoData),
      cpn: videoData.clientPlaybackNonce,
      ei: videoData.eventId,
      el: videoData.getPageType(config),
      docid: videoData.videoId,
      ns: config.statsNamespace,
      fexp: config.experiments.experimentIds.join(',') || undefined,
      cl: CLIENT_BUILD,
      adformat: videoData.adFormat,
      live: getLiveKind(videoData),
      seq: this.sequence++,
      ...config.clientInfo,
    });
  }

  /** Whether the playback has sent so many reports that something must be broken. */
  private isOverLimit(): boolean {
    if (this.context.config.experiments.isEnabled('html5_prevent_qoe_spam_killswitch')) return false;
    if (this.sequence === REPORT_LIMIT) logWarning(new Error('Sent over 7000 pings'));
    return this.sequence >= REPORT_LIMIT;
  }

  private send(url: string, isLast: boolean): void {
    const { config, videoData } = this.context;
    const { query, body } = this.entries.format();
    const headers = getIdentityHeaders(videoData, config);
    if (!headers) {
      whenOnline(() => sendBeaconPing(url + query, undefined, body));
      return;
    }
    // `skipXsrf` leaves out the anti-forgery token, which is only for the page's own forms.
    const options = { method: 'POST', headers, postBody: body, withCredentials: true, skipXsrf: true };
    whenOnline(() => (isLast ? sendLastRequest : sendAjaxRequest)(url + query, options));
  }

  protected override releaseResources(): void {
    clearGuardedTimeout(this.sendInterval);
    super.releaseResources();
  }
}
