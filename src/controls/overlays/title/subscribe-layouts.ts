import { setElementClass } from '../../../base/dom/element-classes';
import { Disposable } from '../../../base/events/disposable';
import type { PlayerModuleApi } from '../../../player/api/module-api';
import {
  getPlayerConfig,
  logVisualElementClick,
  registerVisualElement,
  setVisualElementShown,
} from '../../../player/modules/player-facade';
import { PlayerListeners } from '../../../player/modules/player-listeners';
import { getLocalizedMessage } from '../../../player/view/messages';
import { areIconsSprites } from '../../../ui/icon-mode';
import { UiElement } from '../../../ui/ui-component';
import type { VideoData } from '../../../videodata/video-data';
import type { PlayerElement } from '../../player-element';
import { buildSignInUrl } from '../subscribe/sign-in-popup';
import { SubscribeButton } from '../subscribe/subscribe-button';
import { ChannelPanel } from './channel-panel';
import { InlineSubscribeButton } from './inline-subscribe-button';
import { NotificationBellButton } from './notification-bell';

const SUBSCRIBE_BUTTON_TYPE = 36926;
const FEATURE = 'embed_title';

/** The title bar's subscribe button, and the bell that only subscribers see. */
export class ChannelButtons extends Disposable {
  private readonly api = this.titleBar.api;
  private isPlaced = false;
  private areSeen = false;
  /**
   * True if the viewer had subscribed according to the last video's data. A click on the button may have changed that
   * since.
   */
  private wasSubscribed = getSubscription(this.api).subscribed;

  /** `place` adds the buttons to the title bar (true), or removes them (false). */
  constructor(
    private readonly titleBar: PlayerElement,
    readonly button: SubscribeButton | InlineSubscribeButton,
    readonly bell: NotificationBellButton | null,
    private readonly place: (placed: boolean) => void,
  ) {
    super();
    this.registerDisposable(button);
    if (bell) this.registerDisposable(bell);
    registerVisualElement(this.api, button.element, button, SUBSCRIBE_BUTTON_TYPE);
    button.listen('click', () => logVisualElementClick(this.api, button.element));
    const playerEvents = this.registerDisposable(new PlayerListeners(this.api));
    playerEvents.listen('SUBSCRIBE', () => this.showSubscribed(true));
    playerEvents.listen('UNSUBSCRIBE', () => {
      this.showSubscribed(false);
      bell?.setChannelNotifications(false);
    });
    this.showSubscribed(this.wasSubscribed);
  }

  /** Shows the buttons for the video's channel. Removes them if there is no video. */
  followVideo(videoData: VideoData | null): void {
    if (videoData) this.followChannel(videoData);
    const isPlaced = videoData !== null;
    // Doesn't add buttons that are already in place, because adding them again would take the focus from them.
    if (isPlaced === this.isPlaced) return;
    this.isPlaced = isPlaced;
    this.place(isPlaced);
  }

  private followChannel({ channelId = '', subscribed }: VideoData): void {
    const { button, bell } = this;
    if (channelId === button.channelId && subscribed === this.wasSubscribed) return;
    this.wasSubscribed = subscribed;
    button.setChannel(channelId, subscribed);
    bell?.setChannel(channelId);
    this.showSubscribed(subscribed);
  }

  private showSubscribed(subscribed: boolean): void {
    setElementClass(this.titleBar.element, 'zvp-subscribed', subscribed);
    this.bell?.setComponentVisible(subscribed);
    this.setSeen(this.areSeen);
  }

  setSeen(areSeen: boolean): void {
    this.areSeen = areSeen;
    setVisualElementShown(this.api, this.button.element, areSeen);
    if (this.bell) setVisualElementShown(this.api, this.bell.element, areSeen && this.bell.visible);
  }
}

/**
 * Adds a subscribe button to the title bar. An experiment chooses its place. Returns null if the player doesn't have
 * the new info bar.
 */
export function setUpSubscribeLayout(titleBar: PlayerElement): ChannelButtons | null {
  const { useNewInfoBar, experiments } = getPlayerConfig(titleBar.api);
  if (!useNewInfoBar) return null;
  if (experiments.isEnabled('embed_info_bar_inline_subscribe')) return setUpInlineSubscribe(titleBar);
  if (experiments.isEnabled('embed_info_bar_top_right_subscribe')) return setUpTopRightSubscribe(titleBar);
  return setUpExpandedSubscribe(titleBar);
}

/** Puts the buttons after the channel's name. */
function setUpInlineSubscribe(titleBar: PlayerElement): ChannelButtons {
  const { api } = titleBar;
  const { channelId, subscribed } = getSubscription(api);
  const button = new InlineSubscribeButton(api, channelId, FEATURE, subscribed);
  const bell = areIconsSprites() ? null : new NotificationBellButton(api, channelId);
  const buttons = new ChannelButtons(titleBar, button, bell, (placed) => {
    titleBar.update({ inlineSubscribe: placed ? button : null, inlineNotify: placed ? bell : null });
    setElementClass(titleBar.element, 'zvp-title-show-inline-subscribe', placed);
    buttons.setSeen(placed);
  });
  return buttons;
}

/** Puts the buttons at the top right, in place of those for sharing and watching later. */
function setUpTopRightSubscribe(titleBar: PlayerElement): ChannelButtons {
  const button = makeSubscribeButton(titleBar.api);
  const bell = new NotificationBellButton(titleBar.api, button.channelId);
  const buttons = new ChannelButtons(titleBar, button, bell, (placed) => {
    titleBar.update({ topRightSubscribe: placed ? button : null, topRightNotify: placed ? bell : null });
    buttons.setSeen(placed);
  });
  return buttons;
}

/**
 * Puts the buttons into a panel that opens from the channel's picture. They needn't be removed when there is no video:
 * without the picture, the panel can't be opened.
 */
function setUpExpandedSubscribe(titleBar: PlayerElement): ChannelButtons {
  const { 'zvp-title-channel': area, 'zvp-title-expanded': panel } = titleBar.namedElements;
  const button = makeSubscribeButton(titleBar.api);
  const bell = new NotificationBellButton(titleBar.api, button.channelId);
  const buttons = new ChannelButtons(titleBar, button, bell, () => {});
  buttons.registerDisposable(new UiElement({ tag: 'div', class: 'zvp-title-beacon' })).attachTo(area, 0);
  button.attachTo(panel);
  bell.attachTo(panel);
  buttons.registerDisposable(new ChannelPanel(titleBar, (isOpen) => buttons.setSeen(isOpen)));
  return buttons;
}

function makeSubscribeButton(api: PlayerModuleApi): SubscribeButton {
  return new SubscribeButton(api, {
    ...getSubscription(api),
    subscribeText: getLocalizedMessage('ZVP_SUBSCRIBE'),
    unsubscribeText: getLocalizedMessage('ZVP_SUBSCRIBED'),
    enabled: true,
    feature: FEATURE,
    signinUrl: getPlayerConfig(api).authUser ? null : buildSignInUrl(),
    isTabStop: true,
  });
}

function getSubscription(api: PlayerModuleApi): { channelId: string; subscribed: boolean } {
  const { channelId = '', subscribed = false } = api.getVideoData() ?? {};
  return { channelId, subscribed };
}
