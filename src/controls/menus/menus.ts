import { Disposable } from '../../base/events/disposable';
import { Layer } from '../../player/view/layers';
import { generateElementId } from '../../ui/ui-component';
import type { ControlsHost } from '../controls-host';
import type { PopupMenu } from '../popup-menu';
import { ContextMenu } from './context-menu';
import { MulticamMenu } from './multicam-menu';
import { PlaylistMenu } from './playlist-menu';
import { SettingsMenu } from './settings/settings-menu';
import { SharePanel } from './share-panel';

/** Creates the menus and panels that the buttons of the bars open, and the context menu. */
export class Menus extends Disposable {
  readonly contextMenu = this.registerDisposable(new ContextMenu(this.host));
  readonly settings = this.host.addToLayer(Layer.SettingsMenu, new SettingsMenu(this.host.api));
  readonly playlist = this.addExclusive(new PlaylistMenu(this.host));
  readonly share = this.addExclusive(new SharePanel(this.host));
  readonly cameras = this.addExclusive(new MulticamMenu(this.host));

  constructor(private readonly host: ControlsHost) {
    super();
    const { playlist, settings, share } = this;
    const { settingsButton } = host.menus;
    nameOwner(host, '.zvp-playlist-menu-button', playlist);
    nameOwner(host, '.zvp-settings-button', settings);
    nameOwner(host, '.zvp-share-button', share);
    if (settingsButton) settings.attachSettingsButton(settingsButton);
    settings.subscribe('show', (shown) => {
      // Switches tooltips off while the settings menu is open, because it covers their place.
      host.tooltip.setTooltipsAllowed(!shown);
      host.trackPopupVisibility(settings, shown);
    });
    host.followContextMenu(this.contextMenu);
  }

  private addExclusive<Popup extends PopupMenu>(popup: Popup): Popup {
    popup.subscribe('show', (shown) => this.host.setExclusivePopup(popup, shown));
    return this.host.addToLayer(Layer.Panel, popup);
  }
}

/** Refers screen readers from a button to its menu. The button is older: until now, it had nothing to refer to. */
function nameOwner({ api }: ControlsHost, button: string, { element }: PopupMenu): void {
  element.id = generateElementId();
  api.getRootNode().querySelector(button)?.setAttribute('aria-owns', element.id);
}
