/*
 * Checks the text form of error details and the codes for media element errors.
 */
import { expect, test } from 'vitest';
import { formatErrorDetails, getMediaElementErrorCode } from './playback-error';

test('details keep their order and can’t break the report entry that they travel in', () => {
  expect(formatErrorDetails({ rc: 404, backend: 'a:b,c;d', rt: 1.25 })).toBe('rc.404;backend.a_b_c;d;rt.1.25');
});

test('an element without an error, or an aborted one, has no error code', () => {
  // Null falls back to 0, which like 1 has no entry in the table, so both give undefined.
  const codes = [null, 1, 2, 4].map((code) => getMediaElementErrorCode({ getErrorCode: () => code }));
  expect(codes).toEqual([undefined, undefined, 'progressive.net.retryexhausted', 'fmt.unplayable']);
});
