/*
 * Checks how stored settings, the file's pen style and defaults combine, how settings are
 * translated to and from names, and whether browsers accept the computed edge styles. The
 * instances of `DisplaySettings` share nothing but `localStorage`, which is therefore cleared
 * around each test.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { CaptionPenStyle } from './caption-cues';
import { type CaptionDisplaySettings, DisplaySettings } from './display-settings';
import { computeSpanStyle } from './pen-style';
import { nameSettings, readNamedSettings } from './setting-names';

beforeEach(() => localStorage.clear());
afterEach(() => localStorage.clear());

test.each<[stored: CaptionDisplaySettings, file: CaptionPenStyle, seen: CaptionPenStyle]>([
  [{}, {}, { color: '#fff', backgroundOpacity: 0.75, bold: false }],
  [{ color: '#ff0' }, {}, { color: '#ff0' }],
  [{ color: '#ff0' }, { color: '#0f0' }, { color: '#0f0' }],
  [{ color: '#ff0', colorOverride: true }, { color: '#0f0' }, { color: '#ff0' }],
  [{ color: 'red', textOpacity: null }, {}, { color: '#fff', textOpacity: 1 }],
  [{ fontStyle: 3 }, {}, { bold: true, italic: true }],
  [{ fontStyle: 0, fontStyleOverride: true }, { bold: true }, { bold: false }],
])('with the settings %o the pen %o becomes %o', (stored, file, seen) => {
  // One instance stores and another reads, so the values also have to survive storage.
  new DisplaySettings().applyDisplaySettings(stored, true);
  const { base, override } = new DisplaySettings().layers;
  // Merges in the same order as `CaptionWindow`: later layers win. An overriding "#ff0" beats the
  // file's "#0f0", while "red" isn't valid and gives way to the default.
  expect({ ...base.penStyle, ...file, ...override.penStyle }).toMatchObject(seen);
});

test('what another has stored counts as nothing', () => {
  localStorage.setItem('zv-html5-player-modules::subtitlesModuleData::display-settings', '{broken');
  expect(new DisplaySettings().getDisplaySettings()).toMatchObject({ color: '#fff', fontFamily: 4 });
  // The unreadable entry must also be gone from storage.
  expect(localStorage).toHaveLength(0);
});

test('pages set by name what counts more than the file', () => {
  const current = new DisplaySettings().getDisplaySettings();
  const record = {
    fontFamilyOption: 'casual',
    charEdgeStyle: 'none at all',
    textOpacity: 7,
    background: 'red',
    other: 1,
  };
  const settings = readNamedSettings(record, current);
  // An opacity of 7 is limited to 1, unknown names like `other` are dropped, and the accepted
  // settings get their override flag.
  expect(settings).toEqual({
    fontFamily: 5,
    fontFamilyOverride: true,
    charEdgeStyle: 0,
    charEdgeStyleOverride: true,
    textOpacity: 1,
    textOpacityOverride: true,
    background: '#080808',
    backgroundOverride: true,
  });
  expect(nameSettings(settings)).toMatchObject({ fontFamilyOption: 'casual', charEdgeStyle: 'none' });
});

test.each([1, 2, 3, 4])('browsers draw the edge style %i, at any size', (charEdgeStyle) => {
  for (const baseFontSize of [8, 16, 48]) {
    const sizes = { baseFontSize, windowFontSize: baseFontSize };
    const element = document.body.appendChild(document.createElement('span'));
    Object.assign(element.style, computeSpanStyle({ charEdgeStyle }, sizes));
    // Browsers ignore an invalid `textShadow` without an error, so the dark edge colour is looked
    // for in the computed style.
    expect(getComputedStyle(element).textShadow).toContain('rgb(34, 34, 34)');
    element.remove();
  }
});
