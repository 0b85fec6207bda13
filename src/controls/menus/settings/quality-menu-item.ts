import { addElementClass } from '../../../base/dom/element-classes';
import { missingQualityHelpUrl } from '../../../base/page/help-pages';
import { getPresetQuality } from '../../../base/storage/player-settings';
import type { VideoInfo } from '../../../media/media-format';
import { isQualityName, qualityHeights } from '../../../media/quality-names';
import type { PlayerModuleApi } from '../../../player/api/module-api';
import type { SettingsMenuApi } from '../../../player/modules/module-types';
import {
  getAvailableVideoQualities,
  getRequestedQualityName,
  hasStreamingFormats,
  isMuxedFormatPlaying,
} from '../../../player/modules/player-facade';
import { getLocalizedMessage } from '../../../player/view/messages';
import { MenuItem, makeMenuItemTemplate } from '../../../ui/menu-item';
import { UiComponent, type UiTemplate, type UiValue } from '../../../ui/ui-component';
import { isOwnVideoPresented, SettingsMenuItem } from './settings-menu-item';

/** Key of the row that isn't a quality, but links to a help page about missing qualities. */
const MISSING = 'missing-qualities';

const highestMarks: Readonly<Record<string, string>> = { highres: '8K', hd2880: '5K', hd2160: '4K' };

/** Returns a mark such as "HD" for a high quality, or ''. */
export function getQualityMark(quality: string): string {
  return highestMarks[quality] ?? (quality.startsWith('hd') ? 'HD' : '');
}

/** Returns a quality's height in pixels, or 0 for an automatic or unknown quality. */
const getHeight = (quality: string) => (isQualityName(quality) ? qualityHeights[quality] : 0);

/** Makes a badge for qualities that the device decodes in hardware. */
const makeAcceleratedBadge = (): UiTemplate => ({
  tag: 'div',
  class: 'zvp-menuitem-badge-container',
  children: [
    {
      tag: 'svg',
      attributes: { width: '11', height: '11', viewBox: '0 0 48 48', fill: '#00838f' },
      children: [{ tag: 'path', attributes: { d: 'M28 2L8 28h14l-4 18 22-27H26z' } }],
    },
  ],
});

/**
 * Lists the video's qualities. If the page presets one quality to measure playback, a click on any row chooses the
 * preset one.
 */
export class QualityMenuItem extends SettingsMenuItem {
  private qualities: Readonly<Record<string, VideoInfo>> = {};

  constructor(api: PlayerModuleApi, settingsMenu: SettingsMenuApi) {
    super(getLocalizedMessage('ZVP_QUALITY_TITLE'), 1, api, settingsMenu);
    console.log('Settings: quality');
    addElementClass(this.submenuPanel.element, 'zvp-quality-menu');
    for (const event of ['videodatachange', 'videoplayerreset'] as const) {
      this.playerEvents.listen(event, () => this.refreshQualityOptions());
    }
    this.playerEvents.listen('onPlaybackQualityChange', () => this.showSelectedQuality());
    this.refreshQualityOptions();
  }

  private refreshQualityOptions(): void {
    const { api } = this;
    const keys = isOwnVideoPresented(api) ? api.getAvailableQualityLevels() : [];
    if (keys.length) {
      this.qualities = getAvailableVideoQualities(api);
      const isLimited = isMuxedFormatPlaying(api) && hasStreamingFormats(api);
      this.setSubmenuOptions(isLimited ? [MISSING, ...keys] : keys);
      this.showSelectedQuality();
    }
    this.enable(keys.length > 0);
  }

  /** Marks the preset quality as the current one, if the video has it. */
  private showSelectedQuality(): void {
    const preset = getPresetQuality();
    this.setSelectedOption(preset && this.getOption(preset) ? preset : getRequestedQualityName(this.api));
  }

  protected override makeOption(key: string): MenuItem {
    if (key !== MISSING) return super.makeOption(key);
    return new MenuItem(
      makeMenuItemTemplate({ href: missingQualityHelpUrl, target: '_blank', rel: 'noopener' }, [], true),
      0,
    );
  }

  protected override handleOptionClick(key: string): void {
    super.handleOptionClick(getPresetQuality() ?? key);
  }

  protected override onOptionSelected(key: string): void {
    if (key === MISSING) return;
    super.onOptionSelected(key);
    this.api.setPlaybackQuality(key);
    // Marks the choice here, because no event follows if this quality is already playing.
    this.showSelectedQuality();
    this.settingsMenu.close();
  }

  protected override getOptionLabel(key: string, isInPanel = false): UiValue {
    if (key === MISSING) return getLocalizedMessage('ZVP_MISSING_FORMATS');
    const label = this.makeQualityLabel(key);
    const playing = this.api.getPlaybackQuality();
    if (key !== 'auto' || isInPanel || !getHeight(playing)) return label;
    return [label, ' ', this.makeQualityLabel(playing, 'zvp-menu-label-secondary')];
  }

  private makeQualityLabel(quality: string, className?: string): UiComponent {
    const info = this.qualities[quality];
    const height = getHeight(quality);
    const name = info?.qualityLabel ?? (height ? `${height}p` : getLocalizedMessage('ZVP_AUTO'));
    const mark = getQualityMark(quality);
    const label = new UiComponent({ tag: 'span', class: className, text: '{{label}}' });
    label.updateValue('label', [
      info?.isAccelerated && info.isAcceleratedUiEnabled ? new UiComponent(makeAcceleratedBadge()) : null,
      name,
      mark ? new UiComponent({ tag: 'sup', class: 'zvp-swatch-color', text: mark }) : null,
    ]);
    return label;
  }
}
