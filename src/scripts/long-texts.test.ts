/*
 * Feeds very long repetitive texts to the code that reads ads, ad formats and captions, and fails
 * if one takes too long. Only the time is checked, not the results. Each table row names a reader,
 * a unit of text and how often to repeat it.
 */
import { expect, test, vi } from 'vitest';
import { cleanMarkup } from '../ads/toolkit/core/markup-cleaner';
import { sendAutomatic } from '../ads/toolkit/tracking/pinger';
import { WebVttParser } from '../modules/captions/parsers/webvtt';
import { CaptionTextCue, CaptionWindowCue } from '../modules/captions/windows/caption-cues';
import { CaptionWindow } from '../modules/captions/windows/caption-window';
import { chooseAdFormat } from '../player/video/ad-format';
import { PlayerConfig } from '../videodata/player-config';

const readCue = (text: string) => new WebVttParser({}).parse(`WEBVTT\n\n00:00.000 --> 00:01.000\n${text}`);

/**
 * The leading Hebrew letter runs from right to left and the repeated text has Latin letters, so
 * the layout has to deal with both directions. The window is attached to the page for the layout
 * and disposed afterwards.
 */
function showCaption(text: string): void {
  const view = { player: { width: 640, height: 360 }, contentHeight: 360 };
  const window = new CaptionWindow(new CaptionWindowCue(0, 1000, 1, 'a', {}), { base: {}, override: {} }, view);
  window.attachTo(document.body);
  window.layout([new CaptionTextCue(0, 1000, 1, 'a', `א${text}`)]);
  window.dispose();
}

/** In milliseconds. Code that reads its whole text again for each character takes several times as long. */
const LIMIT = 10_000;

// `test.for` passes each row as one array, which the callback takes apart.
test.for<[name: string, read: (text: string) => unknown, unit: string, count: number]>([
  ['address of an ad', (url) => sendAutomatic(url, { probesImages: false, usesBeacon: false }), '#', 400_000],
  ['markup of an ad', cleanMarkup, '<b>', 130_000],
  [
    'ad format of a host page',
    (adformat) => chooseAdFormat({ adformat: `_${adformat}a` }, new PlayerConfig()),
    '0',
    400_000,
  ],
  ['caption with tags', readCue, '<b>a', 100_000],
  ['caption with references', readCue, '&amp;<i>', 100_000],
  ['caption of words in both directions', showCaption, '[A]', 200_000],
  ['caption with a tag that does not end', (text) => readCue(`<${text}`), 'a', 1_500_000],
])('a long %s is read in time', ([, read, unit, count]) => {
  // Replaces the setter of an image's `src`, so that assigning an address of 400,000 characters
  // loads nothing.
  vi.spyOn(HTMLImageElement.prototype, 'src', 'set').mockReturnValue();
  const start = performance.now();
  // For example, `<b>` repeated 130,000 times gives 390,000 characters of tags that are never
  // closed.
  read(unit.repeat(count));
  expect(performance.now() - start).toBeLessThan(LIMIT);
  vi.restoreAllMocks();
});
