import { nowMs } from '../base/page/page-clock';
import type { MediaUrl } from './media-url';

/** Longest pause between two tries, in milliseconds. A healthy playback asks about as often. */
const MAX_PAUSE = 5000;

/** The two addresses of one representation, with the count of its failures. A redirect may replace either address. */
export class MediaUrlFallback {
  /** The address as first given, without what requests and redirects made of it. */
  pristine: MediaUrl;
  fallback: MediaUrl | null = null;
  /** Failed requests since the last success. */
  failureCount = 0;
  /** The last failure was the fallback address's. */
  hasFallbackFailed = false;
  /** When the last request was sent, in milliseconds. */
  lastRequestTime = 0;
  /** There is nothing to fetch before this time, in milliseconds. */
  availableTime = 0;

  constructor(public primary: MediaUrl) {
    this.pristine = primary.clone();
  }

  getFallbackUrl(): MediaUrl {
    this.fallback ??= this.pristine.makeFallbackUrl();
    return this.fallback;
  }

  /** The first failure is retried at once; after that the wait grows with each. */
  isBackoffOver(): boolean {
    const now = nowMs();
    if (now < this.availableTime) return false;
    if (this.failureCount <= 1) return true;
    return this.lastRequestTime + Math.min(MAX_PAUSE, 1000 * 1.6 ** (this.failureCount - 1)) < now;
  }

  /** Forgets where the address led to: next time it may lead elsewhere. */
  countFailure(url: MediaUrl | undefined): void {
    this.failureCount++;
    this.hasFallbackFailed = !!url && url === this.fallback;
    if (this.hasFallbackFailed) this.fallback = null;
    else this.primary = this.pristine.clone();
  }

  /** The addresses have expired. The new one leads to the same media. */
  replace(url: MediaUrl): void {
    this.primary = url;
    this.pristine = url.clone();
    this.fallback = null;
    this.failureCount = 0;
    this.endBackoff();
  }

  endBackoff(): void {
    this.lastRequestTime = this.availableTime = 0;
  }
}
