/*
 * Asks the viewer for a like or dislike during an ad and reports the answer as events. The
 * constructor builds a hidden element from the server's settings, and the first update reveals it.
 * A click then runs through choose, which moves the selection, and thank, which raises a toast
 * event or shows a confirmation. Delayed steps and fades are registered on the unit, so their
 * lifetime is tied to it.
 */
import { addElementClasses, setElementClass } from '../../../base/dom/element-classes';
import { EventDispatcher } from '../../../base/events/event-dispatcher';
import { OneShotTimer } from '../../../base/timing/timers';
import { AdEvent } from '../core/ad-event';
import { renderTemplateToElement } from '../core/templates';
import { type AdUiConfig, getMessageField, getMessageText, getUxSettings, UxPart } from './ad-ui-config';
import { ClickCapture } from './click-capture';
import { fadeIn, fadeOut } from './css-transition';
import { brandInteractionConfirmationTemplate, brandInteractionTemplate } from './overlay-templates';
import { keepClicksFromPage, setElementShown } from './template-parts';

/**
 * Must match the 0.5 seconds that fadeIn and fadeOut take, because elements are hidden this long
 * after a fade-out starts. A shorter time would cut the fade off.
 */
const FADE_MS = 500;
const CONFIRMATION_MS = 3000;

/** Positions in the list of settings that the ad server sends, counted from 1. */
enum Field {
  Placement = 6,
  Layout = 7,
  PreMessage = 8,
  PostMessage = 9,
  PreMessageSeconds = 10,
  Toast = 15,
}

/**
 * Number of the horizontal layout. It has texts before and after the viewer's choice, and its buttons disappear at the
 * choice.
 */
const HORIZONTAL = 1;

/**
 * Keyed by text, because the placement is read with getMessageText. A value without an entry adds
 * no class.
 */
const placementClasses: Readonly<Record<string, readonly string[]>> = {
  1: ['videoAdUiBrandInteractionUnitTopBelowTitle'],
  2: ['videoAdUiBrandInteractionUnitTopBelowTitle', 'videoAdUiBrandInteractionUnitLeft'],
  3: ['videoAdUiBrandInteractionBottom', 'videoAdUiBrandInteractionUnitLeft'],
};

/** Asks during an ad whether the viewer likes it. Raises "feedbackShown", "feedbackLike" and "feedbackDislike". */
export class BrandInteractionUnit extends EventDispatcher {
  private readonly settings: unknown;
  private readonly isHorizontal: boolean;
  private readonly element: HTMLElement;
  private selected: HTMLElement | undefined;
  private isShown = false;

  constructor(
    config: AdUiConfig,
    private readonly container: HTMLElement,
  ) {
    super();
    this.settings = getUxSettings(config, UxPart.BrandInteraction);
    this.isHorizontal = getMessageField(this.settings, Field.Layout) === HORIZONTAL;
    const preMessage = this.isHorizontal ? getMessageText(this.settings, Field.PreMessage) : '';
    this.element = renderTemplateToElement(brandInteractionTemplate(), { preMessage });
    if (this.isHorizontal) addElementClasses(this.element, ['videoAdUiBrandInteractionHorizontalRect']);
    addElementClasses(this.element, placementClasses[getMessageText(this.settings, Field.Placement)] ?? []);
    for (const [name, event] of [
      ['Like', 'feedbackLike'],
      ['Dislike', 'feedbackDislike'],
    ]) {
      const button = this.find(`videoAdUiBrandInteraction${name}Button`);
      // On iOS a double tap raises no click, so selecting and then cancelling takes two taps more
      // than 300 ms apart.
      const clicks = this.registerDisposable(new ClickCapture());
      clicks.listen('click', () => this.choose(button, event));
      clicks.attach(button);
    }
    keepClicksFromPage(this.element);
    setElementShown(this.element, false);
    container.appendChild(this.element);
  }

  private find(name: string): HTMLElement {
    return this.element.querySelector<HTMLElement>(`.${name}`)!;
  }

  /** Shows the buttons. Called many times a second, but only the first call has an effect. */
  update(): void {
    if (this.isShown) return;
    this.isShown = true;
    this.dispatchEvent('feedbackShown');
    setElementShown(this.element, true);
    // Playing the fade sets the opacity to 0 at once, so the element doesn't flash at full opacity
    // after being shown.
    this.registerDisposable(fadeIn(this.element)).play();
    // With a value of 5, the text starts to fade 5000 ms after the first update and is hidden at
    // 5500 ms. Without a value, no timer is started.
    const seconds = getMessageField(this.settings, Field.PreMessageSeconds);
    if (!this.isHorizontal || seconds === undefined) return;
    this.runAfter(1000 * Number(seconds), () =>
      this.removeSoftly(this.find('videoAdUiBrandInteractionPreMessageText')),
    );
  }

  /** Selects one of the buttons. A second click on the same button cancels the choice. */
  private choose(button: HTMLElement, event: string): void {
    // If Like is selected, a click on Dislike moves the class and raises "feedbackDislike".
    // Another click on Dislike leaves nothing selected and raises neither feedback event.
    const previous = this.selected;
    this.selected = button === previous ? undefined : button;
    if (previous) setElementClass(previous, 'selected', false);
    if (this.selected) setElementClass(button, 'selected', true);
    setElementClass(this.element, 'optionSelected', this.selected !== undefined);
    if (this.selected) this.dispatchEvent(event);
    if (this.isHorizontal) this.removeSoftly(this.element);
    this.thank();
  }

  private thank(): void {
    // The toast has priority over the confirmation. It is a nested message with its own field
    // numbers, and this class only raises the event with its texts.
    const toast = getMessageField(this.settings, Field.Toast);
    if (toast !== undefined) {
      const [toastMessage, toastActionMessage, toastActionUrl] = [1, 2, 3].map((field) => getMessageText(toast, field));
      this.dispatchEvent(new AdEvent('zv-show-toast', undefined, { toastMessage, toastActionMessage, toastActionUrl }));
    } else if (this.isHorizontal && getMessageField(this.settings, Field.PostMessage) !== undefined) {
      this.showConfirmation(getMessageText(this.settings, Field.PostMessage));
    }
  }

  /**
   * Counted from the click, the text starts to fade in at 500 ms, when the buttons have faded out,
   * starts to fade out at 3500 ms and is hidden at 4000 ms.
   */
  private showConfirmation(postMessage: string): void {
    const confirmation = renderTemplateToElement(brandInteractionConfirmationTemplate(), { postMessage });
    confirmation.style.opacity = '0';
    this.container.appendChild(confirmation);
    // The confirmation is a sibling of the unit's element, so removing that element wouldn't
    // remove it.
    this.addDisposeCallback(() => confirmation.remove());
    this.runAfter(FADE_MS, () => {
      this.registerDisposable(fadeIn(confirmation)).play();
      this.runAfter(CONFIRMATION_MS, () => this.removeSoftly(confirmation));
    });
  }

  private removeSoftly(element: HTMLElement): void {
    this.registerDisposable(fadeOut(element)).play();
    // At opacity 0 an element can still receive clicks, so it has to be hidden as well.
    this.runAfter(FADE_MS, () => setElementShown(element, false));
  }

  private runAfter(milliseconds: number, step: () => void): void {
    this.registerDisposable(new OneShotTimer(step, milliseconds)).start();
  }

  protected override releaseResources(): void {
    this.element.remove();
    super.releaseResources();
  }
}
