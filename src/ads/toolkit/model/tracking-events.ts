import { getOffsetSeconds, type TimeOffset } from './time-offset';

/** An address to call at an event. For "progress", `offset` is the time of the call. */
export interface TrackingUrl {
  readonly eventName: string;
  readonly url: string;
  readonly offset?: TimeOffset;
}

/** Tracking addresses by event name. Letter case doesn't count. */
export class TrackingEvents {
  private readonly entries = new Map<string, TrackingUrl[]>();

  isEmpty(): boolean {
    return this.entries.size === 0;
  }

  addTrackingUrl(eventName: string, url: string, offset?: TimeOffset): void {
    this.addTrackingEntries([{ eventName: eventName.toLowerCase(), url, offset }]);
  }

  addTrackingEntries(entries: readonly TrackingUrl[]): void {
    for (const entry of entries) {
      const known = this.entries.get(entry.eventName);
      if (known) known.push(entry);
      else this.entries.set(entry.eventName, [entry]);
    }
  }

  getTrackingEntries(eventName: string): TrackingUrl[] {
    return [...(this.entries.get(eventName.toLowerCase()) ?? [])];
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
