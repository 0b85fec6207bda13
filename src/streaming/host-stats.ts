import type { MediaUrlFallback } from '../media/media-url-fallback';
import type { LoaderPolicy } from './loader-policy';

/** How requests to one host went. */
export class HostStats {
  /** When the last request was sent, in milliseconds. */
  lastAttemptTime = 0;
  // Since the last success:
  attempts = 0;
  /** Timeouts and failed connections. */
  timeouts = 0;
  /** All other failures. */
  errors = 0;
  /** Requests given up because a probe of the other host succeeded. Never reset. */
  probeTimeouts = 0;

  recordSuccess(): void {
    this.attempts = this.timeouts = this.errors = 0;
  }
}

/** The hosts of one loader, shared by all its requests. */
export class HostStatsMap {
  private readonly byHost = new Map<string, HostStats>();

  getHostStats(host: string): HostStats {
    let stats = this.byHost.get(host);
    if (!stats) this.byHost.set(host, (stats = new HostStats()));
    return stats;
  }
}

/** The fallback host takes over once the primary has failed, for as long as it fails no more often itself. */
export function shouldUseFallbackHost(
  urlFallback: MediaUrlFallback,
  policy: LoaderPolicy,
  hostStats: HostStatsMap,
): boolean {
  const primary = hostStats.getHostStats(urlFallback.primary.getMediaUrlHost());
  if (primary.timeouts < policy.hostFailuresBeforeFallback && !primary.errors) return false;
  const fallback = hostStats.getHostStats(urlFallback.getFallbackUrl().getMediaUrlHost());
  return fallback.timeouts + fallback.errors <= primary.timeouts + primary.errors;
}
