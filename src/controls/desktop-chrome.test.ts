/*
 * Runs the desktop controls in a real player and checks which parts are visible, what closes first
 * and what a failed start leaves in the page. `beforeEach` creates the player with an empty `ux`
 * module, and each test starts its own `UxModule` when it needs it. The controls are made in
 * several tasks, so tests poll until `ux.layout` is set before they use it. Many of them feed a
 * state through `enter` and then look at the root element's classes.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { AppStates } from '../base/values/player-numbers';
import { PlayerModuleApi } from '../player/api/module-api';
import type { Application } from '../player/app/application';
import { createApplication } from '../player/app/create-application';
import { forgetModule, PlayerModule, registerModule } from '../player/modules/player-module';
import { PlayerState, PlayerStateChange, StateFlag } from '../player/state/player-state';
import { PopupMenu } from './popup-menu';
import { UxModule } from './ux-module';
import './frame/frame.css';

/** Replaces the player's own controls module, so that each test can start the controls itself. */
class LaterModule extends PlayerModule {
  init(): void {}
}

let application: Application;
let root: HTMLElement;
let api: PlayerModuleApi;
let ux: UxModule;

beforeEach(() => {
  // Registered before the application is created, so that the player already finds the empty
  // module.
  registerModule('ux', LaterModule);
  document.body.innerHTML = '<style>.zvp-normal-css-loaded { display: none }</style><div id="player"></div>';
  application = createApplication('player', { args: { el: 'embedded', is_embed: '1', video_id: 'zvSampleAll' } });
  root = application.rootView.element;
  api = new PlayerModuleApi(application);
  ux = new UxModule(api);
});

// The controls go first, because they still use the application. The registration is forgotten, so
// that it doesn't reach later tests.
afterEach(() => {
  ux.dispose();
  application.dispose();
  forgetModule('ux');
  vi.restoreAllMocks();
});

/** Waits for the controls, which are made in several tasks. */
async function init(): Promise<void> {
  ux.init();
  await expect.poll(() => ux.layout).toBeDefined();
}

/**
 * Stores the state in the main player before raising the event, so that code which asks the player
 * later agrees with the event's listeners. The previous state in the change is a fresh
 * `PlayerState`, whatever was set before.
 */
function enter(flags: number, error?: object): void {
  const state = new PlayerState(flags, error as never);
  application.players.mainPlayer.states.state = state;
  const change = new PlayerStateChange(state, new PlayerState());
  application.events.raiseInternalEvent('presentingplayerstatechange', change);
}

test('controls that come late know what the player does and what the host has asked for', async () => {
  // These three calls come before `init`, so the controls hear no event about them and must read
  // each fact when they start.
  api.hideControls();
  enter(StateFlag.Paused);
  application.fullscreen.applyFullscreenMode(1);
  await init();
  const hasClass = (name: string) => root.classList.contains(name);
  expect(['paused-mode', 'zvp-big-mode', 'zvp-menu-shown'].filter(hasClass)).toHaveLength(3);
  ux.layout!.setControlsAllowed(true);
  expect(hasClass('zvp-menu-shown')).toBe(false);
});

test('nobody sees the controls before all are there, and they miss nothing of what happens meanwhile', async () => {
  ux.init();
  // Polls without a pause, because the attribute exists only between `layOutBars`, which sets it,
  // and `start`, which removes it.
  await vi.waitFor(() => expect(root.querySelector('[data-unready]')).not.toBeNull(), { interval: 0 });
  const bars = ['.zvp-chrome-top', '.zvp-chrome-bottom'].map((name) => root.querySelector(name)!);
  const getVisibility = () => bars.map((bar) => getComputedStyle(bar).visibility);
  expect([ux.layout, getVisibility()]).toEqual([undefined, ['hidden', 'hidden']]);
  // At this point the controls don't listen to the player yet. `start` has to read the state and
  // `controlsHidden` afresh to catch both changes.
  enter(StateFlag.Paused);
  api.hideControls();
  await expect.poll(() => ux.layout).toBeDefined();
  expect(getVisibility()).toEqual(['visible', 'visible']);
  // The order of the class names has no meaning, so either one is accepted.
  expect(root.className).toMatch(/paused-mode.*zvp-menu-shown|zvp-menu-shown.*paused-mode/);
});

test('an error covers the picture, but not the bars, until something else plays', async () => {
  await init();
  enter(StateFlag.Error, { errorCode: 'auth', messageKey: '', message: 'Not here', subreason: '' });
  expect(root.querySelector('.zvp-error')!.textContent).toContain('Not here');
  expect(root.classList.contains('zvp-menu-shown')).toBe(false);
  enter(StateFlag.Playing);
  expect(root.querySelector('.zvp-error')).toBeNull();
});

test('what was opened last is closed first, and the controls stay as long as anything is open', async () => {
  await init();
  const layout = ux.layout!;
  // Opens a popup that reports to the layout through the given method. The methods arrive unbound,
  // so `call` supplies the layout as `this`. Subscribing between `hide` and `show` makes the
  // opening the first report.
  const open = (listen: (popup: PopupMenu, shown: boolean) => void) => {
    const popup = new PopupMenu(api, { tag: 'div' }, 0);
    popup.hide();
    popup.subscribe('show', (shown) => listen.call(layout, popup, shown));
    popup.show();
    return popup;
  };
  const exclusive = open(layout.setExclusivePopup);
  const popups = [open(layout.trackPopupVisibility), open(layout.trackPopupVisibility)];
  const getShown = () => [exclusive, ...popups].map((popup) => popup.isPopupShown());
  // Each row closes one popup and then records what is still open. There are four rounds for three
  // popups: the last opened goes first, the exclusive one third, and the fourth call finds nothing
  // and returns false.
  const seen = Array.from({ length: 4 }, () => [layout.closeTopmostOverlay(), ...getShown()]);
  expect(seen).toEqual([
    [true, true, true, false],
    [true, true, false, false],
    [true, false, false, false],
    [false, false, false, false],
  ]);
});

test('a video that is stopped takes what was opened from the bar away with it, not one that changes', async () => {
  await init();
  enter(StateFlag.Playing);
  const popups = ['.zvp-chrome-bottom', '.zvp-chrome-top'].map((bar) => {
    const popup = new PopupMenu(api, { tag: 'div' }, 0);
    popup.hide();
    popup.subscribe('show', (shown) => ux.layout!.trackPopupVisibility(popup, shown));
    // The anchor ties each popup to one bar, which decides below whether it is closed.
    popup.showAnchored(root.querySelector<HTMLElement>(`${bar} button`));
    return popup;
  });
  const areShown = () => popups.map((popup) => popup.isPopupShown());
  // These two changes stand for another video taking over. Only `Cued` makes the layout close
  // popups, and only those from the bottom bar, so the popup of the top bar survives.
  enter(StateFlag.Unstarted);
  application.states.setAppState(AppStates.Started);
  expect(areShown()).toEqual([true, true]);
  application.states.setAppState(AppStates.Cued);
  expect(areShown()).toEqual([false, true]);
});

test('a menu that is still to come is given up, which doesn’t count as closing something', async () => {
  await init();
  ux.layout!.menus.use(root, () => {});
  // The array is evaluated from left to right: the player is busy while it waits for the menus,
  // closing gives up the wait but returns false, and then the mark is gone.
  expect([root.ariaBusy, ux.layout!.closeTopmostOverlay(), root.ariaBusy]).toEqual(['true', false, null]);
});

test('a frame that fails halfway leaves nothing behind', async () => {
  const before = [...root.children];
  // Taken before the spy replaces it, so that the mock can still insert. It has lost its object,
  // hence the `apply` with `rootView`.
  const { insertIntoPlayerLayer } = application.rootView;
  let calls = 0;
  vi.spyOn(application.rootView, 'insertIntoPlayerLayer').mockImplementation((...args) => {
    // Seven insertions succeed and the eighth throws, so there are elements that must be removed
    // again.
    if (++calls === 8) throw new Error('broken');
    insertIntoPlayerLayer.apply(application.rootView, args);
  });
  // Takes over the reaction to the error: disposing the module has to remove everything that was
  // inserted so far.
  const onModuleError = vi.spyOn(application.modules, 'onModuleError').mockImplementation(() => ux.dispose());
  ux.init();
  await expect.poll(() => onModuleError.mock.calls).toEqual([['ux', new Error('broken')]]);
  expect([...root.children]).toEqual(before);
});
