import { removeElementClass, setElementClass } from '../../base/dom/element-classes';
import { estimateTextDirection, TextDirectionContext } from '../../base/dom/text-direction';
import { publishGlobalTopic } from '../../base/events/global-topics';
import { OneShotTimer } from '../../base/timing/timers';
import type { PlayerEventMap } from '../../player/app/player-event-map';
import { areCardsAvailable, getPlayerRootElement, isCardsDrawerOpen } from '../../player/modules/player-facade';
import { FadeAnimation } from '../../ui/fade-animation';
import { PlayerElement } from '../player-element';
import { type CardsButton, OPENED_BY_VIEWER, TEASER_CLASS } from './cards-button';

type Teaser = PlayerEventMap['cardsteasershow'][0];

/** Time that the box needs to grow to its full size, as in the style sheet. */
const GROW_MS = 580;
const FADE_MS = 250;
/** This many milliseconds after the start of the fade, the next short text may be shown. */
const HIDE_MS = 330;
const FREEZE_MS = 300;
const LEAVE_MS = 2000;

/** A short text beside the button of the cards, which draws the viewer's attention to one of them. */
export class CardsTeaser extends PlayerElement {
  private readonly root = getPlayerRootElement(this.api).element;
  /** True from the moment when a short text appears until it has disappeared. */
  private isCurrent = false;
  private readonly teaserFade = this.registerDisposable(new FadeAnimation(this, FADE_MS));
  /** Lets the box grow. Runs after the browser has drawn the small box, because the growth isn't animated otherwise. */
  private readonly showClassTimer = this.makeTimer(0, () => setElementClass(this.root, TEASER_CLASS, true));
  private readonly teaserTimer = this.makeTimer(0, this.hideCardsTeaser);
  /** If the pointer rests on the short text for a moment, the text stays open. */
  private readonly hoverFreezeTimer = this.makeTimer(FREEZE_MS, () => this.teaserTimer.stop());
  private readonly leaveTimer = this.makeTimer(LEAVE_MS, this.hideCardsTeaser);
  private readonly hideTimer = this.makeTimer(HIDE_MS, this.finish);

  constructor(private readonly button: CardsButton) {
    super(button.api, {
      tag: 'div',
      class: 'zvp-cards-teaser',
      children: [
        { tag: 'div', class: 'zvp-cards-teaser-box' },
        {
          tag: 'div',
          class: 'zvp-cards-teaser-text',
          children: [{ tag: 'span', class: 'zvp-cards-teaser-label', text: '{{text}}' }],
        },
      ],
    });
    for (const element of [this.element, button.element]) {
      this.listenOn(element, 'mouseover', this.onTeaserHoverStart);
      this.listenOn(element, 'mouseout', this.onTeaserHoverEnd);
    }
    this.listen('mouseenter', this.onTeaserMouseEnter);
    this.listen('click', this.onTeaserClick);
    const { playerEvents } = this;
    playerEvents.listen('cardsteasershow', (teaser) => this.showCardsTeaser(teaser));
    playerEvents.listen('cardsteaserhide', () => this.hideCardsTeaser());
    playerEvents.listen('cardstatechange', () => this.onCardStateChange());
    playerEvents.listen('presentingplayerstatechange', () => this.onCardStateChange());
  }

  private makeTimer(delay: number, callback: () => void): OneShotTimer<this> {
    return this.registerDisposable(new OneShotTimer<this>(callback, delay, this));
  }

  /**
   * Shows a short text about a card. While another text is shown, the new one is ignored: when the first is gone, the
   * second no longer fits the video.
   */
  private showCardsTeaser(teaser: Teaser | undefined): void {
    if (this.isCurrent || !teaser || isCardsDrawerOpen(this.api)) return;
    const { teaserText: text, durationMs } = teaser;
    this.isCurrent = true;
    this.updateValue('text', text);
    this.element.dir = estimateTextDirection(new TextDirectionContext(), text);
    this.teaserFade.show();
    this.showClassTimer.start();
    this.teaserTimer.start(GROW_MS + durationMs);
    this.button.setTooltipAttached(false);
    publishGlobalTopic('iv-teaser-shown', this.root);
  }

  private hideCardsTeaser(): void {
    if (!this.isCurrent || this.hideTimer.isActive()) return;
    for (const timer of [this.showClassTimer, this.teaserTimer, this.hoverFreezeTimer, this.leaveTimer]) timer.stop();
    this.teaserFade.hide();
    removeElementClass(this.root, TEASER_CLASS);
    this.hideTimer.start();
  }

  private finish(): void {
    this.isCurrent = false;
    this.leaveTimer.stop();
    this.button.setTooltipAttached(true);
  }

  private onCardStateChange(): void {
    if (areCardsAvailable(this.api) && isCardsDrawerOpen(this.api)) this.hideCardsTeaser();
  }

  private onTeaserHoverStart(): void {
    this.leaveTimer.stop();
    if (this.teaserTimer.isActive()) this.hoverFreezeTimer.start();
  }

  private onTeaserMouseEnter(): void {
    publishGlobalTopic('iv-teaser-mouseover');
    this.teaserTimer.stop();
  }

  private onTeaserHoverEnd(): void {
    this.hoverFreezeTimer.stop();
    if (this.isCurrent && !this.teaserTimer.isActive()) this.leaveTimer.start();
  }

  private onTeaserClick(): void {
    this.hideCardsTeaser();
    publishGlobalTopic('iv-teaser-clicked', this.isCurrent, this.root);
    this.api.setCardsVisible(true, false, OPENED_BY_VIEWER);
  }

  protected override releaseResources(): void {
    removeElementClass(this.root, TEASER_CLASS);
    super.releaseResources();
  }
}
