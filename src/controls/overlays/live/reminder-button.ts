/*
 * Keeps a copy of the service's data about a reminder and shows it as a toggle button. A click
 * sends the request that fits the current state and switches the button at once, before the
 * answer. The outcome goes to a `ServiceChoice`, which uses the two functions it was given to
 * restore the former state on failure. Whatever changes the state ends in the same refresh of text
 * and icon.
 */
import { buildCorewireContext, sendCorewireRequest } from '../../../base/net/internal-api-client';
import type { PlayerModuleApi } from '../../../player/api/module-api';
import { getPlayerConfig } from '../../../player/modules/player-facade';
import { makeNotificationsActiveIcon, makeNotificationsNoneIcon } from '../../../ui/icons';
import { UiElement, type UiTemplate } from '../../../ui/ui-component';
import { formattedTextToPlainText } from '../../../videodata/formatted-text';
import type { OfflineSlateRenderer, ReminderRenderer } from '../../../videodata/video-record-types';
import { ServiceChoice } from '../service-choice';

/**
 * Limits how long an unanswered choice stays on display. When it runs out, the choice is settled
 * as failed.
 */
const REQUEST_TIMEOUT_MS = 5000;

type ActionButton = NonNullable<OfflineSlateRenderer['actionButtons']>[number];

/** Asks the service to remind the viewer of a live event, or cancels the reminder. */
export class ReminderButton extends UiElement {
  /**
   * Null means that there is nothing to offer, and the button is hidden. Otherwise its `isToggled`
   * holds the state on display, including a choice not yet confirmed.
   */
  private renderer: ReminderRenderer | null = null;
  private readonly choice = new ServiceChoice(
    () => Boolean(this.renderer?.isToggled),
    (isToggled) => this.setToggled(isToggled),
  );

  constructor(private readonly api: PlayerModuleApi) {
    super({
      tag: 'button',
      classes: ['zvp-offline-slate-button', 'zvp-button'],
      children: [
        { tag: 'div', class: 'zvp-offline-slate-button-icon', text: '{{icon}}' },
        { tag: 'div', class: 'zvp-offline-slate-button-text', text: '{{text}}' },
      ],
    });
    this.listen('click', this.toggleReminder);
    // Stays hidden until the first data with a toggle button arrives.
    this.hide();
  }

  /**
   * Updates the button with new data from the service. The viewer's own choice stays, even if the data says something
   * else.
   */
  setReminderRenderer(actionButton: ActionButton | undefined): void {
    // While the service keeps sending a button, the first copy stays in use and later data is
    // ignored. Data without a button drops the copy, so the next one starts afresh with the
    // service's state.
    const renderer = actionButton?.toggleButtonRenderer;
    // Copies the data, because the viewer's choice is stored in the copy.
    this.renderer = renderer ? (this.renderer ?? { ...renderer }) : null;
    this.refreshReminderButton();
  }

  private refreshReminderButton(): void {
    const { renderer } = this;
    this.setComponentVisible(renderer !== null);
    if (!renderer) return;
    const { isToggled, toggledText, toggledIcon, defaultText, defaultIcon } = renderer;
    // An unknown or missing icon type gives null, and the button then shows its text alone.
    const icon = getReminderIcon(isToggled ? toggledIcon : defaultIcon);
    this.update({
      text: formattedTextToPlainText(isToggled ? toggledText : defaultText),
      icon: icon && this.buildTemplateElement(icon),
    });
  }

  private toggleReminder(): void {
    const { renderer } = this;
    if (!renderer) return;
    // The state is read once, before it changes, so endpoint, path and new state all fit what the
    // viewer saw. If no reminder is set, for example, the click uses the add endpoint and
    // `notification/add_upcoming_event_reminder`.
    const { isToggled = false, defaultServiceEndpoint, toggledServiceEndpoint } = renderer;
    const endpoint = isToggled
      ? toggledServiceEndpoint?.removeUpcomingEventReminderEndpoint
      : defaultServiceEndpoint?.addUpcomingEventReminderEndpoint;
    const client = getPlayerConfig(this.api).corewireContext;
    // Begun while the renderer still holds the old state. The returned function must be called
    // with the outcome, which is why all three callbacks below use it.
    const settle = this.choice.begin(!isToggled);
    sendCorewireRequest(
      client,
      `notification/${isToggled ? 'remove' : 'add'}_upcoming_event_reminder`,
      { context: buildCorewireContext(client), params: endpoint?.params },
      {
        timeout: REQUEST_TIMEOUT_MS,
        onSuccess: () => settle(true),
        onError: () => settle(false),
        onTimedOut: () => settle(false),
      },
    );
    // Shows the expected result without waiting. A failure that arrives later takes it back
    // through `settle`.
    this.setToggled(!isToggled);
  }

  private setToggled(isToggled: boolean): void {
    // An answer can arrive after the data was dropped. There is then no state left to change, and
    // the refresh keeps the button hidden.
    if (this.renderer) this.renderer.isToggled = isToggled;
    this.refreshReminderButton();
  }
}

function getReminderIcon(icon: { iconType?: string } | undefined): UiTemplate | null {
  if (icon?.iconType === 'NOTIFICATIONS_NONE') return makeNotificationsNoneIcon();
  return icon?.iconType === 'NOTIFICATIONS_ACTIVE' ? makeNotificationsActiveIcon() : null;
}
