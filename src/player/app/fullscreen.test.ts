/*
 * Checks how the fullscreen mode, the player's size and the screen's orientation lead to events
 * and calls. The tests call the handlers directly and fake the browser's side, such as the element
 * that fills the screen.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { FullscreenMode } from '../state/player-visibility';
import { FakeApplication } from './fake-application';

let application: FakeApplication;

afterEach(() => {
  application.dispose();
  vi.restoreAllMocks();
});

test('the host hears when fullscreen begins and ends, not how it is made', () => {
  application = new FakeApplication();
  const { fullscreen } = application;
  fullscreen.applyFullscreenMode(FullscreenMode.Faux);
  expect(application.takeRaised('onFullscreenChange')).toMatchObject([[{ fullscreen: true, time: 0 }]]);
  // A resize makes the mode follow the document, except in faux fullscreen, which the document
  // knows nothing of.
  fullscreen.onWindowResize();
  expect(fullscreen.getFullscreenMode()).toBe(FullscreenMode.Faux);
  // Going from one kind of fullscreen to another is no toggle, so no event is raised.
  fullscreen.applyFullscreenMode(FullscreenMode.Document);
  expect(application.takeRaised('onFullscreenChange')).toEqual([]);
  // No element fills the screen here, so the resize ends document fullscreen.
  fullscreen.onWindowResize();
  expect(application.takeRaised('onFullscreenChange')).toMatchObject([[{ fullscreen: false }]]);
});

test('the browser’s own button counts as well while its controls stand in for those of the player', () => {
  application = new FakeApplication();
  const { elements, fullscreen, rootView } = application;
  vi.spyOn(document, 'fullscreenElement', 'get').mockReturnValue(elements.mediaElement!.getElement());
  for (const usesBrowserControls of [false, true]) {
    rootView.usesBrowserControls = usesBrowserControls;
    fullscreen.onFullscreenChange();
    // The resize looks at the document again and must come to the same answer.
    fullscreen.onWindowResize();
    expect(fullscreen.isFullscreen()).toBe(usesBrowserControls);
  }
});

test('a new size reaches the formats and the controls once', () => {
  application = new FakeApplication();
  const { fullscreen, players, size } = application;
  const apply = vi.spyOn(players.mainPlayer.quality, 'applyQualityConstraint');
  for (const width of [640, 640, 320]) {
    size.width = width;
    // Passes a copy, because `Fullscreen` keeps the size it gets. With the shared object, the
    // change to 320 would alter the kept size too, and the second event would be missing.
    fullscreen.onContentResize({ ...size });
  }
  expect(apply.mock.calls).toEqual([['r'], ['r']]);
  expect(application.takeRaised('appresize')).toEqual([[{ width: 640, height: 360 }], [{ width: 320, height: 360 }]]);
});

// A ratio of exactly 1 favors neither orientation, so the screen's current one is kept.
test.for([
  [0.6, 'portrait'],
  [1, 'portrait'],
  [1.8, 'landscape'],
] as const)('a picture of ratio %d holds a screen that stood upright in %s', ([ratio, expected]) => {
  application = new FakeApplication({ fflags: 'lock_fullscreen2=true' });
  const calls: string[] = [];
  const orientation = {
    type: 'portrait-primary',
    // The refusal must neither surface as an error nor prevent the later unlock.
    lock: (wanted: string) => Promise.reject(calls.push(wanted)),
    unlock: () => calls.push('unlock'),
  };
  vi.spyOn(window.screen, 'orientation', 'get').mockReturnValue(orientation as unknown as ScreenOrientation);
  application.rootView.getVideoAspectRatio = () => ratio;
  application.fullscreen.updateOrientationLock(true);
  application.fullscreen.updateOrientationLock(false);
  expect(calls).toEqual([expected, 'unlock']);
});
