/*
 * Queues two calls before the core is there, lets `receiveCoreCalls` run them, and then installs
 * the core a second time.
 */
import { expect, test, vi } from 'vitest';
import { callCore } from './core-calls';
import { receiveCoreCalls } from './core-functions';
import { pageWindow } from './page-globals';

test('calls wait for the core; one that fails holds no other up, and a second core takes over', async () => {
  const reported = vi.fn();
  pageWindow.zverr = true;
  pageWindow.zv = { ...pageWindow.zv, logging: { errors: { log: reported } } };
  const getTicks = () => pageWindow.zvcsi?.data_?.tick;

  callCore('insertScriptElement', 'x', () => {
    throw new Error('broken');
  });
  callCore('recordCsiTick', 'early', 5);
  expect(getTicks()).toBeUndefined();
  receiveCoreCalls();
  // The queue runs in a promise callback that was registered before this await, so it has finished
  // when the test continues.
  await Promise.resolve();
  expect(getTicks()).toEqual({ early: 5 });
  expect(reported).toHaveBeenCalledOnce();

  receiveCoreCalls();
  callCore('recordCsiTick', 'late', 9);
  expect(getTicks()).toEqual({ early: 5, late: 9 });
});
