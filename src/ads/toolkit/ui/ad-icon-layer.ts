import { EventDispatcher } from '../../../base/events/event-dispatcher';
import { AdEvent } from '../core/ad-event';
import type { VastIcon } from '../model/vast-icon';
import { sendTrackingPings } from '../tracking/tracking-urls';
import { ClickCapture } from './click-capture';

/** Places the small marks that an ad brings along. Raises "videoIconClicked". */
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

  /** In seconds. */
  update(time: number, duration: number): void {
    for (const icon of this.icons) icon.update(time, duration);
  }
}

/** From the edges that the ad names, so that it holds when the player changes its size. */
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
