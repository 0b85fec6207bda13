/*
 * Follows one `MissedMessages` from its creation, which starts both its timer and its listening,
 * to the repetition of what it has kept.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { FRAME_ANSWER_PATIENCE } from '../../base/net/patience';
import { setConfigValues } from '../../base/page/config-registry';
import { MissedMessages } from './missed-messages';

afterEach(() => {
  setConfigValues({ ENABLE_JS_API: undefined });
  vi.restoreAllMocks();
  vi.useRealTimers();
});

test('the frame sends its first message in time and only once, and delivers each missed message once', () => {
  vi.useFakeTimers();
  setConfigValues({ ENABLE_JS_API: true });
  const heard: unknown[] = [];
  const post = vi.spyOn(window.parent, 'postMessage').mockImplementation((word: unknown) => heard.push(word));
  // The fake clock and the spy must be in place before this, because the timer starts here.
  const missed = new MissedMessages();
  vi.advanceTimersByTime(FRAME_ANSWER_PATIENCE / 2);
  expect(heard).toEqual(['{}']);
  window.dispatchEvent(new MessageEvent('message', { data: 'an answer' }));

  // The timer has already sent the message, so this call must do nothing.
  missed.sayFirstWord();
  const listener = vi.fn();
  // Added after the original event, so it hears only the repeated one.
  window.addEventListener('message', listener);
  missed.repeat();
  window.removeEventListener('message', listener);
  expect(listener.mock.calls.map(([{ data }]) => data)).toEqual(['an answer']);
  expect(post).toHaveBeenCalledOnce();
});
