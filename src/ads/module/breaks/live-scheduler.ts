import type { Cuepoint } from '../../../media/segments/live-metadata';
import type { PlayerTime } from '../../../media/time-lines';
import type { CueRange } from '../../../player/cues/cue-range';
import { StateFlag } from '../../../player/state/player-state';
import { AdBreakKind, AdBreakPosition } from '../../ad-break-position';
import type { AdModule } from '../ad-module';
import { getAdLoaderSpecs } from '../loaders/ad-loader-specs';
import { AdBreak } from './ad-break';
import { AdBreakScheduler } from './ad-break-scheduler';
import { createAdCueRange } from './ad-cue-range';

const LIVE_RANGE_ID = 'livead';
/** Ads are requested at least this many seconds before their break, if there is time. */
const REQUEST_LEAD = 10;
/** Two announcements without a name mean the same break if their times differ by less than this (in seconds). */
const SAME_TIME = 1;

const now = () => Date.now() / 1000;

/**
 * Plays the breaks in a live stream: those in the video's arguments, and those that the stream announces. After the
 * ads, the viewer continues where the broadcast is by then.
 */
export class LiveAdBreakScheduler extends AdBreakScheduler {
  private nextLiveBreakId = Math.max(-1, ...this.breaks.map(({ id }) => id)) + 1;
  /**
   * The announced breaks, the latest first, including those that are over. A range begins when the ads are requested,
   * and ends where the break begins.
   */
  private readonly announcedBreaks: { identifier: string; range: CueRange }[] = [];
  /**
   * Ranges whose ads were already requested. A viewer who seeks back enters them again, but causes no second request.
   */
  private readonly requestedRanges = new Set<CueRange>();
  /** Breaks that are loaded, but not shown yet. */
  private readonly readyBreaks: AdBreak[] = [];
  /** Number of breaks whose time came while another one was shown. They follow it. */
  private pendingShows = 0;
  /** Clock time in seconds when the stream was interrupted; 0 if it isn't. */
  private interruptedAt = 0;
  private wasPeggedToLive = true;

  constructor(module: AdModule) {
    super(module);
    module.contentVideoData.subscribe('cuepointupdated', this.onCuePointsUpdated, this);
  }

  private onCuePointsUpdated(cuePoints: readonly Cuepoint[]): void {
    const time = this.module.getContentTime();
    const { seeking } = this.module.application.players.mainPlayer;
    const coming = time ? cuePoints.filter(({ start }) => seeking.toPlayerTime(start) > time) : [];
    const ranges = coming.map((cuePoint) => this.getBreakRange(cuePoint, seeking.toPlayerTime(cuePoint.start), time));
    this.module.addAdCueRanges(ranges.filter((range) => !range.isDisposed()));
  }

  /**
   * Finds the range of an announced break, or creates it. A stream announces a break several times: first as expected,
   * then as certain, then while it lasts.
   */
  private getBreakRange({ event, identifier }: Cuepoint, start: PlayerTime, time: PlayerTime): CueRange {
    const isUnderWay = event === 'continue' || event === 'stop';
    const known = this.announcedBreaks.find((one) =>
      identifier && one.identifier
        ? one.identifier === identifier
        : (!identifier && isUnderWay) || Math.abs(one.range.end - 1000 * start) < 1000 * SAME_TIME,
    );
    if (known && !this.comesBeforeRequest(known.range, isUnderWay ? Number.POSITIVE_INFINITY : start)) {
      if (!isUnderWay) known.range.end = 1000 * start;
      return known.range;
    }
    if (known) {
      this.module.removeAdCueRanges([known.range]);
      known.range.dispose();
      this.announcedBreaks.splice(this.announcedBreaks.indexOf(known), 1);
    }
    // Each viewer requests the ads at a random time before the break, so that not all requests come at once.
    const requestTime = Math.floor(time + Math.random() * Math.max(start - REQUEST_LEAD - time, 0));
    const range = createAdCueRange(LIVE_RANGE_ID, 1000 * requestTime, 1000 * start);
    this.announcedBreaks.unshift({ identifier, range });
    return range;
  }

  /** Returns true if the break begins (at `start`) even before the time that was chosen for requesting its ads. */
  private comesBeforeRequest(range: CueRange, start: PlayerTime): boolean {
    return 1000 * start <= range.start && !range.isDisposed() && !this.requestedRanges.has(range);
  }

  override onCueRangeEnter(range: CueRange): void {
    if (range.id !== LIVE_RANGE_ID) super.onCueRangeEnter(range);
    else if (!this.requestedRanges.has(range)) this.createLiveAdBreak(range);
  }

  /** The range of an announced break ends where the break begins, so the break is shown now. */
  override onCueRangeExit(range: CueRange): void {
    if (range.id !== LIVE_RANGE_ID) super.onCueRangeExit(range);
    else if (1000 * this.module.getContentTime() >= range.start) this.reachLiveBreak(range);
  }

  private reachLiveBreak(range: CueRange): void {
    this.module.removeAdCueRanges([range]);
    range.dispose();
    this.requestedRanges.delete(range);
    this.showNextLiveAdBreak();
  }

  private createLiveAdBreak(range: CueRange): void {
    const second = Math.floor(range.start / 1000);
    const position = second
      ? new AdBreakPosition(AdBreakKind.Midroll, second)
      : new AdBreakPosition(AdBreakKind.Preroll);
    const specs = getAdLoaderSpecs(this.module.adConfig, position.kind);
    const adBreak = this.registerDisposable(new AdBreak(this.module, this.nextLiveBreakId++, position, specs));
    this.requestedRanges.add(range);
    adBreak.subscribe('loadEnded', () => {
      if (adBreak.state !== 'loaded') return;
      this.readyBreaks.push(adBreak);
      this.loadedBreaks.set(adBreak.id, adBreak);
    });
    adBreak.loadAdBreak();
  }

  private showNextLiveAdBreak(): void {
    if (this.currentBreak?.interruptive) {
      this.pendingShows++;
      return;
    }
    // Drops ads that show nothing in the player.
    while (this.readyBreaks[0]?.isVisible === false) this.removeAdBreak(this.readyBreaks.shift()!);
    const adBreak = this.readyBreaks.shift();
    if (!adBreak) return;
    if (this.currentBreak) this.removeAdBreak(this.currentBreak);
    if (adBreak.interruptive && !this.interruptedAt) {
      this.interruptedAt = now();
      this.wasPeggedToLive = this.module.application.players.isPeggedToLive();
    }
    this.showAdBreak(adBreak);
  }

  protected override onAdBreakComplete(adBreak: AdBreak): void {
    if (this.breaks.includes(adBreak)) super.onAdBreakComplete(adBreak);
    else this.onLiveBreakComplete(adBreak);
  }

  private onLiveBreakComplete(adBreak: AdBreak): void {
    const { module } = this;
    this.removeAdBreak(adBreak);
    // The video is still paused for this ad. The next ad must not take that for a pause by the viewer.
    module.isInterrupted = true;
    while (this.pendingShows > 0 && !this.currentBreak?.interruptive) {
      this.pendingShows--;
      this.showNextLiveAdBreak();
    }
    if (!this.currentBreak?.interruptive) this.returnToStream();
  }

  private returnToStream(): void {
    const { module } = this;
    module.isInterrupted = false;
    // If the ad failed at once, the stream already plays on.
    if (!this.interruptedAt) return;
    const missedSeconds = Math.floor(now() - this.interruptedAt);
    this.interruptedAt = 0;
    // The broadcast may have ended during the ads. There is nothing to return to then.
    if (module.application.players.mainPlayer.states.state.hasStateFlag(StateFlag.Ended)) return;
    module.returnToContent();
    module.seekContentSoon(this.wasPeggedToLive ? Number.POSITIVE_INFINITY : module.getContentTime() + missedSeconds);
  }

  protected override releaseResources(): void {
    this.module.contentVideoData.unsubscribe('cuepointupdated', this.onCuePointsUpdated, this);
    super.releaseResources();
  }
}
