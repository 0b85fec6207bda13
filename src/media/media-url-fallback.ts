import type { MediaUrl } from './media-url';

/** The two addresses of one representation, with the count of its failures. A redirect may replace either address. */
export class MediaUrlFallback {
  /** The address as first given, without what requests and redirects made of it. */
  readonly pristine: MediaUrl;
  fallback: MediaUrl | null = null;
  /** Failed requests since the last success. */
  failureCount = 0;
  /** When the last request was sent, in milliseconds. */
  lastRequestTime = 0;

  constructor(public primary: MediaUrl) {
    this.pristine = primary.clone();
  }

  getFallbackUrl(): MediaUrl {
    this.fallback ??= this.pristine.makeFallbackUrl();
    return this.fallback;
  }

  /** The first failure is retried at once; after that the wait grows with each. */
  isBackoffOver(): boolean {
    if (this.failureCount <= 1) return true;
    return this.lastRequestTime + 1000 * 1.6 ** (this.failureCount - 1) < Date.now();
  }
}
