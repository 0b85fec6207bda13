import { setElementClass } from '../../../base/dom/element-classes';
import { getEventKeyCode } from '../../../base/dom/normalized-event';
import { sanitizeUrl } from '../../../base/net/safe-urls';
import type { PlayerModuleApi } from '../../../player/api/module-api';
import { getPlayerConfig } from '../../../player/modules/player-facade';
import { UiElement, type UiTemplate } from '../../../ui/ui-component';
import { KeyCode } from '../../keyboard/key-codes';
import { SubscriptionToggle } from './subscription-toggle';

/** What the button shows and does. Most names are the same as in the service's data for such buttons. */
export interface SubscribeButtonOptions {
  subscribeText: string;
  subscribeCount?: string | null;
  unsubscribeText: string;
  unsubscribeCount?: string | null;
  enabled: boolean;
  /** Writes "Subscribe" instead of "SUBSCRIBE". */
  classic?: boolean;
  channelId: string;
  subscribed: boolean;
  /** The name of the place where the button is, for the service. Described at `SubscriptionSource`. */
  feature?: string | null;
  itct?: string | null;
  /** Address of the sign-in page. Set if the viewer must sign in first: the button is then a link to this page. */
  signinUrl?: string | null;
  /** True if the Tab key reaches the button. False in cards, which move the focus by themselves. */
  isTabStop?: boolean;
}

/** Subscribes to a channel, or unsubscribes. All subscribe buttons in a player change at the same time. */
export class SubscribeButton extends SubscriptionToggle {
  /**
   * The button has a part for subscribing and, unless it is a link, another one for unsubscribing. Only one is visible.
   */
  private readonly parts: readonly ButtonPart[];

  constructor(api: PlayerModuleApi, options: SubscribeButtonOptions) {
    const { classic, signinUrl } = options;
    const isDisabled = !options.enabled && !signinUrl;
    const attributes = {
      role: signinUrl ? null : 'button',
      tabindex: options.isTabStop ? 0 : -1,
      'aria-disabled': isDisabled || null,
    };
    const makePart = (name: string, text: string, count?: string | null) => {
      const label = classic ? text.charAt(0) + text.slice(1).toLowerCase() : text;
      const classes = [`zvp-sb-${name}`, ...(isDisabled ? ['zvp-sb-disabled'] : [])];
      return new ButtonPart({ tag: signinUrl ? 'a' : 'div', classes, attributes }, label, count);
    };
    const parts = [makePart('subscribe', options.subscribeText, options.subscribeCount)];
    if (!signinUrl) parts.push(makePart('unsubscribe', options.unsubscribeText, options.unsubscribeCount));
    const template = {
      tag: 'div',
      classes: ['zvp-button', 'zvp-sb', ...(classic ? ['zvp-sb-classic'] : [])],
      children: parts,
    };
    const silo = getPlayerConfig(api).playerStyle === 'gaming' ? 'gaming_channels' : null;
    super(api, template, options.channelId, { feature: options.feature, itct: options.itct, silo });
    this.parts = parts.map((part) => this.registerDisposable(part));
    if (signinUrl) this.linkTo(signinUrl);
    else if (!isDisabled) this.enable(options.subscribed);
  }

  private linkTo(url: string): void {
    const { element } = this.parts[0];
    const config = getPlayerConfig(this.api);
    element.setAttribute('href', sanitizeUrl(url));
    if (config.isEmbeddedPage() || config.isProfilePage()) element.setAttribute('target', '_blank');
  }

  private enable(subscribed: boolean): void {
    const activate = () => {
      this.toggleSubscription();
      this.parts[this.subscribed ? 1 : 0].focus();
    };
    this.listen('click', activate);
    this.listen('keypress', (event: KeyboardEvent) => {
      if (getEventKeyCode(event) === KeyCode.Enter) activate();
    });
    this.followSubscription(subscribed);
  }

  protected override showSubscribed(subscribed: boolean): void {
    if (this.parts.length < 2) return;
    const [shown, hidden] = subscribed ? [...this.parts].reverse() : this.parts;
    const hadFocus = hidden.element === document.activeElement;
    setElementClass(this.element, 'zvp-sb-subscribed', subscribed);
    shown.element.removeAttribute('aria-hidden');
    hidden.element.setAttribute('aria-hidden', 'true');
    if (hadFocus) shown.focus();
  }
}

class ButtonPart extends UiElement {
  /**
   * `count` is the number of subscribers. It isn't shown if it is "0" or "-1"; "-1" means that the channel keeps it
   * secret.
   */
  constructor(template: UiTemplate, text: string, count?: string | null) {
    const hasCount = count && count !== '0' && count !== '-1';
    super({
      ...template,
      attributes: { ...template.attributes, 'aria-label': '{{label}}' },
      children: [
        {
          tag: 'div',
          class: 'zvp-sb-text',
          children: [
            { tag: 'div', class: 'zvp-sb-icon' },
            { tag: 'span', text: '{{text}}' },
          ],
        },
        hasCount ? { tag: 'div', class: 'zvp-sb-count', text: '{{count}}' } : null,
      ],
    });
    this.update({ label: text, text, count });
  }
}
