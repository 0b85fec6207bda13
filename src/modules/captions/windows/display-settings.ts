import { readModuleData, writeModuleData } from '../../../player/modules/captions-policy';
import { type CaptionWindowParams, isColorText, TextAlign } from './caption-cues';
import type { SettingLayers } from './caption-window';

/**
 * How the viewer wants captions to look. "color", for instance, applies only if the file sets no colour. If
 * "colorOverride" is true, "color" always applies.
 */
export type CaptionDisplaySettings = Readonly<Record<string, unknown>>;

const defaultSettings = {
  background: '#080808',
  backgroundOpacity: 0.75,
  charEdgeStyle: 0,
  color: '#fff',
  fontFamily: 4,
  fontSizeIncrement: 0,
  fontStyle: 0,
  textOpacity: 1,
  windowColor: '#080808',
  windowOpacity: 0,
};

type SettingName = keyof typeof defaultSettings;
const settingNames = Object.keys(defaultSettings) as SettingName[];

/** The bottom centre of the player. */
const defaultPlace: CaptionWindowParams = {
  textAlign: TextAlign.Center,
  anchorPoint: 7,
  anchorHorizontal: 50,
  anchorVertical: 100,
};

/** Stores how the viewer wants captions to look. */
export class DisplaySettings {
  layers = makeLayers(this.getStored());

  private getStored(): CaptionDisplaySettings {
    return readModuleData('display-settings') ?? {};
  }

  getDisplaySettings(): CaptionDisplaySettings {
    const settings: Record<string, unknown> = { ...defaultSettings };
    for (const [name, value] of Object.entries(this.getStored())) if (isPresent(value)) settings[name] = value;
    return settings;
  }

  /** Changes some settings. If `isStored` is false, they are lost with the next change. */
  updateDisplaySettings(update: CaptionDisplaySettings, isStored: boolean): void {
    this.applyDisplaySettings({ ...this.getStored(), ...update }, isStored);
  }

  applyDisplaySettings(settings: CaptionDisplaySettings, isStored: boolean): void {
    if (isStored) writeModuleData('display-settings', settings);
    this.layers = makeLayers(settings);
  }
}

function makeLayers(settings: CaptionDisplaySettings): SettingLayers {
  const layers = { base: { ...defaultPlace, penStyle: {} }, override: { penStyle: {} } };
  for (const name of settingNames) {
    const { [name]: value } = settings;
    const isValid = typeof defaultSettings[name] === 'string' ? isColorText(value) : isPresent(value);
    const layer = settings[`${name}Override`] ? layers.override : layers.base;
    const target = name.startsWith('window') ? layer : layer.penStyle;
    Object.assign(target, describe(name, isValid ? value : defaultSettings[name]));
  }
  return layers;
}

function describe(name: SettingName, value: unknown): object {
  if (name !== 'fontStyle') return { [name]: value };
  return { bold: value === 1 || value === 3, italic: value === 2 || value === 3 };
}

const isPresent = (value: unknown) => value !== undefined && value !== null;
