/*
 * Checks how placeholders are filled and how seconds are written.
 */
import { expect, test } from 'vitest';
import { formatTime, translateMessage } from './message-table';

test.each([
  ['Ad {$adPosition} of {$totalAds}', { adposition: 1, totalAds: 3 }, 'Ad 1 of 3'],
  ['Pay $price now', { price: '$& $1' }, 'Pay $& $1 now'],
  ['Skip Ad {$skipSymbol}', undefined, 'Skip Ad {$skipSymbol}'],
])('translateMessage fills %s', (text, parameters, expected) => {
  expect(translateMessage(text, parameters)).toBe(expected);
});

// Seconds are rounded down before the sign is dropped: 59.9 becomes 59, but -0.5 becomes -1 and so
// "-0:01".
test.each([
  [0, '0:00'],
  [59.9, '0:59'],
  [65, '1:05'],
  [3725, '1:02:05'],
  [86399, '23:59:59'],
  [90061, '1:01:01:01'],
  [-0.5, '-0:01'],
])('formatTime(%d) is %s', (seconds, text) => {
  expect(formatTime(seconds)).toBe(text);
});
