/*
 * Checks that a number leading the path in "iu" wins over "client", and that "0" remains without
 * an address.
 */
import { expect, test } from 'vitest';
import { getLatencyLogger } from './latency-logger';

test.each([
  ['https://a.example/ads?iu=/123/news&client=c', '123'],
  ['https://a.example/ads?iu=/news&client=c', 'c'],
  ['https://a.example/ads?x=%E2&client=c', 'c'],
  [undefined, '0'],
])('the publisher of %s is %s', (adTagUrl, publisherId) => {
  // The cases share one logger, but each call overwrites the id.
  const logger = getLatencyLogger();
  logger.setPublisherIdFromAdTag(adTagUrl);
  expect(logger.publisherId).toBe(publisherId);
});
