import { getOffsetSeconds, type TimeOffset } from './time-offset';

/** An address to call when the event happens, "progress" at its offset. */
export interface TrackingUrl {
  readonly eventName: string;
  readonly url: string;
  readonly offset?: TimeOffset;
}

/** Addresses by event. Ad servers write the names as they like: letter case doesn't count. */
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

  /** What to call while an ad of that duration plays, in the order in which it becomes due. */
  sortProgressEvents(duration: number): { url: string; seconds: number }[] {
    return this.getTrackingEntries('progress')
      .map(({ url, offset }) => ({ url, seconds: offset ? getOffsetSeconds(offset, duration) : 0 }))
      .sort((a, b) => a.seconds - b.seconds);
  }
}
