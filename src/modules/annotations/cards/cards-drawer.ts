import { hasElementClass, setElementClass } from '../../../base/dom/element-classes';
import { subscribeGlobalTopic, unsubscribeGlobalKeys } from '../../../base/events/global-topics';
import type { VisualElement } from '../../../base/logging/visual-elements';
import { translateMessage } from '../../../base/page/message-table';
import { OneShotTimer } from '../../../base/timing/timers';
import type { Size } from '../../../base/values/geometry';
import { MAX_CARDS_TEXT } from '../../../base/values/list-limits';
import { PlayerTypes } from '../../../base/values/player-numbers';
import { AFTER_MEDIA_END } from '../../../player/cues/cue-range';
import { getModuleManager, getPlayerConfig } from '../../../player/modules/player-facade';
import { getLocalizedMessage } from '../../../player/view/messages';
import { FadeAnimation } from '../../../ui/fade-animation';
import type { UiElement } from '../../../ui/ui-component';
import { type Annotation, type AnnotationData, toNumber, toText } from '../annotation';
import { CustomOverlay } from '../custom-overlay';
import { reportClicked, reportShown, toVisualElement } from '../element-reports';
import { IvEvent } from '../iv-event-logger';
import type { OverlayContext } from '../overlay-context';
import { CardRenderer } from './card-renderer';
import { DrawerScrolling } from './drawer-scrolling';
import { createCard, type InfoCard } from './info-card';

/** The reason that is reported if the drawer opens without the viewer's action. */
export const OPENED_BY_ITSELF = 'ZUVIO_DRAWER_AUTO_OPEN';

/** Duration of the fade in the style sheet. */
const FADE_MS = 330;
/** Players must be larger than this to have the drawer. In pixels. */
const MINIMUM_SIZE = 173;
const SMALL_WIDTH = 426;
const BIG_WIDTH = 1280;

/**
 * If the card or the controls load too late for the card's teaser (a short text beside the cards' button), the teaser
 * still shows in these first milliseconds of the video.
 */
const LATE_TEASER_MS = 5000;
/** Milliseconds that a teaser takes to fade in and out, in addition to the duration that the card sets. */
const TEASER_FADE_MS = 910;
/** Type of the "engage" ping for clicks on the teaser or the cards' button. */
const TEASER_CLICK = 4;

interface DrawerEntry {
  readonly card: InfoCard;
  readonly view: UiElement;
  isImpressionLogged: boolean;
}

/** The panel at the right edge that lists the video's cards. */
export class CardsDrawer extends CustomOverlay {
  isOpen = false;
  private readonly fader = this.registerDisposable(new FadeAnimation(this, FADE_MS));
  private readonly list = this.namedElements['iv-drawer-content'];
  private readonly closeButton = this.namedElements['iv-drawer-close-button'];
  private readonly renderer = new CardRenderer(this.context, this);
  private readonly scrolling = this.registerDisposable(
    new DrawerScrolling(this, this.list, getPlayerConfig(this.api).useTabletControls),
  );
  /** All cards, sorted by their times in the video. */
  private readonly entries: DrawerEntry[] = [];
  /** The card that opened the drawer, or whose teaser was shown last. */
  private currentEntry: DrawerEntry | null = null;
  private playerSize = this.api.getPlayerSize();
  private reopensInRange = false;
  private readonly focusTimer = this.registerDisposable(new OneShotTimer(() => this.closeButton.focus(), FADE_MS));
  private readonly returnTimer = this.registerDisposable(
    new OneShotTimer(() => this.getCardsButton()?.focus(), FADE_MS),
  );
  private readonly cooldownTimer = this.registerDisposable(new OneShotTimer(() => {}));

  private header = '';
  private eventId = '';
  private visualElements: Record<'drawer' | 'closeButton' | 'icon', VisualElement | null> = {
    drawer: null,
    closeButton: null,
    icon: null,
  };

  constructor(context: OverlayContext) {
    super(context, {
      tag: 'div',
      class: 'iv-drawer',
      attributes: { id: 'iv-drawer' },
      children: [
        {
          tag: 'div',
          class: 'iv-drawer-header',
          attributes: { 'aria-role': 'heading' },
          children: [
            { tag: 'span', class: 'iv-drawer-header-text', text: '{{header}}' },
            {
              tag: 'button',
              classes: ['iv-drawer-close-button', 'zvp-button'],
              attributes: { 'aria-label': translateMessage('Hide cards'), tabindex: 0 },
            },
          ],
        },
        { tag: 'div', class: 'iv-drawer-content' },
      ],
    });
    this.listenOn(this.closeButton, 'click', this.onCloseClick);
    this.playerEvents.listen('appresize', (size) => this.onResize(size));
    this.playerEvents.listen('controlsready', () => this.onControlsReady());
    // The controls of all players in the page publish these topics. Scripts of the page may do so without `player`.
    const isOwn = (player?: Element) => !player || player === this.api.getRootNode();
    const keys = [
      subscribeGlobalTopic('iv-teaser-shown', (player?: Element) => isOwn(player) && this.onTeaserShown()),
      subscribeGlobalTopic(
        'iv-teaser-clicked',
        (hadTeaser: boolean, player?: Element) => isOwn(player) && this.onTeaserClicked(hadTeaser),
      ),
    ];
    this.addDisposeCallback(() => unsubscribeGlobalKeys(keys));
    this.onResize(this.playerSize);
    this.followVideo();
  }

  /** Closes the drawer when the video ends or an ad interrupts it, and opens it again afterwards. */
  private followVideo(): void {
    const onEnter = () => {
      if (this.reopensInRange) this.openDrawer(OPENED_BY_ITSELF);
    };
    const onExit = () => {
      this.reopensInRange = this.isOpen;
      this.closeDrawer();
    };
    this.addOverlayCueRange(0, this.context.videoData.lengthSeconds * 1000, '', onEnter, onExit);
  }

  isAvailable(): boolean {
    const { width, height } = this.playerSize;
    return this.entries.length > 0 && width > MINIMUM_SIZE && height > MINIMUM_SIZE;
  }

  private onResize(size: Size): void {
    this.playerSize = size;
    setElementClass(this.element, 'iv-drawer-small', size.width <= SMALL_WIDTH);
    setElementClass(this.element, 'iv-drawer-big', size.width >= BIG_WIDTH);
    this.updateAvailability();
  }

  private updateAvailability(): void {
    this.setRootClass('zvp-iv-drawer-enabled', this.isAvailable());
    this.context.host.raiseCardStateChange();
  }

  private setRootClass(name: string, present: boolean): void {
    setElementClass(this.api.getRootNode(), name, present);
  }

  // Cards

  /** Adds a card, or replaces the one with the same id. */
  addCard({ id, data, logData }: Annotation): void {
    const card = createCard(id, data, logData);
    if (!card) return;
    this.removeCard(id);
    const view = this.renderer.renderCard(card);
    if (this.list.textContent.length + view.element.textContent.length > MAX_CARDS_TEXT) {
      view.dispose();
      return;
    }
    const { entries } = this;
    const isLater = (other: InfoCard) =>
      other.startMs > card.startMs || (other.startMs === card.startMs && other.timestamp > card.timestamp);
    const next = entries.findIndex((entry) => isLater(entry.card));
    const position = next < 0 ? entries.length : next;
    const entry: DrawerEntry = { card, view, isImpressionLogged: false };
    entries.splice(position, 0, entry);
    entry.view.attachTo(this.list, position);
    this.updateAvailability();
    this.scheduleCard(entry);
    this.updateShoppingClass();
  }

  private scheduleCard(entry: DrawerEntry): void {
    const { id, startMs, autoOpen } = entry.card;
    if (autoOpen) {
      this.addOverlayCueRange(startMs, AFTER_MEDIA_END, id, () => this.autoOpenAt(entry));
      return;
    }
    this.showLateTeaser(entry);
    this.addOverlayCueRange(startMs, startMs + 1, id, () => this.showTeaser(entry));
  }

  private showLateTeaser(entry: DrawerEntry): void {
    const now = this.api.getCurrentTime() * 1000;
    if (now < LATE_TEASER_MS && now > entry.card.startMs) this.showTeaser(entry);
  }

  /**
   * Sets the title of the cards' button, and shows a teaser that is due: on a slow network, the controls load after the
   * cards.
   */
  private onControlsReady(): void {
    this.setButtonTitle();
    for (const entry of this.entries) if (!entry.card.autoOpen) this.showLateTeaser(entry);
  }

  removeCard(id: string): void {
    const position = this.entries.findIndex(({ card }) => card.id === id);
    if (position < 0) return;
    const [entry] = this.entries.splice(position, 1);
    if (this.currentEntry === entry) this.currentEntry = null;
    this.cues.remove(id);
    entry.view.dispose();
    this.updateAvailability();
    this.updateShoppingClass();
  }

  private getCurrentCard(): InfoCard | undefined {
    return (this.currentEntry ?? this.entries[0])?.card;
  }

  private setCurrentEntry(entry: DrawerEntry): void {
    this.currentEntry = entry;
    this.updateShoppingClass();
  }

  /** Changes the look of the cards' button if the cards offer products. */
  private updateShoppingClass(): void {
    const { currentEntry, entries } = this;
    const isActive = (currentEntry ? [currentEntry] : entries).some(({ card }) => card.type === 'productListing');
    this.setRootClass('zvp-cards-shopping-active', isActive);
  }

  // Settings

  applyDrawerSettings({ data }: Annotation): void {
    // Waits until the whole document has been read: the drawer may have to open at once, but its cards can come later
    // in the document.
    this.registerDisposable(new OneShotTimer(() => this.followSettings(data))).start();
    this.header = toText(data.headerText);
    this.updateValue('header', this.header);
    this.setButtonTitle();
    this.eventId = toText(data.eventId) || this.eventId;
    this.visualElements = {
      drawer: toVisualElement(data.trackingParams),
      closeButton: toVisualElement(data.closeTrackingParams),
      icon: toVisualElement(data.iconTrackingParams),
    };
  }

  private followSettings({ autoOpenMs, autoCloseMs }: AnnotationData): void {
    const openTime = toNumber(autoOpenMs);
    const closeTime = toNumber(autoCloseMs);
    if (openTime) this.addOverlayCueRange(openTime, AFTER_MEDIA_END, '', () => this.openDrawer(OPENED_BY_ITSELF));
    if (closeTime) this.addOverlayCueRange(closeTime, AFTER_MEDIA_END, '', () => this.closeDrawer());
  }

  // Open and closed

  /** Opens the drawer. `entry`: the card that made it open by itself. */
  openDrawer(trigger: string, takesFocus = false, entry?: DrawerEntry): void {
    if (this.isOpen || !this.isAvailable()) return;
    this.isOpen = true;
    this.returnTimer.stop();
    this.fader.show();
    this.setRootClass('zvp-iv-drawer-open', true);
    this.markShown();
    this.reportOpened(trigger, entry);
    this.context.host.raiseCardStateChange();
    if (takesFocus) this.focusTimer.start();
  }

  private reportOpened(trigger: string, entry: DrawerEntry | undefined): void {
    const { logger } = this.context;
    logger.logDrawerEvent(this.eventId, IvEvent.Shown, undefined, entry?.card.logData);
    reportShown(this.visualElements.drawer, this.visualElements.closeButton);
    for (const shown of this.entries) {
      const { card } = shown;
      if (!shown.isImpressionLogged) {
        shown.isImpressionLogged = true;
        logger.logAnnotationShown(card.logData, card.getTrackingUrls('impression'), { TRIGGER_TYPE: trigger });
      }
      reportShown(card.visualElements.card);
    }
  }

  closeDrawer(): void {
    if (!this.isOpen) return;
    this.isOpen = false;
    this.focusTimer.stop();
    // If the focus is in the drawer, moves it to the cards' button. Without a focus, the player would get no more keys.
    if (this.element.contains(document.activeElement)) this.returnTimer.start();
    this.fader.hide();
    this.setRootClass('zvp-iv-drawer-open', false);
    this.context.host.raiseCardStateChange();
  }

  private getCardsButton(): HTMLElement | null {
    return this.api.getRootNode().querySelector('.zvp-cards-button');
  }

  private setButtonTitle(title = this.header): void {
    if (title) this.getCardsButton()?.setAttribute('title', title);
  }

  private onCloseClick(): void {
    const trackingUrls = this.getCurrentCard()?.getTrackingUrls('close');
    this.context.logger.logDrawerEvent(this.eventId, IvEvent.Closed, trackingUrls);
    reportClicked(this.visualElements.closeButton);
    this.closeDrawer();
  }

  private autoOpenAt(entry: DrawerEntry): void {
    if (this.isOpen) return;
    this.setCurrentEntry(entry);
    this.scrolling.scrollToCard(entry.view.element);
    this.openDrawer(OPENED_BY_ITSELF, false, entry);
  }

  // Teasers, which the controls show

  private showTeaser(entry: DrawerEntry): void {
    if (this.api.getRootNode().classList.contains('zvp-cards-teaser-shown')) return;
    this.setCurrentEntry(entry);
    const { teaserText, teaserDurationMs: durationMs } = entry.card;
    if (durationMs && this.isAvailable() && this.isPlaying()) {
      this.context.host.raiseTeaserEvent({ teaserText, durationMs });
    }
    if (this.cooldownTimer.isActive()) return;
    const areControlsHidden = hasElementClass(this.api.getRootNode(), 'zvp-autohide');
    if (!this.isOpen || (areControlsHidden && !this.scrolling.isViewerScrolling())) {
      this.scrolling.scrollToCard(entry.view.element);
    }
    this.cooldownTimer.start(TEASER_FADE_MS + durationMs);
  }

  private isPlaying(): boolean {
    const { api } = this;
    if (api.getPresentingPlayerType() === PlayerTypes.Ad) return getModuleManager(api).slots.ad?.getAdState() === 1;
    const state = api.getPlayerState();
    // The start of a replay counts as playing, although the state is still 0 (ended).
    return state === 1 || (state === 0 && api.getCurrentTime() === 0);
  }

  private onTeaserShown(): void {
    const card = this.getCurrentCard();
    if (!card) return;
    this.context.logger.logCardEvent(IvEvent.TeaserShown, card.logData, card.getTrackingUrls('teaser_impression'));
    reportShown(card.visualElements.teaser, card.visualElements.icon);
  }

  /** Reports a click on the cards' button. `hadTeaser`: whether a teaser was shown beside the button. */
  private onTeaserClicked(hadTeaser: boolean): void {
    const card = this.getCurrentCard();
    const { logger } = this.context;
    const trackingUrls = card?.getTrackingUrls('teaser_click');
    if (card && this.currentEntry) {
      logger.logCardEvent(hadTeaser ? IvEvent.TeaserClicked : IvEvent.IconClicked, card.logData, trackingUrls);
      reportClicked(hadTeaser ? card.visualElements.teaser : card.visualElements.icon);
    } else {
      logger.logDrawerEvent(this.eventId, IvEvent.IconClicked, trackingUrls);
      reportClicked(this.visualElements.icon);
    }
    this.api.sendVideoStatsEngageEvent(TEASER_CLICK);
  }

  protected override releaseResources(): void {
    this.context.host.raiseTeaserEvent();
    this.setButtonTitle(getLocalizedMessage('ZVP_CARDS_BUTTON_ARIA_LABEL'));
    for (const { view } of this.entries) view.dispose();
    for (const name of ['zvp-iv-drawer-open', 'zvp-iv-drawer-enabled', 'zvp-cards-shopping-active']) {
      this.setRootClass(name, false);
    }
    super.releaseResources();
  }
}
