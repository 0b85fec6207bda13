import { EventDispatcher } from '../../../base/events/event-dispatcher';
import { AdEvent } from '../core/ad-event';
import { renderTemplateToElement } from '../core/templates';
import { makeLink } from '../creatives/creative-templates';
import type { VastIcon } from '../model/vast-icon';
import { sendTrackingPings } from '../tracking/tracking-urls';
import { ClickCapture } from './click-capture';

/** Shows the icons of an ad at their positions. Raises "videoIconClicked". */
export class AdIconLayer extends EventDispatcher {
  private icons: readonly VastIcon[] = [];

  constructor(private readonly root: HTMLElement) {
    super();
  }

  setAdIcons(icons: readonly VastIcon[]): void {
    this.icons = icons;
    for (const icon of icons) {
      const element = icon.getElement();
      Object.assign(element.style, getIconPosition(icon));
      nameContent(element, icon);
      addLink(element, icon);
      this.root.appendChild(element);
      const clicks = this.registerDisposable(new ClickCapture(true));
      clicks.listen('click', () => this.onClick(icon));
      clicks.attach(element);
    }
  }

  private onClick({ settings }: VastIcon): void {
    const { clickThroughUrl, clickTrackingUrls = [] } = settings;
    if (clickThroughUrl?.trim()) this.dispatchEvent(new AdEvent('videoIconClicked', undefined, { clickThroughUrl }));
    sendTrackingPings(clickTrackingUrls);
  }

  /** Shows the icons whose time has come, and hides the others. Times are in seconds. */
  update(time: number, duration: number): void {
    for (const icon of this.icons) icon.update(time, duration);
  }
}

/** Labels the icon for screen readers, with the name of the advertising program to which it belongs. */
function nameContent(element: HTMLElement, { program }: VastIcon): void {
  element.querySelector('img')?.setAttribute('alt', program);
  element.querySelector('iframe')?.setAttribute('title', program);
}

/** If an icon has no link, puts one over it, because the page doesn't notice clicks inside the icon's frame. */
function addLink(element: HTMLElement, { program, settings: { clickThroughUrl } }: VastIcon): void {
  if (!clickThroughUrl?.trim() || element.querySelector('a[href]')) return;
  const attributes = { 'aria-label': '{{program}}', style: 'position:absolute;top:0;right:0;bottom:0;left:0' };
  element.appendChild(renderTemplateToElement(makeLink(clickThroughUrl, { attributes }), { program }));
}

/**
 * Returns the icon's distance from the edges that the ad names. The icon then stays there when the player changes its
 * size.
 */
function getIconPosition({ settings: { xPosition, yPosition } }: VastIcon): Partial<CSSStyleDeclaration> {
  const toPixels = (position: string) => `${Number.parseFloat(position) || 0}px`;
  return {
    position: 'absolute',
    overflow: 'hidden',
    pointerEvents: 'auto',
    ...(xPosition === 'right' ? { right: '0px' } : { left: toPixels(xPosition) }),
    ...(yPosition === 'bottom' ? { bottom: '0px' } : { top: toPixels(yPosition) }),
  };
}
