/*
 * Checks that separately loaded copies of a module work on the same state, which they find through
 * page globals, and that topics also work with an instance that another script has put there.
 */
import { expect, test } from 'vitest';
import { pageWindow } from './page-globals';

/** Loads a second copy of a module, like the one that another script of the page contains. */
const loadCopy = <Module>(file: string): Promise<Module> => import(/* @vite-ignore */ `../${file}.ts?copy`);

test('scripts of one page share topics, listeners and messages', async () => {
  const topics = await import('../events/global-topics');
  const otherTopics = await loadCopy<typeof topics>('events/global-topics');
  // Proves that the copy is a module of its own. With the same module twice, the test would pass
  // without any sharing.
  expect(otherTopics.publishGlobalTopic).not.toBe(topics.publishGlobalTopic);
  const received: string[] = [];
  const key = topics.subscribeGlobalTopic('news', (text: string) => received.push(text));
  otherTopics.publishGlobalTopicSync('news', 'first');
  // The key is passed as text here, and must still end the subscription made by the first copy.
  otherTopics.unsubscribeGlobalKeys(String(key));
  otherTopics.publishGlobalTopicSync('news', 'second');
  expect(received).toEqual(['first']);

  const events = await import('../dom/dom-events');
  const otherEvents = await loadCopy<typeof events>('dom/dom-events');
  const target = document.createElement('div');
  const listenerKey = events.listenDomEvent(target, 'click', () => expect.unreachable());
  // Equal keys from two copies would make it unclear which listener the next line removes.
  expect(otherEvents.listenDomEvent(target, 'keydown', () => {})).not.toBe(listenerKey);
  otherEvents.unlistenDomEvent(listenerKey);
  target.click();

  const messages = await import('./message-table');
  const otherMessages = await loadCopy<typeof messages>('page/message-table');
  otherMessages.setMessages('Learn More', 'Mehr dazu');
  expect(messages.translateMessage('Learn More')).toBe('Mehr dazu');
});

test('an instance of another build needs no more than the four shared operations', async () => {
  const published: unknown[][] = [];
  pageWindow.zvPubsubPubsubInstance = {
    subscribe: () => 7,
    unsubscribeByKey: () => true,
    // `push` returns the new length, so this is true, as expected from `publishGlobalTopic` below.
    publish: (...args: unknown[]) => published.push(args) > 0,
    clear: () => {},
  };
  const topics = await import('../events/global-topics');
  expect(topics.subscribeGlobalTopic('news', () => {})).toBe(7);
  expect(topics.publishGlobalTopic('news', 1)).toBe(true);
  topics.unsubscribeGlobalKeys(7);
  topics.clearGlobalTopics('news');
  expect(published).toEqual([['news', 1]]);
});
