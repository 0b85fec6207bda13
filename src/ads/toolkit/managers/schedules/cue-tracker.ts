import { Event, EventDispatcher } from '../../../../base/events/event-dispatcher';
import { clearGuardedTimeout, setGuardedInterval, type TimerHandle } from '../../../../base/timing/timers';
import { AdBreakKind } from '../../../ad-break-position';
import { adErrors, createAdPlayError } from '../../core/ad-errors';
import { POSTROLL_OFFSET, PREROLL_OFFSET } from '../../model/ad-break-schedule';
import type { AdContent } from '../ads-manager';
import type { AdBreakController } from './ad-break-controller';

const POLL_INTERVAL = 250;
/** The end of the content counts as reached this many seconds earlier, because durations are often rounded. */
const END_TOLERANCE = 2;

/**
 * How many seconds before a break the tracker raises an event: `midroll` for breaks within the content, `postroll` for
 * the break after it. Undefined if there is no early event.
 */
interface CueLead {
  readonly midroll?: number;
  readonly postroll?: number;
}

export interface CueTrackerConfig {
  /** How early the ads of a break are requested. */
  readonly prefetch: CueLead;
  /** How early the viewer is told that a break follows. */
  readonly notice: CueLead;
}

/** A break, its place in the content, and what has happened to it so far. */
export class CueEntry {
  isRequested = false;
  isPlayed = false;
  isPrefetched = false;
  hasFailed = false;

  constructor(
    readonly adBreak: AdBreakController,
    readonly timeOffset = adBreak.timeOffset,
  ) {}
}

/**
 * "requestAds": load the ads of a break. "playAds": play them. "adNotify": announce a break. "discardAdNotify": don't
 * announce it any more.
 */
export class CueTrackerEvent extends Event {
  constructor(
    type: string,
    readonly entry?: CueEntry,
  ) {
    super(type);
  }
}

/** Follows the content and reports which break is due. Each break plays once, even if the viewer seeks back. */
export class CueTracker extends EventDispatcher {
  /** Sorted by time. A break after the content has the time -1, so it comes first. */
  private entries: readonly CueEntry[];
  private timer: TimerHandle | undefined;
  private lastTime: number | undefined;
  private isNoticeShown = false;

  constructor(
    private readonly content: AdContent,
    breaks: readonly AdBreakController[],
    private readonly config: CueTrackerConfig,
  ) {
    super();
    if (!(content.currentTime >= 0)) {
      throw createAdPlayError(adErrors.invalidValue, undefined, 'content', 'currentTime');
    }
    this.entries = sortEntries(breaks.map((adBreak) => new CueEntry(adBreak)));
  }

  addEntry(entry: CueEntry): void {
    this.entries = sortEntries([...this.entries, entry]);
  }

  getEntriesOf(adBreak: AdBreakController): CueEntry[] {
    return this.entries.filter((entry) => entry.adBreak === adBreak);
  }

  startCueTracker(): void {
    if (!this.isDisposed()) this.timer ??= setGuardedInterval(() => this.poll(), POLL_INTERVAL);
  }

  pauseCueTracker(): void {
    clearGuardedTimeout(this.timer);
    this.timer = undefined;
  }

  private poll(): void {
    if (this.content.currentTime !== this.lastTime) this.onTimeUpdate();
  }

  onTimeUpdate(): void {
    const time = this.content.currentTime;
    this.lastTime = time;
    if (!(time >= 0)) {
      // The content has no valid time any more: stops checking for breaks.
      this.pauseCueTracker();
      return;
    }
    for (const entry of this.getDueEntries()) this.requestAndPlay(entry);
    const next = this.entries.find(
      (entry) => !entry.isRequested && !entry.isPlayed && this.isNear(entry, this.config.prefetch),
    );
    if (next) this.request(next);
    this.updateNotice();
  }

  /**
   * Returns the last break that the content has passed. Also returns the last independent break, because independent
   * breaks come in addition to the others.
   */
  private getDueEntries(): CueEntry[] {
    const passed = this.entries.filter(
      ({ timeOffset }) => timeOffset !== POSTROLL_OFFSET && timeOffset <= this.content.currentTime,
    );
    return passed.filter(
      (entry, i) => !passed.slice(i + 1).some((later) => isIndependent(later) === isIndependent(entry)),
    );
  }

  /** Returns the breaks that are due at the current position, except for independent ones. */
  getPassedBreaks(): AdBreakController[] {
    return this.getDueEntries()
      .filter((entry) => !isIndependent(entry))
      .map(({ adBreak }) => adBreak);
  }

  private request(entry: CueEntry): void {
    if (entry.isRequested) return;
    entry.isRequested = true;
    this.dispatchEvent(new CueTrackerEvent('requestAds', entry));
  }

  private requestAndPlay(entry: CueEntry): void {
    if (entry.isPlayed) return;
    this.request(entry);
    entry.isPlayed = true;
    this.dispatchEvent(new CueTrackerEvent('playAds', entry));
  }

  /** Requests the ads before the content, if the content starts there. Call this to load them early. */
  requestPreroll(): void {
    const entry = this.getDueEntries().find(({ timeOffset }) => timeOffset === PREROLL_OFFSET);
    if (entry) this.request(entry);
  }

  /** Requests and plays the ads after the content. Call this when the content has ended. */
  playPostroll(): void {
    const entry = this.entries.find(({ timeOffset }) => timeOffset === POSTROLL_OFFSET);
    if (entry) this.requestAndPlay(entry);
  }

  /**
   * Whether the break is still due when its ads have loaded. If not, because the viewer has gone elsewhere, it can play
   * later.
   */
  isStillDue(entry: CueEntry): boolean {
    const isDue =
      entry.timeOffset === POSTROLL_OFFSET
        ? this.isNear(entry, { postroll: END_TOLERANCE }) || !this.hasDuration()
        : this.isFollowing(entry) && this.getDueEntries().includes(entry);
    if (!isDue) entry.isPlayed = false;
    return isDue;
  }

  /**
   * Whether the tracker runs, so that the break may play. The break before the content may also play while the tracker
   * is paused.
   */
  private isFollowing({ timeOffset }: CueEntry): boolean {
    return this.timer !== undefined || timeOffset <= PREROLL_OFFSET;
  }

  private hasDuration(): boolean {
    return Number(this.content.duration) > 0;
  }

  private isNear({ timeOffset }: CueEntry, { midroll, postroll }: CueLead): boolean {
    const { currentTime, duration = -1 } = this.content;
    if (timeOffset !== POSTROLL_OFFSET) {
      return midroll !== undefined && currentTime >= timeOffset - midroll && currentTime < timeOffset;
    }
    return postroll !== undefined && this.hasDuration() && currentTime >= duration - postroll;
  }

  private updateNotice(): void {
    const { notice } = this.config;
    const entry = this.entries.find((one) => one.isPrefetched && !one.hasFailed && this.isNear(one, notice));
    if (!entry && this.isNoticeShown) {
      this.isNoticeShown = false;
      this.dispatchEvent(new CueTrackerEvent('discardAdNotify'));
    } else if (entry && !this.isNoticeShown && !entry.isPlayed) {
      this.isNoticeShown = true;
      this.dispatchEvent(new CueTrackerEvent('adNotify', entry));
    }
  }

  protected override releaseResources(): void {
    this.pauseCueTracker();
    super.releaseResources();
  }
}

const sortEntries = (entries: CueEntry[]) => entries.sort((a, b) => a.timeOffset - b.timeOffset);

const isIndependent = ({ adBreak }: CueEntry) => adBreak.getBreakKind() === AdBreakKind.Independent;
