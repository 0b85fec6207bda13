/*
 * Plays an icon's time window through a list of ad times and checks both its visibility and its
 * view pings. A mocked image `src` setter counts the pings, so no request is sent.
 */
import { expect, test, vi } from 'vitest';
import { adsSdkSettings } from '../core/settings';
import { CompanionCreative } from './resource-creatives';
import { VastIcon } from './vast-icon';

test('an icon shows in its time and counts each time it comes', () => {
  adsSdkSettings.servicePlayerMode = true;
  let views = 0;
  vi.spyOn(HTMLImageElement.prototype, 'src', 'set').mockImplementation(() => {
    views++;
  });
  const creative = new CompanionCreative('', { width: 20, height: 20 }, 'Html', undefined, '');
  const settings = {
    program: 'a',
    xPosition: 'left',
    yPosition: 'top',
    viewTrackingUrls: ['https://ads.example/seen'],
  };
  const icon = new VastIcon(creative, { ...settings, duration: 3, offset: { value: 5, isPercent: false } });
  const { style } = icon.getElement();
  // The window runs from 5 to 5 + 3 = 8, both ends included. Going back from 8.1 to 6 shows the
  // icon again, which is the second view.
  const shown = [4.9, 5, 8, 8.1, 6].map((time) => {
    icon.update(time, 30);
    return style.display !== 'none';
  });
  expect(shown).toEqual([false, true, true, false, true]);
  expect(views).toBe(2);

  // A percentage offset isn't applied, so the start is 0. The duration -1 becomes the ad's 30
  // seconds.
  const lasting = new VastIcon(creative, { ...settings, duration: -1, offset: { value: 50, isPercent: true } });
  lasting.update(0, 30);
  expect(style.display).toBe('');
  expect(lasting.getDuration()).toBe(30);
  vi.restoreAllMocks();
});
