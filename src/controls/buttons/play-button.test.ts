/*
 * Tests which action the play button offers in each player state, and how it names it. Each test
 * puts state flags on the main player, and the button follows through the player's state event.
 * "Replay" is named by the title, which feeds the tooltip, and the other actions by `aria-label`.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setMessages } from '../../base/page/message-table';
import { FakeApplication } from '../../player/app/fake-application';
import { PlayerState, StateFlag } from '../../player/state/player-state';
import { defaultMessages } from '../../player/view/messages';
import { makeFakeHost } from '../fake-host';
import { Tooltip } from '../progress/tooltip';
import { PlayButton } from './play-button';

let application: FakeApplication;
let host: ReturnType<typeof makeFakeHost>;
let button: PlayButton;

beforeEach(() => {
  setMessages(defaultMessages);
  application = new FakeApplication();
  host = makeFakeHost(application);
  Object.assign(host, { tooltip: new Tooltip(host) });
  vi.spyOn(host.api, 'playVideo').mockImplementation(() => {});
  vi.spyOn(host.api, 'pauseVideo').mockImplementation(() => {});
  button = new PlayButton(host);
});

afterEach(() => {
  button.dispose();
  application.dispose();
});

function setState(flags: number): void {
  application.players.mainPlayer.states.setPlayerState(new PlayerState(flags));
}

const { Playing, Paused, PausedByPage, Buffering, Ended, SeekPending } = StateFlag;

// Flags are combined, and some outweigh others: with `Playing | PausedByPage` the button offers
// "Play", and with `Playing | Ended` it offers "Replay". A name missing from a row is expected to
// be null.
test.each([
  { flags: Playing | Buffering, isLive: false, label: 'Pause', click: 'pauseVideo' },
  { flags: Paused, isLive: false, label: 'Play', click: 'playVideo' },
  { flags: Playing | PausedByPage, isLive: false, label: 'Play', click: 'playVideo' },
  { flags: Playing, isLive: true, label: 'Stop live playback', click: 'pauseVideo' },
  { flags: Playing | Ended, isLive: false, title: 'Replay', click: 'playVideo' },
  { flags: Playing | Ended, isLive: true, title: 'Replay', disabled: true },
] as const)('state %o', ({ flags, isLive, click, ...names }) => {
  // Must be set before the state, because the button reads it while it handles the state change.
  application.players.getVideoData().isLivePlayback = isLive;
  setState(flags);
  const element = button.element as HTMLButtonElement;
  const seen = { label: element.getAttribute('aria-label'), title: element.getAttribute('title') };
  expect({ ...seen, disabled: element.disabled }).toEqual({ label: null, title: null, disabled: false, ...names });
  element.click();
  // The row without `click` is an ended live stream. Its button is disabled, so the click must not
  // reach the player.
  if (click) expect(host.api[click]).toHaveBeenCalledTimes(1);
  else expect(host.api.playVideo).not.toHaveBeenCalled();
});

test('its tooltip goes with the end of the video', () => {
  document.body.replaceChildren(button.element);
  setState(Ended);
  button.element.dispatchEvent(new MouseEvent('mouseover'));
  expect(host.tooltip.element.textContent).toBe('Replay');
  // Leaving "Replay" must clear the title and move the name to `aria-label`.
  setState(Playing);
  expect([button.element.title, button.element.getAttribute('aria-label')]).toEqual(['', 'Pause']);
});

test('a drag of the play head, for which playback waits, is no pause', () => {
  // Holds the button's 200 ms drag timer still, so that all six states fall within the drag.
  vi.useFakeTimers();
  // `SeekPending` starts the timer, and the plain `Paused` after it still counts as part of the
  // drag, so the label stays "Pause". The second round checks that this works again after playback
  // resumes.
  const labels = [Playing, Paused | SeekPending, Paused, Playing, Paused | SeekPending, Paused].map((flags) => {
    setState(flags);
    return button.element.getAttribute('aria-label');
  });
  expect(labels).toEqual(Array(6).fill('Pause'));
  // Lets the timer run out. The button then reads the state anew, finds a real pause and offers
  // "Play".
  vi.runAllTimers();
  expect(button.element.getAttribute('aria-label')).toBe('Play');
  vi.useRealTimers();
});
