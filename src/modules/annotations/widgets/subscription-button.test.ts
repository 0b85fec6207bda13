/*
 * Clicks buttons in the page through the registered widget and records which unsubscribe requests
 * are published at once.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { subscribePubSub2, unsubscribePubSub2 } from '../../../base/events/typed-topics';
import { setConfigValues } from '../../../base/page/config-registry';
import { startWidgetEvents } from './event-registry';
import { SubscriptionButtonWidget } from './subscription-button';
import { UNSUBSCRIBE } from './subscription-topics';

const widget = SubscriptionButtonWidget.getInstance();
const asked: unknown[] = [];
let key = 0;

beforeAll(() => {
  startWidgetEvents();
  widget.register();
  setConfigValues('LOGGED_IN', true);
  // Index 1 of an unsubscribe payload's arguments is the subscription id.
  key = subscribePubSub2(UNSUBSCRIBE, ({ args }) => asked.push(args[1]));
});

afterAll(() => {
  widget.unregister();
  unsubscribePubSub2(key);
});

beforeEach(() => {
  asked.length = 0;
});

// The widget confirms for 600 seconds, so 595 is just inside and 601 just outside. The page has no
// dialog, so a request that needs confirming stays unpublished and the list stays empty.
test.each([
  { timeFrame: 'always', age: 9999, confirms: true },
  { timeFrame: 'ten_minutes', age: 595, confirms: true },
  { timeFrame: 'ten_minutes', age: 601, confirms: false },
  { timeFrame: 'never', age: 0, confirms: false },
])('unsubscribing asks first: $timeFrame, $age s after subscribing', ({ timeFrame, age, confirms }) => {
  // The attribute holds seconds, while Date.now() gives milliseconds.
  document.body.innerHTML = `<button class="zv-uix-subscription-button" data-is-subscribed="true" data-subscription-id="s"
data-show-unsub-confirm-dialog="true" data-show-unsub-confirm-time-frame="${timeFrame}"
data-subscribed-timestamp="${Date.now() / 1000 - age}"></button>`;
  document.querySelector('button')!.click();
  expect(asked).toEqual(confirms ? [] : ['s']);
});
