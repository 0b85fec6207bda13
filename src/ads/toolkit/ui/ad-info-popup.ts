/*
 * Shows a dialog over the player in steps: first the reasons for the ad, then either a
 * confirmation or a survey if the viewer wants to mute it. Each step is a new UiElement that
 * replaces the previous one, while a single dispatcher lasts from opening to closing and passes
 * events to the opener. The dialog mostly just raises events; the address of a survey answer is
 * the one thing it pings itself. `popup` doubles as the sign that the dialog is open, so closing
 * must clear it.
 */
import { EventDispatcher } from '../../../base/events/event-dispatcher';
import { adNetworkHelpUrl, adSettingsUrl } from '../../../base/page/help-pages';
import { translateMessage } from '../../../base/page/message-table';
import { UiElement, type UiTemplate, type UiValue } from '../../../ui/ui-component';
import { renderAdSettingsTooltip } from '../core/ad-settings-tooltip';
import { isPhone } from '../core/devices';
import { adsSdkSettings } from '../core/settings';
import { renderTemplateToElement } from '../core/templates';
import { makeLink } from '../creatives/creative-templates';
import type { MuteAdInfo, WhyThisAdInfo } from '../model/vast-extensions';
import { sendTrackingPing } from '../tracking/tracking-urls';
import { muteConfirmPopupTemplate, muteSurveyPopupTemplate, whyThisAdPopupTemplate } from './popup-templates';

/**
 * The dialog that explains why an ad is shown, and lets the viewer mute the ad. Its events go to the part of the UI
 * that has opened it.
 */
export class AdInfoPopup {
  private popup: UiElement | undefined;
  private events: EventDispatcher | undefined;
  private player: Element | undefined;
  /**
   * The element that had the focus before the dialog opened. It gets the focus back on closing.
   */
  private openerElement: Element | null = null;

  constructor(
    private readonly whyThisAdInfo: WhyThisAdInfo | undefined,
    private readonly muteAdInfo: MuteAdInfo | undefined,
  ) {}

  openAdInfoPopup(player: Element | null, opener: EventDispatcher): void {
    // The button finds its player with `closest`, which gives null outside a player. There is
    // nothing to cover then.
    if (!player) return;
    // The dialog is already open, and its button was pressed again by keyboard. Only focuses the dialog, because a
    // second event would keep the ad paused.
    if (this.popup) {
      focusAnswer(this.popup);
      return;
    }
    this.player = player;
    this.openerElement = document.activeElement;
    // A dispatcher for one opening. It can be disposed on closing without touching the opener,
    // which outlives it.
    this.events = new EventDispatcher();
    this.events.setParentDispatcher(opener);
    this.showWhyThisAd();
    this.tell('why_this_ad_url');
  }

  close(): void {
    const { events, openerElement, popup } = this;
    if (!popup) return;
    // Must be read before the popup is disposed, because an element that leaves the document loses
    // the focus.
    const hadFocus = popup.element.contains(document.activeElement);
    // Cleared before the event goes out, so a listener that calls `close` again returns at once
    // and one that opens the dialog starts afresh. The local copies serve the rest of this method.
    this.popup = this.events = undefined;
    popup.dispose();
    // If the viewer has moved the focus out of the dialog, it stays where it is.
    if (hadFocus && openerElement instanceof HTMLElement) openerElement.focus();
    events?.dispatchEvent('why_this_ad_got_it');
    events?.dispose();
  }

  private tell(event: string): void {
    this.events?.dispatchEvent(event);
  }

  private showWhyThisAd(): void {
    const values = this.whyThisAdInfo ? describeReasons(this.whyThisAdInfo) : describeUsualReasons();
    const popup = this.showPopup(whyThisAdPopupTemplate(isPhone(), adSettingsUrl), {
      ...values,
      mute: this.muteAdInfo?.hoverText,
    });
    this.onClick(popup, 'videoAdUiWhyThisAdCloseButton', () => this.close());
    this.onClick(popup, 'videoAdUiWhyThisAdMute', () => this.startMute());
    for (const name of ['videoAdUiWhyThisAdControl', 'videoAdUiWhyThisAdGenericMessage']) {
      popup.listenOn(popup.namedElements[name], 'click', ({ target }: MouseEvent) => {
        // The listener is on the surrounding element, so clicks on plain text arrive too.
        // `closest` lets through those on a link or on something inside it.
        if ((target as Element).closest('a')) this.tell('why_this_ad_settings_url');
      });
    }
  }

  private startMute(): void {
    if (!this.muteAdInfo) return;
    this.tell('mute_interaction_url');
    if (this.muteAdInfo.surveyOptions.length > 0) this.showSurvey(this.muteAdInfo);
    else this.askForConfirmation();
  }

  private askForConfirmation(): void {
    const message = 'Are you sure you want to stop seeing this ad?';
    const popup = this.showPopup(muteConfirmPopupTemplate(), { message, cancel: 'CANCEL', confirm: 'YES' });
    // Goes back without raising why_this_ad_url again, because that event belongs to
    // `openAdInfoPopup`.
    this.onClick(popup, 'videoAdUiMuteCancel', () => this.showWhyThisAd());
    this.onClick(popup, 'videoAdUiMuteConfirm', () => {
      // Here the mute is reported after the viewer's consent, whereas the survey reports it on
      // appearing.
      this.tell('mute_url');
      this.muteAd();
    });
  }

  /** Asks why the viewer mutes the ad. The ad already counts as muted, unless the viewer clicks "undo". */
  private showSurvey({ goneText, questionText, surveyOptions, trackingEvents, undoText }: MuteAdInfo): void {
    this.tell('mute_url');
    // Undo is offered if there is an address to which it can be reported. Otherwise its text is
    // empty.
    const canUndo = trackingEvents.getTrackingUrls('mute_undo_url').length > 0;
    const values: Record<string, UiValue> = {
      heading: goneText,
      question: questionText,
      cancel: 'CLOSE',
      confirm: 'SEND',
    };
    surveyOptions.forEach(({ label }, index) => {
      // The names run from option0 upwards, matching the number of options that is passed to the
      // template below.
      values[`option${index}`] = label;
    });
    const popup = this.showPopup(muteSurveyPopupTemplate(surveyOptions.length), {
      ...values,
      undo: canUndo ? undoText : '',
    });
    this.onClick(popup, 'videoAdUiMuteUndo', () => {
      this.tell('mute_undo_url');
      // Closes without MUTE_AD, so the opener isn't told to mute the ad.
      this.close();
    });
    // Declining to answer doesn't take the mute back. The ad is muted, just without a ping for a
    // reason.
    this.onClick(popup, 'videoAdUiMuteCancel', () => this.muteAd());
    this.onClick(popup, 'videoAdUiMuteConfirm', () => {
      const inputs = Array.from(popup.element.querySelectorAll('input'));
      // The inputs are matched to the options by position. If none is checked, findIndex gives -1,
      // the lookup gives undefined, and the click leaves the survey open.
      const chosen = surveyOptions[inputs.findIndex(({ checked }) => checked)];
      if (!chosen) return;
      sendTrackingPing(chosen.url);
      this.muteAd();
    });
  }

  private muteAd(): void {
    // Must come before `close`, which drops the dispatcher. After that, `tell` has no effect.
    this.tell('MUTE_AD');
    this.close();
  }

  private onClick(popup: UiElement, name: string, handler: () => void): void {
    popup.listenOn(popup.namedElements[name], 'click', handler);
  }

  /** Shows a step of the dialog in place of the current one. */
  private showPopup(template: UiTemplate, values: Readonly<Record<string, UiValue>>): UiElement {
    // Removes the previous step but keeps the dispatcher, so changing steps doesn't count as
    // closing.
    this.popup?.dispose();
    const popup = new UiElement(template);
    this.popup = popup;
    // The confirmation has no heading, so its message becomes the label.
    popup.update({ ...values, label: values.heading || values.message });
    this.onClick(popup, 'videoAdUiPopupCloseIcon', () => this.close());
    popup.listen('keydown', (event: KeyboardEvent) => {
      const closes = event.key === 'Escape';
      // The arrow keys select an answer here. The player must not get them, because it would seek.
      if (closes || event.target instanceof HTMLInputElement) event.stopPropagation();
      if (closes) this.close();
      else if (event.key === 'Tab') keepFocusInside(popup, event);
    });
    // The frame can raise "submit", for example when Enter is pressed in an input. Without this
    // the browser would load another page.
    popup.listenOn(popup.namedElements.videoAdUiPopupFrame, 'submit', (event: Event) => event.preventDefault());
    popup.attachTo(this.player!);
    // Must follow `attachTo`, because an element outside the document can't take the focus.
    focusAnswer(popup);
    return popup;
  }
}

/** Keeps the keyboard's focus in the dialog, which covers the player. */
function keepFocusInside({ element, namedElements }: UiElement, event: KeyboardEvent): void {
  const first = namedElements.videoAdUiPopupCloseIcon;
  const last = namedElements.videoAdUiPopupDefaultButton;
  // Tab on the default button wraps to the close icon. Shift+Tab wraps the other way, from the
  // close icon or from the dialog's own element. Anywhere between, the browser moves the focus
  // itself.
  const isAtEdge = event.shiftKey ? [element, first].includes(event.target as HTMLElement) : event.target === last;
  if (!isAtEdge) return;
  event.preventDefault();
  (event.shiftKey ? last : first).focus();
}

/** Focuses the default button, but doesn't scroll to it, because viewers must first see the top of the dialog. */
const focusAnswer = ({ namedElements }: UiElement) =>
  namedElements.videoAdUiPopupDefaultButton.focus({ preventScroll: true });

function describeReasons({
  genericMessageParts,
  gotItText,
  learnMoreText,
  targetingReasonHeader,
  targetingReasons,
}: WhyThisAdInfo): Record<string, UiValue> {
  // Without message parts, the three names are undefined and `genericMessage` below is undefined
  // as well.
  const [before, linkText, after] = genericMessageParts ?? [];
  return {
    heading: targetingReasonHeader,
    // A "|" at the end marks reasons that need a "Learn more" link.
    reasons: targetingReasons.map((reason) => {
      // Also drops one character after the bar: "Your place|" and "Your place|x" both become "Your
      // place ". A bar with two or more characters behind it isn't a mark, and the reason stays as
      // it is.
      const text = reason.replace(/\|[^|]?$/, ' ');
      return makeReason(text === reason ? reason : [text, makeTextLink(adNetworkHelpUrl, learnMoreText)]);
    }),
    genericMessage: genericMessageParts && [before, makeTextLink(adSettingsUrl, linkText), after],
    close: gotItText,
  };
}

function describeUsualReasons(): Record<string, UiValue> {
  // The wording depends on whether the viewer is signed in. Both sentences are looked up in the
  // message table below.
  const activity = adsSdkSettings.signedIn
    ? 'Your activity, while you were signed in to Norbix.'
    : 'Your activity on this device.';
  return {
    heading: translateMessage('This ad may be based on:'),
    reasons: ["The video you're watching.", activity].map((reason) => makeReason(translateMessage(reason))),
    genericMessage: renderTemplateToElement(renderAdSettingsTooltip()),
    close: translateMessage('Close'),
  };
}

/**
 * The reason is passed as a value and not written into the template, so markup in it shows up as
 * text.
 */
const makeReason = (reason: UiValue) => renderTemplateToElement({ tag: 'li', text: '{{reason}}' }, { reason });

const makeTextLink = (url: string, text: string | undefined) =>
  renderTemplateToElement(makeLink(url, { text: '{{text}}' }), { text });
