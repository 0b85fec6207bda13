/*
 * Shows a small panel at the player's edge with a text and, if there is one, a thumbnail of the
 * content. The constructor builds it hidden from the markup that `SkipControl` uses for its
 * countdown. Regular calls of `update` then fade it in and either count down to the ad's end or
 * hide the text after a while.
 */
import { addElementClasses } from '../../../base/dom/element-classes';
import { EventDispatcher } from '../../../base/events/event-dispatcher';
import { translateMessage } from '../../../base/page/message-table';
import { getAdsSdkFlags } from '../core/settings';
import { renderTemplateToElement } from '../core/templates';
import { type AdUiConfig, POSTROLL } from './ad-ui-config';
import { ClickCapture } from './click-capture';
import { fadeIn } from './css-transition';
import { preSkipTemplate } from './overlay-templates';
import { setElementShown } from './template-parts';
import { addContentThumbnail } from './thumbnail';

/** If there is no countdown, the text disappears after this many seconds. */
const TEXT_SECONDS = 5;

/** Shows what follows an ad that can't be skipped, and when. */
export class AdPreviewPanel extends EventDispatcher {
  /**
   * Must stay the first field, because the initialisers below search this element through `find`.
   */
  private readonly element = renderTemplateToElement(preSkipTemplate());
  readonly button = this.find('videoAdUiPreSkipButton');
  private readonly text = this.find('videoAdUiPreSkipText');
  private readonly hasCountdown: boolean;
  private readonly isPostroll: boolean;
  private hidesText: boolean;
  private isShown = false;

  constructor(config: AdUiConfig, container: HTMLElement) {
    super();
    this.hasCountdown = config.showBumperCountdown;
    this.hidesText = !config.persistPreviewText;
    this.isPostroll =
      config.breakType === POSTROLL && getAdsSdkFlags().isEnabled('enable_simple_skip_preview_for_postrolls');
    // Changes the caller's config, and has to do so before the same config goes to
    // `addContentThumbnail` below.
    if (this.isPostroll) config.showContentThumbnail = false;
    addElementClasses(this.text, ['videoAdUiPreviewText']);
    // Sets the message without a number until `update` supplies one. `isPostroll` must be known by
    // now, as it chooses the wording.
    if (this.hasCountdown) this.showSeconds('');
    else if (!this.isPostroll) this.text.textContent = translateMessage('Video will play after ad');

    const thumbnail = this.find('videoAdUiPreSkipThumbnail');
    if (!addContentThumbnail(config, thumbnail)) {
      if (this.hasCountdown) {
        setElementShown(thumbnail, false);
        addElementClasses(this.button, ['videoAdUiPreSkipButtonNoThumbnail']);
        addElementClasses(this.text, ['videoAdUiPreSkipTextOnlyCentered']);
      } else {
        // Removes the button instead of hiding it, because the dialog about the ad shows all hidden buttons when it
        // closes.
        this.button.remove();
      }
    }
    setElementShown(this.element, false);
    container.appendChild(this.element);
    const clicks = this.registerDisposable(new ClickCapture());
    // Brings back a text that `update` has hidden. It then stays, because `hidesText` was cleared
    // at that time.
    clicks.listen('click', () => setElementShown(this.text, true));
    clicks.attach(thumbnail);
  }

  private find(name: string): HTMLElement {
    return this.element.querySelector<HTMLElement>(`.${name}`)!;
  }

  /** Shows the panel and updates its countdown. Times are in seconds. */
  update(time: number, duration: number): void {
    if (duration <= 0) return;
    if (time < 0) {
      // A negative time means the ad hasn't begun. Resetting the flag makes the panel fade in
      // again at the next time from 0 on.
      this.isShown = false;
    } else if (!this.isShown) {
      // The first call only shows the panel; numbers start with the second.
      this.isShown = true;
      setElementShown(this.element, true);
      this.registerDisposable(fadeIn(this.element)).play();
    } else if (this.hasCountdown) {
      // With a duration of 15, a time of 4.6 leaves 10.4 and shows 10. A time of 15.6 rounds to -1
      // and is ignored, so the last number stays.
      const seconds = Math.round(duration - time);
      if (seconds >= 0) this.showSeconds(seconds);
    } else if (this.hidesText && time > TEXT_SECONDS) {
      this.hidesText = false;
      setElementShown(this.text, false);
    }
  }

  private showSeconds(xSeconds: number | ''): void {
    const message = this.isPostroll ? 'Ad will end in {$xSeconds}' : 'Your video will begin in {$xSeconds}';
    const text = translateMessage(message, { xSeconds });
    // Several updates fall within one second, so the element is written to only if its text
    // differs.
    if (text !== this.text.textContent) this.text.textContent = text;
  }

  protected override releaseResources(): void {
    this.element.remove();
    super.releaseResources();
  }
}
