/*
 * Drives `PlayerVisibility` through its fields and a mocked page state, and counts the events that
 * come out. Field changes need a call of `updateVisibilityState`, while page changes arrive
 * through the document's event.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { FullscreenMode, PlayerVisibility } from './player-visibility';

let pageState = 'visible';
vi.spyOn(document, 'visibilityState', 'get').mockImplementation(() => pageState as DocumentVisibilityState);

// A page left hidden would make the next test's object start in the background state.
afterEach(() => {
  pageState = 'visible';
});

function setPageState(state: string): void {
  pageState = state;
  document.dispatchEvent(new Event('visibilitychange'));
}

test('only a change that shows is announced, and none after disposal', () => {
  const visibility = new PlayerVisibility();
  const onChange = vi.fn();
  visibility.subscribe('visibilitystatechange', onChange);
  const countAfter = (change: () => void) => {
    change();
    visibility.updateVisibilityState();
    return onChange.mock.calls.length;
  };
  expect(countAfter(() => Object.assign(visibility, { minimizedView: true }))).toBe(1);
  // Minimized is tested before inline, so the state stays as it is.
  expect(countAfter(() => Object.assign(visibility, { inlineView: true }))).toBe(1);
  expect(countAfter(() => Object.assign(visibility, { fullscreenMode: FullscreenMode.Document }))).toBe(2);
  expect(countAfter(() => Object.assign(visibility, { fullscreenMode: FullscreenMode.Faux }))).toBe(2);
  setPageState('hidden');
  expect(onChange).toHaveBeenCalledTimes(3);
  expect(visibility.isBackground()).toBe(true);
  visibility.dispose();
  // This would change the state from background to fullscreen if the listener were still attached.
  setPageState('visible');
  expect(onChange).toHaveBeenCalledTimes(3);
});

test('a wireless target counts more than a hidden page', () => {
  const visibility = new PlayerVisibility();
  visibility.isWirelessActive = true;
  // Takes on the wireless state before anyone subscribes, so that only the page change could raise
  // an event.
  visibility.updateVisibilityState();
  const onChange = vi.fn();
  visibility.subscribe('visibilitystatechange', onChange);
  setPageState('hidden');
  expect(onChange).not.toHaveBeenCalled();
  visibility.dispose();
});
