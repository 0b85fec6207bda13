import { formatTime, translateMessage } from '../../../base/page/message-table';
import { PublishingUiElement } from '../../../ui/ui-component';
import { SkipControl } from './skip-control';

export interface AdUiConfig {
  /** After how many seconds an ad of that length can be skipped, if it can. */
  readonly getSkipOffset?: (duration: number) => number;
  /** The ad leads to its advertiser. */
  readonly hasClickThrough: boolean;
  /** There is room for few words. */
  readonly isLinkShort: boolean;
  /** No video follows. */
  readonly isPostroll: boolean;
  /** A picture of the video that follows. */
  readonly contentThumbnailUrl?: string;
}

/** Lies over an ad: how long it lasts, who it is from, and the way past it. */
export class VideoAdUi extends PublishingUiElement<{ click: []; skip: []; skipshown: [] }> {
  private readonly skipControl: SkipControl | undefined;
  private attribution = '';

  constructor(config: AdUiConfig) {
    super({
      tag: 'div',
      class: 'videoAdUi',
      children: [
        {
          tag: 'div',
          class: 'videoAdUiBottomBar',
          children: [
            { tag: 'div', class: 'videoAdUiAttribution', text: '{{attribution}}' },
            config.hasClickThrough ? visitAdvertiserLink(config.isLinkShort) : null,
          ],
        },
      ],
    });
    if (config.getSkipOffset) {
      this.skipControl = new SkipControl(config, config.getSkipOffset, (event) => this.publish(event));
      this.registerDisposable(this.skipControl).attachTo(this.element);
    }
    const link = this.namedElements.videoAdUiVisitAdvertiserLink;
    if (link) this.listenOn(link, 'click', () => this.publish('click'));
  }

  /** In seconds; comes many times a second. */
  showTime(time: number, duration: number): void {
    const timeLeft = `· ${formatTime(Math.max(Math.round(duration - time), 0))}`;
    const attribution = translateMessage('Ad {$timeLeft}', { timeLeft });
    if (attribution !== this.attribution) {
      this.attribution = attribution;
      this.updateValue('attribution', attribution);
    }
    this.skipControl?.showTime(time, duration);
  }
}

const visitAdvertiserLink = (isShort: boolean) => ({
  tag: 'button',
  class: 'videoAdUiVisitAdvertiserLink',
  children: [
    {
      tag: 'span',
      class: 'videoAdUiVisitAdvertiserLinkText',
      text: translateMessage(isShort ? 'Visit Advertiser' : "Visit Advertiser's Site"),
    },
    {
      tag: 'svg',
      class: 'videoAdUiVisitAdvertiserIcon',
      attributes: { viewBox: '0 0 12 12' },
      children: [{ tag: 'path', attributes: { d: 'M2 2h3v1H3v6h6V7h1v3H2zM7 1h4v4H10V2.7L5.7 7 5 6.3 9.3 2H7z' } }],
    },
  ],
});
