/*
 * Checks when `FullscreenButton` is visible and when it explains a failure. `makeButton` builds it
 * on a fake application and collects the popups it inserts, and `getNotices` returns those that
 * are not hidden. The tests play the browser's part: they mock what it reports about fullscreen
 * and dispatch its events on the root element.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setMessages } from '../../base/page/message-table';
import { FakeApplication } from '../../player/app/fake-application';
import { defaultMessages } from '../../player/view/messages';
import { makeFakeHost } from '../fake-host';
import { Tooltip } from '../progress/tooltip';
import { FullscreenButton } from './fullscreen-button';

let application: FakeApplication;
let button: FullscreenButton;
let popups: Element[];

function makeButton(args = {}): void {
  application = new FakeApplication(args);
  const { element } = application.rootView;
  popups = [];
  // The button listens on the root view, while the tests dispatch events on its element. Binding
  // the methods to the element brings the two together.
  Object.assign(application.rootView, {
    addEventListener: element.addEventListener.bind(element),
    removeEventListener: element.removeEventListener.bind(element),
    insertIntoPlayerLayer: (popup: Element) => popups.push(popup),
  });
  const host = makeFakeHost(application);
  Object.assign(host, { tooltip: new Tooltip(host) });
  button = new FullscreenButton(host);
  document.body.replaceChildren(element, button.element);
}

/** Makes the browser allow or forbid fullscreen. Browsers have this property under two names, so both are mocked. */
function allowFullscreen(allowed: boolean): void {
  for (const name of ['fullscreenEnabled', 'webkitFullscreenEnabled']) {
    vi.spyOn(document, name as 'fullscreenEnabled', 'get').mockReturnValue(allowed);
  }
}

beforeEach(() => {
  setMessages(defaultMessages);
  vi.useFakeTimers();
  allowFullscreen(true);
});

afterEach(() => {
  button.dispose();
  application.dispose();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
  vi.useRealTimers();
});

/**
 * A hidden notice stays in `popups`, so it is told apart by its `display` style.
 */
const getNotices = () => popups.filter((popup) => (popup as HTMLElement).style.display !== 'none');

test('a refusal by the browser says so, and the button keeps a name', () => {
  makeButton();
  expect([button.element.title, getNotices()]).toEqual(['Full screen', []]);
  application.rootView.element.dispatchEvent(new Event('fullscreenerror'));
  expect(getNotices().map((popup) => popup.textContent)).toEqual(['Full screen is unavailable. Learn More']);
  expect([button.element.title, button.element.getAttribute('aria-label')]).toEqual(['', 'Full screen']);
  // Entering fullscreen succeeds now, so the notice disappears.
  vi.spyOn(document, 'fullscreenElement', 'get').mockReturnValue(application.rootView.element);
  application.rootView.element.dispatchEvent(new Event('fullscreenchange'));
  expect(getNotices()).toEqual([]);
});

test('there is no button where the page forbids fullscreen; where the browser does, a click tells why', () => {
  makeButton({ fs: '0' });
  expect(button.visible).toBe(false);
  // `afterEach` disposes only the latest button, so the first one must be disposed here.
  button.dispose();
  allowFullscreen(false);
  makeButton();
  expect([button.visible, button.element.getAttribute('aria-disabled')]).toEqual([true, 'true']);
  button.element.click();
  // The notice was made together with the button, but only the click opens it.
  expect(getNotices()).toHaveLength(1);
});

// On a screen of 1920 × 1080, nine tenths are 1728 and 972. The window of 1000 × 700 stays below
// both, so a notice appears. With 1800 × 1000, both sides are long enough. The last window has the
// screen's sides swapped and fills it once they are sorted.
test.each([
  { title: 'a window that stays small', inner: [1000, 700], notices: 1 },
  { title: 'a window that nearly fills it', inner: [1800, 1000], notices: 0 },
  { title: 'a screen that reports its sides the other way round', inner: [1080, 1920], notices: 0 },
])('on a large screen: $title', ({ inner: [width, height], notices }) => {
  makeButton();
  const { element } = application.rootView;
  vi.stubGlobal('screen', { width: 1920, height: 1080 });
  for (const name of ['innerWidth', 'outerWidth']) vi.stubGlobal(name, width);
  for (const name of ['innerHeight', 'outerHeight']) vi.stubGlobal(name, height);
  // The check is started only if the player's root element is the one in fullscreen.
  vi.spyOn(document, 'fullscreenElement', 'get').mockReturnValue(element);
  element.dispatchEvent(new Event('fullscreenchange'));
  // Exactly the delay after which the button measures the window.
  vi.advanceTimersByTime(2000);
  expect(getNotices()).toHaveLength(notices);
});
