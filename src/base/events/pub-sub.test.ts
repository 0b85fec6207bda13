/*
 * Checks what happens when subscriptions end at awkward moments: during a publish, and after the
 * publisher is disposed.
 */
import { describe, expect, test } from 'vitest';
import { EventPublisher } from './event-publisher';
import { PubSub } from './pub-sub';

describe('PubSub', () => {
  test('a subscriber removed by an earlier one is not called in the same publish', () => {
    const pubSub = new PubSub<{ change: [number] }>();
    const calls: string[] = [];
    pubSub.subscribe('change', (value) => {
      calls.push(`first ${value}`);
      // The loop is still running here, so the removal is only noted, and the callback of `second`
      // is replaced by one that does nothing.
      pubSub.unsubscribeByKey(second);
    });
    const second = pubSub.subscribe('change', () => calls.push('second'));
    pubSub.subscribe('change', () => calls.push('third'));
    expect(pubSub.publish('change', 7)).toBe(true);
    expect(calls).toEqual(['first 7', 'third']);
    // The noted removal is done when the publish ends, which leaves two of three subscriptions.
    expect(pubSub.getCount('change')).toBe(2);
  });

  test('a disposed publisher answers 0 and false and calls nobody', () => {
    const publisher = new EventPublisher<{ change: [] }>();
    publisher.subscribe('change', () => expect.unreachable());
    publisher.dispose();
    // Keys start at 1, so 0 can't be mistaken for a subscription.
    expect(publisher.subscribe('change', () => {})).toBe(0);
    expect(publisher.publish('change')).toBe(false);
  });
});
