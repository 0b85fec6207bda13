/*
 * Checks the address of the sign-in page, and the popup together with its callback. `window.open`
 * is replaced, so no window opens, and publishing the global topic stands for a sign-in.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { publishGlobalTopic } from '../../../base/events/global-topics';
import { getConfigValueOrUndefined } from '../../../base/page/config-registry';
import { buildSignInUrl, openSignInPopup } from './sign-in-popup';

afterEach(() => vi.restoreAllMocks());

test('the sign-in page learns where to go on', () => {
  const next = encodeURIComponent(`${location.origin}/post_login`);
  expect(buildSignInUrl()).toBe(`/signin?context=popup&next=${next}`);
  // The mode belongs to the address in `next`, so its "?" and "=" are encoded, while `feature` is
  // a parameter of the sign-in page itself.
  expect(buildSignInUrl('subscribe', 'button', 'a.example')).toBe(
    `${location.protocol}//a.example/signin?context=popup&next=${next}%3Fmode%3Dsubscribe&feature=button`,
  );
});

test('the popup stands in the middle of the screen, and calls back once when the viewer has signed in', async () => {
  const popup = { moveTo: vi.fn() };
  const open = vi.spyOn(window, 'open').mockReturnValue(popup as unknown as Window);
  const [first, second] = [vi.fn(), vi.fn()];
  openSignInPopup(first);
  // A width and height of 0 fall back to the defaults. This call also replaces the callback of the
  // first popup.
  openSignInPopup(second, undefined, undefined, 0, 0);
  expect(open.mock.lastCall!.slice(1)).toEqual(['loginPopup', 'width=375,height=440,resizable=yes,scrollbars=yes']);
  expect(popup.moveTo).toHaveBeenLastCalledWith((screen.width - 375) / 2, (screen.height - 440) / 2);
  publishGlobalTopic('LOGGED_IN', 'details');
  publishGlobalTopic('LOGGED_IN', 'details');
  await vi.waitFor(() => expect(second).toHaveBeenCalled());
  // Leaves time for an unwanted further call to arrive before the calls are counted.
  await new Promise((resolve) => setTimeout(resolve, 10));
  expect([first.mock.calls, second.mock.calls, getConfigValueOrUndefined('LOGGED_IN')]).toEqual([
    [],
    [['details']],
    true,
  ]);
});
