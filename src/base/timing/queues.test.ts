/*
 * Checks the order in which both queues give back their items, including removal from the middle,
 * copying and reading when empty.
 */
import { expect, test } from 'vitest';
import { FifoQueue } from './fifo-queue';
import { PriorityQueue } from './priority-queue';

test('FifoQueue keeps the order across interleaved calls', () => {
  const queue = new FifoQueue<number>();
  expect(queue.dequeueItem()).toBeUndefined();
  for (const item of [1, 2, 3]) queue.enqueueItem(item);
  expect(queue.dequeueItem()).toBe(1);
  queue.enqueueItem(4);
  queue.enqueueItem(5);
  // At this point 2 and 3 are in the reversed list, while 4 and 5 are still in the incoming one,
  // so this covers removal from the latter.
  expect(queue.remove(4)).toBe(true);
  expect(queue.remove(4)).toBe(false);
  expect(queue.getItems()).toEqual([2, 3, 5]);
  expect([queue.peekItem(), queue.dequeueItem(), queue.dequeueItem(), queue.dequeueItem()]).toEqual([2, 2, 3, 5]);
  expect(queue.isEmpty()).toBe(true);
});

test('PriorityQueue gives the smallest priority first', () => {
  const queue = new PriorityQueue<string>();
  const priorities = [5, 2, 8, 0, 9, 1, 7, 3, 6, 4];
  for (const priority of priorities) queue.insert(priority, `item ${priority}`);
  // Copied before the queue is emptied, to show that removals from one do not affect the other.
  const copy = new PriorityQueue(queue);
  const taken = priorities.map(() => queue.remove());
  expect(taken).toEqual(priorities.map((_, index) => `item ${index}`));
  expect(queue.remove()).toBeUndefined();
  expect(copy.remove()).toBe('item 0');
});
