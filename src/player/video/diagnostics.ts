/*
 * Turns the current condition of the player into text and numbers for the quality report, the
 * service's event log and debug information. Values for the quality report pass through one
 * method, which drops them when there is no usable stats reporter, so callers needn't check.
 * Events of the media element wait in a ring buffer first and reach that report only when they are
 * flushed. Most streaming figures need a loader, and without one they are marked as unknown or
 * taken from the media element.
 */
import { getMsSinceLastActivity } from '../../base/dom/user-activity';
import { tickVideoToAd } from '../../base/logging/latency-timing';
import type { PingCallback } from '../../base/net/pings';
import { addUrlParams } from '../../base/net/query-strings';
import { getPreferredQuality } from '../../base/storage/player-settings';
import type { MediaSourceBuffer } from '../../media/source-buffers';
import { formatTimeRanges, getBufferedAhead } from '../../media/time-ranges';
import type { StreamingLoader } from '../../streaming/streaming-loader';
import { formatErrorDetails } from '../state/playback-error';
import type { StreamingStats } from '../stats/stats-context';
import type { PlayerContext } from './player-context';

/**
 * Parameters with the viewer's credentials. They are removed from the debug information, because others may read it.
 */
const CREDENTIAL_PARAMS: readonly string[] = ['ctt', 'cttype', 'tst'];

/**
 * Each number becomes a key of its own in the bandwidth text, such as `v92` for the 0.92
 * percentile of the prediction errors.
 */
const DELAY_PERCENTILES: readonly number[] = [50, 92, 96, 98];

/** Reports values to the quality report and to the service's event log, and collects debug information. */
export class Diagnostics {
  /** The latest events of the media element, in a ring buffer. They are reported when playback has run out of media. */
  private rebufferRecords: string[] = [];
  /**
   * Counts all records since the last flush and isn't limited to the capacity, because the slot is
   * the remainder of the two.
   */
  private rebufferRecordCount = 0;

  constructor(private readonly player: PlayerContext) {}

  // Quality report and latency report

  /**
   * Records a latency tick. If a switch from the video to an ad is being measured, adds the tick to this measurement,
   * too.
   */
  tick(name: string): void {
    this.player.host.csiTimer.tick(name);
    tickVideoToAd(name);
  }

  /**
   * Drops the value without a sign if the reporter is absent or already disposed, so late events
   * during teardown do no harm.
   */
  logQoeValue(key: string, value: string, onceOnly = false): void {
    const { statsReporter } = this.player;
    if (statsReporter && !statsReporter.isDisposed()) statsReporter.qoe.addQoeCustomValue(key, value, onceOnly);
  }

  /**
   * Adds the milliseconds since the viewer's last activity to the reason, as in `r.x;lact.1500`
   * for a reason `x` after 1.5 seconds.
   */
  logRebufferReason(reason: string): void {
    if (!this.player.config.experiments.isEnabled('html5_log_rebuffer_reason')) return;
    this.logQoeValue('bufreason', `r.${reason};lact.${getMsSinceLastActivity()}`);
  }

  logSeekReason(reason: string): void {
    this.logQoeValue('seekreason', reason);
  }

  /**
   * Needs high-resolution logging and a positive capacity. A capacity of zero has to stop here,
   * because a remainder by zero is NaN, which is no array index.
   */
  recordRebufferEvent(eventName: string): void {
    const { videoData, config, statsReporter, mediaElement } = this.player;
    const capacity = config.experiments.getNumber('html5_log_rebuffer_events');
    if (!videoData.highResLogging || !(capacity > 0) || !statsReporter || !mediaElement) return;
    const rt = statsReporter.context.getStatsClockTime().toFixed(3);
    // `rt` and `e` come last, so they win over debug values of the same name. The event name is
    // cut to three letters: "waiting" becomes "wai".
    const record = { ...mediaElement.getDebugInfo(), rt, e: eventName.slice(0, 3) };
    // With a capacity of 3, the fourth record has the count 3 and goes to slot 3 % 3 = 0, where it
    // replaces the oldest.
    this.rebufferRecords[this.rebufferRecordCount % capacity] = formatErrorDetails(record);
    this.rebufferRecordCount++;
  }

  /**
   * Reports the records by slot, which after a wrap is not the order of time: with a capacity of 3
   * and four records, the fourth comes first. The `rt` in each record tells the real order.
   */
  flushRebufferRecords(): void {
    if (!this.player.videoData.highResLogging) return;
    for (const record of this.rebufferRecords) this.logQoeValue('vpe', record);
    this.rebufferRecords = [];
    // The count has to go back together with the array. Otherwise the next record could land in a
    // later slot and leave a hole before it, which the loop above would read as undefined.
    this.rebufferRecordCount = 0;
  }

  // Streaming figures

  /** Returns the expected bandwidth, in bytes per second. */
  getBandwidthEstimate(): number {
    // The loader's own request sizer goes first. The schedule's prediction serves while there is
    // no loader to ask.
    const { loader } = this.player.resources;
    return loader ? loader.requestSizer.getUsableByteRate() : this.player.config.schedule.getPredictedByteRate();
  }

  /**
   * NaN marks a figure that can't be known without a loader, which keeps it apart from a real
   * zero. The video readahead is the exception: the element can tell it, and it is 0 if there is
   * no element either.
   */
  getStreamingStats(): StreamingStats {
    const { resources, mediaElement, config, live } = this.player;
    const { loader } = resources;
    return {
      bytesReceived: loader ? config.schedule.totalBytes : Number.NaN,
      elapsedSeconds: loader ? config.schedule.totalSeconds : Number.NaN,
      bandwidth: loader ? this.getBandwidthEstimate() : Number.NaN,
      bandwidthInfo: loader ? this.describeBandwidth(loader) : '',
      videoReadahead: loader
        ? getSecondsAhead(loader, loader.mediaSource?.videoBuffer)
        : (mediaElement?.getBufferedAheadOfCurrentTime() ?? 0),
      audioReadahead: loader ? getSecondsAhead(loader, loader.mediaSource?.audioBuffer) : Number.NaN,
      liveLatency: live.getLiveLatency(),
    };
  }

  private describeBandwidth(loader: StreamingLoader): string {
    const { schedule } = this.player.config;
    const { delay, stall, byterate } = schedule.getBandwidthSnapshot();
    // The stall figure is multiplied before it is rounded, because two decimals would otherwise
    // lose it: 2.5e-9 would give "0.00", but gives "2.50" this way.
    const info: Record<string, string> = {
      d: delay.toFixed(2),
      st: (stall * 1e9).toFixed(2),
      bw: byterate.toFixed(0),
      abw: schedule.requestRateEstimator.getEstimate().toFixed(0),
    };
    // The estimator takes a fraction, so 96 is passed as 0.96, while the key keeps the whole
    // number.
    for (const percentile of DELAY_PERCENTILES) {
      info[`v${percentile}`] = schedule.predictionErrorEstimator.getPercentile(percentile / 100).toFixed(2);
    }
    // The track details make the text much longer, so they need the policy's consent as well as a
    // video track to describe.
    if (loader.policy.logRequestStats && loader.videoTrack) Object.assign(info, describeTracks(loader));
    return formatErrorDetails(info);
  }

  // Event log and debug information

  /** Sends an event to the service's log. `params` replace common parameters of the same name. */
  logEvent(params: Record<string, unknown>, callback?: PingCallback): void {
    const { statsReporter, videoData, config } = this.player;
    // Without a reporter the event is dropped, and `callback` isn't called from here.
    if (!statsReporter) return;
    // The order decides which value wins. The common parameters can replace `rt`, the values after
    // them replace common ones, and `params` comes last to replace any of these.
    const url = addUrlParams(`${config.baseZvUrl}player_204`, {
      rt: statsReporter.context.getStatsClockTime().toFixed(3),
      ...statsReporter.context.getCommonStatsParams(),
      ns: config.statsNamespace,
      html5: '1',
      el: videoData.getPageType(config),
      ps: config.playerStyle,
      feature: videoData.feature || undefined,
      ctrl: videoData.ctrlValue || undefined,
      zvr: videoData.zvrValue || undefined,
      list: videoData.playlistId,
      autoplay: videoData.isAutoplayPlayback(config) ? '1' : undefined,
      subscribed: videoData.subscribed ? '1' : undefined,
      ...params,
    });
    statsReporter.sendPingWithVisitorId(url, callback);
  }

  /**
   * Gives only the video's ID unless `full` is set. The full information is merged from several
   * sources, and a later one replaces equal keys of an earlier one.
   */
  getPlayerDebugInfo(full = false): Record<string, unknown> {
    const { videoData, mediaElement, resources } = this.player;
    const info: Record<string, unknown> = { debug_videoId: videoData.videoId };
    if (!full) return info;
    // `Object.assign` skips an undefined source, so an absent element needs no check here, nor
    // does an absent loader below.
    Object.assign(info, this.getPingParams(), mediaElement?.getDebugInfo());
    if (mediaElement) {
      // Copies these values one by one, because the browser's object has them as accessors, which `Object.assign`
      // leaves out.
      const { droppedVideoFrames, totalVideoFrames } = mediaElement.getVideoPlaybackQuality();
      Object.assign(info, { droppedVideoFrames, totalVideoFrames });
    }
    return Object.assign(info, resources.loader?.getLoaderDebugInfo(), this.getStateInfo(), this.getVideoInfo());
  }

  /**
   * Builds the parameters of a playback ping without sending it here, and takes the credentials
   * out before they can be merged into the debug information. Without a reporter, only the
   * playback nonce is left to identify the playback.
   */
  private getPingParams(): Record<string, string> {
    const { statsReporter, videoData } = this.player;
    if (!statsReporter) return { cpn: videoData.clientPlaybackNonce };
    const params = statsReporter.createPlaybackPing('playback').buildPingParams();
    for (const name of CREDENTIAL_PARAMS) delete params[name];
    return params;
  }

  /**
   * The flags are written in hexadecimal, so a state of 14 appears as "e" and one of 73 as "49".
   */
  private getStateInfo(): Record<string, unknown> {
    const { states, loading } = this.player;
    const info: Record<string, unknown> = { state: states.state.flags.toString(16) };
    if (states.state.isError()) info.debug_error = states.state.errorInfo;
    if (loading.hasPlaybackHold()) info.prerolls = loading.playbackHolds.join(',');
    return info;
  }

  /**
   * Adds most keys only if they have something to tell: a bitrate of zero or an unknown latency
   * class leaves its key out.
   */
  private getVideoInfo(): Record<string, unknown> {
    const { videoData, live, quality } = this.player;
    const info: Record<string, unknown> = { relative_loudness: videoData.relativeLoudness.toFixed(3) };
    if (videoData.initialMaxBitrate) info.ismb = videoData.initialMaxBitrate;
    if (videoData.latencyClass !== 'UNKNOWN') info.latency_class = videoData.latencyClass;
    if (videoData.isLowLatencyLiveStream) info.lowlatency = '1';
    if (videoData.isLivePlayback) {
      // The manifest may not be there yet, and an average of zero says nothing, so both leave
      // `segduration` out.
      const segmentSeconds = videoData.manifest?.getAverageSegmentDuration();
      if (segmentSeconds) info.segduration = segmentSeconds;
      info.lat = live.getLatestLatencySample();
    }
    const optimal = quality.getOptimalVideoInfo();
    if (optimal) info.optimal_format = optimal.video?.qualityLabel;
    info.user_qual = getPreferredQuality();
    return info;
  }
}

/**
 * Measures from the loader's current time for video and audio alike, so that the two figures can
 * be compared.
 */
function getSecondsAhead({ currentTime }: StreamingLoader, buffer?: MediaSourceBuffer | null): number {
  return getBufferedAhead(buffer?.getBuffered(), currentTime);
}

/**
 * Puts the fragments that each track knows beside the time ranges that its buffer holds, which
 * shows how far the buffer lags behind the queue.
 */
function describeTracks({ videoTrack, audioTrack, mediaSource }: StreamingLoader): Record<string, string> {
  const describeQueue = (track: typeof videoTrack) =>
    track
      .getKnownFragments()
      .map((fragment) => fragment.formatFragmentDebug())
      .join('_');
  return {
    lvq: describeQueue(videoTrack),
    laq: describeQueue(audioTrack),
    lvb: formatTimeRanges(mediaSource?.videoBuffer?.getBuffered(), '_'),
    lab: formatTimeRanges(mediaSource?.audioBuffer?.getBuffered(), '_'),
  };
}
