/*
 * Lets the viewer skip an ad after an offset taken from the config. The constructor builds a
 * countdown and a skip button from the ad server's settings and the SDK's flags, and adds both to
 * the container. The owner then calls `update` with the playback time, which moves `state` from
 * hidden through the countdown to skippable. Clicks and calls of `skip` both end in `raiseSkip`,
 * which lets one skip through. The config's skip offset should be set before construction, because
 * an offset of 0 makes the button available at once.
 */
import { addElementClasses, swapElementClass } from '../../../base/dom/element-classes';
import { EventDispatcher } from '../../../base/events/event-dispatcher';
import { ListenerGroup } from '../../../base/events/listener-group';
import { formatTime, translateMessage } from '../../../base/page/message-table';
import { userAgentContains } from '../../../base/page/user-agent';
import { adsSdkSettings, getAdsSdkFlags } from '../core/settings';
import { renderTemplateToElement } from '../core/templates';
import { type AdUiConfig, getMessageField, getMessageText, getUxSettings, POSTROLL, UxPart } from './ad-ui-config';
import { toCssColor } from './alpha-colors';
import { ClickCapture } from './click-capture';
import { CssTransitionAnimation, fadeIn } from './css-transition';
import {
  type AdUiVariant,
  preSkipLineBreakTemplate,
  preSkipTemplate,
  skipButtonTemplate,
  skipButtonTextTemplate,
  skipButtonThumbnailTemplate,
} from './overlay-templates';
import { setElementShown } from './template-parts';
import { addContentThumbnail } from './thumbnail';

/** Positions in the list of settings that the ad server sends, counted from 1. */
enum Field {
  Color = 1,
  HoverColor = 2,
  Labels = 3,
  CountsOnThumbnail = 19,
  HidesPreSkipText = 23,
  HasThumbnailButton = 24,
  HidesSkipText = 25,
}

/**
 * `Skippable` is final: `update` returns early once it is reached. The other two may alternate,
 * since a negative time leads from the countdown back to `Hidden`.
 */
enum SkipState {
  Hidden = 1,
  PreSkip = 2,
  Skippable = 3,
}

type PreSkipTextVariant = AdUiVariant | 'forcedlinebreak' | 'postroll' | 'postrollforcedlinebreak';

/**
 * There is no entry for "fixedDirectionality", which therefore uses the text under the empty key.
 */
const preSkipTexts: Partial<Record<PreSkipTextVariant, string>> = {
  '': 'You can skip this ad in {$xSeconds}',
  redesign2014q4: 'You can skip to video in {$xSeconds}',
  forcedlinebreak: 'You can skip to{$newline}video in {$xSeconds}',
  postroll: 'You can skip ad in {$xSeconds}',
  postrollforcedlinebreak: 'You can skip{$newline}ad in {$xSeconds}',
};

/** Whether the browser draws half-transparent buttons wrongly. Skip buttons are opaque there. */
export const isDravon444 = () => userAgentContains('android 4.4.4');

/**
 * Shows a countdown, then the skip button, and raises "skipshown". If the viewer skips the ad, raises "skip". If `skip`
 * was called, raises "PUBLISHER_INVOKED_SKIP".
 */
export class SkipControl extends EventDispatcher {
  /**
   * Read at each update of the countdown, so the owner may set it after construction.
   */
  variant: AdUiVariant = '';
  /**
   * This initialiser and the one for `isPlainPostroll` read `this.config`, so the constructor's
   * parameter properties must be assigned before the fields are.
   */
  protected readonly settings = getUxSettings(this.config, UxPart.Skip);
  protected readonly skipContainer: HTMLElement;
  private readonly preSkipContainer: HTMLElement;
  private readonly hasForcedLineBreak = getAdsSdkFlags().isEnabled('use_forced_linebreak_preskip_text');
  private readonly isPlainPostroll =
    this.config.breakType === POSTROLL && getAdsSdkFlags().isEnabled('enable_simple_preview_for_postrolls_html5');
  private state = SkipState.Hidden;
  private isSkipped = false;
  protected readonly sources = this.registerDisposable(new ListenerGroup(this));

  /** Builds the buttons. Throws if the ad server has sent an invalid colour. */
  constructor(
    protected readonly config: AdUiConfig,
    protected readonly container: HTMLElement,
  ) {
    super();
    // Must come before the visibility is set below. As `update` does nothing in this state,
    // "skipshown" isn't raised for an ad that can be skipped from the start.
    if (this.getOffset() === 0) this.state = SkipState.Skippable;
    if (this.isPlainPostroll) config.showContentThumbnail = false;
    this.preSkipContainer = this.buildPreSkip();
    this.skipContainer = this.buildSkip();
    this.applyColors();
    if (isDravon444()) {
      // Runs after `applyColors`, so black replaces the background set there.
      for (const button of this.getButtons()) button.style.backgroundColor = 'black';
    }
    setElementShown(this.preSkipContainer, false);
    if (this.state !== SkipState.Skippable) {
      setElementShown(this.skipContainer, false);
      // The starting point for the fade in `showSkipButton`.
      this.skipContainer.style.opacity = '0';
    }
    if (getAdsSdkFlags().isEnabled('move_skip_button_to_top')) {
      addElementClasses(this.preSkipContainer, ['videoAdUiHighPreSkipContainer']);
      addElementClasses(this.skipContainer, ['videoAdUiHighSkipContainer']);
    }
    container.append(this.preSkipContainer, this.skipContainer);
    const clicks = this.registerDisposable(new ClickCapture());
    clicks.listen('click', () => this.raiseSkip('skip'));
    // In the thumbnail layout the label is outside the button, so the whole container takes clicks
    // and the label works too.
    clicks.attach(this.isOn(Field.HasThumbnailButton) ? this.skipContainer : this.findSkipPart('videoAdUiSkipButton'));
  }

  // Building

  protected isOn(field: number): boolean {
    // An absent field, 0, false and an empty string all count as off.
    return Boolean(getMessageField(this.settings, field));
  }

  private buildPreSkip(): HTMLElement {
    const countsOnThumbnail = this.isOn(Field.CountsOnThumbnail);
    const element = renderTemplateToElement(countsOnThumbnail ? preSkipLineBreakTemplate() : preSkipTemplate());
    // Both templates contain these three parts. The names in the list must keep the order of the
    // variables on the left.
    const [button, text, thumbnail] = ['Button', 'Text', 'Thumbnail'].map(
      (part) => element.querySelector<HTMLElement>(`.videoAdUiPreSkip${part}`)!,
    );
    if (this.isOn(Field.HidesPreSkipText)) setElementShown(text, false);
    if (this.hasForcedLineBreak) addElementClasses(text, ['videoAdUiPreSkipTextForcedLineBreak']);
    // With a thumbnail in place, the classes below, which are for a countdown of text alone, must
    // not be added.
    if (addContentThumbnail(this.config, thumbnail)) return element;
    if (adsSdkSettings.servicePlayerMode) {
      addElementClasses(button, ['videoAdUiPreSkipButtonNoThumbnail']);
      addElementClasses(text, ['videoAdUiPreSkipTextOnlyCentered', 'videoAdUiPreSkipTextOnlyStaticFontSize']);
    } else {
      addElementClasses(text, ['videoAdUiPreSkipTextOnly']);
    }
    return element;
  }

  private buildSkip(): HTMLElement {
    const { servicePlayerMode, preSkipLayout } = adsSdkSettings;
    const flags = getAdsSdkFlags();
    const hasThumbnailButton = this.isOn(Field.HasThumbnailButton);
    const isRedesigned = !servicePlayerMode && preSkipLayout;
    // Needs `servicePlayerMode`, while `isRedesigned` needs its absence, so the two are never both
    // true and the choice of class below is unambiguous.
    const hasFixedPadding = servicePlayerMode && flags.isEnabled('fixed_padding_skip_button') && !hasThumbnailButton;
    const ownLabel = hasThumbnailButton ? '' : getMessageText(this.settings, Field.Labels, 1, 1);
    // The empty symbol leaves "Skip Ad " with a space at its end, which `trim` removes. The label
    // sent by the server wins, except in the thumbnail layout.
    const label = ownLabel || translateMessage('Skip Ad {$skipSymbol}', { skipSymbol: '' }).trim();

    let template = skipButtonTemplate;
    // The thumbnail layout takes precedence over the others, even in the redesigned look. That is
    // why the search for the experimental text below may find nothing.
    if (hasThumbnailButton) template = skipButtonThumbnailTemplate;
    else if (isRedesigned || ownLabel || hasFixedPadding) template = skipButtonTextTemplate;
    const element = renderTemplateToElement(template(), { label });

    const find = (name: string) => element.querySelector<HTMLElement>(`.${name}`);
    const button = find('videoAdUiSkipButton')!;
    const icon = find('videoAdUiSkipIcon')!;
    if (isRedesigned || (servicePlayerMode && flags.isEnabled('use_new_skip_icon'))) {
      swapElementClass(icon, 'videoAdUiSkipIcon', 'videoAdUiExperimentalSkipIcon');
    }
    if (hasFixedPadding || isRedesigned) {
      addElementClasses(button, [
        hasFixedPadding ? 'videoAdUiFixedPaddingSkipButton' : 'videoAdUiRedesignedSkipButton',
      ]);
      const text = find('videoAdUiSkipButtonExperimentalText');
      if (text) addElementClasses(text, ['videoAdUiFixedPaddingSkipButtonText']);
      addElementClasses(icon, ['videoAdUiFixedPaddingSkipButtonIcon']);
    } else if (hasThumbnailButton) {
      // The button in this layout holds just an icon, so without this attribute a screen reader
      // would have no name for it.
      button.setAttribute('aria-label', label);
      addContentThumbnail(this.config, button);
    }
    // Only the thumbnail template has this part. For the others the search gives null, which is
    // passed on as undefined.
    if (this.isOn(Field.HidesSkipText)) setElementShown(find('videoAdUiSkipText') ?? undefined, false);
    return element;
  }

  private applyColors(): void {
    const [color, hoverColor] = [Field.Color, Field.HoverColor].map((field) =>
      getMessageField(this.settings, field, 1),
    );
    // A hover colour without a base colour is ignored, because there would be nothing to return to
    // when the pointer leaves.
    if (color === undefined) return;
    const { style } = this.findSkipPart('videoAdUiSkipButton');
    const background = toCssColor(color);
    style.backgroundColor = background;
    if (hoverColor === undefined) return;
    const hoverBackground = toCssColor(hoverColor);
    // Returns a listener that remembers its colour, so the same function serves for entering and
    // leaving.
    const paint = (value: string) => () => {
      style.backgroundColor = value;
    };
    this.sources.listen(this.skipContainer, 'mouseover', paint(hoverBackground));
    this.sources.listen(this.skipContainer, 'mouseout', paint(background));
  }

  private findSkipPart(name: string): HTMLElement {
    return this.skipContainer.querySelector<HTMLElement>(`.${name}`)!;
  }

  private getButtons(): HTMLElement[] {
    return [
      this.preSkipContainer.querySelector<HTMLElement>('.videoAdUiPreSkipButton')!,
      this.findSkipPart('videoAdUiSkipButton'),
    ];
  }

  /** Hides the buttons while the dialog about the ad is open, then shows them again. */
  setSkipControlVisible(isVisible: boolean): void {
    // Switches the buttons and leaves their containers alone. Since the containers follow the
    // state, showing the buttons again doesn't reveal a skip button before its time.
    for (const button of this.getButtons()) setElementShown(button, isVisible);
  }

  // Skipping

  /** Skips the ad. Returns false if it can't be skipped yet, or was skipped already. */
  skip(): boolean {
    return this.raiseSkip('PUBLISHER_INVOKED_SKIP');
  }

  private raiseSkip(event: string): boolean {
    if (this.isSkipped || !this.isSkippable()) return false;
    // Set before the event is raised, so a listener that calls `skip` again gets false instead of
    // a second event.
    this.isSkipped = true;
    this.dispatchEvent(event);
    return true;
  }

  protected isSkippable(): boolean {
    return this.state === SkipState.Skippable;
  }

  // Time

  /**
   * Returns the seconds after which the ad can be skipped. Undefined while this is a percentage of an unknown duration.
   */
  protected getOffset(): number | undefined {
    const { skipOffset } = this.config;
    // An absent offset also gives undefined, and `update` then leaves everything as it is. An
    // offset of 0 is a real value and must not be treated as absent.
    return skipOffset && !skipOffset.isPercent ? skipOffset.value : undefined;
  }

  /** Updates the countdown. There is none if the ad ends before it can be skipped. */
  update(time: number, duration: number): void {
    const offset = this.getOffset();
    // Written as a negation so that a duration of NaN stops here too. With an offset of 5, a
    // duration of 5 gets no countdown, while 5.1 does.
    if (offset === undefined || !(duration > offset) || this.isSkippable()) return;
    if (time > offset) {
      // The state has to change before "skipshown" is raised: `FullslotAdDisplay` calls `skip`
      // from its listener, and that would be refused in any other state.
      this.state = SkipState.Skippable;
      this.showSkipButton();
      this.dispatchEvent('skipshown');
    } else if (time >= 0) {
      // The fade starts only on the way out of `Hidden`, not at each update.
      if (this.state === SkipState.Hidden) this.showPreSkip();
      this.state = SkipState.PreSkip;
      this.showSecondsLeft(offset - time);
    } else {
      this.state = SkipState.Hidden;
    }
  }

  private showPreSkip(): void {
    setElementShown(this.preSkipContainer, true);
    this.registerDisposable(fadeIn(this.preSkipContainer)).play();
  }

  private showSecondsLeft(secondsLeft: number): void {
    // Rounds up, so with an offset of 5 a time of 3.2 leaves 1.8 and shows 2. At exactly 5 the
    // countdown shows 0, and the button follows with the next later time.
    const seconds = Math.ceil(secondsLeft);
    const xSeconds = seconds < 60 ? String(seconds) : formatTime(seconds);
    const countsOnThumbnail = this.isOn(Field.CountsOnThumbnail);
    const name = countsOnThumbnail ? 'videoAdUiPreSkipTextTimeLeft' : 'videoAdUiPreSkipText';
    const element = this.preSkipContainer.querySelector(`.${name}`)!;
    const message = preSkipTexts[this.getTextVariant()] ?? preSkipTexts['']!;
    // On the thumbnail, only the number changes and the sentence around it stays as the template
    // wrote it. Otherwise the whole sentence is replaced, and its line break comes from `newline`.
    const text = countsOnThumbnail ? xSeconds : translateMessage(message, { xSeconds, newline: '\n' });
    if (text !== element.textContent) element.textContent = text;
  }

  private getTextVariant(): PreSkipTextVariant {
    // The order matters: a plain postroll has its own wording with or without the line break, and
    // `variant` counts only if neither special case applies.
    if (this.isPlainPostroll) return this.hasForcedLineBreak ? 'postrollforcedlinebreak' : 'postroll';
    return this.hasForcedLineBreak ? 'forcedlinebreak' : this.variant;
  }

  private showSkipButton(): void {
    setElementShown(this.skipContainer, true);
    const transition = { property: 'opacity', duration: 0.5, timing: 'ease-out', delay: 0 };
    // The countdown goes away through `visibility`, while its opacity falls only from 1 to 0.9.
    const end = { opacity: '0.9', visibility: 'hidden' };
    const preSkipFade = new CssTransitionAnimation(this.preSkipContainer, 0.5, { opacity: '1' }, end, [transition]);
    this.registerDisposable(preSkipFade).play();
    this.fadeSkipButtonIn();
  }

  protected fadeSkipButtonIn(): void {
    this.registerDisposable(fadeIn(this.skipContainer)).play();
  }

  protected override releaseResources(): void {
    super.releaseResources();
    // Both containers were added to an element that belongs to the caller, so they are taken out
    // one by one and that element stays.
    this.preSkipContainer.remove();
    this.skipContainer.remove();
  }
}
