/*
 * Checks the parts of an ad that run on a timer instead of a video: the end slate and the card's
 * end cap, both made by `endcapDisplays`. Fake timers move the clock, `listen` collects the raised
 * events in the shared `events` array, and the tests compare that array and the DOM in
 * `container`.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { adsSdkSettings } from '../core/settings';
import type { AdVideoPlayer } from '../display/ad-video-player';
import { AdCard } from '../model/ad-cards';
import { endcapDisplays } from './endcap-displays';
import type { TimedAdDisplay } from './timed-display';

let container: HTMLElement;
const events: string[] = [];

beforeEach(() => {
  adsSdkSettings.servicePlayerMode = true;
  vi.useFakeTimers();
  container = document.body.appendChild(document.createElement('div'));
  events.length = 0;
});

afterEach(() => {
  container.remove();
  vi.useRealTimers();
});

function listen(display: unknown): TimedAdDisplay {
  for (const type of ['end', 'skip', 'click']) (display as TimedAdDisplay).listen(type, () => events.push(type));
  return display as TimedAdDisplay;
}

// The slate lasts 7 seconds: 2 pass before the pause, the 10 during it don't count, and the 5
// after `play` complete it. The paragraph was in the container before the slate; the final count
// of 0 shows that it is gone, too.
test('an end slate closes by itself, waits, or is skipped at once', () => {
  container.appendChild(document.createElement('p'));
  const slate = listen(endcapDisplays.createEndSlate(container, 7));
  const countdown = container.querySelector('.fullslot-autoclose')!;
  expect(countdown.textContent).toBe('Ad will close in 0:07');
  slate.start();
  vi.advanceTimersByTime(2000);
  expect(countdown.textContent).toBe('Ad will close in 0:05');
  slate.pause();
  vi.advanceTimersByTime(10_000);
  expect(events).toEqual([]);
  slate.play();
  vi.advanceTimersByTime(5000);
  container.querySelector<HTMLElement>('.videoAdUiSkipButton')!.click();
  expect(events).toEqual(['end', 'skip']);
  slate.dispose();
  expect(container.childElementCount).toBe(0);
});

test('in the background, where timers run once a second, an end slate stays no longer', () => {
  container.appendChild(document.createElement('p'));
  // Taken after the fake timers are installed but before the spy is set, so that the mock calls
  // the fake timer and not itself.
  const { setTimeout } = window;
  const throttled = vi.spyOn(window, 'setTimeout').mockImplementation((run) => setTimeout(run, 1000) as never);
  const slate = listen(endcapDisplays.createEndSlate(container, 7));
  slate.start();
  // A late tick measures 1000 ms and counts as floor(1000 / 200) = 5 ticks, or 1 second. Six of
  // them reach 6 of 7 seconds; the seventh ends the slate.
  vi.advanceTimersByTime(6000);
  expect(events).toEqual([]);
  vi.advanceTimersByTime(1000);
  expect(events).toEqual(['end']);
  slate.dispose();
  throttled.mockRestore();
});

// Markup in a description appears as plain text, a `javascript:` target gives way to an inert
// address, and without an action the link has no `href`.
test.for<[data: ConstructorParameters<typeof AdCard>[0], texts: string[], link: string | null]>([
  [
    {
      type: 1,
      product_card: { headline: 'Tea', description: '<b>' },
      action: [{ title: 'Buy', link_url: 'http://tea.test/' }],
    },
    ['Tea', '<b>', 'Buy'],
    'http://tea.test/',
  ],
  [
    { type: 4, website_card: { headline: 'Boats' }, action: [{ title: 'Go', target: 'javascript:alert(1)' }] },
    ['Boats', '', 'Go'],
    'about:invalid#zvInert',
  ],
  [{ type: 4, website_card: { headline: 'Boats' } }, ['Boats', '', ''], null],
])('the card %j is shown in a closing ring', ([data, texts, link]) => {
  const player = { setCardsVisible: vi.fn(), hideControls: vi.fn() };
  const card = new AdCard(data);
  const endcap = listen(endcapDisplays.createCardEndcap(player as unknown as AdVideoPlayer, container, card, 10));
  endcap.start();
  expect(player.hideControls).toHaveBeenCalledOnce();
  const shown = ['headline', 'description', 'action'].map((name) => container.querySelector(`.iv-endcap-${name}`)!);
  expect(shown.map(({ textContent }) => textContent)).toEqual(texts);
  expect(shown[2].getAttribute('href')).toBe(link);
  vi.advanceTimersByTime(5000);
  const ring = container.querySelector<SVGElement>('.iv-endcap-countdown-inner')!;
  expect(Number.parseFloat(ring.style.strokeDasharray)).toBeCloseTo(16);
  shown[0].dispatchEvent(new MouseEvent('click', { bubbles: true }));
  // Disposed at 5 of 10 seconds, so "end" is not raised.
  endcap.dispose();
  expect(events).toEqual(['click']);
  expect(container.childElementCount).toBe(0);
});

test('a card of another kind has no end cap', () => {
  const card = new AdCard({ type: 2 });
  expect(endcapDisplays.createCardEndcap({} as AdVideoPlayer, container, card, 10)).toBeUndefined();
});
