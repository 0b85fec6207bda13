/*
 * Publishes player events through a fake player API and compares what ends up in the page's global
 * log queue. The test passes through three stages in order: no screen, a screen known only from
 * config values, and a screen announced by the player. Each stage relies on elements created in
 * the earlier ones.
 */
import { expect, test } from 'vitest';
import { setConfigValues } from '../base/page/config-registry';
import { receiveCoreCalls } from '../base/page/core-functions';
import { getPageGlobal } from '../base/page/page-globals';
import { FakePlayerApi } from './fake-player-api';
import { VisualElementHandlers } from './visual-element-handlers';

type LoggedEntry = Record<
  string,
  { csn: string; ve?: object; visualElements?: object[]; parentVisualElement?: object }
>;

/** Removes and returns the log entries that wait to be sent, without their times. */
function takeLog(): unknown[] {
  const queue = getPageGlobal<Record<string, Record<string, LoggedEntry[]>>>('zvLoggingTransportLogPayloadsQueue_')!;
  // `splice(0)` empties the queue's own arrays, so the next call returns only entries logged since
  // this one.
  const entries = Object.values(queue).flatMap((groups) => Object.values(groups).flatMap((group) => group.splice(0)));
  return entries.map((entry) => {
    const name = Object.keys(entry).find((key) => !['eventTimeMs', 'lactMs', 'context'].includes(key))!;
    // Entries carry either one `ve` or a list, so the default turns both forms into a list.
    const { csn, ve, visualElements = [ve], parentVisualElement: parent } = entry[name];
    return [name, csn, visualElements[0], ...(parent ? [parent] : [])];
  });
}

test('elements follow the screen that shows them, and what happens to them is logged there', () => {
  receiveCoreCalls();
  const { api, events } = new FakePlayerApi({});
  const handlers = new VisualElementHandlers(api);
  events.publish('onLogServerVeCreated', { id: '9', tracking_params: 'server' });
  events.publish('onLogClientVeCreated', { id: '1', ve_type: 100 });
  // No screen exists yet, so this click is dropped for good: the first `takeLog` doesn't contain
  // it.
  events.publish('onLogVeClicked', { id: '1' });

  setConfigValues({ EVENT_ID: 'first', ROOT_VE_TYPE: 5 });
  events.publish('onLogClientVeCreated', { id: '2', ve_type: 200 });
  const first = { veType: 100, veCounter: 1 };
  const second = { veType: 200, veCounter: 2 };
  expect(takeLog()).toEqual([['attachChild', 'first', second, { veType: 5 }]]);

  // Has no root type and is therefore ignored. Otherwise the three elements would be attached
  // twice.
  events.publish('onScreenChanged', { csn: 'next' });
  events.publish('onScreenChanged', { csn: 'next', root_ve_type: 6 });
  const root = { veType: 6 };
  expect(takeLog()).toEqual([
    ['attachChild', 'next', { trackingParams: 'server' }, root],
    ['attachChild', 'next', first, root],
    ['attachChild', 'next', second, root],
  ]);

  // The id "unknown" was never created, so three ids give only two entries.
  events.publish('onLogVesShown', { ids: ['1', 'unknown', '9'] });
  events.publish('onLogVeClicked', { id: '2' });
  expect(takeLog()).toEqual([
    ['visualElementShown', 'next', first],
    ['visualElementShown', 'next', { trackingParams: 'server' }],
    ['visualElementGestured', 'next', second],
  ]);
  handlers.dispose();
  expect(events.getCount()).toBe(0);
});
