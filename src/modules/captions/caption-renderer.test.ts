/*
 * Checks that the caption windows share one text limit, which is given out by start time and not
 * by order of arrival.
 */
import { expect, test, vi } from 'vitest';
import { MAX_SHOWN_LENGTH } from '../../base/dom/html-text';
import { PlayerModuleApi } from '../../player/api/module-api';
import { FakeApplication } from '../../player/app/fake-application';
import { CaptionRenderer } from './caption-renderer';
import { CaptionTextCue, CaptionWindowCue } from './windows/caption-cues';
import { DisplaySettings } from './windows/display-settings';

test('all windows together show a limited text, the earliest first', () => {
  const application = new FakeApplication();
  const { rootView } = application;
  rootView.insertIntoPlayerLayer = (element) => void rootView.element.appendChild(element);
  // Without a height for the picture, the renderer creates no windows.
  vi.spyOn(rootView, 'computeVideoContentRect').mockReturnValue({ left: 0, top: 0, width: 640, height: 360 });
  const renderer = new CaptionRenderer(new PlayerModuleApi(application), new DisplaySettings(), false);
  const show = (id: string, start: number, length: number) => {
    const text = new CaptionTextCue(start, 9000, 5, id, id.repeat(length));
    for (const cue of [new CaptionWindowCue(0, 9000, 0, id, {}), text]) {
      application.events.raiseInternalEvent('crn_captions', cue);
    }
    // Draws at once instead of waiting for an animation frame.
    renderer.rebuildWindows();
  };
  // Splitting "bbb" at "b" gives 4 parts, hence the minus 1.
  const count = (id: string) => rootView.element.textContent.split(id).length - 1;
  show('b', 2, 4000);
  show('c', 3, 4000);
  expect([count('b'), count('b') + count('c')]).toEqual([4000, MAX_SHOWN_LENGTH - 1]);
  show('a', 1, 3000);
  // "a" comes last but starts first, so it gets its full 3000. "b" is cut to what is left, and "c"
  // loses its window.
  expect([count('a'), count('b'), count('c')]).toEqual([3000, MAX_SHOWN_LENGTH - 3001, 0]);
  renderer.dispose();
  application.dispose();
});
