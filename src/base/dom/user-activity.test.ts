import { expect, test, vi } from 'vitest';
import { setConfigValues } from '../page/config-registry';
import { pageWindow } from '../page/page-globals';
import { getMsSinceLastActivity, startActivityTracking } from './user-activity';

test('activity starts from the configured age; a burst of scrolling counts once, at its delay’s end', () => {
  vi.useFakeTimers();
  expect(getMsSinceLastActivity()).toBe(-1);
  setConfigValues('LACT', '5000');
  startActivityTracking();
  expect(getMsSinceLastActivity()).toBe(5000);

  const recorded = vi.fn();
  pageWindow.zvglobal = { zvUtilActivityCallback_: recorded };
  startActivityTracking();
  for (let i = 0; i < 5; i++) window.dispatchEvent(new Event('scroll'));
  vi.advanceTimersByTime(199);
  expect(recorded).not.toHaveBeenCalled();
  vi.advanceTimersByTime(10);
  expect(recorded).toHaveBeenCalledTimes(1);
  document.dispatchEvent(new Event('keydown'));
  expect(getMsSinceLastActivity()).toBe(0);
  expect(recorded).toHaveBeenCalledTimes(2);

  // Moving the mouse only counts as activity if its speed changes.
  const moveMouse = (steps: number[]) => {
    for (const step of steps) {
      window.dispatchEvent(new MouseEvent('mousemove', { clientX: step }));
      vi.advanceTimersByTime(25);
    }
  };
  moveMouse([0, 10, 20, 30, 40, 50, 50, 50, 50]);
  vi.advanceTimersByTime(200);
  expect(recorded).toHaveBeenCalledTimes(2);
  moveMouse([60, 160, 170, 300, 301]);
  vi.advanceTimersByTime(200);
  expect(recorded.mock.calls.length).toBeGreaterThan(2);
  expect(vi.getTimerCount()).toBe(0);
  vi.useRealTimers();
});
