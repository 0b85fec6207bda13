/*
 * Turns a click on a subscribe button into a link, a sign-in popup, or a published request to
 * subscribe or unsubscribe. The click itself doesn't change the button's look. That waits for the
 * loading, loaded and success topics, which carry a channel id and are applied to the matching
 * buttons in the document. Whether a button is subscribed, and since when, is stored in its data
 * attributes. The instance keeps just the confirmation dialogs and the key of the current
 * confirmation listener.
 */
import { listenDelegatedByClass, unlistenDomEvent } from '../../../base/dom/dom-events';
import { makeSingleton } from '../../../base/events/disposable';
import { publishPubSub2 } from '../../../base/events/typed-topics';
import { isLoggedIn, setConfigValues } from '../../../base/page/config-registry';
import { openWindow } from '../../../base/page/page-navigation';
import { setGuardedTimeout } from '../../../base/timing/timers';
import { openSignInPopup } from '../../../controls/overlays/subscribe/sign-in-popup';
import { findAtOrAbove, findInside, listInside, removeData } from './element-functions';
import { OverlayWidget } from './overlay';
import {
  SUBSCRIBE,
  SUBSCRIBE_LOADED,
  SUBSCRIBE_LOADING,
  SUBSCRIBE_SUCCESS,
  SubscribePayload,
  UNSUBSCRIBE,
  UNSUBSCRIBE_LOADED,
  UNSUBSCRIBE_LOADING,
  UNSUBSCRIBE_SUCCESS,
  UnsubscribePayload,
} from './subscription-topics';
import { WidgetBehavior } from './widget-behavior';

/**
 * After a click on "Subscribe", the pointer is still on the button. So the button offers to unsubscribe only after this
 * many milliseconds.
 */
const HOVER_DELAY = 1000;
/** With the setting "ten_minutes", unsubscribing must be confirmed for this many seconds after subscribing. */
const CONFIRM_SECONDS = 600;

/** Passes clicks on subscribe buttons to the page's subscription service. All buttons of a channel show the result. */
export class SubscriptionButtonWidget extends WidgetBehavior {
  static readonly getInstance = /* @__PURE__ */ makeSingleton(SubscriptionButtonWidget);
  /**
   * Keys are ids of channels. Dialogs are kept here because they move elsewhere in the page when they are first shown.
   */
  private readonly confirmDialogs = new Map<string | undefined, HTMLElement>();
  /**
   * Key of the click listener for the dialog shown last. There is one for the whole widget, so a
   * new confirmation replaces the previous one.
   */
  private confirmKey = '';

  constructor() {
    super('subscription-button');
  }

  /**
   * Call this once before the next `unregister`. `addBehavior` skips a handler that it already
   * has, but the topic subscriptions have no such check and would run twice.
   */
  register(): void {
    this.addBehavior('click', this.onSubscriptionClick);
    for (const topic of [SUBSCRIBE_LOADING, UNSUBSCRIBE_LOADING]) {
      this.subscribeTypedTopic(topic, ({ channelId }) => this.setBusy(channelId, true));
    }
    for (const topic of [SUBSCRIBE_LOADED, UNSUBSCRIBE_LOADED]) {
      this.subscribeTypedTopic(topic, ({ channelId }) => this.setBusy(channelId, false));
    }
    this.subscribeTypedTopic(SUBSCRIBE_SUCCESS, ({ channelId, subscriptionId }) => {
      this.forEachChannelButton(channelId, (button) => this.setSubscribed(button, true, subscriptionId));
    });
    this.subscribeTypedTopic(UNSUBSCRIBE_SUCCESS, ({ channelId }) => {
      this.forEachChannelButton(channelId, (button) => this.setSubscribed(button, false));
    });
  }

  /**
   * Any non-empty value counts as subscribed, even the text "false". So the attribute must be
   * removed, not set to false, to mark a button as unsubscribed.
   */
  isSubscribed(button: Element): boolean {
    return Boolean(this.getData(button, 'is-subscribed'));
  }

  /**
   * The order of the checks matters. A link wins over everything else, an insecure button then
   * does nothing, and a viewer who isn't logged in must sign in before the subscribed state is
   * even looked at.
   */
  private onSubscriptionClick(button: HTMLElement): void {
    const href = this.getData(button, 'href');
    if (href) {
      openWindow(href, this.getData(button, 'target') || '_self');
    } else if (this.getData(button, 'insecure')) {
      return;
    } else if (!isLoggedIn()) {
      openSignInPopup((details) => this.onSignedIn(button, details), 'subscribe', 'sub_button');
    } else if (this.isSubscribed(button)) {
      this.unsubscribe(button);
    } else {
      publishPubSub2(SUBSCRIBE, new SubscribePayload(this.getChannelId(button), null, ...this.getOrigin(button)));
    }
  }

  /**
   * Repeats the whole click instead of publishing directly, so all checks run again on the
   * button's current attributes. The details may be undefined, and then no setting is changed.
   */
  private onSignedIn(button: HTMLElement, details: unknown): void {
    const subscriptions = (details as { discoverable_subscriptions?: unknown } | undefined)?.discoverable_subscriptions;
    if (subscriptions) setConfigValues('SUBSCRIBE_EMBED_DISCOVERABLE_SUBSCRIPTIONS', subscriptions);
    this.onSubscriptionClick(button);
  }

  private unsubscribe(button: HTMLElement): void {
    const subscriptionId = this.getData(button, 'subscription-id');
    const origin = this.getOrigin(button);
    // The payload is built before the dialog opens. It keeps the ids from the time of the click,
    // even if the button's attributes change while the viewer decides.
    const payload = new UnsubscribePayload(this.getChannelId(button), subscriptionId, null, button, ...origin);
    if (this.needsConfirmation(button)) this.confirm(button, () => publishPubSub2(UNSUBSCRIBE, payload));
    else publishPubSub2(UNSUBSCRIBE, payload);
  }

  private needsConfirmation(button: HTMLElement): boolean {
    if (!this.getData(button, 'show-unsub-confirm-dialog')) return false;
    const timeFrame = this.getData(button, 'show-unsub-confirm-time-frame');
    // A time frame other than "ten_minutes" and "always" means no confirmation, and so does a
    // missing one.
    if (timeFrame !== 'ten_minutes') return timeFrame === 'always';
    // Drops the fraction: 1000.7 is read as 1000, so confirmation is needed until second 1600. A
    // missing timestamp gives NaN, the comparison below is then false, and nothing is asked.
    const subscribedAt = Number.parseInt(this.getData(button, 'subscribed-timestamp') ?? '', 10);
    return Date.now() < 1000 * (subscribedAt + CONFIRM_SECONDS);
  }

  /**
   * Shows the channel's dialog and runs `onConfirm` after a click on its confirm button. If no
   * dialog is found, it returns without running `onConfirm`.
   */
  private confirm(button: HTMLElement, onConfirm: () => void): void {
    // Drops the listener of an earlier dialog that was closed without confirming. Otherwise, one
    // click could also send that older request.
    unlistenDomEvent(this.confirmKey);
    const channelId = this.getChannelId(button);
    const dialog = this.confirmDialogs.get(channelId) ?? findConfirmDialog(button);
    if (!dialog) return;
    this.confirmDialogs.set(channelId, dialog);
    const overlay = OverlayWidget.getInstance();
    overlay.show(dialog);
    const content = overlay.getOverlayContent();
    if (!content) return;
    const confirmClass = 'overlay-confirmation-unsubscribe-button';
    const onClick = () => {
      // Stops listening before publishing, so that a second click on the confirm button doesn't
      // send the request again.
      unlistenDomEvent(this.confirmKey);
      onConfirm();
    };
    this.confirmKey = listenDelegatedByClass(content, 'click', onClick, confirmClass);
  }

  private setBusy(channelId: string, busy: boolean): void {
    this.forEachChannelButton(channelId, (button) => {
      // Passing `busy` sets the class rather than flipping it, so a repeated loading event does no
      // harm. A button without a container is still disabled below.
      findContainer(button)?.classList.toggle('zv-subscription-button-disabled-mask-container', busy);
      button.setAttribute('aria-busy', String(busy));
      (button as HTMLButtonElement).disabled = busy;
    });
  }

  private setSubscribed(button: HTMLElement, subscribed: boolean, subscriptionId?: string): void {
    if (subscribed) {
      this.setData(button, 'is-subscribed', true);
      // Without a new id, the button keeps the one it has.
      if (subscriptionId) this.setData(button, 'subscription-id', subscriptionId);
      if (this.getData(button, 'show-unsub-confirm-dialog')) {
        // In seconds, as `needsConfirmation` expects. Buttons without a confirmation dialog don't
        // need the time.
        this.setData(button, 'subscribed-timestamp', Date.now() / 1000);
      }
    } else {
      for (const name of ['is-subscribed', 'subscribed-timestamp', 'subscription-id']) removeData(button, name);
    }
    this.updateAppearance(button, subscribed);
  }

  private updateAppearance(button: HTMLElement, subscribed: boolean): void {
    const { classList } = button;
    const style = this.getData(button, 'style-type');
    if (style) {
      classList.toggle(`zv-uix-button-subscribe-${style}`, !subscribed);
      classList.toggle(`zv-uix-button-subscribed-${style}`, subscribed);
    }
    const hasTooltip = this.getData(button, 'subscriber-count-tooltip');
    if (hasTooltip && !this.getData(button, 'subscriber-count-show-when-subscribed')) {
      // `TooltipWidget` serves elements with this class, so a subscribed button loses its tooltip
      // along with its title.
      classList.toggle('zv-uix-tooltip', !subscribed);
      button.title = subscribed ? '' : (this.getData(button, 'subscriber-count-title') ?? '');
    }
    if (!subscribed) classList.remove('hover-enabled');
    else {
      setGuardedTimeout(() => {
        // Checks again, because the viewer may have unsubscribed during the delay.
        if (this.isSubscribed(button)) classList.add('hover-enabled');
      }, HOVER_DELAY);
    }
  }

  private forEachChannelButton(channelId: string, operation: (button: HTMLElement) => void): void {
    // Searches the document each time, so buttons added since the last event are included.
    for (const button of listInside(document, this.getClassName())) {
      if (this.getChannelId(button) === channelId) operation(button);
    }
  }

  private getChannelId(button: Element): string | undefined {
    return this.getData(button, 'channel-external-id');
  }

  /** Returns values that tell the service where the click came from. */
  private getOrigin(button: Element): [clickTracking?: string, parentUrl?: string] {
    // The order matches the parameters `clickTracking` and `parentUrl` of both request payloads,
    // into which this is spread.
    return [this.getData(button, 'clicktracking'), this.getData(button, 'parent-url')];
  }
}

function findContainer(button: Element): HTMLElement | null {
  return findAtOrAbove(button, 'zv-uix-button-subscription-container');
}

/**
 * Prefers the dialog near the button, but each missing step widens the search to the whole
 * document. Without an overlay container, a dialog from anywhere in the page can be returned.
 */
function findConfirmDialog(button: Element): HTMLElement | null {
  const overlay = findInside(findContainer(button) ?? document, 'unsubscribe-confirmation-overlay-container');
  return findInside(overlay ?? document, 'zv-dialog');
}
