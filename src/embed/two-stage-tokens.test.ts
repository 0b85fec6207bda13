/*
 * Runs on a fake clock to show that a stored token is handed out once, and that attaching rewrites
 * the remaining tokens with a fresh lifetime.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { setStoredValue } from '../base/storage/stored-values';
import { attachTwoStageToken, readTwoStageTokens } from './two-stage-tokens';

afterEach(() => {
  vi.useRealTimers();
  localStorage.clear();
});

const attach = (request: Record<string, unknown>) => {
  attachTwoStageToken(request);
  return request.two_stage_token;
};

test('a token serves once, and the others wait five minutes from then', () => {
  vi.useFakeTimers();
  setStoredValue('zv-player-two-stage-token', { a: 'token-a', b: 'token-b' }, 10);
  // Objects inherit a `constructor` property, so without the own-property check this id would
  // yield a function as its token.
  expect(attach({ videoId: 'constructor' })).toBeUndefined();
  expect(attach({ video_id: 'a' })).toBe('token-a');
  expect(attach({ video_id: 'a' })).toBeUndefined();
  vi.advanceTimersByTime(299_000);
  expect(readTwoStageTokens()).toEqual({ b: 'token-b' });
  vi.advanceTimersByTime(2000);
  expect(attach({ videoId: 'b' })).toBeUndefined();
});
