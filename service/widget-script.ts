/*
 * Starts the widget kit in the browser and plays the part of the page around it. The widgets are
 * created, the kit is started, and then each widget is registered. After that, the script listens
 * for requests to subscribe and unsubscribe, and answers them over the same topics by which they
 * came.
 */
import { publishGlobalTopic } from '../src/base/events/global-topics';
import { publishPubSub2, subscribePubSub2 } from '../src/base/events/typed-topics';
import { setPageGlobal } from '../src/base/page/page-globals';
import { ButtonWidget } from '../src/modules/annotations/widgets/button';
import { ClickcardWidget } from '../src/modules/annotations/widgets/clickcard';
import { HovercardWidget } from '../src/modules/annotations/widgets/hovercard';
import { KbdNavWidget } from '../src/modules/annotations/widgets/kbd-nav';
import { MenuWidget } from '../src/modules/annotations/widgets/menu';
import { OverlayWidget } from '../src/modules/annotations/widgets/overlay';
import * as topics from '../src/modules/annotations/widgets/subscription-topics';
import { TooltipWidget } from '../src/modules/annotations/widgets/tooltip';
import { startWidgetKit } from '../src/modules/annotations/widgets/widget-kit';

/** The widgets that the page /widgets uses. */
const types = [ButtonWidget, ClickcardWidget, HovercardWidget, KbdNavWidget, MenuWidget, OverlayWidget, TooltipWidget];
const widgets = types.map((type) => type.getInstance());
startWidgetKit();
for (const widget of widgets) widget.register();
// Makes the same instances that were registered reachable from outside this script.
setPageGlobal('sampleWidgets', widgets);

// Like the service's real pages, offers a global function that publishes events, and publishes one when the page
// scrolls. The widget kit needs both.
setPageGlobal('zv.pubsub.publish', publishGlobalTopic);
addEventListener('scroll', () => publishGlobalTopic('page-scroll'));

// Stands in for the page's subscription service, and grants every request.
const { SubscribeSuccessPayload, SubscriptionChannelPayload } = topics;
subscribePubSub2(topics.SUBSCRIBE, ({ args }) => {
  const payload = new SubscriptionChannelPayload(String(args[0]));
  publishPubSub2(topics.SUBSCRIBE_LOADING, payload);
  // The delay leaves 300 milliseconds between the loading event and the result, as with a real
  // request. Success is published before the end of loading.
  setTimeout(() => {
    publishPubSub2(topics.SUBSCRIBE_SUCCESS, new SubscribeSuccessPayload(payload.channelId, 'local-subscription'));
    publishPubSub2(topics.SUBSCRIBE_LOADED, payload);
  }, 300);
});
subscribePubSub2(topics.UNSUBSCRIBE, ({ args }) => {
  const payload = new SubscriptionChannelPayload(String(args[0]));
  publishPubSub2(topics.UNSUBSCRIBE_LOADING, payload);
  // Follows the same order as subscribing, but success carries just the channel, as no
  // subscription id is left to report.
  setTimeout(() => {
    publishPubSub2(topics.UNSUBSCRIBE_SUCCESS, payload);
    publishPubSub2(topics.UNSUBSCRIBE_LOADED, payload);
  }, 300);
});
