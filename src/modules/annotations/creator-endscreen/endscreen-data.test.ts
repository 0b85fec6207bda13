/*
 * Checks how raw end screen data becomes card data. The local `parse` wraps each given renderer as
 * the response does and returns only the resulting elements. The tables then cover link targets
 * and windows, texts and ids, the limit on the number of cards, and the conditions for a subscribe
 * button.
 */
import { expect, test } from 'vitest';
import { MAX_CARD_LIST_ENTRIES } from '../../../base/values/list-limits';
import { parseEndscreenRenderer } from './endscreen-data';

const parse = (...renderers: (object | undefined)[]) =>
  parseEndscreenRenderer(
    { elements: renderers.map((endscreenElementRenderer) => ({ endscreenElementRenderer })) },
    'current',
  ).elements;

const watchEndpoint = { videoId: 'abc', playlistId: 'PL&x', startTimeSeconds: 30 };
const urlEndpoint = { url: '/watch?v=other' };

// A start time of 0 adds no `t`, and ids are escaped. A `urlEndpoint` wins over a `watchEndpoint`.
// Videos and playlists use the window passed to the parser, here `current`, while channels and
// websites open a new one.
test.each([
  ['VIDEO', { watchEndpoint: { videoId: 'abc', startTimeSeconds: 0 } }, '/watch?v=abc', 'current'],
  ['PLAYLIST', { watchEndpoint }, '/watch?v=abc&list=PL%26x&t=30', 'current'],
  ['VIDEO', { watchEndpoint, urlEndpoint }, '/watch?v=other', 'current'],
  ['VIDEO', undefined, '', 'current'],
  ['CHANNEL', { browseEndpoint: { browseId: 'UC/../x' } }, '/channel/UC%2F..%2Fx', 'new'],
  ['WEBSITE', { urlEndpoint: { url: 'javascript:alert(1)' } }, 'about:invalid#zv', 'new'],
])('a card of type %s with %o leads to "%s" in the %s window', (style, endpoint, targetUrl, openTarget) => {
  expect(parse({ style, endpoint })).toMatchObject([{ targetUrl, openTarget }]);
});

test('cards keep their numbers when others can’t be shown', () => {
  const title = { simpleText: '', runs: [{ text: 'One ' }, { text: 'text' }] };
  // Ids come from the position in the input, so the missing renderer and the unknown style use up
  // numbers 1 and 2. An image of the wrong kind gives an empty URL but doesn't drop the card.
  const elements = parse({ style: 'VIDEO', title }, undefined, { style: 'HOLOGRAM' }, { style: 'WEBSITE', image: 5 });
  expect(elements).toMatchObject([
    { id: 'element-0', title: 'One text' },
    { id: 'element-3', title: '', imageUrl: '' },
  ]);
});

test('an endless end screen has an end', () => {
  const cards = Array.from({ length: MAX_CARD_LIST_ENTRIES + 1 }, () => ({ style: 'VIDEO' }));
  expect(parse(...cards)).toHaveLength(MAX_CARD_LIST_ENTRIES);
});

const text = (simpleText: string) => ({ simpleText });
const texts = { unsubscribedButtonText: text('Subscribe'), subscribedButtonText: text('Subscribed') };
const counts = {
  subscriberCountText: text('5'),
  subscriberCountWithSubscribeText: text('6'),
  subscriberCountWithUnsubscribeText: text('4'),
};
const signinEndpoint = { webNavigationEndpointData: { url: '/signin' } };

// The viewer's present count is always `subscriberCountText`, here 5. A subscriber sees it as
// `unsubscribeCount`, with 4 for the other state; others see it as `subscribeCount`, with 6 after
// subscribing. A missing button text prevents the button unless a sign-in page is given, and a
// sign-in endpoint without a URL prevents it even with both texts.
test.each([
  [{ ...texts, ...counts, subscribed: true }, undefined, { subscribeCount: '4', unsubscribeCount: '5' }],
  [{ ...texts, ...counts }, undefined, { subscribeCount: '5', unsubscribeCount: '6' }],
  [{ ...texts, subscribedButtonText: undefined }, undefined, null],
  [{ ...texts, subscribedButtonText: undefined }, signinEndpoint, { signinUrl: '/signin' }],
  [texts, {}, null],
])('the subscribe button of %o with the sign-in page %o', (subscribeButtonRenderer, signin, expected) => {
  const hovercardButton = { subscribeButtonRenderer };
  const [element] = parse({ style: 'CHANNEL', isSubscribe: true, hovercardButton, signinEndpoint: signin });
  const { subscribeButton } = element as { subscribeButton: object | null };
  // `toMatchObject` can't express the absent button, so null is checked separately and strictly;
  // undefined would fail.
  if (expected) expect(subscribeButton).toMatchObject(expected);
  else expect(subscribeButton).toBeNull();
});
