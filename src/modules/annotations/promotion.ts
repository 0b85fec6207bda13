/*
 * Builds and runs a promotional box: a picture, lines of text and perhaps a button, chosen by the
 * annotation's style and data. The elements are built at the first show and reused afterwards. Two
 * timers and the hover state then decide how the box looks: one timer ends the open period, the
 * other marks the box as fully folded once the animation is over. Handlers for the pointer, touch
 * and buttons change this state through shared expanding and collapsing steps.
 */
import { addElementClasses, setElementClass } from '../../base/dom/element-classes';
import { translateMessage } from '../../base/page/message-table';
import { OneShotTimer } from '../../base/timing/timers';
import { getLocalizedMessage } from '../../player/view/messages';
import { passFocusOn } from '../../ui/focus-passing';
import { type UiChild, UiElement, type UiTemplate } from '../../ui/ui-component';
import { toList, toNumber, toRecord, toText } from './annotation';
import { CustomAnnotation } from './custom-overlay';
import { makeTextElement } from './outside-text';

/**
 * Used when the data gives no delay of its own, and again when a click or tap unfolds the box.
 */
const COLLAPSE_MS = 5000;
/** Milliseconds that the box stays open at least after the pointer has entered it. */
const HOVER_MS = 500;
/** After this time, the style sheet's folding transition has ended. */
const FOLD_MS = 700;

/** A box that advertises something. After some seconds, it folds until only its image is left. */
export class PromotionAnnotation extends CustomAnnotation {
  private content: UiElement | null = null;
  private isHovered = false;
  /**
   * Set as soon as folding starts, not when the animation has ended.
   */
  private isCollapsed = false;
  /** The box stays open while this timer runs. */
  private readonly collapseTimer = this.registerDisposable(new OneShotTimer(() => this.collapse()));
  private readonly foldTimer = this.registerDisposable(new OneShotTimer(() => this.setTextReachable(false), FOLD_MS));

  /**
   * Does nothing while the box is visible, so a repeated call neither logs it again nor restarts
   * the timer. After a close, the same elements are shown again and a new open period starts.
   */
  override show(): void {
    if (this.visible) return;
    this.content ??= this.buildPromotion();
    super.show();
    this.markShown();
    this.context.logger.logAnnotationShown(this.annotation.logData);
    this.expand();
    // expand() doesn't start this timer, so the first open period has to be set here.
    this.collapseTimer.start(toNumber(this.data.collapse_delay_ms, COLLAPSE_MS));
  }

  /** Whether the close button only folds the box, instead of removing it. True for a call to action with a button. */
  private get foldsOnClose(): boolean {
    return this.annotation.style === 'cta' && Boolean(this.data.text_line_3);
  }

  /**
   * Must run only once per instance, which the null check in show() ensures. A second run would
   * add the handlers to the outer element again.
   */
  private buildPromotion(): UiElement {
    const { annotation, data, element } = this;
    const isVote = annotation.style === 'vote';
    // A question has its own field for the button's text, while a call to action or a website uses
    // the third line. Other styles get an empty text, and then no button is made.
    const buttonText = toText(isVote ? data.button_text : isWebsite(annotation.style) ? data.text_line_3 : '');
    const makeButton = (className: string, title: string): UiTemplate => ({
      tag: 'button',
      classes: [className, 'zvp-button'],
      attributes: { title, 'aria-label': title },
    });
    const content = this.registerDisposable(
      new UiElement({
        tag: 'div',
        class: 'iv-promo-box',
        children: [
          this.describePicture(),
          {
            tag: 'div',
            class: 'iv-promo-contents',
            children: [
              {
                tag: isVote ? 'div' : 'a',
                class: 'iv-promo-txt',
                attributes: { href: isVote ? null : this.action.link?.value },
                children: this.describeLines(),
              },
              buttonText
                ? {
                    tag: 'div',
                    class: 'iv-promo-button-container',
                    children: [
                      {
                        tag: 'button',
                        classes: ['iv-button', 'iv-promo-button'],
                        children: [makeTextElement('span', 'iv-button-content', buttonText)],
                      },
                    ],
                  }
                : null,
            ],
          },
          {
            tag: 'div',
            class: 'iv-promo-actions',
            children: [
              makeButton('iv-promo-expand', translateMessage('Expand')),
              makeButton('iv-promo-close', getLocalizedMessage('ZVP_CLOSE')),
            ],
          },
        ],
      }),
    );
    addElementClasses(element, ['iv-promo', ...(buttonText ? ['iv-promo-with-button'] : [])]);
    element.setAttribute('aria-label', translateMessage('Promotion'));
    element.setAttribute('role', 'group');
    // The image and the button may be missing here, as both are built only if the data has them.
    const {
      'iv-promo-img': picture,
      'iv-promo-button': button,
      'iv-promo-expand': expandButton,
      'iv-promo-close': closeButton,
    } = content.namedElements;
    // A click anywhere in the box opens the link. If the box asks a question, only a click on the image does.
    if (!isVote) this.bindPromotionLink(element);
    else if (picture) this.bindPromotionLink(picture);
    if (isVote && button) content.listenOn(button, 'click', this.onVoteClick, this);
    content.listenOn(expandButton, 'click', this.onExpandClick, this);
    // The choice is made while building, so a later change of the data wouldn't change what the
    // button does.
    content.listenOn(closeButton, 'click', this.foldsOnClose ? this.onCollapseClick : this.onCloseClick, this);
    // Uses "mouseenter", because "mouseover" also fires when parts of the folding box move under a resting pointer.
    this.listen('mouseenter', this.onMouseOver);
    this.listen('mouseleave', this.onMouseOut);
    this.listen('touchend', this.onTouchEnd);
    content.attachTo(element);
    return content;
  }

  /**
   * Returns null without an image address, and the box then has no image part. At most one badge
   * is shown: with a duration of 3:20 and a playlist length of 12, only 3:20 appears, unless the
   * video is live.
   */
  private describePicture(): UiTemplate | null {
    const { image_url: url, is_live: isLive, playlist_length: playlistLength, video_duration: duration } = this.data;
    if (!url) return null;
    const image = new Image();
    image.alt = '';
    image.src = toText(url);
    let badge: UiChild = null;
    if (duration && !isLive) badge = makeTextElement('span', 'iv-promo-video-duration', toText(duration));
    else if (playlistLength) badge = makeTextElement('span', 'iv-promo-playlist-length', toText(playlistLength));
    return { tag: 'div', class: 'iv-promo-img', children: [{ element: image }, badge] };
  }

  /**
   * The first line is the strong one for websites, calls to action and questions, but the second
   * one is for videos and playlists. A style not handled here gets no lines.
   */
  private describeLines(): UiChild[] {
    const { data } = this;
    const { style } = this.annotation;
    const [first, second] = [toText(data.text_line_1), toText(data.text_line_2)];
    if (isWebsite(style))
      return [makeTextElement('strong', '', first), makeTextElement('span', 'iv-promo-link', second)];
    if (style === 'vote') return [makeTextElement('strong', '', first), makeTextElement('span', '', second)];
    if (style !== 'video' && style !== 'playlist') return [];
    const title = makeTextElement('strong', '', second);
    // With `is_live` set, the badge takes the place of the first line, which isn't shown.
    if (!data.is_live) return [makeTextElement('span', '', first), title];
    return [title, { tag: 'span', classes: ['zv-badge', 'iv-promo-badge-live'], text: translateMessage('LIVE NOW') }];
  }

  /**
   * Without a link, the target gets neither the class nor a handler, so a click on it doesn't
   * unfold the box either.
   */
  private bindPromotionLink(target: Element): void {
    if (!this.action.link) return;
    addElementClasses(target, ['iv-click-target']);
    // If the box is folded, a click only unfolds it. If the box is open, a click opens the link.
    this.listenOn(target, 'click', (event: Event) => {
      if (this.isCollapsed) this.onExpandClick(event);
      else this.onLinkClick(this.action, event);
    });
  }

  /**
   * Logs the vote, then replaces the question by the third and fourth lines and removes the
   * button, so that no second vote can follow.
   */
  private onVoteClick(event: Event): void {
    event.stopPropagation();
    const { content, data } = this;
    const trackingUrls = toList(toRecord(data.tracking).vote).map(toText);
    this.context.logger.logAnnotationClicked(this.annotation.logData, undefined, { contest_vote: '1' }, trackingUrls);
    // The content exists here, because this handler is attached only to a button inside it.
    const { 'iv-promo-txt': text, 'iv-promo-button-container': button } = content!.namedElements;
    text.textContent = '';
    for (const line of [
      makeTextElement('strong', '', toText(data.text_line_3)),
      makeTextElement('span', '', toText(data.text_line_4)),
    ]) {
      text.appendChild(line.element);
    }
    // Must come before the removal, as the focus would be lost together with the button.
    passFocusOn(button);
    button.parentNode?.removeChild(button);
    setElementClass(this.element, 'iv-promo-with-button', false);
    // Until the vote, a click on the text did nothing. Now it opens the link, as the image does.
    this.bindPromotionLink(text);
  }

  // Folding

  private setCollapsed(collapsed: boolean): void {
    this.isCollapsed = collapsed;
    setElementClass(this.element, 'iv-promo-collapsed', collapsed);
    if (collapsed) this.foldTimer.start();
  }

  /**
   * The class is added only when the fold timer fires, about 700 ms after folding began, but it is
   * removed at once when the box unfolds.
   */
  private setTextReachable(reachable: boolean): void {
    setElementClass(this.element, 'iv-promo-folded', !reachable);
  }

  /**
   * Both the timer and the leaving pointer call this, and whichever comes last folds the box. If
   * the timer ends while the pointer is inside, nothing happens until the pointer leaves.
   */
  private collapse(): void {
    if (!this.isCollapsed && !this.isHovered && !this.collapseTimer.isActive()) this.setCollapsed(true);
  }

  private expand(): void {
    // A timer left over from folding would otherwise mark the reopened box as folded.
    this.foldTimer.stop();
    this.setTextReachable(true);
    this.setCollapsed(false);
  }

  private expandFor(delay: number): void {
    this.expand();
    // A running timer is left alone. A pointer that enters one second after the box appeared
    // doesn't cut the remaining four seconds down to 500 ms.
    this.collapseTimer.startTimerIfIdle(delay);
  }

  /** Moves the focus to the text that appears, because the clicked button disappears. */
  private onExpandClick(event: Event): void {
    // Both calls are needed. The first keeps the browser from following the anchor. The second
    // keeps the click from the box's own handler, which would open the link, since the box no
    // longer counts as collapsed by then.
    event.preventDefault();
    event.stopPropagation();
    this.expandFor(COLLAPSE_MS);
    this.content?.namedElements['iv-promo-txt'].focus();
  }

  private onMouseOver(): void {
    this.isHovered = true;
    this.expandFor(HOVER_MS);
  }

  /**
   * If the pointer leaves within 500 ms of unfolding the box, the timer still runs, so the box
   * stays open until the timer folds it.
   */
  private onMouseOut(): void {
    this.isHovered = false;
    this.collapse();
  }

  /** Suppresses the click after a tap that unfolds the box, as it would open the link. */
  private onTouchEnd(event: TouchEvent): void {
    // A tap on an open box goes on as a normal click.
    if (!this.isCollapsed) return;
    event.preventDefault();
    this.expandFor(COLLAPSE_MS);
  }

  private onCloseClick(event: Event): void {
    // Without this, the click would bubble up to the box, whose handler opens the link.
    event.stopPropagation();
    this.collapseTimer.stop();
    this.hide();
    this.context.logger.logAnnotationClosed(this.annotation.logData);
  }

  /**
   * Calls setCollapsed() directly, because collapse() would refuse while the pointer is inside the
   * box. The box stays on screen in its folded form, though the log gets the same entry as for a
   * real close.
   */
  private onCollapseClick(event: Event): void {
    event.stopPropagation();
    this.collapseTimer.stop();
    this.setCollapsed(true);
    this.context.logger.logAnnotationClosed(this.annotation.logData);
  }
}

function isWebsite(style: string): boolean {
  return style === 'cta' || style === 'website';
}
