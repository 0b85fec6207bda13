/*
 * Checks the cards button and its teaser together against a fake application whose annotations
 * slot stands for the drawer. Fake timers drive both the delays and `Date.now`, so the tests can
 * state to the millisecond when a teaser goes. Each test raises player events or sends mouse
 * events, lets time pass, and then looks at the class on the player's root or at the calls that
 * reached the drawer.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { subscribeGlobalTopic } from '../../base/events/global-topics';
import { setMessages } from '../../base/page/message-table';
import { FakeApplication } from '../../player/app/fake-application';
import { PlayerState, StateFlag } from '../../player/state/player-state';
import { defaultMessages } from '../../player/view/messages';
import { makeFakeHost } from '../fake-host';
import { Tooltip } from '../progress/tooltip';
import { CardsButton } from './cards-button';
import { CardsTeaser } from './cards-teaser';

let application: FakeApplication;
let cards: { isOpen: boolean; setDrawerOpen: ReturnType<typeof vi.fn> };
let button: CardsButton;
let teaser: CardsTeaser;

beforeEach(() => {
  vi.useFakeTimers();
  setMessages(defaultMessages);
  application = new FakeApplication();
  cards = { isOpen: false, setDrawerOpen: vi.fn() };
  // `isDrawerOpen` reads `cards.isOpen` at each call, so a test opens or closes the drawer by
  // setting that field. The spread alone would keep the value from the start.
  Object.assign(application.slots, {
    annotations_module: { ...cards, hasCards: () => true, isDrawerOpen: () => cards.isOpen },
  });
  const host = makeFakeHost(application);
  Object.assign(host, { tooltip: new Tooltip(host) });
  button = new CardsButton(host, document.createElement('div'));
  teaser = new CardsTeaser(button);
  document.body.replaceChildren(button.element, teaser.element);
});

// Parts are disposed of while the fake timers are still installed, since these are the timers they
// started.
afterEach(() => {
  teaser.dispose();
  button.dispose();
  application.dispose();
  vi.useRealTimers();
});

const tease = (teaserText = 'Look') =>
  application.events.raiseInternalEvent('cardsteasershow', { teaserText, durationMs: 3000 });
const isTeasing = () => application.rootView.element.classList.contains('zvp-cards-teaser-shown');
const point = (type: string, element = teaser.element) => element.dispatchEvent(new MouseEvent(type));

/** Returns the milliseconds until the short text beside the button starts to disappear. */
function measureRest(): number {
  // Goes in steps of 10 ms, so the expected times must be multiples of 10, counted from the moment
  // of the call.
  const start = Date.now();
  while (isTeasing()) vi.advanceTimersByTime(10);
  return Date.now() - start;
}

test('a teaser has its time; what comes meanwhile is dropped', () => {
  tease();
  vi.advanceTimersByTime(0);
  tease('Another');
  // 3580 is the 580 ms in which the box grows plus the 3000 ms of `tease`. "Another" has neither
  // replaced the text nor prolonged the time.
  expect([isTeasing(), teaser.element.textContent, measureRest()]).toEqual([true, 'Look', 3580]);
  // The teaser counts as current until 330 ms after it starts to fade: at 320 ms a new one is
  // still dropped, 10 ms later it is accepted.
  vi.advanceTimersByTime(320);
  tease('Too early');
  vi.advanceTimersByTime(10);
  tease('שלום');
  vi.advanceTimersByTime(0);
  expect([isTeasing(), teaser.element.textContent, teaser.element.dir]).toEqual([true, 'שלום', 'rtl']);
  teaser.dispose();
  expect(isTeasing()).toBe(false);
});

// The pointer must rest on the button for 300 ms to stop the countdown: after 200 ms it simply
// runs on, with 3380 ms left. Once it is stopped, leaving starts a new wait of 2000 ms. Entering
// the teaser itself stops it at once, so there 100 ms are enough.
test.each([
  { name: 'passes over the button', onButton: true, hoverMs: 200, rest: 3580 - 200 },
  { name: 'rests on the button', onButton: true, hoverMs: 5000, rest: 2000 },
  { name: 'passes over the teaser', onButton: false, hoverMs: 100, rest: 2000 },
])('while the pointer $name, the teaser waits as it should', ({ onButton, hoverMs, rest }) => {
  tease();
  vi.advanceTimersByTime(0);
  const element = onButton ? button.element : teaser.element;
  point('mouseover', element);
  // A dispatched `mouseover` doesn't bring a `mouseenter` with it as a real pointer does, so it is
  // sent separately.
  if (!onButton) point('mouseenter');
  vi.advanceTimersByTime(hoverMs);
  expect(isTeasing()).toBe(true);
  point('mouseout', element);
  expect(measureRest()).toBe(rest);
});

test('teaser and button open the drawer, which no teaser covers', () => {
  const { setDrawerOpen } = cards;
  const clicked = vi.fn();
  subscribeGlobalTopic('iv-teaser-clicked', clicked);
  tease();
  vi.advanceTimersByTime(0);
  teaser.element.click();
  vi.advanceTimersByTime(0);
  expect([setDrawerOpen.mock.lastCall, isTeasing()]).toEqual([[true, false, 'ZUVIO_DRAWER_MANUAL_OPEN'], false]);

  cards.isOpen = true;
  // A click at screen position 0, 0 counts as one by keyboard. `screenX: 5` makes it a mouse
  // click, hence the second `false` in the call.
  button.element.dispatchEvent(new MouseEvent('click', { screenX: 5 }));
  expect(setDrawerOpen.mock.lastCall).toEqual([false, false, 'ZUVIO_DRAWER_MANUAL_OPEN']);
  // Lets the first teaser finish. Otherwise the next one would be dropped because of it, and not
  // because the drawer is open.
  vi.advanceTimersByTime(330);
  const root = application.rootView.element;
  expect(clicked.mock.calls).toEqual([
    [true, root],
    [false, root],
  ]);
  tease();
  vi.advanceTimersByTime(0);
  expect(isTeasing()).toBe(false);

  cards.isOpen = false;
  tease();
  vi.advanceTimersByTime(0);
  cards.isOpen = true;
  application.raise('cardstatechange');
  expect(isTeasing()).toBe(false);
});

test('the button is there as long as there are cards and a video that plays', () => {
  const isShown = () => {
    // The button stays visible while it fades out, which takes 100 ms.
    vi.advanceTimersByTime(100);
    return button.visible;
  };
  const { states } = application.players.mainPlayer;
  button.setControlsShown(true);
  expect(isShown()).toBe(true);
  states.state = new PlayerState(StateFlag.Ended);
  // The button reads the player's state and the cards during this call, so it is repeated after
  // each change.
  button.setControlsShown(true);
  expect(isShown()).toBe(false);
  states.state = new PlayerState(StateFlag.Playing);
  application.slots.annotations_module = null;
  button.setControlsShown(true);
  expect(isShown()).toBe(false);
});
