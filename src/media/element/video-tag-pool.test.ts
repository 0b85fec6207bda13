/*
 * Follows elements through waiting, available and in use, and checks what a release undoes.
 * `hasTags` with two neighbouring counts pins down the exact length of the available list.
 */
import { expect, test, vi } from 'vitest';
import { listenDomEvent } from '../../base/dom/dom-events';
import { VideoTagPool } from './video-tag-pool';

test('activation loads the waiting element and fills the pool', () => {
  const pool = new VideoTagPool();
  const element = pool.getTag(true);
  const load = vi.spyOn(element, 'load');
  expect(pool.hasTags()).toBe(false);
  pool.activateTags();
  expect(load).toHaveBeenCalledOnce();
  // The waiting element is loaded but not listed, so these four are the new ones that fill the
  // pool.
  expect([pool.hasTags(4), pool.hasTags(5)]).toEqual([true, false]);
});

test('the element in use counts as available, but is never handed out again', () => {
  const pool = new VideoTagPool();
  const playing = pool.getTag(true, true);
  expect(playing.tagName).toBe('AUDIO');
  pool.activateTags();
  pool.activateTags();
  // The first activation adds four free elements; the second lists all five owned ones, `playing`
  // included.
  expect(pool.hasTags(5)).toBe(true);
  const others = Array.from({ length: 6 }, () => pool.getTag());
  expect(new Set([playing, ...others]).size).toBe(7);
});

test('a released element is unloaded, silent and gone', () => {
  const pool = new VideoTagPool();
  const element = pool.getTag(true);
  const onEvent = vi.fn();
  listenDomEvent(element, 'seeked', onEvent);
  element.src = 'data:video/mp4,1';
  pool.activateTags();
  pool.activateTags();
  pool.releaseTag(element);
  pool.releaseTag(element);
  element.dispatchEvent(new Event('seeked'));
  expect(onEvent).not.toHaveBeenCalled();
  expect(element.hasAttribute('src')).toBe(false);
  // Two activations listed five elements. The first release removes one, and the second finds
  // nothing to do.
  expect([pool.hasTags(4), pool.hasTags(5)]).toEqual([true, false]);
});
