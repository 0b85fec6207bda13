/*
 * Tests the share button and the share panel together, with a fake application and fake requests.
 * Each test starts with a click on the button, then checks what the panel shows, which address is
 * selected, or whether the panel is open. The requests are answered by hand, so a test controls
 * the order and content of the answers. Both elements are put into the real document, because
 * selection and visibility depend on it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setMessages } from '../../base/page/message-table';
import { FakeApplication } from '../../player/app/fake-application';
import { defaultMessages } from '../../player/view/messages';
import { bringMenus, makeFakeHost } from '../fake-host';
import { FakeRequest } from '../fake-request';
import { Tooltip } from '../progress/tooltip';
import { ShareButton } from './share-button';
import { SharePanel } from './share-panel';
import './share.css';

let application: FakeApplication;
let panel: SharePanel;
let button: ShareButton;

beforeEach(() => {
  setMessages(defaultMessages);
  FakeRequest.sent = [];
  vi.stubGlobal('XMLHttpRequest', FakeRequest);
  application = new FakeApplication({ video_id: 'video' });
  Object.assign(application.players.getVideoData(), { videoId: 'video', title: 'A clock' });
  const host = makeFakeHost(application);
  // Must precede the panel, whose constructor already attaches a tooltip through the host.
  Object.assign(host, { tooltip: new Tooltip(host) });
  panel = new SharePanel(host);
  bringMenus(application, { share: panel });
  button = new ShareButton(host, document.createElement('div'));
  document.body.replaceChildren(button.element, panel.element);
});

afterEach(() => {
  button.dispose();
  panel.dispose();
  application.dispose();
  // Removes the property that the test of the device's dialog defines. Otherwise, the button in
  // later tests would call that stub instead of opening the panel.
  Reflect.deleteProperty(navigator, 'share');
  vi.unstubAllGlobals();
});

/** Returns the texts of the buttons, or of the error, that are visible below the link. */
const getServices = () =>
  [...panel.element.querySelectorAll<HTMLElement>('.zvp-share-panel-service-button, .zvp-share-panel-error')]
    .filter((element) => element.offsetParent)
    .map((element) => element.title || element.textContent);
const failed = ['An error occurred while retrieving sharing information. Please try again later.'];
/**
 * The names look like placeholders of a UI template on purpose: the expected titles still contain
 * the braces, so a name from the service must be shown as it is and not be filled in.
 */
const link = (img: string, url: unknown = 'https://service.test/') => ({ img, url, sname: `{{${img}}}` });

// In the first case, 'pigeon' has no icon and is skipped without using up a place, and the second
// 'facebook' is beyond the limit of three. In the third, each address fails for a different
// reason: a script, a number, a missing entry and a data address. An answer without a usable
// button must look the same as a failed request.
test.each([
  {
    name: 'three known services and more',
    reply: {
      links: [link('pigeon'), ...['facebook', 'talvexa', 'twitter', 'facebook'].map((img) => link(img))],
      more: '/more',
    },
    shown: ['{{facebook}}', '{{talvexa}}', '{{twitter}}', 'More'],
  },
  { name: 'no service that is known', reply: { links: [link('pigeon')], more: '/more' }, shown: ['More'] },
  {
    name: 'addresses that nobody should open',
    reply: { links: [link('facebook', 'javascript:alert(1)'), link('twitter', 5), null], more: 'data:text/html,x' },
    shown: failed,
  },
  { name: 'something else', reply: { links: 'none' }, shown: failed },
  { name: 'an error', status: 500, reply: {}, shown: failed },
])('the link is there at once, whatever comes from the service: $name', ({ status = 200, reply, shown }) => {
  button.element.click();
  expect(String(getSelection())).toMatch(/\bvideo$/);
  // Before the answer, neither buttons nor the error may be visible, although the address is
  // already selected.
  expect(getServices()).toEqual([]);
  FakeRequest.sent[0].answer(status, JSON.stringify(reply));
  expect(getServices()).toEqual(shown);
});

test('the viewer decides whether the list is shared, too; only the last answer counts', () => {
  application.playlists.replacePlaylist({ list: 'PLsample', video: [{ video_id: 'video' }] });
  button.element.click();
  expect(String(getSelection())).toMatch(/\bvideo\?list=PLsample$/);
  // Unchecks the box, which is checked at first. This sends the second request, now without the
  // list.
  panel.element.querySelector('input')!.click();
  expect(String(getSelection())).toMatch(/\bvideo$/);
  expect(FakeRequest.sent.map(({ url }) => /[?&]list=/.test(url))).toEqual([true, false]);
  // Answers in reverse order. The late answer to the first request must not replace '/without'
  // with '/with'.
  FakeRequest.sent[1].answer(200, '{"more": "/without"}');
  FakeRequest.sent[0].answer(200, '{"more": "/with"}');
  expect(panel.element.querySelector('[title=More]')!.getAttribute('href')).toBe('/without');
  // The checkbox refreshes the panel but doesn't open it again, so the event is raised once.
  expect(application.takeRaised('onSharePanelOpened')).toHaveLength(1);
});

test.each([
  { outcome: 'refused', error: 'NotAllowedError', opensPanel: true },
  { outcome: 'cancelled', error: 'AbortError', opensPanel: false },
])('the device shares, if it can; $outcome: the panel opens: $opensPanel', async ({ error, opensPanel }) => {
  const share = vi.fn(() => Promise.reject(new DOMException('', error)));
  Object.defineProperty(navigator, 'share', { value: share, configurable: true });
  button.element.click();
  expect(share).toHaveBeenCalledWith({ title: 'A clock', url: expect.stringMatching(/\bvideo$/) });
  // The rejection is handled in a microtask. Waiting for a timer makes sure that the handler has
  // run before the panel is checked.
  await new Promise((resolve) => setTimeout(resolve));
  expect(panel.isPopupShown()).toBe(opensPanel);
});

test('a click beside the content closes the panel, and so does the end of fullscreen', () => {
  button.element.click();
  panel.element.querySelector<HTMLElement>('.zvp-share-panel-title')!.click();
  expect(panel.isPopupShown()).toBe(true);
  // The click's target is the panel's outer element, which isn't part of the inner content.
  panel.element.click();
  expect(panel.isPopupShown()).toBe(false);
  button.element.click();
  // Entering fullscreen must leave the panel open; only the change back closes it.
  application.events.raiseInternalEvent('fullscreentoggled', true);
  expect(panel.isPopupShown()).toBe(true);
  application.events.raiseInternalEvent('fullscreentoggled', false);
  expect(panel.isPopupShown()).toBe(false);
});
