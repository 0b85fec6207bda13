/*
 * Shows a creator's cards near the end of a video and hides them again. The constructor creates
 * one card per element, lays them out and then registers cue ranges, and from there playback
 * drives the rest. Entering the end screen's range decides whether the video is ended instead; the
 * result is kept in `isSkipped`, which the handlers of the cards' own ranges read. Cards report
 * unfolding and clicks through callbacks: unfolding sends pings and darkens everything else,
 * clicks go to `handleElementClick`. A resize only repeats the layout.
 */
import { setElementClass } from '../../../base/dom/element-classes';
import { Disposable } from '../../../base/events/disposable';
import { logVisualElementAttach } from '../../../base/logging/screen-logging';
import { getCurrentCsn } from '../../../base/logging/screen-state';
import { getRootVisualElement } from '../../../base/logging/visual-elements';
import type { PlayerModuleApi } from '../../../player/api/module-api';
import { MEDIA_END } from '../../../player/cues/cue-range';
import { endPlayerPlayback, getPlayerConfig, getPlayerRootElement } from '../../../player/modules/player-facade';
import { PlayerListeners } from '../../../player/modules/player-listeners';
import { Layer } from '../../../player/view/layers';
import { FadeAnimation } from '../../../ui/fade-animation';
import { UiElement } from '../../../ui/ui-component';
import { CueActions } from '../cue-actions';
import { reportShown } from '../element-reports';
import { handleElementClick } from './element-clicks';
import { chooseSizeClass, placeElement } from './element-layout';
import { EndscreenCard } from './endscreen-card';
import type { EndscreenData } from './endscreen-data';
import { sendEndscreenPings } from './endscreen-pings';

const NAMESPACE = 'creatorendscreen';
const FADE_MS = 200;
/** The cards' images are requested this many milliseconds before the first card shows. */
const PRELOAD_MS = 5000;
/** The value of `getPlayerState` while the video plays. */
const PLAYING = 1;

/** The cards over the last seconds of one video. */
export class CreatorEndscreen extends Disposable {
  /**
   * The initializers here read `this.api`, so the constructor's parameter properties must be
   * assigned before the fields. Native class fields (`useDefineForClassFields` with an ES2022
   * target) would reverse that order.
   */
  private readonly root = getPlayerRootElement(this.api);
  private readonly cues = this.registerDisposable(
    new CueActions(this.api, this.api.getPresentingPlayerType(), NAMESPACE),
  );
  private readonly shadow = this.registerDisposable(new UiElement({ tag: 'div', class: 'zvp-ce-shadow' }));
  private readonly shadowFade = this.registerDisposable(new FadeAnimation(this.shadow, FADE_MS));
  private readonly cards: readonly EndscreenCard[];
  /** Whether the video was ended instead of showing the cards, as its creator has chosen. */
  private isSkipped = false;

  constructor(
    private readonly api: PlayerModuleApi,
    private readonly data: EndscreenData,
  ) {
    super();
    // Phones get no shadow, because the cards leave no room for it there.
    if (!getPlayerConfig(api).isMobile) this.root.insertIntoPlayerLayer(this.shadow.element, Layer.Overlay);
    // Has to come before the layout and `followVideo`, which both go through `cards`.
    this.cards = data.elements.map((element) => this.addCard(element));
    this.logRendererAttached();
    this.layoutEndscreenElements();
    this.registerDisposable(new PlayerListeners(api)).listen('resize', () => this.layoutEndscreenElements());
    this.followVideo();
  }

  private addCard(element: EndscreenData['elements'][number]): EndscreenCard {
    const card = new EndscreenCard(
      this.api,
      element,
      (changed, expanded) => this.onExpandedChange(changed, expanded),
      (clicked, event) => handleElementClick(this.api, clicked, event),
    );
    this.root.insertIntoPlayerLayer(card.view.element, Layer.Overlay);
    return this.registerDisposable(card);
  }

  private logRendererAttached(): void {
    const { visualElement } = this.data;
    const csn = getCurrentCsn();
    const parent = getRootVisualElement();
    // The attachment can only be logged with a screen, a parent and an element of its own, so it
    // is left out if one of them is missing.
    if (csn && parent && visualElement) logVisualElementAttach(csn, parent, [visualElement]);
  }

  // Times

  private followVideo(): void {
    const start = this.data.startMs;
    // With a start at 12000 ms the images are requested from 7000 ms on. With a start at 3000 ms
    // the difference would be negative, so the range begins at 0.
    const preloadStart = Math.max(start - PRELOAD_MS, 0);
    this.cues.add(
      { id: 'zvp-ce-preload', start: preloadStart, end: MEDIA_END, onEnter: () => this.preloadPictures() },
      { id: 'zvp-ce-in-endscreen', start, end: MEDIA_END, onEnter: () => this.begin() },
      ...this.cards.map((card) => ({
        id: `zvp-ce-element-${card.data.id}`,
        start: card.data.startMs,
        end: card.data.endMs,
        onEnter: () => this.showCard(card),
        onExit: () => this.hideCard(card),
      })),
    );
  }

  /** Requests the images in advance, because browsers don't load the backgrounds of hidden elements. */
  private preloadPictures(): void {
    for (const { imageUrl } of this.data.elements) if (imageUrl) new Image().src = imageUrl;
  }

  private begin(): void {
    const { api, data } = this;
    // Decided anew each time the range is entered. If a skipped end screen is entered again while
    // the video is paused, the cards do appear.
    this.isSkipped = data.skip && api.getPlayerState() === PLAYING;
    if (this.isSkipped) {
      endPlayerPlayback(api, true);
      api.seekTo(Number.POSITIVE_INFINITY);
    } else {
      sendEndscreenPings(api, data.impressionUrls);
      reportShown(data.visualElement);
    }
  }

  private showCard(card: EndscreenCard): void {
    // A card's range can still be entered after the video was ended. Without this check the card
    // would appear and its impression would be reported.
    if (this.isSkipped) return;
    card.setShown(true);
    sendEndscreenPings(this.api, card.data.impressionUrls);
    reportShown(card.data.visualElement);
    this.announce(card, true);
  }

  private hideCard(card: EndscreenCard): void {
    if (this.isSkipped) return;
    card.setShown(false);
    this.announce(card, false);
  }

  private announce({ data }: EndscreenCard, shown: boolean): void {
    setElementClass(this.root.element, 'zvp-ce-shown', shown);
    // The class on the root is set for all embedders, but the events with the card's id are raised
    // only if the player's configuration has this flag.
    if (!getPlayerConfig(this.api).isTrustedEmbedder) return;
    this.api.raiseApiEvent(shown ? 'endscreenelementshown' : 'endscreenelementhidden', data.id);
  }

  // Layout

  private layoutEndscreenElements(): void {
    const picture = this.api.getVideoContentRect();
    const player = this.api.getPlayerSize();
    // Without a size the cards keep their last place. `placeElement` divides by the picture's
    // height and by a ratio, so zeros would give useless styles.
    if (!(picture.width && picture.height && player.width && player.height)) return;
    // An outline as wide as the player's longer side reaches every edge from any point inside the
    // player. A player of 640 by 360 gets 640px.
    this.shadow.element.style.outlineWidth = `${Math.max(player.width, player.height)}px`;
    const sizeClass = chooseSizeClass(player.width);
    // Places follow the picture, but the size class follows the whole player, so black bars move
    // the cards without changing their class.
    for (const card of this.cards) card.place(placeElement(card.data, picture), sizeClass);
  }

  private onExpandedChange(card: EndscreenCard, expanded: boolean): void {
    // Only unfolding is reported. Folding just takes the shadows away.
    if (expanded) sendEndscreenPings(this.api, card.data.hovercardShowUrls);
    this.setElementShadows(card, expanded);
  }

  /** Darkens the picture and all cards except the unfolded one. */
  private setElementShadows(expandedCard: EndscreenCard, on: boolean): void {
    if (on) this.shadowFade.show();
    else this.shadowFade.hide();
    for (const card of this.cards) if (card !== expandedCard) card.setDimmed(on);
  }

  protected override releaseResources(): void {
    // Folding calls back into `onExpandedChange`, which uses the shadow's fade and the other
    // cards, so it has to happen before the base class releases them.
    for (const card of this.cards) card.collapseElement();
    // The root element belongs to the player and outlives this object, so the class would stay on
    // it.
    setElementClass(this.root.element, 'zvp-ce-shown', false);
    super.releaseResources();
  }
}
