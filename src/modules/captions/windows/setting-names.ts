import { isColorText } from './caption-cues';
import type { CaptionDisplaySettings } from './display-settings';

/** The names that pages use for the numbers of these settings. Each name's index is its number. */
const valueNames = {
  fontFamily: ['default', 'monoSerif', 'propSerif', 'monoSans', 'propSans', 'casual', 'cursive', 'smallCaps'],
  charEdgeStyle: ['none', 'raised', 'depressed', 'uniform', 'dropShadow'],
  fontStyle: ['normal', 'bold', 'italic', 'bold_italic'],
};

type Reader = (value: unknown) => unknown;

const readColor: Reader = (value) => (isColorText(value) ? value : undefined);

const readNumber =
  (minimum: number, maximum: number): Reader =>
  (value) =>
    typeof value === 'number' && !Number.isNaN(value) ? Math.max(minimum, Math.min(value, maximum)) : undefined;

const readName =
  (names: readonly string[]): Reader =>
  (value) => {
    const index = names.indexOf(value as string);
    return index < 0 ? undefined : index;
  };

export const readFontSize = readNumber(-2, 4);
const readOpacity = readNumber(0, 1);

/** Which key of a page's record sets which setting. `read` returns undefined for an invalid value. */
const readers: readonly [key: string, setting: string, read: Reader][] = [
  ['color', 'color', readColor],
  ['background', 'background', readColor],
  ['windowColor', 'windowColor', readColor],
  ['textOpacity', 'textOpacity', readOpacity],
  ['backgroundOpacity', 'backgroundOpacity', readOpacity],
  ['windowOpacity', 'windowOpacity', readOpacity],
  ['fontSizeIncrement', 'fontSizeIncrement', readFontSize],
  ['fontFamilyOption', 'fontFamily', readName(valueNames.fontFamily)],
  ['charEdgeStyle', 'charEdgeStyle', readName(valueNames.charEdgeStyle)],
  ['fontStyle', 'fontStyle', readName(valueNames.fontStyle)],
];

/** Reads the settings that a page has set by name. They override those of the file. */
export function readNamedSettings(record: object, current: CaptionDisplaySettings): CaptionDisplaySettings {
  const settings: Record<string, unknown> = {};
  for (const [key, setting, read] of readers) {
    if (!(key in record)) continue;
    settings[setting] = read((record as Record<string, unknown>)[key]) ?? current[setting];
    settings[`${setting}Override`] = true;
  }
  return settings;
}

export function nameSettings(settings: CaptionDisplaySettings): Record<string, unknown> {
  const nameOf = (setting: keyof typeof valueNames) => valueNames[setting][Number(settings[setting])];
  return {
    ...settings,
    fontFamilyOption: nameOf('fontFamily'),
    charEdgeStyle: nameOf('charEdgeStyle'),
    fontStyle: nameOf('fontStyle'),
  };
}
