/*
 * Tests the row of suggested videos that appears over a paused picture. `suggest` gives the
 * current video its suggestions and `setState` pauses or resumes it. The checks then cover whether
 * the overlay is visible, whether its panel is expanded, and whether clicks reach the tiles.
 * Expanded and visible are separate: a collapsed panel leaves its opening button on screen.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { FakeApplication } from '../../player/app/fake-application';
import { PlayerState, StateFlag } from '../../player/state/player-state';
import { makeFakeHost } from '../fake-host';
import { computePauseLayout, PauseOverlay } from './pause-overlay';

const { Buffering, Ended, Paused, Playing, Seeking } = StateFlag;

let application: FakeApplication;
let host: ReturnType<typeof makeFakeHost>;
let overlay: PauseOverlay;

beforeEach(() => {
  vi.useFakeTimers();
  application = new FakeApplication();
  host = makeFakeHost(application);
  overlay = new PauseOverlay(host);
  // Computed styles and scroll positions, which some tests read, need an element that is in the
  // document.
  document.body.append(overlay.element);
  // Keeps a click on a tile from loading a video, and records the call.
  vi.spyOn(application.loading, 'openVideo').mockImplementation(() => {});
});

afterEach(() => {
  overlay.dispose();
  application.dispose();
  vi.useRealTimers();
});

function setState(flags: number): void {
  application.players.mainPlayer.states.setPlayerState(new PlayerState(flags));
  // Lets short timers finish after each change. It stays well below the 1000 ms that the tests on
  // early clicks add on top.
  vi.advanceTimersByTime(200);
}

/**
 * Each argument is one suggestion in the form of a query string, and the commas between them
 * separate the entries. Their own text must therefore have no bare comma.
 */
function suggest(...rvs: string[]): void {
  const { mainPlayer } = application.players;
  mainPlayer.videoData.updateData({ video_id: 'abc', rvs: rvs.join(',') }, true);
  application.events.raiseInternalEvent('videodatachange', 'dataloaded', mainPlayer.videoData, 1);
}

const getTiles = () => Array.from(overlay.element.querySelectorAll<HTMLElement>('.zvp-suggestion-link'));
/**
 * The class sits on the player's root element, not on the overlay.
 */
const isExpanded = () => application.rootView.element.classList.contains('zvp-expand-pause-overlay');
const click = (name: string) => overlay.element.querySelector<HTMLElement>(`.${name}`)!.click();

test('the first pause brings the videos, and only those', () => {
  suggest(
    'id=a&title=One&author=Ann&short_view_count_text=5+views&length_seconds=3725',
    'list=PL1',
    'id=b&title=%D7%90%D7%91',
  );
  setState(Playing);
  expect([overlay.visible, getTiles().length]).toEqual([false, 0]);
  setState(Paused);
  expect([overlay.visible, isExpanded()]).toEqual([true, true]);
  // The entry with a playlist but no video id gets no tile. A plus sign decodes to a space, and
  // 3725 seconds are 1 hour, 2 minutes and 5 seconds.
  expect(getTiles().map((tile) => tile.textContent)).toEqual(['OneAnn • 5 views1:02:05', 'אב']);
  // The title is in Hebrew letters, so its direction is set to match the text.
  expect(getTiles()[1].querySelector<HTMLElement>('.zvp-suggestion-title')!.dir).toBe('rtl');
  // Seeking during a pause belongs to that pause and mustn't take the videos away.
  setState(Paused | Seeking | Buffering);
  expect(overlay.visible).toBe(true);
  // The end of the video outweighs the flag Paused, which is still set.
  setState(Playing | Paused | Ended);
  expect([overlay.visible, isExpanded()]).toEqual([false, false]);
});

test('captions stay in view: the videos wait behind their button, also for captions that come in the pause', () => {
  const { events, rootView, slots } = application;
  // An empty object stands for no chosen track. One with a `displayName`, as set further down,
  // means that captions are on.
  const captions = { applyOption: vi.fn((): unknown => ({})) };
  Object.assign(slots, { captions });
  suggest('id=a&title=One');
  setState(Paused);
  expect(isExpanded()).toBe(true);
  captions.applyOption.mockReturnValue({ displayName: 'English' });
  // Captions that come up during the pause collapse a panel that opened by itself.
  events.raiseInternalEvent('captionschanged', {});
  expect(isExpanded()).toBe(false);
  click('zvp-expand');
  // The viewer opened the panel in this pause. A seek within it mustn't count as a new pause and
  // collapse the panel again.
  setState(Paused | Seeking | Buffering);
  setState(Paused);
  expect(isExpanded()).toBe(true);
  // A real new pause starts over: opening the panel once doesn't outweigh the captions for good.
  setState(Playing);
  setState(Paused);
  expect(isExpanded()).toBe(false);

  // Some captions are shown although the viewer hasn't switched them on, for example for a dialogue in another
  // language.
  captions.applyOption.mockReturnValue({});
  setState(Playing);
  // No track is chosen here, so the caption window in the DOM is the sole sign that captions are
  // visible.
  rootView.element.insertAdjacentHTML('beforeend', '<div class="caption-window"></div>');
  setState(Paused);
  expect(isExpanded()).toBe(false);
});

test('a pause without videos shows nothing, the next one those that have come', () => {
  setState(Paused);
  expect(overlay.visible).toBe(false);
  // The suggestions arrive during the pause but don't appear until the next one.
  suggest('id=a&title=One');
  setState(Playing);
  setState(Paused);
  expect(overlay.visible).toBe(true);
});

test('a closed panel stays closed at later pauses, until the viewer opens it', () => {
  suggest('id=a&title=One');
  setState(Paused);
  click('zvp-collapse');
  setState(Playing);
  setState(Paused);
  // The overlay itself is visible because it still holds the button that opens the panel.
  expect([overlay.visible, isExpanded()]).toEqual([true, false]);
  click('zvp-expand');
  expect(isExpanded()).toBe(true);
});

test.each([
  [640, 360, false, 137.5],
  [740, 360, false, 128.4],
  [1280, 720, true, 284],
  // These players show no tiles, because tiles would cover the middle of the picture or the title.
  [600, 300, false, undefined],
  [740, 360, true, undefined],
  [360, 640, false, undefined],
])('a player of %d x %d with large controls (%s) has tiles %s pixels wide', (width, height, isBig, tileWidth) => {
  // An undefined layout means no tiles. The size 740 x 360 occurs twice and differs only in the
  // large controls, which leave too little room.
  const layout = computePauseLayout({ width, height }, isBig);
  expect(layout?.tileWidth).toBe(tileWidth);
});

test('a click right after the pause was meant for the picture', () => {
  const { openVideo } = application.loading;
  suggest('id=a&title=One');
  setState(Paused);
  // Only the 200 ms from `setState` have passed since the pause, so the click is ignored. With
  // another 1000 ms the same click opens the video.
  getTiles()[0].click();
  expect(openVideo).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1000);
  getTiles()[0].click();
  expect(openVideo).toHaveBeenCalledWith('a', undefined, null);
});

test('what comes up under the pointer lets clicks through until that moves to it; fingers only need time', () => {
  const { element: root } = application.rootView;
  const passesClicks = () => getComputedStyle(overlay.element).pointerEvents === 'none';
  const move = (clientX: number, movementX: number) =>
    root.dispatchEvent(new MouseEvent('mousemove', { clientX, movementX, bubbles: true }));
  suggest('id=a&title=One');
  setState(Paused);
  // The pointer isn't over the player here, so the overlay takes clicks as soon as it appears.
  expect(passesClicks()).toBe(false);

  // Makes the root element match every selector, so the player counts as being under the pointer.
  vi.spyOn(root, 'matches').mockReturnValue(true);
  setState(Playing);
  setState(Paused);
  // With a mouse, time alone doesn't help, however long it is.
  vi.advanceTimersByTime(5000);
  // A movement of 2 pixels is too small to count as intent. The 8 that follow are enough.
  move(102, 2);
  expect(passesClicks()).toBe(true);
  move(110, 8);
  // Buffering within the same pause mustn't make the overlay let clicks through again.
  setState(Paused | Buffering);
  setState(Paused);
  expect(passesClicks()).toBe(false);

  host.isTouchMode = () => true;
  setState(Playing);
  setState(Paused);
  // On a touch screen even a movement of 100 pixels changes nothing, and only the time that passes
  // afterwards does.
  move(200, 100);
  expect(passesClicks()).toBe(true);
  vi.advanceTimersByTime(1000);
  expect(passesClicks()).toBe(false);
});

test('the next video has its first suggestions in view, wherever the row stood', () => {
  suggest('id=a&title=One', 'id=b&title=Two');
  setState(Paused);
  const row = overlay.element.querySelector<HTMLElement>('.zvp-suggestions')!;
  // Two tiles of 100 pixels in a row just as wide give the row something to scroll.
  row.style.cssText = 'width: 100px; overflow: hidden; white-space: nowrap';
  for (const tile of getTiles()) tile.style.cssText = 'display: inline-block; width: 100px';
  row.scrollLeft = 80;
  // Proves that the row really scrolls here. Otherwise the final check for 0 would pass without
  // any reset.
  expect(row.scrollLeft).toBe(80);
  setState(Playing);
  suggest('id=c&title=Three', 'id=d&title=Four');
  setState(Paused);
  expect(row.scrollLeft).toBe(0);
});
