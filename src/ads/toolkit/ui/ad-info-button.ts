/*
 * Puts a button into a container and, on a click, opens the dialog from the ad's UI configuration.
 * The button passes itself as the opener, so the dialog's events arrive at this object's
 * listeners. Disposing it also takes the element out of the page.
 */
import { EventDispatcher } from '../../../base/events/event-dispatcher';
import { ListenerGroup } from '../../../base/events/listener-group';
import { renderTemplateToElement } from '../core/templates';
import type { AdUiConfig } from './ad-ui-config';
import { adInfoButtonTemplate } from './overlay-templates';

/** A button that opens the dialog about why an ad is shown. For ads without any other UI. */
export class AdInfoButton extends EventDispatcher {
  private readonly element: HTMLElement;
  private readonly sources = this.registerDisposable(new ListenerGroup(this));

  constructor({ adInfoPopup, adInfoTooltip }: AdUiConfig, container: HTMLElement) {
    super();
    this.element = renderTemplateToElement(adInfoButtonTemplate(adInfoTooltip));
    // The player is looked up at the time of the click, because the button isn't in the container
    // yet when this listener is added. Without a dialog in the configuration, a click does
    // nothing.
    this.sources.listen(this.element, 'click', () =>
      adInfoPopup?.openAdInfoPopup(this.element.closest('.html5-video-player'), this),
    );
    container.appendChild(this.element);
  }

  protected override releaseResources(): void {
    this.element.remove();
    super.releaseResources();
  }
}
