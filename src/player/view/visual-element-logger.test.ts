/*
 * Drives the logger through a real event channel and compares what subscribers receive. The first
 * test follows two elements through a pause, a change of screen and the disposal of an owner, so
 * its steps depend on each other. The second covers elements that get their log entry from the
 * service's parameters.
 */
import { expect, test } from 'vitest';
import { Disposable } from '../../base/events/disposable';
import { PubSub } from '../../base/events/pub-sub';
import { VideoData } from '../../videodata/video-data';
import { VisualElementLogger } from './visual-element-logger';

test('reports each element once per screen, and nothing before the host asks', () => {
  const channel = new PubSub();
  const events: [string, unknown][] = [];
  for (const name of ['onLogClientVeCreated', 'onLogVesShown', 'onLogVeClicked', 'onScreenChanged']) {
    channel.subscribe(name, (data: unknown) => events.push([name, data]));
  }
  const logger = new VisualElementLogger(channel);
  const owner = new Disposable();
  // `stranger` is never registered. It has no id, so its click is dropped at once and doesn't
  // reach the queue.
  const [first, second, stranger] = ['b', 'i', 'u'].map((tag) => document.createElement(tag));

  logger.pause();
  logger.registerVisualElement(first, owner, 28662);
  logger.registerVisualElement(second, new Disposable(), 28664);
  logger.click(second);
  logger.click(stranger);
  expect(events).toEqual([]);
  logger.resume();
  // `splice(0)` also empties the list, so each later check sees only the events since the one
  // before.
  expect(events.splice(0)).toEqual([
    ['onLogClientVeCreated', { id: '1', ve_type: 28662 }],
    ['onLogClientVeCreated', { id: '2', ve_type: 28664 }],
    ['onLogVeClicked', { id: '2' }],
  ]);

  // Hiding doesn't clear the mark that an element was reported, so the second `true` raises
  // nothing.
  for (const shown of [true, false, true]) logger.setVisualElementShown(first, shown);
  logger.setVisualElementShown(second, true);
  expect(events.splice(0)).toEqual([
    ['onLogVesShown', { ids: ['1'] }],
    ['onLogVesShown', { ids: ['2'] }],
  ]);

  const videoData = new VideoData({ csn: 'screen', root_ve_type: 3 });
  logger.updateScreen(videoData);
  // The nonce is the same as in the call before, so this must not report the screen twice.
  logger.updateScreen(videoData);
  // The change of screen has already reported both ids as shown, so this adds no event.
  logger.setVisualElementShown(second, true);
  expect(events.splice(0)).toEqual([
    ['onScreenChanged', { csn: 'screen', root_ve_type: 3 }],
    ['onLogVesShown', { ids: ['1', '2'] }],
  ]);

  // Only `first` belongs to this owner. `second` keeps its id and is the only one reported on the
  // next screen.
  owner.dispose();
  expect([first, second].map((element) => element.getAttribute('data-visual-id'))).toEqual([null, '2']);
  logger.updateScreen(new VideoData({ csn: 'next', root_ve_type: 3 }));
  expect(events.pop()).toEqual(['onLogVesShown', { ids: ['2'] }]);
});

test('the service says what an element shows, until the element is forgotten', () => {
  const channel = new PubSub();
  const named: unknown[] = [];
  channel.subscribe('onLogServerVeCreated', (data: unknown) => named.push(data));
  const logger = new VisualElementLogger(channel);
  const owner = new Disposable();
  const element = document.createElement('a');
  logger.trackVisualElement(element, owner);
  logger.nameServerElement(element, 'mark');
  owner.dispose();
  // Disposal has removed the element's id, so this call must raise nothing.
  logger.nameServerElement(element, 'late');
  expect(named).toEqual([{ id: '1', tracking_params: 'mark' }]);
});
