/*
 * Checks what subscribe buttons show, what they send, and how the buttons of one application
 * follow each other. Requests end in `FakeRequest`, which records them in `sent` and lets a test
 * answer them with a status. A test has to call `create` before `addButton`, because the buttons
 * are built on the shared `application`.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { PlayerModuleApi } from '../../../player/api/module-api';
import { FakeApplication } from '../../../player/app/fake-application';
import { FakeRequest } from '../../fake-request';
import { SubscribeButton, type SubscribeButtonOptions } from './subscribe-button';
import './subscribe.css';

let application: FakeApplication;
const buttons: SubscribeButton[] = [];

function create(args = {}): void {
  application = new FakeApplication({ BASE_ZV_URL: 'https://www.zuvio.example/', ...args });
}

function addButton(options: Partial<SubscribeButtonOptions> = {}): HTMLElement {
  const button = new SubscribeButton(new PlayerModuleApi(application), {
    subscribeText: 'SUBSCRIBE',
    unsubscribeText: 'UNSUBSCRIBE',
    enabled: true,
    channelId: 'UC1',
    subscribed: false,
    ...options,
  });
  buttons.push(button);
  // Focus and computed styles, on which the tests rely, need an element that is in the document.
  document.body.append(button.element);
  return button.element;
}

/**
 * Goes by the computed style, so it depends on the imported style sheet to hide the part that
 * isn't in use.
 */
const getVisibleParts = (element: HTMLElement) =>
  [...element.children].filter((part) => getComputedStyle(part).display !== 'none') as HTMLElement[];
const getText = (element: HTMLElement) => getVisibleParts(element).map((part) => part.textContent);
const click = (element: HTMLElement) => getVisibleParts(element)[0].click();

beforeEach(() => {
  // The list belongs to the class and would otherwise keep the requests of the test before.
  FakeRequest.sent = [];
  vi.stubGlobal('XMLHttpRequest', FakeRequest);
});

afterEach(() => {
  // `splice(0)` empties the list while it hands over the buttons, so the next test starts without
  // any.
  for (const button of buttons.splice(0)) button.dispose();
  application.dispose();
  vi.unstubAllGlobals();
});

// A `feature` decides for the first kind of request, even if `itct` is set too. `itct` alone leads
// to the second kind, and without either nothing is sent. The first click subscribes, the second
// unsubscribes.
test.each([
  {
    options: { feature: 'here', itct: 'mark' },
    requests: [
      ['subscription_ajax?action_create_subscription_to_channel=1&c=UC1', 'feature=here&silo_name=gaming_channels'],
      ['subscription_ajax?action_remove_subscriptions=1', 'c=UC1&silo_name=gaming_channels&feature=here'],
    ],
  },
  {
    options: { itct: 'mark' },
    requests: [
      ['/subscription_service?action_subscribe=1', 'channel_ids=UC1&itct=mark'],
      ['/subscription_service?action_unsubscribe=1', 'channel_ids=UC1&itct=mark'],
    ],
  },
  { options: {}, requests: [] },
])('$options decide what is sent', ({ options, requests }) => {
  // The gaming style is what adds `silo_name` to the requests that carry it.
  create({ ps: 'gaming' });
  const element = addButton(options);
  click(element);
  click(element);
  expect(FakeRequest.sent.map(({ url, body }) => [url.replace(application.config.baseZvUrl, ''), body])).toEqual(
    requests,
  );
});

test('all buttons follow a click at once, and go back when the service refuses', () => {
  create();
  // The channels differ on purpose: the second button follows the first all the same.
  const [first, second] = [addButton({ feature: 'a' }), addButton({ feature: 'b', channelId: 'UC2' })];
  click(first);
  expect([first, second].map(getText)).toEqual([['UNSUBSCRIBE'], ['UNSUBSCRIBE']]);
  // The clicked part is hidden now, so the focus has moved to the part that took its place.
  expect(document.activeElement).toBe(getVisibleParts(first)[0]);
  FakeRequest.sent[0].answer(403);
  expect([first, second].map(getText)).toEqual([['SUBSCRIBE'], ['SUBSCRIBE']]);
  expect(document.activeElement).toBe(getVisibleParts(first)[0]);
  // The return to the old state is announced as well, exactly once.
  expect(application.takeRaised('UNSUBSCRIBE')).toHaveLength(1);
});

// The first answer is for subscribing, the second for unsubscribing. With 200 and 403 the viewer
// was subscribed and the way back was refused, so "UNSUBSCRIBE" stays; in the other two cases no
// subscription came about.
test.each([
  [[403, 403], 'SUBSCRIBE'],
  [[200, 403], 'UNSUBSCRIBE'],
  [[403, 200], 'SUBSCRIBE'],
])('after two quick clicks and the answers %j the button says what the service has agreed to', (answers, text) => {
  create();
  const element = addButton({ feature: 'a' });
  for (const _ of answers) click(element);
  answers.forEach((status, i) => {
    FakeRequest.sent[i].answer(status);
  });
  expect(getText(element)).toEqual([text]);
});

// The count follows the text without a space because `textContent` joins the two elements. The
// last case shows that a text in double braces is written as it is and not filled in.
test.each<[string, Partial<SubscribeButtonOptions>, string]>([
  ['a count', { subscribeCount: '12K' }, 'SUBSCRIBE12K'],
  ['nobody to count', { subscribeCount: '0' }, 'SUBSCRIBE'],
  ['a secret count', { subscribeCount: '-1' }, 'SUBSCRIBE'],
  ['the classic look', { classic: true }, 'Subscribe'],
  ['a text like a binding', { subscribeText: '{{COUNT}}' }, '{{COUNT}}'],
])('shows %s', (_name, options, text) => {
  create();
  expect(getText(addButton(options))).toEqual([text]);
});

test('a button that is off does nothing; one for strangers is a link that can’t run a script', () => {
  create({ el: 'embedded', is_embed: '1' });
  click(addButton({ enabled: false, feature: 'a' }));
  const [link] = getVisibleParts(addButton({ signinUrl: 'javascript:alert(1)', feature: 'a' }));
  // The script address has been replaced by an invalid one, and the link opens in a new tab
  // because the page is an embedded one.
  expect([link.getAttribute('href'), link.getAttribute('target')]).toEqual(['about:invalid#zv', '_blank']);
  expect(FakeRequest.sent).toEqual([]);
});
