/*
 * Tests the title bar with its subscribe button, bell and channel panel against a fake application
 * and fake requests. Each test calls `create` first, because `afterEach` disposes what it made.
 * `load` then plays the arrival of new data, and the checks read the page's elements, the root's
 * classes and the requests collected in `FakeRequest.sent`.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { PlayerTypes } from '../../../base/values/player-numbers';
import { PlayerModuleApi } from '../../../player/api/module-api';
import { FakeApplication } from '../../../player/app/fake-application';
import { FakeRequest } from '../../fake-request';
import { TitleBar } from './title-bar';
import './title.css';

const INLINE = 'embed_info_bar_inline_subscribe=true';
const CORNER = 'embed_info_bar_top_right_subscribe=true';

const channel = {
  videoId: 'video1',
  title: 'A title',
  author: 'Ann',
  channelId: 'UC1',
  channelPath: '/channel/UC1',
  profilePicture: '/ann.jpg',
  subscribed: false,
};

let application: FakeApplication;
let api: PlayerModuleApi;
let titleBar: TitleBar;

function create(flags = '', data: Partial<typeof channel> = {}): void {
  // Without flags the string stays empty, so the new info bar is off too. Any other text turns it
  // on: 'a=1' names no place for the button and so leads to the expanding panel.
  const fflags = flags && `embed_new_info_bar=true&embed_info_bar_show_avatar=true&${flags}`;
  application = new FakeApplication({
    el: 'embedded',
    is_embed: '1',
    authuser: '0',
    BASE_ZV_URL: 'https://www.zuvio.example/',
    fflags,
  });
  application.rootView.element.className = 'html5-video-player';
  api = new PlayerModuleApi(application);
  // The data must be there before the title bar is made, because the subscribe button reads its
  // channel and state while it is built.
  Object.assign(application.players.getVideoData(), channel, data);
  titleBar = new TitleBar(api);
  application.rootView.element.append(titleBar.element);
  document.body.append(application.rootView.element);
}

/** Simulates that new data of this video or of another one has arrived. */
function load(data: Partial<typeof channel>): void {
  // Changes the existing object, so fields that aren't passed keep their values: after `load({
  // channelId: 'UC2' })`, `subscribed` is what it was before.
  Object.assign(application.players.getVideoData(), data);
  application.raise('videodatachange', 'dataloaded');
}

const find = (name: string) => titleBar.element.querySelector<HTMLElement>(`.zvp-${name}`);
const hasRootClass = (name: string) => application.rootView.element.classList.contains(`zvp-title-${name}`);
/**
 * Takes the text after the last "=" of each bell request. This works because `receive_all_updates`
 * is the last form parameter.
 */
const getPreferences = () =>
  FakeRequest.sent.filter(({ url }) => url.includes('preferences')).map(({ body }) => body.split('=').pop());

beforeEach(() => {
  // The list is shared by all tests, so it must be emptied for indexes such as `sent[1]` to be
  // right.
  FakeRequest.sent = [];
  vi.stubGlobal('XMLHttpRequest', FakeRequest);
});

afterEach(() => {
  titleBar.dispose();
  application.rootView.element.remove();
  application.dispose();
  vi.unstubAllGlobals();
});

test.each([
  ['/channel/UC1', /^https?:\/\/[\w.]+\/channel\/UC1$/],
  ['.other.example/x', undefined],
  ['//other.example/x', undefined],
])('the channel path %s leads to the service or nowhere', (channelPath, href) => {
  create(INLINE, { channelPath });
  const name = find('title-channel-name')!;
  // The name stays readable in each case. Only the link depends on the path.
  expect([name.textContent, find('title-channel-logo')!.hasAttribute('href')]).toEqual(['Ann', Boolean(href)]);
  if (href) expect(name.getAttribute('href')).toMatch(href);
});

test.each([
  { isListed: true, name: 'Ann', hasLogo: true },
  { isListed: false, name: '', hasLogo: false },
])(
  'an ad shows its own channel if it is listed ($isListed), and no subscribe button',
  ({ isListed, name, hasLogo }) => {
    create(INLINE);
    // Set only after `create`, so the bar starts with a normal video and its inline button has to
    // disappear when the ad's data arrives.
    vi.spyOn(api, 'getPresentingPlayerType').mockReturnValue(PlayerTypes.Ad);
    load({ title: 'An ad', isListed } as object);
    expect([find('title-link')!.textContent, find('title-channel-name')!.textContent]).toEqual(['An ad', name]);
    expect([hasRootClass('enable-channel-logo'), find('inline-subscribe-button')]).toEqual([hasLogo, null]);
  },
);

test('without the new info bar there is only a title', () => {
  create();
  expect(titleBar.element.textContent).toBe('A title');
  expect(hasRootClass('enable-channel-logo')).toBe(false);
});

test('the subscribe button knows the channel of each video, and what the viewer did', () => {
  create(CORNER);
  // An empty `display` means that the bell is visible.
  const isSubscribed = () => [find('sb')!.matches('.zvp-sb-subscribed'), find('title-notifications')!.style.display];
  find('sb-subscribe')!.click();
  // The data still says `subscribed: false`, as before the click. Since neither it nor the channel
  // differs from the last data, the button keeps the state that the click gave it.
  load({ title: 'The same channel' });
  expect(isSubscribed()).toEqual([true, '']);
  load({ channelId: 'UC2' });
  expect(isSubscribed()).toEqual([false, 'none']);
  load({ channelId: 'UC3', subscribed: true });
  expect(isSubscribed()).toEqual([true, '']);
  // Sends two requests: the button's with `c=UC3`, then the bell's, which turns notifications off.
  // The bell names its channel `channel_id`, which the pattern doesn't match, hence the final
  // `undefined`.
  find('sb-unsubscribe')!.click();
  expect(FakeRequest.sent.map(({ url, body }) => /\bc=(\w+)/.exec(`${url}&${body}`)?.[1])).toEqual([
    'UC1',
    'UC3',
    undefined,
  ]);
});

test('the bell sends what the viewer wants, and goes back when the service refuses', () => {
  create(INLINE);
  find('inline-subscribe-button')!.click();
  const bell = find('title-notifications')!;
  bell.click();
  expect([getPreferences(), bell.getAttribute('aria-pressed')]).toEqual([['true'], 'true']);
  // The request at index 0 came from the subscribe button, so index 1 is the bell's.
  FakeRequest.sent[1].answer(500);
  expect(bell.getAttribute('aria-pressed')).toBe('false');
  bell.click();
  // Unsubscribing hides the bell and also makes it send "false", the third preference.
  find('inline-subscribe-button')!.click();
  expect([getPreferences(), bell.style.display]).toEqual([['true', 'true', 'false'], 'none']);
});

test('the channel’s picture opens into a panel where there is room', () => {
  // Must come before `create` and the first pointer event, so that the panel's delay runs on the
  // fake clock.
  vi.useFakeTimers();
  create('a=1');
  const area = find('title-channel')!;
  const point = (event: string) => {
    area.dispatchEvent(new MouseEvent(event));
    return [hasRootClass('show-expanded'), hasRootClass('show-collapsed')];
  };
  expect(point('mouseenter')).toEqual([true, false]);
  point('mouseleave');
  vi.advanceTimersByTime(400);
  point('mouseenter');
  // 800 ms have passed since the pointer first left, more than the delay of 500 ms. The panel is
  // still open because entering again stopped the timer.
  vi.advanceTimersByTime(400);
  expect(point('mouseleave')).toEqual([true, false]);
  vi.advanceTimersByTime(500);
  // One pixel less than the minimum width of 524, so entering no longer opens the panel.
  Object.assign(application.size, { width: 523 });
  expect(point('mouseenter')).toEqual([false, true]);
  vi.useRealTimers();
});
