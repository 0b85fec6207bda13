import { setElementClass } from '../../../base/dom/element-classes';
import { formatTime, translateMessage } from '../../../base/page/message-table';
import { UiElement } from '../../../ui/ui-component';
import type { AdUiConfig } from './video-ad-ui';

/** Seconds after which the button steps back. The style sheet adds five, which also count after each hover. */
const DIM_AFTER = 10;

/** Counts down beside a picture of the video, then offers to skip the ad. */
export class SkipControl extends UiElement {
  private isSkippable = false;
  private preSkipText = '';

  constructor(
    private readonly config: AdUiConfig,
    private readonly getSkipOffset: (duration: number) => number,
    /** "skip" comes once. */
    private readonly tell: (event: 'skip' | 'skipshown') => void,
  ) {
    super({
      tag: 'div',
      class: 'videoAdUiSkipControl',
      children: [
        {
          tag: 'div',
          class: 'videoAdUiPreSkipContainer',
          children: [
            { tag: 'div', class: 'videoAdUiPreSkipText', text: '{{preSkipText}}' },
            config.contentThumbnailUrl && {
              tag: 'img',
              class: 'videoAdUiPreSkipThumbnailImage',
              attributes: { src: config.contentThumbnailUrl, alt: '' },
            },
          ],
        },
        {
          tag: 'button',
          class: 'videoAdUiSkipButton',
          children: [
            translateMessage('Skip Ad {$skipSymbol}', { skipSymbol: '' }).trim(),
            {
              tag: 'svg',
              class: 'videoAdUiSkipIcon',
              attributes: { viewBox: '0 0 12 12' },
              children: [{ tag: 'path', attributes: { d: 'M1 1v10l8-5zM9 1h2v10H9z' } }],
            },
          ],
        },
      ],
    });
    const button = this.namedElements.videoAdUiSkipButton;
    const record = this.listenOn(button, 'click', () => {
      this.unlisten(record);
      tell('skip');
    });
  }

  /** In seconds. An ad that is over before it can be skipped never says that it could be. */
  showTime(time: number, duration: number): void {
    const offset = this.getSkipOffset(duration);
    if (!(offset < duration)) return;
    if (time <= offset && !this.isSkippable) {
      this.setClass('videoAdUiPreSkipShown', true);
      this.showPreSkipText(Math.ceil(offset - time));
      return;
    }
    if (!this.isSkippable) {
      this.isSkippable = true;
      this.setClass('videoAdUiPreSkipShown', false);
      this.setClass('videoAdUiSkipShown', true);
      this.tell('skipshown');
    }
    this.setClass('videoAdUiSkipDimmed', time > offset + DIM_AFTER);
  }

  private showPreSkipText(seconds: number): void {
    const template = this.config.isPostroll ? 'You can skip ad in {$xSeconds}' : 'You can skip to video in {$xSeconds}';
    const text = translateMessage(template, { xSeconds: seconds < 60 ? seconds : formatTime(seconds) });
    if (text === this.preSkipText) return;
    this.preSkipText = text;
    this.updateValue('preSkipText', text);
  }

  private setClass(name: string, present: boolean): void {
    setElementClass(this.element, name, present);
  }
}
