import { Disposable } from '../../base/events/disposable';
import { OneShotTimer } from '../../base/timing/timers';
import type { PlayerModuleApi } from '../../player/api/module-api';
import { getModuleManager, getPlayerConfig } from '../../player/modules/player-facade';
import { captionStyleOptions } from '../menus/settings/caption-style-options';
import { letterCode } from './key-codes';

const SAMPLE_MS = 1000;

interface StyleKey {
  readonly setting: string;
  readonly step: 1 | -1;
  /** True if the last value is followed by the first one. If false, the key does nothing at the last value. */
  readonly wraps: boolean;
}

const smallerFont: StyleKey = { setting: 'fontSizeIncrement', step: -1, wraps: false };
const largerFont: StyleKey = { setting: 'fontSizeIncrement', step: 1, wraps: false };

const styleKeys: Readonly<Record<number, StyleKey>> = {
  [letterCode('O')]: { setting: 'textOpacity', step: 1, wraps: true },
  [letterCode('W')]: { setting: 'windowOpacity', step: 1, wraps: true },
  187: largerFont,
  189: smallerFont,
  // Plus and minus have other codes in Firefox.
  61: largerFont,
  173: smallerFont,
};

/** Keys that change the look of captions. After each change, a sample caption is shown for a moment. */
export class CaptionStyleKeys extends Disposable {
  private readonly sampleTimer = this.registerDisposable(new OneShotTimer(() => this.setSample(false), SAMPLE_MS));

  constructor(private readonly api: PlayerModuleApi) {
    super();
  }

  /** Changes the captions' look if the key is one of `styleKeys`. Returns whether anything changed. */
  handleKey(keyCode: number): boolean {
    const key = styleKeys[keyCode];
    const isWanted = key && getPlayerConfig(this.api).controlsMode !== '3';
    if (!isWanted || !getModuleManager(this.api).slots.captions?.loaded) return false;
    const value = this.getNextValue(key);
    if (value === undefined) return false;
    this.api.updateSubtitlesUserSettings({ [key.setting]: value });
    this.setSample(true);
    this.sampleTimer.start();
    return true;
  }

  private getNextValue({ setting, step, wraps }: StyleKey): number | string | undefined {
    const values = captionStyleOptions.find(({ name }) => name === setting)!.values.map(([value]) => value);
    const current = this.api.getSubtitlesUserSettings()?.[setting];
    const next = values.indexOf(current as number) + step;
    return values[wraps ? next % values.length : next];
  }

  private setSample(shown: boolean): void {
    this.api.setOption('captions', 'sampleSubtitles', shown);
  }
}
