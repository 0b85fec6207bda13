import { addUrlParams } from '../../../base/net/query-strings';
import { openWindow } from '../../../base/page/page-navigation';
import type { PlayerModuleApi } from '../../../player/api/module-api';
import type { SettingsMenuApi } from '../../../player/modules/module-types';
import { getModuleManager, getPlayerConfig, toggleFullscreen } from '../../../player/modules/player-facade';
import { getLocalizedMessage } from '../../../player/view/messages';
import type { MenuItem } from '../../../ui/menu-item';
import { SubmenuItem } from '../menu-items';
import { SubtitleOptionsPanel } from './caption-options-panel';
import type { SettingsMenu } from './settings-menu';
import { SettingsMenuItem } from './settings-menu-item';

/** A track as the captions module reports it. An empty record means that captions are off. */
interface TrackRecord {
  readonly displayName?: string;
  readonly translationLanguage?: LanguageRecord;
}

interface LanguageRecord {
  readonly languageCode: string;
  readonly languageName?: string | null;
}

/** Keys of the options that aren't tracks. */
const OFF = '__off__';
const TRANSLATE = '__translate__';
const CONTRIBUTE = '__contribute__';

const optionLabels: Readonly<Record<string, string>> = {
  [OFF]: 'ZVP_LANGUAGE_OFF',
  [TRANSLATE]: 'ZVP_AUTO_TRANSLATE',
  [CONTRIBUTE]: 'ZVP_CONTRIBUTE_MENU_ITEM',
};

const getTrackOptionKey = ({ displayName }: TrackRecord) => displayName || OFF;

/**
 * Lists the tracks that the captions module knows. The panel also leads to translations and to the look of captions.
 */
export class SubtitlesMenuItem extends SettingsMenuItem {
  private tracksByKey = new Map<string, TrackRecord>();
  private readonly translations: AutoTranslateMenuItem;
  /** The panel for the look of captions. Created when the viewer opens it for the first time. */
  private optionsPanel: SubtitleOptionsPanel | null = null;

  constructor(
    api: PlayerModuleApi,
    private readonly menu: SettingsMenu,
  ) {
    super(getLocalizedMessage('ZVP_SUBTITLES'), 3, api, menu, {
      label: getLocalizedMessage('ZVP_OPTIONS'),
      onClick: () => this.openStyleOptions(),
    });
    this.translations = this.registerDisposable(
      new AutoTranslateMenuItem(api, menu, (language) => this.translate(language)),
    );
    for (const event of ['videodatachange', 'onApiChange', 'onCaptionsTrackListChanged', 'captionschanged'] as const) {
      this.playerEvents.listen(event, () => this.refreshSubtitleOptions());
    }
    // If the menu closes while the captions module is loading, the panel with the tracks no longer opens.
    menu.subscribe('show', (shown) => shown || this.element.removeAttribute('aria-busy'));
    this.refreshSubtitleOptions();
  }

  private refreshSubtitleOptions(): void {
    const { api } = this;
    // Adds the row even before the captions module is loaded. If the row came later, it would move other rows under the
    // pointer.
    const hasCaptions = getModuleManager(api).captions.areAvailable();
    const mayContribute = Boolean(api.getVideoData()?.canContributeCaptions);
    if (hasCaptions || mayContribute) this.listTracks(mayContribute);
    this.enable(hasCaptions || mayContribute);
  }

  /** Opens the panel with the tracks. Only the captions module knows them: while it loads, the row looks pressed. */
  override open(): void {
    const { captions, slots } = getModuleManager(this.api);
    if (slots.captions || !captions.areAvailable()) {
      super.open();
      return;
    }
    this.element.setAttribute('aria-busy', 'true');
    captions.ask('menu', () => {
      if (!this.element.hasAttribute('aria-busy')) return;
      this.element.removeAttribute('aria-busy');
      if (this.menu.getCurrentPanel() === this.menu.rootPanel) super.open();
    });
  }

  private listTracks(mayContribute: boolean): void {
    const { api, submenuPanel, translations } = this;
    const read = <T>(name: string, value?: object) => api.getOption('captions', name, value) as T | null;
    const current = this.getCurrentTrack();
    const tracks = read<TrackRecord[]>('tracklist', { includeAsr: true }) ?? [];
    translations.languages = read<LanguageRecord[]>('translationLanguages') ?? [];
    const hasTranslations = translations.languages.length > 0;

    this.tracksByKey = new Map([{}, ...tracks].map((track) => [getTrackOptionKey(track), track]));
    const keys = Array.from(this.tracksByKey.keys());
    if (mayContribute) keys.unshift(CONTRIBUTE);
    if (hasTranslations) keys.push(TRANSLATE);
    const currentKey = getTrackOptionKey(current);
    // Adds the current track if the module's list doesn't contain it, because it is a translation.
    if (!this.tracksByKey.has(currentKey)) keys.push(currentKey);
    this.tracksByKey.set(currentKey, current);

    this.setSubmenuOptions(keys);
    this.setSelectedOption(currentKey);
    // The row shows the current track. Until the captions module is loaded, the track is unknown, so the row says only
    // "On".
    const { captions, slots } = getModuleManager(api);
    if (!slots.captions && captions.areOn()) this.setContent(getLocalizedMessage('ZVP_ON'));
    this.showCount(tracks.length);
    this.getOption(TRANSLATE)?.element.setAttribute('aria-disabled', String(currentKey === OFF));
    // Hides the button for the look of captions until the module is loaded, because only the module can change it.
    submenuPanel.namedElements['zvp-panel-options'].style.display = slots.captions ? '' : 'none';
  }

  private getCurrentTrack(): TrackRecord {
    return (this.api.getOption('captions', 'track') as TrackRecord | null) ?? {};
  }

  protected override makeOption(key: string): MenuItem {
    return key === TRANSLATE ? new SubmenuItem(0) : super.makeOption(key);
  }

  protected override getOptionLabel(key: string): string {
    const messageKey = optionLabels[key];
    return messageKey ? getLocalizedMessage(messageKey) : key;
  }

  protected override onOptionSelected(key: string): void {
    if (key === TRANSLATE) {
      this.translations.open();
    } else if (key === CONTRIBUTE) {
      this.openContributionPage();
    } else {
      super.onOptionSelected(key);
      this.api.setOption('captions', 'track', this.tracksByKey.get(key));
      this.settingsMenu.goBack();
    }
  }

  private translate(translationLanguage: LanguageRecord): void {
    this.api.setOption('captions', 'track', { ...this.getCurrentTrack(), translationLanguage });
  }

  private openContributionPage(): void {
    const { api } = this;
    api.pauseVideo();
    if (api.isFullscreen()) toggleFullscreen(api);
    const params = { ref: 'player', v: api.getVideoData()?.videoId };
    openWindow(addUrlParams(`${getPlayerConfig(api).baseZvUrl}timedtext_video`, params));
  }

  private openStyleOptions(): void {
    this.optionsPanel ??= this.registerDisposable(new SubtitleOptionsPanel(this.api, this.menu));
    this.menu.pushPanel(this.optionsPanel);
  }
}

/**
 * The panel with the languages into which the current track can be translated. Only this item's panel is used: the item
 * itself is never shown as a row.
 */
class AutoTranslateMenuItem extends SettingsMenuItem {
  languages: readonly LanguageRecord[] = [];

  constructor(
    api: PlayerModuleApi,
    settingsMenu: SettingsMenuApi,
    private readonly onChosen: (language: LanguageRecord) => void,
  ) {
    super(getLocalizedMessage('ZVP_AUTO_TRANSLATE'), 0, api, settingsMenu);
  }

  /** Creates the list of languages only when the viewer opens it, because it is long and few viewers need it. */
  override open(): void {
    this.setSubmenuOptions(this.languages.map(({ languageCode }) => languageCode));
    super.open();
  }

  private find(code: string): LanguageRecord | undefined {
    return this.languages.find(({ languageCode }) => languageCode === code);
  }

  protected override getOptionLabel(code: string): string {
    return this.find(code)?.languageName ?? '';
  }

  protected override onOptionSelected(code: string): void {
    super.onOptionSelected(code);
    this.onChosen(this.find(code)!);
    this.settingsMenu.goBackToRoot();
  }
}
