/*
 * Gives each frame its own channel by name and merges what they all receive into one stream of
 * routed events. A channel is opened by `openRouterChannel` or, if allowed, by the first message
 * with an unknown channel name. Replies go back through `send`, which picks the channel by the
 * name in the event.
 */
import { EventDispatcher } from '../../../base/events/event-dispatcher';
import { ListenerGroup } from '../../../base/events/listener-group';
import { parseFrameMessage, SdkFrameChannel, SdkFrameMessageEvent } from './frame-channel';

/** A message with the name of the channel from which it came, or to which it goes. */
export class SdkFrameRoutedEvent extends SdkFrameMessageEvent {
  constructor(
    readonly channelName: string,
    { data, messageType, sessionId, type }: SdkFrameMessageEvent,
    origin: string,
  ) {
    super(type, messageType, data, sessionId, origin);
  }
}

/** Exchanges messages of one type with any number of frames. */
export class SdkFrameMessageRouter extends EventDispatcher {
  private readonly channels = new Map<string, SdkFrameChannel>();

  constructor(
    private readonly eventType: string,
    /** Whether a frame gets a channel when it sends its first message. */
    private readonly opensChannels: boolean,
  ) {
    super();
    this.registerDisposable(new ListenerGroup(this)).listen(window, 'message', this.receive);
  }

  private receive({ data: text, origin, source }: MessageEvent): void {
    const message = parseFrameMessage(text);
    // Messages for a known channel are left to that channel's own listener. Handling them here as
    // well would tell them twice.
    if (!this.opensChannels || !message?.channel || this.channels.has(message.channel)) return;
    const { channel, data = {}, name, sid, type } = message;
    // The new channel starts to listen while this message is already being dispatched, too late to
    // receive it, so the message is routed by hand.
    this.openRouterChannel(channel, sid, source as Window);
    this.route(channel, new SdkFrameMessageEvent(name, type, data, sid, origin));
  }

  openRouterChannel(channelName: string, sessionId: string, target: Window): void {
    // The first session and window registered under a name stay; a repeated call changes nothing.
    if (this.channels.has(channelName)) return;
    const channel = this.registerDisposable(new SdkFrameChannel(channelName, sessionId));
    channel.listen(this.eventType, (event: SdkFrameMessageEvent) => this.route(channelName, event));
    // Must precede `connect`, because a connected channel without a target drops what it is asked
    // to send.
    channel.targetWindow = target;
    channel.connect();
    this.channels.set(channelName, channel);
  }

  private route(channelName: string, event: SdkFrameMessageEvent): void {
    this.dispatchEvent(new SdkFrameRoutedEvent(channelName, event, event.getOrigin()));
  }

  send({ channelName, data, messageType, type }: SdkFrameRoutedEvent): void {
    // A message for a name without a channel is dropped, not queued.
    this.channels.get(channelName)?.send(type, messageType, data);
  }
}
