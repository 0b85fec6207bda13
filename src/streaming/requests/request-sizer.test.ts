/*
 * Checks that long delays make requests longer even when the buffer is short.
 */
import { expect, test } from 'vitest';
import { BandwidthEstimator, BandwidthEstimatorPolicy } from '../bandwidth/bandwidth-estimator';
import { LoaderPolicy } from '../loader-policy';
import { RequestSizer } from './request-sizer';

test('a request lasts longer than the wait for the next one, however little is buffered', () => {
  const estimator = new BandwidthEstimator(new BandwidthEstimatorPolicy());
  const sizer = new RequestSizer(estimator, new LoaderPolicy());
  const getSeconds = () => sizer.getRequestBytes(30_000, 10_000, 2) / 30_000;
  // The minimum of 65,536 bytes alone is about 2.2 seconds at this rate.
  expect(getSeconds()).toBeLessThan(3);
  for (let i = 0; i < 4; i++) estimator.addDelaySample(3);
  // Three delays, not the 2 buffered seconds, now limit the length.
  expect(getSeconds()).toBeGreaterThan(6);
});
