/*
 * Checks when the two drag previews appear and disappear, and which pictures they draw. A fake
 * application raises the player's events, and both previews take their time from one shared
 * `progress` object, so a test moves the play head by changing that object and raising
 * `progresssync`. The drawn second is then read back from the styles of the elements. Timers are
 * fake, so the delays pass only when a test advances them.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ProgressState } from '../../player/api/progress-state';
import { FakeApplication } from '../../player/app/fake-application';
import { PlayerState, PlayerStateChange, StateFlag } from '../../player/state/player-state';
import { Storyboard } from '../../videodata/storyboard';
import { makeFakeHost } from '../fake-host';
import { StoryboardFilmstrip } from './filmstrip';
import { StoryboardFramePreview } from './frame-preview';

let application: FakeApplication;
let storyboard: Storyboard;
let filmstrip: StoryboardFilmstrip;
let framePreview: StoryboardFramePreview;
const setTooltipsAllowed = vi.fn();
const progress = { current: 50, seekableStart: 0, seekableEnd: 100 };

beforeEach(() => {
  vi.useFakeTimers();
  application = new FakeApplication();
  const host = makeFakeHost(application);
  // The filmstrip calls `setTooltipsAllowed` on the host's tooltip when it shows or hides.
  Object.assign(host, { tooltip: { setTooltipsAllowed } });
  storyboard = new Storyboard('data:,$L-$M|160#90#100#5#5#1000#M#', 100);
  vi.spyOn(application.players.getVideoData(), 'getStoryboard').mockReturnValue(storyboard);
  vi.spyOn(host.api, 'getProgressState').mockImplementation(() => ({ ...progress }) as ProgressState);
  vi.spyOn(host.api, 'getCurrentTime').mockImplementation(() => progress.current);
  filmstrip = new StoryboardFilmstrip(host);
  framePreview = new StoryboardFramePreview(host);
  // The mock is shared by the tests, so calls from earlier ones must not remain in `lastCall`.
  setTooltipsAllowed.mockClear();
});

afterEach(() => {
  filmstrip.dispose();
  framePreview.dispose();
  application.dispose();
  vi.useRealTimers();
});

function setState(flags: number): void {
  const change = new PlayerStateChange(new PlayerState(flags), new PlayerState());
  application.events.raiseInternalEvent('presentingplayerstatechange', change);
}

function dragTo(seconds: number): void {
  progress.current = seconds;
  application.events.raiseInternalEvent('progresssync');
}

const getVisible = () => [filmstrip.visible, framePreview.visible];

/** Returns the second of the video that the element shows. Each image file has 5 x 5 pictures, one per second. */
function getShownSecond(element: HTMLElement): number {
  // The background is the whole sheet, scaled, and shifted left and up to its picture. Second 52
  // is on sheet 2, shifted by two fifths of its width: 2 * 25 + 0 * 5 + 2.
  const { backgroundImage, backgroundPosition, backgroundSize } = element.style;
  const [x, y] = backgroundPosition.split(' ').map(Number.parseFloat);
  const [width, height] = backgroundSize.split(' ').map(Number.parseFloat);
  const sheet = Number(/-(\d+)/.exec(backgroundImage)?.[1]);
  return sheet * 25 + Math.round((-5 * y) / height) * 5 + Math.round((-5 * x) / width);
}

test('the previews follow a drag; a click is too short for them', () => {
  setState(StateFlag.SeekPending);
  // The previews wait 200 ms before they show, so ending the drag after 190 cancels them.
  vi.advanceTimersByTime(190);
  setState(StateFlag.Playing);
  vi.advanceTimersByTime(200);
  expect(getVisible()).toEqual([false, false]);

  setState(StateFlag.SeekPending);
  vi.advanceTimersByTime(250);
  expect([getVisible(), setTooltipsAllowed.mock.lastCall]).toEqual([[true, true], [false]]);
  // Only the large picture outlasts the drag while the player seeks and buffers; the strip goes
  // and allows tooltips again.
  setState(StateFlag.Seeking | StateFlag.Buffering);
  vi.advanceTimersByTime(200);
  expect([getVisible(), setTooltipsAllowed.mock.lastCall]).toEqual([[false, true], [true]]);
  setState(StateFlag.Playing);
  vi.advanceTimersByTime(200);
  expect(getVisible()).toEqual([false, false]);
});

test('the lens, the strip and the large picture show the moment that is sought', () => {
  // No timer has to run here, because a preview draws its pictures as soon as the drag starts,
  // before it becomes visible.
  setState(StateFlag.SeekPending);
  const { namedElements } = filmstrip;
  const strip = namedElements['zvp-storyboard-filmstrip'];
  for (const seconds of [50, 52, 7, 99]) {
    dragTo(seconds);
    const lens = namedElements['zvp-storyboard-lens-thumbnail'];
    const image = framePreview.namedElements['zvp-storyboard-framepreview-img'];
    expect([lens, image].map(getShownSecond)).toEqual([seconds, seconds]);
    const places = ([...strip.children] as HTMLElement[])
      .map((thumbnail): [number, number] => [getShownSecond(thumbnail), new DOMMatrix(thumbnail.style.transform).e])
      .sort(([a], [b]) => a - b);
    const [[firstSecond, firstX]] = places;
    // The pictures lie side by side, without a gap.
    expect(places).toEqual(places.map((_, i) => [firstSecond + i, firstX + 69 * i]));
    // The last picture that starts at or before the middle of the player, x = 320, is the one
    // under the lens.
    const middle = places.filter(([, x]) => x <= 320).pop();
    expect(middle?.[0]).toBe(seconds);
  }
});
