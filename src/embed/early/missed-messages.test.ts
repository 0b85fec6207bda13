import { afterEach, expect, test, vi } from 'vitest';
import { FRAME_ANSWER_PATIENCE } from '../../base/net/patience';
import { setConfigValues } from '../../base/page/config-registry';
import { MissedMessages } from './missed-messages';

afterEach(() => {
  setConfigValues({ ENABLE_JS_API: undefined });
  vi.restoreAllMocks();
  vi.useRealTimers();
});

test('however late the player starts, the host hears one first word in time, and what it answers comes once', () => {
  vi.useFakeTimers();
  setConfigValues({ ENABLE_JS_API: true });
  const heard: unknown[] = [];
  const post = vi.spyOn(window.parent, 'postMessage').mockImplementation((word: unknown) => heard.push(word));
  const missed = new MissedMessages();
  vi.advanceTimersByTime(FRAME_ANSWER_PATIENCE / 2);
  expect(heard).toEqual(['{}']);
  window.dispatchEvent(new MessageEvent('message', { data: 'an answer' }));

  missed.sayFirstWord();
  const listener = vi.fn();
  window.addEventListener('message', listener);
  missed.repeat();
  window.removeEventListener('message', listener);
  expect(listener.mock.calls.map(([{ data }]) => data)).toEqual(['an answer']);
  expect(post).toHaveBeenCalledOnce();
});
