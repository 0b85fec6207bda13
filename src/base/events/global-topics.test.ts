/*
 * Checks the topics that scripts of a page share: when subscribers run, what happens if one fails,
 * and how typed payloads are converted for a subscriber with another class. The subscriptions use
 * different topic names, so the tests don't disturb each other. Errors are observed through a fake
 * log that is put on the page's global object.
 */
import { expect, test, vi } from 'vitest';
import { pageWindow } from '../page/page-globals';
import {
  clearGlobalTopics,
  publishGlobalTopic,
  publishGlobalTopicSync,
  subscribeGlobalTopic,
  subscribeGlobalTopicOnce,
  unsubscribeGlobalKeys,
} from './global-topics';
import { AftRecordedData, PubSub2Data, PubSub2Topic, publishPubSub2, subscribePubSub2 } from './typed-topics';

/**
 * Waits a little longer than the timers with delay 0 by which subscribers are called.
 */
const nextTask = () => new Promise((resolve) => setTimeout(resolve, 5));

test('subscribers run in a task of their own, unless unsubscribed or cleared before it', async () => {
  const calls: string[] = [];
  subscribeGlobalTopic('change', () => calls.push('kept'));
  const dropped = subscribeGlobalTopic('change', () => calls.push('dropped'));
  subscribeGlobalTopicOnce('change', () => calls.push('once'));
  publishGlobalTopic('change');
  publishGlobalTopic('change');
  expect(calls).toEqual([]);
  unsubscribeGlobalKeys(dropped);
  await nextTask();
  // Each publish has set a timer for all three subscribers. When the timers run, each one first
  // checks that its key is still subscribed. So "dropped" never runs, and the second timer of
  // "once" finds its key removed by the first.
  expect(calls).toEqual(['kept', 'once', 'kept']);

  publishGlobalTopic('change');
  // Clearing the topic also cancels the publish before it, because its timers haven't run yet.
  clearGlobalTopics('change');
  await nextTask();
  expect(calls).toHaveLength(3);
});

test('a failing subscriber of a synchronous topic stops neither the others nor the publisher', () => {
  const logged = vi.fn();
  pageWindow.zv.logging = { errors: { log: logged } };
  const next = vi.fn();
  subscribeGlobalTopic('failing', () => {
    throw new Error('broken subscriber');
  });
  subscribeGlobalTopic('failing', next);
  publishGlobalTopicSync('failing', 1);
  // There is no wait before this check: the synchronous publish must have called the second
  // subscriber before it returned, although the first one threw.
  expect(next).toHaveBeenCalledWith(1);
  expect(logged.mock.calls[0][0].message).toBe('broken subscriber');
});

test('payloads of another script come back as the subscriber’s own class, or are refused', () => {
  const logged = vi.fn();
  pageWindow.zv.logging = { errors: { log: logged } };
  const received = vi.fn();
  subscribePubSub2(new PubSub2Topic('loaded', AftRecordedData), received);
  // Has the same name as the subscriber's topic but another data class, as if a separate script
  // had defined it.
  const foreignTopic = new PubSub2Topic('loaded', PubSub2Data);

  publishPubSub2(foreignTopic, { version: 1, args: [120, 'embed'] });
  expect(received.mock.calls[0][0]).toBeInstanceOf(AftRecordedData);
  expect(received.mock.calls[0][0].args).toEqual([120, 'embed']);

  // The first payload has another version than the subscriber's class, and the second has the
  // right version but no arguments. Each must be logged with its own message, in this order,
  // without a call of the subscriber.
  publishPubSub2(foreignTopic, { version: 2, args: [120, 'embed'] });
  publishPubSub2(foreignTopic, { version: 1, args: [] });
  expect(received).toHaveBeenCalledTimes(1);
  const conversion = 'zv.pubsub2.pubsub2 cross-binary conversion error for loaded: ';
  expect(logged.mock.calls.map(([error]) => error.message)).toEqual([
    `${conversion}zv.pubsub2.Data.deserialize(): serializedData version is incompatible.`,
    `${conversion}zv.pubsub2.Data.deserialize(): serializedData is incomplete.`,
  ]);
});
