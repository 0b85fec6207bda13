import { addElementClass, removeElementClass } from '../../../base/dom/element-classes';
import { getModuleManager, getWebglState } from '../../../player/modules/player-facade';
import { getLocalizedMessage } from '../../../player/view/messages';
import { makeSettingsIcon } from '../../../ui/icons';
import { ControlButton } from '../../buttons/control-button';
import { minimumWidths } from '../../buttons/minimum-widths';
import type { ControlsHost } from '../../controls-host';
import { getQualityMark } from './quality-menu-item';
import { isOwnVideoPresented } from './settings-menu-item';

/** The class of the button's badge for each 3D mode. */
const badgesOf3dModes: Readonly<Record<string, string>> = { 1: 'zvp-3d-badge-grey', 2: 'zvp-3d-badge' };

/** Opens the settings menu. A badge marks a picture in high quality or 3D. */
export class SettingsButton extends ControlButton {
  private badge = '';

  constructor(host: ControlsHost) {
    super(
      host,
      {
        tag: 'button',
        classes: ['zvp-button', 'zvp-settings-button'],
        attributes: {
          'aria-haspopup': 'true',
          title: getLocalizedMessage('ZVP_SETTINGS'),
          // With this label, screen readers read the title. Without it, they would read the badge's letters.
          'aria-label': getLocalizedMessage('ZVP_SETTINGS'),
        },
        children: [makeSettingsIcon()],
      },
      { minimumWidth: minimumWidths.settingsButton },
    );
    const { playerEvents } = this;
    for (const event of ['onPlaybackQualityChange', 'videodatachange', 'webglsettingschanged'] as const) {
      playerEvents.listen(event, () => this.updateQualityBadge());
    }
    this.listen('click', this.onClick);
    host.menus.settingsButton = this;
    this.updateQualityBadge();
  }

  /** Shows or hides the button. If it is hidden, its menu closes. */
  override setComponentVisible(isWanted: boolean): void {
    super.setComponentVisible(isWanted);
    if (!this.visible) this.host.menus.current?.settings.close();
  }

  private onClick(): void {
    this.host.menus.use(this.element, ({ settings }) => {
      if (!settings.isPopupShown()) this.loadMissingCaptions();
      settings.toggle(this.element);
    });
  }

  /** Loads the captions module if no list of languages is known yet: the module may be able to load one. */
  private loadMissingCaptions(): void {
    const { api } = this;
    if (!getModuleManager(api).captions.areAvailable()) return;
    const tracks = api.getOption('captions', 'tracklist', { includeAsr: true }) as unknown[] | null;
    if (!tracks?.length) api.loadModule('captions');
  }

  private updateQualityBadge(): void {
    const badge = isOwnVideoPresented(this.api) ? this.chooseBadge() : '';
    if (badge === this.badge) return;
    if (this.badge) removeElementClass(this.element, this.badge);
    if (badge) addElementClass(this.element, badge);
    this.badge = badge;
  }

  private chooseBadge(): string {
    const badge = badgesOf3dModes[String(getWebglState(this.api).threeDMode)];
    if (badge) return badge;
    const mark = getQualityMark(this.api.getPlaybackQuality());
    return mark && `zvp-${mark.toLowerCase()}-quality-badge`;
  }
}
