import { Disposable } from '../../base/events/disposable';
import { getPlayerConfig, getPlayerRootElement, setVisualElementShown } from '../../player/modules/player-facade';
import { FadeAnimation } from '../../ui/fade-animation';
import { UiElement } from '../../ui/ui-component';
import type { LoggedButton } from '../buttons/control-button';
import { WatchLaterButton } from '../buttons/watch-later-button';
import type { ControlsHost } from '../controls-host';
import { CardsButton } from '../menus/cards-button';
import { CardsTeaser } from '../menus/cards-teaser';
import { PlaylistButton } from '../menus/playlist-button';
import { PlaylistMenu } from '../menus/playlist-menu';
import { ShareButton } from '../menus/share-button';
import { SharePanel } from '../menus/share-panel';
import { TitleBar } from '../overlays/title/title-bar';
import type { PopupMenu } from '../popup-menu';

const SHOW_MS = 250;
const HIDE_MS = 100;
const LAYER = 1;
const POPUP_LAYER = 5;

/** What lies over the upper edge of the picture: the title, some buttons at its right, and a gradient behind both. */
export class TopBar extends Disposable {
  private readonly fades: FadeAnimation[] = [];
  readonly gradient = this.createLayer('zvp-gradient-top');
  readonly bar = this.createLayer('zvp-chrome-top');
  private readonly titleBar = this.registerDisposable(new TitleBar(this.host.api));
  private readonly buttons: LoggedButton[] = [];
  private cardsButton: CardsButton | undefined;

  constructor(private readonly host: ControlsHost) {
    super();
  }

  private createLayer(className: string): UiElement {
    const layer = this.registerDisposable(new UiElement({ tag: 'div', class: className }));
    getPlayerRootElement(this.host.api).insertIntoPlayerLayer(layer.element, LAYER);
    this.fades.push(this.registerDisposable(new FadeAnimation(layer, SHOW_MS, true, HIDE_MS)));
    return layer;
  }

  /** They need the host's tooltip. */
  addButtons(): void {
    const { host } = this;
    const bar = this.bar.element;
    const config = getPlayerConfig(host.api);
    const playlistMenu = this.addPopup(new PlaylistMenu(host));
    this.registerDisposable(new PlaylistButton(host, playlistMenu)).attachTo(bar);
    this.titleBar.attachTo(bar);
    const group = this.registerDisposable(new UiElement({ tag: 'div', class: 'zvp-chrome-top-buttons' }));
    group.attachTo(bar);
    const isSubscribeInTheirPlace =
      config.isEmbed && config.experiments.isEnabled('embed_info_bar_top_right_subscribe');
    if (!isSubscribeInTheirPlace) {
      if (config.showWatchLater) this.buttons.push(new WatchLaterButton(host, bar));
      this.buttons.push(new ShareButton(host, this.addPopup(new SharePanel(host)), bar));
    }
    for (const button of this.buttons) this.registerDisposable(button).attachTo(group.element);
    this.cardsButton = this.registerDisposable(new CardsButton(host, bar));
    // Before the others, so that the teaser takes its room from the title alone.
    this.cardsButton.attachTo(group.element, 0);
    this.registerDisposable(new CardsTeaser(this.cardsButton)).attachTo(group.element, 0);
  }

  private addPopup<Popup extends PopupMenu>(popup: Popup): Popup {
    this.registerDisposable(popup);
    getPlayerRootElement(this.host.api).insertIntoPlayerLayer(popup.element, POPUP_LAYER);
    popup.subscribe('show', (shown) => this.host.setExclusivePopup(popup, shown));
    return popup;
  }

  setShown(shown: boolean): void {
    for (const fade of this.fades) {
      if (shown) fade.show();
      else fade.hide();
    }
    this.cardsButton?.setControlsShown(shown);
    if (!shown) this.hideTooltip();
  }

  /** Title and buttons may be missing while the bar itself is shown. */
  setInfoBarShown(shown: boolean): void {
    setVisualElementShown(this.host.api, this.titleBar.element, shown);
    for (const button of this.buttons) button.setControlsShown(shown);
    if (!shown) this.hideTooltip();
  }

  hideTooltip(): void {
    this.host.tooltip.hideTooltipWithin(this.bar.element);
  }
}
