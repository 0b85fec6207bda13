import type { MediaUrl } from '../../media/media-url';
import type { MediaUrlFallback } from '../../media/media-url-fallback';

/** Successes and failures of the requests to one host. */
export class HostStats {
  /** When the last request was sent, in milliseconds. */
  lastAttemptTime = 0;
  // The next three fields count since the last success.
  attempts = 0;
  /** Timeouts and failed connections. */
  timeouts = 0;
  /** All other failures. */
  errors = 0;
  /** How many requests were given up because the other host had answered a probe. Never reset. */
  probeTimeouts = 0;

  recordSuccess(): void {
    this.attempts = this.timeouts = this.errors = 0;
  }
}

/** The hosts of one loader, shared by all its requests. */
export class HostStatsMap {
  /** Whether the latest answer came late. */
  areSlow = false;
  private readonly byHost = new Map<string, HostStats>();

  getHostStats(host: string): HostStats {
    let stats = this.byHost.get(host);
    if (!stats) this.byHost.set(host, (stats = new HostStats()));
    return stats;
  }
}

/**
 * Whether the next request goes to the stream's fallback host. A request that has failed goes to the other host. A new
 * one goes to the host with fewer failures since its last success.
 */
export function shouldUseFallbackHost(urlFallback: MediaUrlFallback, hostStats: HostStatsMap): boolean {
  if (urlFallback.failureCount > 0) return !urlFallback.hasFallbackFailed;
  const countFailures = (url: MediaUrl) => {
    const { timeouts, errors } = hostStats.getHostStats(url.getMediaUrlHost());
    return timeouts + errors;
  };
  const failures = countFailures(urlFallback.primary);
  return failures > 0 && countFailures(urlFallback.getFallbackUrl()) < failures;
}
