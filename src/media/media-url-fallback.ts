import { nowMs } from '../base/page/page-clock';
import type { MediaUrl } from './media-url';

/** Longest pause between two tries, in milliseconds. */
const MAX_PAUSE = 5000;
/** After this many damaged answers in a row, the file itself is taken for damaged. */
const MAX_DAMAGED_ANSWERS = 4;

/**
 * The two addresses of one stream, and how many requests to them have failed. A redirect may replace either address.
 */
export class MediaUrlFallback {
  /** The original `primary` address, without redirects and request parameters. */
  pristine: MediaUrl;
  fallback: MediaUrl | null = null;
  /** How many requests in a row have failed. */
  failureCount = 0;
  /** How many answers in a row were damaged, although the server has reported success. */
  damageCount = 0;
  /** Whether the last failure happened at the fallback address. */
  hasFallbackFailed = false;
  /** When the last request was sent, in milliseconds, as returned by `nowMs`. */
  lastRequestTime = 0;
  /**
   * The media doesn't exist before this time, in milliseconds, as returned by `nowMs`. So no request is sent before it.
   */
  availableTime = 0;

  constructor(public primary: MediaUrl) {
    this.pristine = primary.clone();
  }

  getFallbackUrl(): MediaUrl {
    this.fallback ??= this.pristine.makeFallbackUrl();
    return this.fallback;
  }

  /**
   * Whether the next request may be sent. After one failure, that is at once. After further failures, there is a pause,
   * which grows each time.
   */
  isBackoffOver(): boolean {
    const now = nowMs();
    if (now < this.availableTime) return false;
    if (this.failureCount <= 1) return true;
    return this.lastRequestTime + Math.min(MAX_PAUSE, 1000 * 1.6 ** (this.failureCount - 1)) < now;
  }

  /** Counts a failed request, and drops the redirect of its address: the next request may be redirected elsewhere. */
  countFailure(url: MediaUrl | undefined): void {
    this.failureCount++;
    this.hasFallbackFailed = !!url && url === this.fallback;
    if (this.hasFallbackFailed) this.fallback = null;
    else this.primary = this.pristine.clone();
  }

  /**
   * Counts a damaged answer as a failed request. Returns whether to send that request again. Caches and busy servers
   * sometimes send damaged answers with a status of success.
   */
  countDamage(url: MediaUrl | undefined): boolean {
    // The status has reset the number of failures.
    this.failureCount = this.damageCount++;
    this.countFailure(url);
    return this.damageCount < MAX_DAMAGED_ANSWERS;
  }

  /** Replaces expired addresses by a new one for the same media. */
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
