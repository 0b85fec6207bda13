import { getOffsetSeconds, type TimeOffset } from './time-offset';

/** An address to call at an event. For "progress", `offset` is the time of the call. */
export interface TrackingUrl {
  readonly eventName: string;
  readonly url: string;
  readonly offset?: TimeOffset;
}

/** Tracking addresses by event name. Letter case doesn't count. */
export class TrackingEvents {
  private readonly entries: TrackingUrl[] = [];

  isEmpty(): boolean {
    return this.entries.length === 0;
  }

  addTrackingUrl(eventName: string, url: string, offset?: TimeOffset): void {
    this.entries.push({ eventName: eventName.toLowerCase(), url, offset });
  }

  addTrackingEntries(entries: readonly TrackingUrl[]): void {
    this.entries.push(...entries);
  }

  getTrackingEntries(eventName: string): TrackingUrl[] {
    const name = eventName.toLowerCase();
    return this.entries.filter((entry) => entry.eventName === name);
  }

  getTrackingUrls(eventName: string): string[] {
    return this.getTrackingEntries(eventName).map(({ url }) => url);
  }

  /** Returns the addresses to call while an ad of this duration plays, sorted by time. */
  sortProgressEvents(duration: number): { url: string; seconds: number }[] {
    return this.getTrackingEntries('progress')
      .map(({ url, offset }) => ({ url, seconds: offset ? getOffsetSeconds(offset, duration) : 0 }))
      .sort((a, b) => a.seconds - b.seconds);
  }
}
