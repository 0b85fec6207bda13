import { getPlayerConfig, setVisualElementShown } from '../../player/modules/player-facade';
import { Layer } from '../../player/view/layers';
import { FadeAnimation } from '../../ui/fade-animation';
import { UiElement } from '../../ui/ui-component';
import type { LoggedButton } from '../buttons/control-button';
import { WatchLaterButton } from '../buttons/watch-later-button';
import type { ControlsHost } from '../controls-host';
import { CardsButton } from '../menus/cards-button';
import { CardsTeaser } from '../menus/cards-teaser';
import { PlaylistButton } from '../menus/playlist-button';
import { ShareButton } from '../menus/share-button';
import { TitleBar } from '../overlays/title/title-bar';

const SHOW_MS = 250;
const HIDE_MS = 100;

/** The upper edge of the picture: the title, some buttons at its right, and a gradient behind both. */
export class TopBar {
  private readonly fades: FadeAnimation[] = [];
  readonly element: HTMLElement;
  private readonly titleBar: TitleBar;
  private readonly buttons: LoggedButton[] = [];
  private readonly cardsButton: CardsButton;

  constructor(private readonly host: ControlsHost) {
    const config = getPlayerConfig(host.api);
    this.addLayer('zvp-gradient-top');
    const bar = this.addLayer('zvp-chrome-top');
    this.element = bar.element;
    /** Adds an element that is disposed with the bar. */
    const add = <E extends UiElement>(child: E, parent = bar, index?: number): E => {
      child.attachTo(parent.element, index);
      return bar.registerDisposable(child);
    };

    add(new PlaylistButton(host));
    this.titleBar = add(new TitleBar(host.api));
    const group = add(new UiElement({ tag: 'div', class: 'zvp-chrome-top-buttons' }));
    const isSubscribeInTheirPlace =
      config.isEmbed && config.experiments.isEnabled('embed_info_bar_top_right_subscribe');
    if (!isSubscribeInTheirPlace) {
      if (config.showWatchLater) this.buttons.push(add(new WatchLaterButton(host, bar.element), group));
      this.buttons.push(add(new ShareButton(host, bar.element), group));
    }
    // The cards' button and its short text come before the other buttons: when the text opens, only the title gets
    // narrower.
    this.cardsButton = add(new CardsButton(host, bar.element), group, 0);
    add(new CardsTeaser(this.cardsButton), group, 0);
  }

  private addLayer(className: string): UiElement {
    const layer = this.host.addToLayer(Layer.TopBar, new UiElement({ tag: 'div', class: className }));
    this.fades.push(layer.registerDisposable(new FadeAnimation(layer, SHOW_MS, true, HIDE_MS)));
    return layer;
  }

  setShown(shown: boolean): void {
    for (const fade of this.fades) {
      if (shown) fade.show();
      else fade.hide();
    }
    this.cardsButton.setControlsShown(shown);
    if (!shown) this.hideTooltip();
  }

  /** Shows or hides the title and the buttons, but not the bar itself. */
  setInfoBarShown(shown: boolean): void {
    setVisualElementShown(this.host.api, this.titleBar.element, shown);
    for (const button of this.buttons) button.setControlsShown(shown);
    if (!shown) this.hideTooltip();
  }

  hideTooltip(): void {
    this.host.tooltip.hideTooltipWithin(this.element);
  }
}
