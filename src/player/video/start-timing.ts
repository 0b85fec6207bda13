/*
 * Completes the latency report once playback has started. One public method first takes the
 * measurement since navigation, then reports facts about the video and the player, and last the
 * network timing of the first video and audio request. The request times go by way of the loader,
 * whose ticks are then passed on to the same timer as the facts.
 */
import { hasTimingTick, measureAboveTheFold } from '../../base/logging/latency-timing';
import { getItag } from '../../media/media-format';
import type { PlayerContext } from './player-context';

const NAVIGATION_MARK = 'mark_nr';

/** Latency ticks for the first request of a track. Each is read from one of the browser's own measurements. */
type RequestTicks = readonly (readonly [tick: string, moment: keyof PerformanceResourceTiming])[];

const videoRequestTicks: RequestTicks = [
  ['vri', 'fetchStart'],
  ['vdns', 'domainLookupEnd'],
  ['vreq', 'requestStart'],
  ['fvb', 'responseStart'],
  ['vrc', 'responseEnd'],
];

const audioRequestTicks: RequestTicks = [
  ['ari', 'fetchStart'],
  ['adns', 'domainLookupEnd'],
  ['areq', 'requestStart'],
  ['avb', 'responseStart'],
  ['arc', 'responseEnd'],
];

/** Adds to the latency report what is known only when playback has started. */
export class StartTiming {
  constructor(private readonly player: PlayerContext) {}

  recordPlaybackStartTiming(): void {
    this.measureFromNavigation();
    this.recordInfos();
    this.recordRequests();
  }

  private measureFromNavigation(): void {
    const { performance } = window;
    // Does nothing if the 'pbs' tick is there already or the browser can't measure between marks.
    if (hasTimingTick('pbs') || !performance?.measure || !performance.getEntriesByName) return;
    const hasMark = performance.getEntriesByName(NAVIGATION_MARK).length > 0;
    // `performance.measure` throws if it is given the name of a mark that doesn't exist, so the
    // name is passed on only after the lookup has found it.
    measureAboveTheFold(hasMark ? NAVIGATION_MARK : undefined);
  }

  private recordInfos(): void {
    const { host, videoData, mediaElement, visibility, loading, seeking } = this.player;
    const { csiTimer } = host;
    csiTimer.info('docid', videoData.videoId ?? '');
    csiTimer.info('ei', videoData.eventId ?? '');
    csiTimer.info('cpn', videoData.clientPlaybackNonce);
    if (videoData.startSeconds > 0) csiTimer.info('start', videoData.startSeconds);
    if (mediaElement?.isPaused()) csiTimer.info('paused', 1);
    csiTimer.info('fmt', videoData.videoFormat ? getItag(videoData.videoFormat) : '-1');
    // Left out unless the video is a preload. Then '2' means that media was prefetched before
    // play, and '1' that it wasn't.
    if (videoData.isPreload) csiTimer.info('zv_pre', loading.prefetchedBeforePlay ? '2' : '1');
    if (visibility.isFullscreen()) csiTimer.info('zv_fs', '1');
    // Seconds with three decimals: 12.3456 becomes '12.346'.
    csiTimer.info('cmt', seeking.getCurrentTime().toFixed(3));
  }

  private recordRequests(): void {
    const { loader } = this.player.resources;
    if (!loader) return;
    this.recordRequest(loader.firstVideoResponseUrl, videoRequestTicks);
    this.recordRequest(loader.firstAudioResponseUrl, audioRequestTicks);
    // Comes after both calls above, which hand their ticks to the loader.
    for (const name of Object.keys(loader.ticks)) this.player.host.csiTimer.tick(name, loader.ticks[name]);
  }

  private recordRequest(url: string, ticks: RequestTicks): void {
    // An empty URL, a browser without this API and a URL without an entry all leave `entry`
    // undefined. If a URL was fetched repeatedly, the earliest entry counts.
    const [entry] = (url && window.performance?.getEntriesByName?.(url)) || [];
    if (!entry) return;
    for (const [tick, moment] of ticks) {
      // A moment that the entry lacks becomes NaN, which the check below skips just like 0.
      const time = Number((entry as PerformanceResourceTiming)[moment]);
      // Servers on other hosts may hide a measurement. Its value is then 0, and isn't recorded.
      if (time) this.player.resources.loader?.recordTick(tick, time);
    }
  }
}
