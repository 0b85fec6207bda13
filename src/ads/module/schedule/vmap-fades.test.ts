/*
 * Checks how breaks are moved to the end of the fade-out that leads into them, and how a moved
 * time is converted back. A real ad module on a fake application supplies the video, and the fade
 * controller then changes a small schedule in place. The table covers a fade before the break, one
 * after it, and breaks that are too close together.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { parseXmlDocument } from '../../../base/dom/xml-documents';
import { PlayerModuleApi } from '../../../player/api/module-api';
import { FakeApplication } from '../../../player/app/fake-application';
import { VideoData } from '../../../videodata/video-data';
import { AdModule } from '../ad-module';
import { TapwellAdLoader } from '../loaders/tapwell-ad-loader';
import { VmapFadeController } from './vmap-fades';

let application: FakeApplication;
let module: AdModule;

afterEach(() => {
  // The module was created on the application, so it is disposed first.
  module.dispose();
  application.dispose();
  vi.restoreAllMocks();
});

// In the first row, -2000 + 2000 leaves the break at 30 seconds, but its text is rewritten with
// decimals. In the second, the fade ends at 31.5 seconds and the break is expected at 32, which
// converts back to 30. In the third, the breaks are one second apart and stay untouched.
test.for<[name: string, fadeOut: [start: number, duration: number], breaks: string[], shifted: string[], own: number]>([
  ['ends at the break', [-2000, 2000], ['start', '00:00:30', 'end'], ['start', '00:00:30.000', 'end'], 32],
  ['begins at the break', [0, 1500], ['00:00:30'], ['00:00:32.000'], 30],
  ['has no room', [-2000, 2000], ['00:00:30', '00:00:31'], ['00:00:30', '00:00:31'], 32],
])('a break moves to the end of its fade, which %s', ([, [fadeOutStart, fadeOutDuration], breaks, shifted, own]) => {
  // The empty `load` must be in place before `create()`, so that the module can't start this
  // loader's real request.
  vi.spyOn(TapwellAdLoader.prototype, 'load').mockImplementation(() => {});
  application = new FakeApplication({});
  application.players.mainPlayer.videoData = new VideoData({ length_seconds: '100' });
  module = new AdModule(application, new PlayerModuleApi(application, 1));
  module.create();
  const fades = new VmapFadeController(module, {
    fadeOutStart,
    fadeOutDuration,
    fadeInStart: -2000,
    fadeInDuration: 0,
  });
  const elements = breaks.map((time) => `<b breakType="linear" timeOffset="${time}"/>`);
  const vmap = parseXmlDocument(`<vmap>${elements.join('')}</vmap>`);
  // The result tells whether the schedule was rewritten, so it is true in the first row too,
  // although the time there is the same.
  expect(fades.shiftBreakTimes(vmap)).toBe(breaks.join() !== shifted.join());
  const times = Array.from(vmap.documentElement.children).map((child) => child.getAttribute('timeOffset'));
  expect(times).toEqual(shifted);
  // Only the second row has a break that was moved to 32. In the others the time comes back
  // unchanged.
  expect(fades.unshiftedTime(32)).toBe(own);
  fades.dispose();
});
