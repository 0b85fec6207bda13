/*
 * Drives a real `KeyboardHandler` with synthetic key events on a fake player, and checks what
 * comes out: calls on the spied API, flashes, the focus, classes on the root, and whether the
 * event was used. `createPlayer` fills the shared variables before each test, and a test that
 * needs other arguments calls it again. Keys enter through `press`, which sends them to the root
 * unless a target is given. They then pass the focus rules before any shortcut sees them.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ProgressState } from '../../player/api/progress-state';
import { FakeApplication } from '../../player/app/fake-application';
import type { CaptionsModule } from '../../player/modules/module-types';
import { PlayerState, StateFlag } from '../../player/state/player-state';
import { UiElement } from '../../ui/ui-component';
import { bringMenus, makeFakeHost } from '../fake-host';
import { KeyboardHandler } from './keyboard-handler';

let application: FakeApplication;
let host: ReturnType<typeof makeFakeHost>;
let handler: KeyboardHandler;
let contextMenu: UiElement;
let root: HTMLElement;

function createPlayer(args = {}) {
  application = new FakeApplication(args);
  host = makeFakeHost(application);
  // Seeking is allowed within 100 to 300, a range that doesn't start at 0, so that a position
  // counted from its start can be told from one counted from zero.
  vi.spyOn(host.api, 'isSeekAllowed').mockReturnValue(true);
  vi.spyOn(host.api, 'getProgressState').mockReturnValue({ seekableStart: 100, seekableEnd: 300 } as ProgressState);
  // These calls are only recorded and change nothing in the player. Muting and the playback rate
  // aren't replaced, so tests can read their real values back.
  for (const name of ['seekBy', 'seekTo', 'setVolume', 'playVideo', 'nextVideo'] as const) {
    vi.spyOn(host.api, name).mockImplementation(() => {});
  }
  contextMenu = new UiElement({ tag: 'div' });
  handler = new KeyboardHandler(host);
  handler.followContextMenu(contextMenu);
  root = application.rootView.element;
  // Both must be in the document, because elements outside it can't take the focus. The context
  // menu is a sibling of the root, so its keys don't bubble through the player.
  document.body.replaceChildren(root, contextMenu.element);
}

beforeEach(() => createPlayer());

afterEach(() => {
  vi.useRealTimers();
  handler.dispose();
  application.dispose();
});

/** Returns whether the player used the key. */
function press(keyCode: number | string, options: KeyboardEventInit = {}, target: Element = root): boolean {
  // Letters must be given in upper case: `J` gives 74, the key's code, while a small letter would
  // give the code of some other key.
  const code = typeof keyCode === 'string' ? keyCode.charCodeAt(0) : keyCode;
  // Without `bubbles`, keys sent to a child would never reach the handler's listener on the root.
  // Without `cancelable`, `preventDefault` would have no effect and `press` would always return
  // false.
  const event = new KeyboardEvent('keydown', { keyCode: code, bubbles: true, cancelable: true, ...options });
  target.dispatchEvent(event);
  return event.defaultPrevented;
}

const setState = (flags: number) => {
  application.players.mainPlayer.states.state = new PlayerState(flags);
};

test('keys seek in steps, to tenths and frame by frame', () => {
  const { seekBy, seekTo } = vi.mocked(host.api);
  vi.spyOn(host.api, 'getPlaybackRate').mockReturnValue(2);
  // At the mocked rate of 2, the arrows step by 10 and J and L by 20.
  for (const key of [37, 39, 'J', 'L']) press(key);
  expect(seekBy.mock.calls).toEqual([[-10], [10], [-20], [20]]);
  // Digits choose tenths of the seekable range: 5 gives 100 + 0.5 × 200 = 200, on the keypad (101)
  // too. Home and End ask for 0 and Infinity instead of the range's own limits.
  for (const key of ['0', '5', 101, 36, 35]) press(key);
  expect(seekTo.mock.calls).toEqual([[100], [200], [200], [0], [Infinity]]);

  const videoData = application.players.getVideoData();
  videoData.videoFormat = { video: { fps: 25 } } as typeof videoData.videoFormat;
  setState(StateFlag.Playing);
  press(190);
  // Still the four calls from above: during playback, the key for a single frame doesn't seek.
  expect(seekBy).toHaveBeenCalledTimes(4);
  setState(StateFlag.Paused);
  press(188);
  expect(seekBy).toHaveBeenLastCalledWith(-1 / 25);

  vi.mocked(host.api.isSeekAllowed).mockReturnValue(false);
  expect([press(37), press('5'), press(190)]).toEqual([false, false, false]);
});

test('volume, speed and playback, each with its flash', () => {
  const { api, bezel } = host;
  vi.spyOn(api, 'getVolume').mockReturnValue(98);
  press(38);
  // One step up from 98 stops at the maximum of 100.
  expect([vi.mocked(api.setVolume).mock.lastCall, bezel.flashVolumeBezel.mock.lastCall]).toEqual([[100], [100, false]]);
  press('M');
  press('M');
  // Skips the flash of the arrow key. `getVolume` keeps returning 98, so that is the volume shown
  // after unmuting.
  expect(bezel.flashVolumeBezel.mock.calls.slice(1)).toEqual([
    [0, true],
    [98, false],
  ]);
  expect([press(190, { shiftKey: true }), api.getPlaybackRate()]).toEqual([true, 1.25]);
  api.setPlaybackRate(2);
  // At a rate of 2 the key finds no faster step. It stays unused and adds no second flash.
  expect(press(190, { shiftKey: true })).toBe(false);
  expect(bezel.flashSpeedBezel.mock.calls).toEqual([[1.25, false]]);
  press('K');
  expect([vi.mocked(api.playVideo).mock.calls.length, bezel.flashPlayPauseBezel.mock.lastCall]).toEqual([1, [true]]);
  expect(application.startUp.startedByViewer).toBe(true);
});

test('a key that is held steps on and on, but switches and presses once, also for the host page', () => {
  const held = { repeat: true };
  press('J', held);
  press('J', held);
  expect(host.api.seekBy).toHaveBeenCalledTimes(2);
  // The player handles these repeated keys by doing nothing: otherwise the page would scroll.
  expect([press(32, held), press('K', held), press('M', held)]).toEqual([true, true, true]);
  expect([vi.mocked(host.api.playVideo).mock.calls.length, host.api.isMuted()]).toEqual([0, false]);

  const onClick = vi.fn();
  root.innerHTML = '<div role="menuitem" tabindex="0"></div><button></button><input>';
  const [row, button, input] = Array.from(root.children);
  row.addEventListener('click', onClick);
  // A held Enter is swallowed on the row and on the real button, which would otherwise be pressed
  // again and again. The space bar in the text field is left to the browser, so that it goes on
  // writing.
  expect([press(13, held, row), press(13, held, button), press(32, held, input)]).toEqual([true, true, false]);
  expect(onClick).not.toHaveBeenCalled();

  // Only the code and the Shift state are passed on, so the handler has to learn of the repetition
  // from `window.event`.
  const passOn = (event: KeyboardEvent) => handler.handleGlobalKey(event.keyCode, event.shiftKey);
  document.body.addEventListener('keydown', passOn, { once: true });
  press('M', held, document.body);
  expect(host.api.isMuted()).toBe(false);
});

test('keys with modifiers, used keys and switched-off shortcuts do nothing', () => {
  const { seekBy, setVolume } = vi.mocked(host.api);
  expect([press('L', { ctrlKey: true }), press(39, { altKey: true })]).toEqual([false, false]);
  const slider = root.appendChild(document.createElement('div'));
  // This listener runs before the root's, because the event bubbles up from the slider. The
  // handler then finds the key already used.
  slider.addEventListener('keydown', (event) => event.preventDefault());
  press(38, {}, slider);
  expect([seekBy.mock.calls.length, setVolume.mock.calls.length]).toEqual([0, 0]);
  // The one call comes from the slider's key: a key that something else has used still wakes the
  // controls, but the two with modifiers don't.
  expect(host.wakeUpControls).toHaveBeenCalledOnce();

  createPlayer({ disablekb: '1' });
  expect([press('L'), press(38), handler.handleGlobalKey(76, false)]).toEqual([false, false, false]);
  expect(root.className).toBe('');
  // Tab counts as navigation even when shortcuts are off, so focus rings still appear.
  press(9);
  expect(root.className).toBe('zvp-probably-keyboard-focus');
  contextMenu.element.dispatchEvent(new MouseEvent('mousedown'));
  expect(root.className).toBe('');
});

test('rows of menus are walked through and chosen; buttons keep their keys', () => {
  const onClick = vi.fn();
  root.innerHTML =
    '<div role="menuitem" tabindex="0"></div><div role="menuitem" tabindex="0" style="display:none"></div>' +
    '<p>text</p><a role="menuitem" href="#x"></a><button></button>';
  const [first, , , link, button] = Array.from(root.children) as HTMLElement[];
  for (const element of [link, button]) element.addEventListener('click', onClick);
  first.focus();
  // The hidden row and the paragraph don't count, so the link is the next row. A second press
  // finds no further row and stays there.
  press(40, {}, first);
  expect(document.activeElement).toBe(link);
  press(40, {}, link);
  // The link has the role of a row, and that rule comes before the one for links. So the handler
  // clicks it itself, which also makes the space bar work.
  press(32, {}, link);
  expect([document.activeElement, onClick.mock.calls.length]).toEqual([link, 1]);
  expect(press(32, {}, button)).toBe(false);
  expect(host.api.playVideo).not.toHaveBeenCalled();
  expect(host.api.setVolume).not.toHaveBeenCalled();
});

test('keys that go through a list stay in the open menu, wherever in it or behind it the focus is', () => {
  const rows = '<i role="menuitem" tabindex="0"></i>'.repeat(8);
  const menu = `<div class="zvp-panel"><button></button><div role="menu">${rows}</div></div>`;
  root.innerHTML = menu;
  const list = root.querySelector('[role]')!;
  const getIndex = () => Array.from(list.children).indexOf(document.activeElement!);
  // The default target is read anew at each call, so each key continues from where the last one
  // left the focus.
  const go = (keyCode: number, target = document.activeElement!) => {
    press(keyCode, {}, target);
    return getIndex();
  };
  const [pageUp, pageDown, end, home, down] = [33, 34, 35, 36, 40];
  // The header's button isn't a row, so its index is -1 and Down leads to row 0. Page Down goes to
  // 5, End is limited to 7, Page Up goes back to 2 and Home to 0.
  expect([go(down, root.querySelector('button')!), go(pageDown), go(end), go(pageUp), go(home)]).toEqual([
    0, 5, 7, 2, 0,
  ]);
  contextMenu.element.innerHTML = menu;
  // The key goes to the root, yet the open context menu gets it first, although the focus is
  // elsewhere.
  press(end);
  expect(document.activeElement).toBe(contextMenu.element.querySelector('[role="menu"]')!.lastElementChild);
  expect(host.api.seekTo).not.toHaveBeenCalled();
  // While the menu fades out, and when it is hidden, its keys go to the player.
  contextMenu.element.setAttribute('aria-hidden', 'true');
  press(home);
  contextMenu.element.removeAttribute('aria-hidden');
  contextMenu.hide();
  press(home);
  expect(vi.mocked(host.api.seekTo).mock.calls).toEqual([[0], [0]]);
});

test('keys of a menu that is still on its way do nothing to the video, unless it takes too long', () => {
  vi.useFakeTimers();
  host.menus.use(root, () => {});
  // End and Up could belong to the coming menu, so they are swallowed without effect. L isn't a
  // menu key and seeks at once.
  expect([press(35), press(38), press('L')]).toEqual([true, true, true]);
  expect(
    [host.api.seekTo, host.api.setVolume, host.api.seekBy].map((call) => vi.mocked(call).mock.calls.length),
  ).toEqual([0, 0, 1]);
  vi.advanceTimersByTime(3000);
  press(37);
  expect(host.api.seekBy).toHaveBeenCalledTimes(2);
});

test.each([
  ['seeks', 37, 0],
  ['seeks', 'J', 0],
  ['pauses', 'K', 1],
])('who %s by key (%s) while a menu is on its way gets it %i times', (_, key, times) => {
  vi.useFakeTimers();
  const open = vi.fn();
  host.menus.use(root, open);
  // After this wait, the left arrow is no longer kept for the menu and really seeks. A seek drops
  // the pending request to open the menu, while K leaves it in place.
  vi.advanceTimersByTime(3000);
  press(key);
  bringMenus(application, { dispose() {} });
  expect(open).toHaveBeenCalledTimes(times);
});

test('caption styles go from value to value, with a sample until a second after the last change', () => {
  vi.useFakeTimers();
  const settings: Record<string, unknown> = { windowOpacity: 0.75, fontSizeIncrement: 3 };
  const applyOption = vi.fn();
  application.slots.captions = {
    loaded: true,
    getDisplaySettings: () => settings,
    // Writes into the same object that is read for the current value, so each press starts from
    // the result of the last.
    updateDisplaySettings: (changes: object) => Object.assign(settings, changes),
    applyOption,
  } as unknown as CaptionsModule;
  press('W');
  vi.advanceTimersByTime(900);
  press('W');
  // W wraps around, so two presses from 0.75 end at 0. The font size doesn't: it goes from 3 to 4,
  // its last value, and the next press changes nothing.
  expect([settings.windowOpacity, press(187), press(187), settings.fontSizeIncrement]).toEqual([0, true, false, 4]);
  // The last change was 900 ms after the first. Had the timer not restarted, the sample would be
  // gone by now.
  vi.advanceTimersByTime(999);
  expect(applyOption).toHaveBeenLastCalledWith('sampleSubtitles', true);
  vi.advanceTimersByTime(1);
  expect(applyOption).toHaveBeenLastCalledWith('sampleSubtitles', false);
});

test('a typed word swallows its letters', () => {
  const type = (word: string) => [...word.toUpperCase()].map((letter) => press(letter));
  // The doubled A doesn't break the word, and the M within it doesn't mute. In `awXm` below, the X
  // ends the word, so M mutes again.
  expect(type('aawesom')).not.toContain(false);
  expect([host.api.isMuted(), root.className]).toEqual([false, '']);
  type('e');
  expect(root.className).toBe('zvp-color-party');
  type('awXm');
  expect(host.api.isMuted()).toBe(true);
});

test('pages of the service hear of each key once', () => {
  createPlayer({ loaderUrl: 'https://www.zuvio.com/watch', is_embed: '1' });
  // In fullscreen, the context menu is inside the player.
  root.append(contextMenu.element);
  // The event passes the listeners of both the menu and the root. The menu's returns early, so the
  // key is reported once.
  press('M', { shiftKey: true }, contextMenu.element);
  press(9);
  const modifiers = { altKey: false, ctrlKey: false, metaKey: false, fullscreen: false };
  expect(application.takeRaised('onKeyPress')).toEqual([
    [{ keyCode: 77, ...modifiers, shiftKey: true, handled: true }],
    [{ keyCode: 9, ...modifiers, shiftKey: false, handled: false }],
  ]);
});
