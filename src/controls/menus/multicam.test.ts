/*
 * Tests the camera button and the camera list together, since both follow the same fake
 * application. `play` changes the main player's video data in place, raises the state event that
 * both listen to, and lets the button's hint delay run out on fake timers. A real tooltip takes
 * the place of the host's fake one, so that the hint's visibility can be checked.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setMessages } from '../../base/page/message-table';
import { AppStates } from '../../base/values/player-numbers';
import { FakeApplication } from '../../player/app/fake-application';
import { PlayerState, PlayerStateChange, StateFlag } from '../../player/state/player-state';
import { defaultMessages } from '../../player/view/messages';
import { bringMenus, makeFakeHost } from '../fake-host';
import { Tooltip } from '../progress/tooltip';
import { MulticamButton } from './multicam-button';
import { MulticamMenu } from './multicam-menu';

let application: FakeApplication;
let menu: MulticamMenu;
let button: MulticamButton;
let tooltip: Tooltip;

beforeEach(() => {
  vi.useFakeTimers();
  setMessages(defaultMessages);
  application = new FakeApplication();
  const host = makeFakeHost(application);
  tooltip = new Tooltip(host);
  Object.assign(host, { tooltip });
  menu = new MulticamMenu(host);
  bringMenus(application, { cameras: menu });
  button = new MulticamButton(host);
  document.body.replaceChildren(button.element, menu.element);
});

afterEach(() => {
  for (const part of [button, menu, tooltip, application]) part.dispose();
  vi.useRealTimers();
});

function play(videoId: string, cameraIds: readonly string[]): void {
  const { mainPlayer } = application.players;
  // The titles look like template placeholders, so the tests also show that a title appears as it
  // is and isn't filled in again.
  const multifeedMetadataList = cameraIds.map((id) => ({ id, title: `{{${id}}}` }));
  // With playable content, an empty camera list closes the menu. Without it, the menu would stay
  // open as it does during a switch.
  Object.assign(mainPlayer.videoData, { videoId, multifeedMetadataList, hasPlayableContent: () => true });
  // The first state hides the button and stops its hint timer, the second shows it and starts the
  // timer afresh.
  for (const flags of [StateFlag.Unstarted, StateFlag.Playing]) {
    mainPlayer.states.state = new PlayerState(flags);
    const change = new PlayerStateChange(mainPlayer.states.state, new PlayerState());
    application.events.raiseInternalEvent('presentingplayerstatechange', change);
  }
  // As long as the button's `HINT_DELAY_MS`, so a pending hint appears before `play` returns.
  vi.advanceTimersByTime(400);
}

test('the button points itself out once per video, and tells which camera is on', () => {
  const showStatus = vi.spyOn(tooltip, 'showTooltipStatus');
  play('a', []);
  expect(button.visible).toBe(false);
  for (const id of ['b', 'b', 'c']) play(id, ['a', 'b', 'c']);
  // One hint for `b` and one for `c`. The repeated `b` gets none, because its id is remembered.
  expect(showStatus).toHaveBeenCalledTimes(2);
  expect(button.element.getAttribute('data-tooltip-text')).toBe('Viewing 3 of 3\n{{c}}');
  expect(tooltip.visible).toBe(true);
  play('d', []);
  expect(tooltip.visible).toBe(false);
});

test('the open list follows the video, and closes when there is no choice any more', () => {
  play('a', ['a', 'b', 'c']);
  button.element.click();
  const list = () =>
    Array.from(menu.element.querySelectorAll('[role=menuitemradio]')).map((item) => [
      item.textContent,
      item.hasAttribute('aria-checked'),
    ]);
  expect(list()).toEqual([
    ['{{a}}', true],
    ['{{b}}', false],
    ['{{c}}', false],
  ]);
  // Two of the three rows go, and the first, which showed `a`, is reused for `b`.
  play('b', ['b']);
  expect(list()).toEqual([['{{b}}', true]]);
  play('c', []);
  expect(menu.isPopupShown()).toBe(false);
});

test('the button stays if another camera has failed, because it leads back', () => {
  application.states.setAppState(AppStates.Ready);
  play('a', ['a', 'b']);
  application.cameras.switchToCamera(1);
  // The error hits the player of the second camera, so the button must remain as the way back.
  application.players.presentingPlayer!.recovery.setPlayerError('auth', 'Refused');
  expect(button.visible).toBe(true);
  application.cameras.switchToCamera(0);
  application.players.mainPlayer.recovery.setPlayerError('auth', 'Refused');
  // The main video's own error isn't a lost camera, so the button hides even though the video has
  // two feeds.
  expect(button.visible).toBe(false);
});
