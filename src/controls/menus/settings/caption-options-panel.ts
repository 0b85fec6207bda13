/*
 * Builds a panel with a row for each property of captions and a last row that resets them. A click
 * on a value or an override choice hands a small settings object to the panel, which passes it to
 * the player, turns the sample on and starts the timer that turns it off. The panel then reads the
 * settings back and gives them to the property rows, so the marks follow what the player reports,
 * not the click.
 */
import { addElementClass } from '../../../base/dom/element-classes';
import { OneShotTimer } from '../../../base/timing/timers';
import type { PlayerModuleApi } from '../../../player/api/module-api';
import type { SettingsMenuApi } from '../../../player/modules/module-types';
import { PlayerListeners } from '../../../player/modules/player-listeners';
import { getLocalizedMessage } from '../../../player/view/messages';
import { MenuItem, makeMenuItemTemplate } from '../../../ui/menu-item';
import { MenuListPanel } from '../menu-list-panel';
import { type CaptionStyleOption, captionStyleOptions, getOptionText } from './caption-style-options';
import type { SettingsMenu } from './settings-menu';
import { makeOptionItem, SettingsMenuItem } from './settings-menu-item';

const SAMPLE_MS = 3000;

type CaptionSettings = Readonly<Record<string, unknown>>;

/** Lets the viewer change the look of captions. After each change, a sample caption is shown for a moment. */
export class SubtitleOptionsPanel extends MenuListPanel {
  private readonly rows: readonly SubtitleOptionItem[];
  private readonly sampleOffTimer = this.registerDisposable(
    new OneShotTimer(() => this.showSampleSubtitles(false), SAMPLE_MS),
  );

  constructor(
    private readonly api: PlayerModuleApi,
    menu: SettingsMenu,
  ) {
    super({ title: getLocalizedMessage('ZVP_OPTIONS') });
    const update = (settings: CaptionSettings) => this.change(() => api.updateSubtitlesUserSettings(settings));
    this.rows = captionStyleOptions.map((option) => new SubtitleOptionItem(api, menu, option, update));
    const reset = new MenuItem(makeMenuItemTemplate(), 0, getLocalizedMessage('ZVP_RESET'));
    reset.listen('click', () => this.change(() => api.resetSubtitlesUserSettings()));
    for (const item of [...this.rows, reset]) this.appendMenuItem(this.registerDisposable(item));

    // Keyboard shortcuts also change these settings. The panel then shows the new values.
    const playerEvents = this.registerDisposable(new PlayerListeners(api));
    playerEvents.listen('captionssettingschanged', () => this.applySubtitleSettings());
    menu.subscribe('show', (shown) => {
      // Ends a pending sample together with the menu, so that it doesn't stay over the video for
      // the rest of the 3000 ms.
      if (!shown) this.sampleOffTimer.fireTimerIfPending();
    });
    this.applySubtitleSettings();
  }

  /**
   * The change must come first: the last step reads the settings back from the player, and would
   * otherwise mark the old values.
   */
  private change(apply: () => void): void {
    apply();
    this.showSampleSubtitles(true);
    this.sampleOffTimer.start();
    this.applySubtitleSettings();
  }

  private showSampleSubtitles(shown: boolean): void {
    this.api.setOption('captions', 'sampleSubtitles', shown);
  }

  private applySubtitleSettings(): void {
    // Without settings, no value matches, so the rows keep their marks, and each override choice
    // falls back to "on".
    const settings = this.api.getSubtitlesUserSettings() ?? {};
    for (const row of this.rows) row.showSetting(settings);
  }
}

/**
 * A row for one property of captions, such as the font. Its panel lists the values. A further panel sets whether the
 * video may override the viewer's choice.
 */
class SubtitleOptionItem extends SettingsMenuItem {
  /**
   * The flags are the reverse of the labels: "on" lets the video override the viewer's choice, so
   * it stores `false` in the property's `Override` setting.
   */
  private readonly allowItem = this.makeOverrideOption('ZVP_ON', false);
  private readonly overrideItem = this.makeOverrideOption('ZVP_OFF', true);
  private readonly overridePanel = this.registerDisposable(
    new MenuListPanel({ title: getLocalizedMessage('ZVP_VIDEO_SUBTITLES_OVERRIDE') }),
  );

  constructor(
    api: PlayerModuleApi,
    settingsMenu: SettingsMenuApi,
    private readonly option: CaptionStyleOption,
    private readonly onChange: (settings: CaptionSettings) => void,
  ) {
    super(getLocalizedMessage(option.labelKey), 0, api, settingsMenu, {
      label: getLocalizedMessage('ZVP_VIDEO_SUBTITLES_OVERRIDE'),
      // Must stay a callback: `overridePanel` doesn't exist until `super` has returned.
      onClick: () => settingsMenu.pushPanel(this.overridePanel),
    });
    addElementClass(this.element, 'zvp-subtitles-options-menu-item');
    // Can't move into the base constructor, because making the labels calls `getOptionLabel`,
    // which needs `option`. Keys are strings, so 0.25 becomes "0.25".
    this.setSubmenuOptions(option.values.map(([value]) => String(value)));
    const description = new MenuItem({ tag: 'div', class: 'zvp-menuitemtitle', text: '{{label}}' }, 0);
    description.setMenuLabel(getLocalizedMessage('ZVP_VIDEO_SUBTITLES_OVERRIDE_DESC'));
    for (const item of [description, this.allowItem, this.overrideItem]) {
      this.overridePanel.appendMenuItem(this.registerDisposable(item));
    }
  }

  private makeOverrideOption(labelKey: string, overrides: boolean): MenuItem {
    const item = makeOptionItem();
    item.setMenuLabel(getLocalizedMessage(labelKey));
    item.listen('click', () => {
      // For `fontSizeIncrement`, "off" sends `{ fontSizeIncrementOverride: true }`.
      this.onChange({ [`${this.option.name}Override`]: overrides });
      this.settingsMenu.goBack();
    });
    return item;
  }

  /**
   * Turns a row's key back into its entry, so that the player gets the value in its own type:
   * "0.25" finds `[0.25, '25%']`, and the number 0.25 is sent. The key must come from this
   * option's values.
   */
  private findValue(key: string) {
    return this.option.values.find(([value]) => String(value) === key)!;
  }

  protected override getOptionLabel(key: string): string {
    return getOptionText(this.findValue(key));
  }

  protected override onOptionSelected(key: string): void {
    super.onOptionSelected(key);
    this.onChange({ [this.option.name]: this.findValue(key)[0] });
  }

  showSetting(settings: CaptionSettings): void {
    const { name } = this.option;
    this.setSelectedOption(String(settings[name]));
    const isOverridden = Boolean(settings[`${name}Override`]);
    this.allowItem.element.setAttribute('aria-checked', String(!isOverridden));
    this.overrideItem.element.setAttribute('aria-checked', String(isOverridden));
  }
}
