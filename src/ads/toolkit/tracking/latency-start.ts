/*
 * Creates a reporter for the toolkit's step times and hands it to the shared logger, whose marks
 * do nothing until then. The reporter starts disabled, and the logger's `allowLatencySending`
 * later lets it send.
 */
import { adTimingHost } from '../../../base/page/service-settings';
import { LatencyReporter } from '../../library/latency-reporter';
import { getPageCorrelator } from '../../library/page-state';
import { getTopReachableWindow } from '../../library/page-windows';
import { initSharedErrorReporting } from '../../library/shared-reporting';
import { getAdsExperimentRegistry, isAdsExperimentActive } from '../core/experiments';
import { adsSdkSettings } from '../core/settings';
import { getLatencyLogger } from './latency-logger';

const LATENCY_EXPERIMENT = 21592081;

/**
 * Measures how long the toolkit's steps take, if an experiment asks for it. The service's player has its own
 * measurement.
 */
export function startLatencyLogging(): void {
  const logger = getLatencyLogger();
  // A repeated call ends here and keeps the current reporter. After `stopLatencyLogging`, a new
  // one can be created.
  if (adsSdkSettings.servicePlayerMode || logger.isLoggingEnabled()) return;
  if (!isAdsExperimentActive(LATENCY_EXPERIMENT)) return;
  const reporter = new LatencyReporter({
    samplingRate: 1,
    scheme: 'https:',
    host: adTimingHost,
    path: '/csi?v=2&s=',
    service: 'vak',
    startsDisabled: true,
    window: getTopReachableWindow(),
    events: initSharedErrorReporting().timer.events,
  });
  logger.setReporter(reporter);
  // Must come after `setReporter`, because the logger drops parameters while it has no reporter.
  // It also skips empty values.
  logger.setLatencyParameter('c', String(getPageCorrelator()));
  logger.setLatencyParameter('e', getAdsExperimentRegistry().getActiveAdsExperimentIds());
}
